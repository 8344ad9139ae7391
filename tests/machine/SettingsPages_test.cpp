// Every settings page, each of its lines changed: what the page shows afterwards is what the machine reads at
// its next start. A new page is a line of PAGES.
#include "machine/Machine_Fixture.h"

#include "carriage/CarriageConst.h"
#include "carriage/Rack.h"
#include "config/Carriage.h"
#include "config/NeedleBed.h"
#include "devices/Buzzer.h"
#include "devices/Clean.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Selections.h"
#include "devices/knitting/Stitch.h"
#include "devices/yarn/YarnFeeder.h"
#include "exec/sequences/PressSettings.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/HMI_v1.h"
#include "screens/service/HMI_Const.h"
#include "screens/service/Service.h"
#include <cstring>
#include <sys/stat.h>

namespace {
template <auto Page> u16 run() {
    static u8 restart;
    if constexpr (std::is_invocable_v<decltype(Page), u8*>)
        return Page(&restart);
    else
        return Page();
}
template <auto... Readers> void read() { (static_cast<void>(Readers()), ...); }

void read_Guides() {
    exit_Variables_YarnGuides();
    init_Variables_YarnGuides();
    init_Variables_YarnFeeders();
}

const struct {
    const char* Name;
    u16 (*Page)();
    void (*Read)();
    const char* Skipped = ""; // lines whose own editor does more than ask: "13"
    const char* Machine = "";
} PAGES[] = {
    {"buzzer", run<ctrl_Conf_Buzzer>, read<init_Variables_Buzzer>},
    {"carriage", run<ctrl_Const_Carriage>, read<init_Variables_Carriage>},
    {"cleaning", run<ctrl_Const_Clean>, read<init_Variables_Clean>},
    {"comb", run<ctrl_Conf_Comb>, read<init_Variables_Comb>},
    {"comb in use", run<ctrl_Const_Comb>, read<init_Variables_Comb>},
    {"display", run<ctrl_Const_Display>, read<init_Const_Display>, "24"},
    {"load-up", run<ctrl_Conf_LoadUp>, read<init_Variables_LoadUp>},
    {"load-up in use", run<ctrl_Const_LoadUp>, read<init_Variables_LoadUp>},
    {"lower take-down in use", run<ctrl_Const_TkDw_Low>, read<init_Variables_TkDw_Low>, "1"},
    {"press-off", run<hmi_Const_PressOff>, read<init_Variables_PressOff>},
    {"press-on", run<hmi_Const_PressOn>, read<init_Variables_PressOn>, "4C"}, // C is not kept
    {"automatic start", run<hmi_Const_Autostart>, read<init_Variables_PressOn>},
    {"racking", run<ctrl_Conf_Racking>, read<init_Variables_Racking>},
    {"selectors", run<ctrl_Conf_Selectors>, read<init_Variables_Selector>},
    {"selectors in use", run<ctrl_Const_Selectors>, read<init_Variables_Selector>},
    {"stitch", run<ctrl_Conf_Stitch>, read<init_Variables_Stitch>},
    {"stitch corrections", run<ctrl_Const_Stitch_Corrections>, read<init_Variables_Stitch>},
    {"upper take-down", run<ctrl_Conf_TkDw_Up>, read<init_Variables_TkDw_Up>},
    {"upper take-down in use", run<ctrl_Const_TkDw_Up>, read<init_Variables_TkDw_Up>},
    {"yarn guides", run<ctrl_Conf_YarnGuides>, read_Guides, "8B"}, // the boards alone keep 8, nobody 18
    {"yarn guides in use", run<ctrl_Const_YarnGuides_General>, read_Guides},
    {"solenoid guides", run<ctrl_Conf_YarnGuides>, read_Guides, "B", "solenoid_guides"},
    {"anticipations", run<ctrl_Const_YarnGuides_Anticipations>, read_Guides, "", "solenoid_guides"},
    {"guide offsets", run<ctrl_Const_YarnGuides_Offsets>, read_Guides, "", "solenoid_guides"},
    {"guide types", run<ctrl_Const_YarnGuides_Type>, read_Guides, "", "solenoid_guides"},
    {"plating", run<ctrl_Const_YarnGuides_Mot_OffsetsPlating>, read_Guides},
    {"weaving", run<ctrl_Const_YarnGuides_Mot_OffsetsWeawed>, read_Guides},
};

std::vector<std::string> shown; // the lines of the page, hidden ones empty
u16 key;
// Pages drop what was typed before they opened: every second poll has nothing.
u16 press() {
    static bool idle = false;
    shown.clear();
    for (size_t i = 0; i < menu_gen.Menu.Text.size(); i++)
        shown.push_back(menu_gen.Menu.Enable[i] ? menu_gen.Menu.Text[i].data() : "");
    return (idle = !idle) ? KEY_NONE : key;
}
std::vector<std::string> look(u16 (*page)()) {
    key = KEY_ESC;
    page();
    return shown;
}
void edit(u16 (*page)(), size_t line) {
    key = static_cast<u16>(line < 9 ? '1' + line : 'A' + line - 9);
    page(); // the cursor goes there
    key = KEY_F1;
    page();
}
void open_Pages() {
    mkdir("/home/user/kelvarn/config", 0755);
    open_TextFile(1);
    init_HMI_v0();
    get_Keycode = press;
    get_Int_Value_FromHMI = [](i32, i32* value, i32 min, i32 max) {
        *value = *value == max ? min : max;
        return 1;
    };
    get_YesNo_Value_FromHMI = [](i32, u8* value) {
        *value = !*value;
        return 1;
    };
    get_Choice_Value_FromHMI = [](i32, i32* index, const i32*, i32 count) {
        *index = (*index + 1) % count;
        return 1;
    };
    get_String_Value_FromHMI = [](i32 comment, char* text, i32, u8, u8) {
        strcpy(text, comment == 510 ? "-2.55" : "20 40 60");
        return 1;
    };
}
}

class SettingsPages : public Machine, public testing::WithParamInterface<const char*> {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine(GetParam()));
        Machine::SetUp();
    }
};
INSTANTIATE_TEST_SUITE_P(All, SettingsPages, testing::Values("", "solenoid_guides"));

TEST_P(SettingsPages, KeepWhatTheyShow) {
    open_Pages();
    for (const auto& p : PAGES) {
        if (strcmp(p.Machine, GetParam()) != 0) continue;
        p.Read();
        const size_t nb = look(p.Page).size();
        i32 changed = 0;
        // From below and twice, since flags show and hide what follows them.
        for (size_t i = 2 * nb; i-- > 0;) {
            const size_t line = i % nb;
            Screen.Conf_Unlocked = 1;
            if (look(p.Page)[line].empty() || strchr(p.Skipped, static_cast<i32>('1' + line))) continue;
            const std::string before = shown[line];
            edit(p.Page, line);
            const std::vector<std::string> after = look(p.Page);
            changed += after[line] != before;
            NbComponents = 0; // a device may have declared components of its own
            init_Variables_Components();
            p.Read();
            EXPECT_EQ(look(p.Page), after) << p.Name << ", line " << line + 1 << ", " << before;
        }
        EXPECT_GT(changed, 0) << p.Name;
    }
}

// On a weaving machine the guide beside a weaving one carries it, wherever the pair lies.
TEST_F(Machine, GuidesAreCoupled) {
    open_Pages();
    Mc.DEZ_Type = 41;
    YG_All.Nb = 15; // the last one has nobody beside it
    const auto change = [](size_t guide) {
        Screen.Conf_Unlocked = 1;
        edit(run<ctrl_Const_YarnGuides_Type>, guide - 1);
    };
    change(3);
    change(6);
    change(15);
    const auto pair = [](i32 i) { return std::make_pair(YG[i].Type, YG[i].Linked); };
    EXPECT_EQ(std::make_pair(2, 4), pair(3));
    EXPECT_EQ(std::make_pair(4, 3), pair(4));
    EXPECT_EQ(std::make_pair(2, 5), pair(6));
    EXPECT_EQ(std::make_pair(4, 6), pair(5));
    EXPECT_EQ(std::make_pair(0, 0), pair(15));
    EXPECT_EQ(YG[3].Trap.Num, YG[4].Trap.Num);
    const std::vector<std::string> feeding = look(run<ctrl_Const_YarnGuides_Mot_OffsetsYarnFeeding>);
    EXPECT_EQ(4u, feeding.size());
    edit(run<ctrl_Const_YarnGuides_Mot_OffsetsYarnFeeding>, 1);
    EXPECT_EQ(28, YG[3].Offset_YarnFeeding_LR);
    EXPECT_EQ(28 * Cnt.Half_Needle, YG[4].Offset_YarnFeeding_LR_Cnt);
    change(4); // a cam guide is not asked
    change(3);
    EXPECT_EQ(std::make_pair(0, 0), pair(3));
    EXPECT_EQ(std::make_pair(0, 0), pair(4));
}
