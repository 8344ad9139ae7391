// While the carriage stands in a row, every page that icons and menus offer is opened and left again. Nothing may
// change. New pages are covered without a line here.
#include "gui/DFB_Buttons.h"
#include "hmi/HMI_Menu.h"
#include "machine/Machine_Fixture.h"
#include "records/Adapt.h"
#include "records/Fabric.h"
#include "records/Params.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"
#include "screens/HMI.h"
#include "screens/HMI_Dispatch.h"
#include "screens/HMI_Icons.h"
#include <map>

static std::vector<u8> lines; // for each line of the open menu: 1 = shown
// The key that look wants the present page to be left with.
static u16 leave_By;
// Takes the place of the operator while a page is open. Each call notes which lines the menu shows
// and sets the leaving key anew, so a page that asks for several keys still gets closed.
static u16 look_On() {
    const auto& menu = menu_gen.Menu;
    if (menu.Graphic) lines = menu.Enable;
    keys_Pressed = {leave_By};
    serve_Questions();
    return press_Slowly();
}

// Without the thread sanitizer: other threads may write meanwhile.
__attribute__((no_sanitize("thread"))) static void copy(std::string* to, const void* from, size_t length) {
    // Fills the last bytes of the string, which must already have been enlarged: with a size of 10
    // and a length of 4, places 6 to 9. The loop stands for memcpy, which the sanitizer would
    // watch even when called from here.
    for (size_t i = 0; i < length; i++) (*to)[to->size() - length + i] = static_cast<const char*>(from)[i];
}
// Appends the raw memory of each record in turn. Of a pointer only the address is compared, not
// what it points to, which is why state adds parameters and guides one by one.
template <class... Record> static std::string bytes(const Record&... records) {
    std::string all;
    ((all.resize(all.size() + sizeof records), copy(&all, &records, sizeof records)), ...);
    return all;
}

// Records of the application, outputs of the machine and stored files, by name.
static std::map<std::string, std::string> state() {
    std::map<std::string, std::string> all = {
        {"work",
         bytes(McState, Work, StopAndRestart, mode_Mode_Run, Adapt, CmdStruct, CmdManage, EventManage)},
        {"program", bytes(Sample, Package, PressOn, PressOnWithComb, PressOff)},
        {"alarms", bytes(ErrState, ALIM_FAULT_Ctrl, ALIM_WARN_Ctrl, Alarms, Buttons, Component)},
        {"machine", bytes(Mc, Cnt, System, Car_Speed, Car_Extend, Shock, FileManage, Racking, Sel_All)},
        {"knitting", bytes(Stitch, SystCams, Sinker, Clean, Buzzer, Greasing, Relay_Z)},
        {"yarn", bytes(YG_All, YarnTrap, YarnPick, YF_All, YF, Brushes, IntarsiaBlow)},
        {"fabric", bytes(Comb, Comb_Pos_2, TkDw_Up, TkDw_Low, LoadUp)},
        {"bus", read_File("/var/log/bus.log")}};
    for (i32 i = 0; i < ModDefParams.Nb; i++) all["program"] += bytes(ModDefParams.Param[i]);
    for (i32 i = 1; i <= YG_All.Nb; i++) all["yarn"] += bytes(YG[i]);
    for (u16 id = 0; id < NB_COMPONENT_NAMES; id++)
        if (const i32 out = sim_Output(id), motor = sim_Motor(id); out || motor)
            all[get_Component_Name(id)] = std::to_string(out) + " " + std::to_string(motor);
    for (const auto& entry : std::filesystem::recursive_directory_iterator("/home/user/save"))
        if (entry.is_regular_file()) all[entry.path()] = read_File(entry.path().c_str());
    return all;
}

struct T_Stopped {
    std::string Machine, Program;
    u32 Run;
    // Tells when the carriage is to be stopped.
    bool (*Reached)();
};
void PrintTo(const T_Stopped& stopped, std::ostream* out) {
    *out << stopped.Machine << ' ' << stopped.Program << ' ' << stopped.Run;
}

class Looks : public OnMachine<T_Stopped> {
  protected:
    void read_Settings() override {
        // DirectFB reads this variable when it is initialised, so it has to be set first. The
        // dummy system needs no display.
        setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
        init_Screen_DFB();
        Machine::read_Settings();
        init_HMI_From_Theme("/home/user/save/config/theme2_V2.txt");
        Create_Main_Menu_icons();
    }
    // Opens a line of the present menu, and all pages behind it.
    static void look(i32 line) {
        // Taken once, at the first page, and replaced after each further one. A change is thus
        // reported for the page that made it and not again for all the following ones.
        static auto before = state();
        const auto menu = hmi_loop_str;
        hmi_loop_str.Level[hmi_loop_str.Depth++] = line;
        const auto page = hmi_loop_str;
        char path[PATH_SIZE];
        make_Path(path);
        std::vector<u8> behind;
        // Each page is opened twice, since leaving by ESC and by the main icon may take different
        // ways through the code.
        for (const u16 key : {u16{KEY_ESC}, u16{KEY_ICON_MAIN}}) {
            u8 restart = 0;
            leave_By = key;
            lines.clear();
            hmi_Display_Menu_V1(path, &restart);
            EXPECT_EQ(0, restart) << path;
            keep_Changes();
            // Leaving a page may change the place in the menus; the second round and the pages
            // behind need it as it was.
            hmi_loop_str = page;
            behind = lines;
            pause(200);
            auto now = state();
            for (const auto& [name, is] : now) {
                // For a new name this adds an empty entry to before. Afterwards before holds every
                // name of now, and the sizes compared below differ only if an entry has gone.
                const std::string& was = before[name];
                const auto at = std::mismatch(is.begin(), is.end(), was.begin(), was.end()).first;
                EXPECT_TRUE(is == was) << path << " changes " << name << " from " << at - is.begin() << ": "
                                       << testing::PrintToString(std::string(at, is.end()).substr(0, 60));
            }
            EXPECT_EQ(before.size(), now.size()) << path << " removes a file";
            before = std::move(now);
        }
        // Goes through the copy, because each page opened by the recursion overwrites lines. Lines
        // are numbered from 1, the vector from 0.
        for (size_t i = 0; i < behind.size(); i++)
            if (behind[i]) look(static_cast<i32>(i) + 1);
        hmi_loop_str = menu;
    }
};

TEST_P(Looks, change_nothing) {
    may_Notice = "without yarn"; // panels that get narrower lose loops
    TkDw_Up.Slow_Time = 10000;   // the take-down pulls during the whole test
    const T_Stopped& stopped = GetParam();
    FileExists((WORK_DIR + stopped.Program + ".bmo").c_str()) ? load_Batch(stopped.Program)
                                                              : load(stopped.Program);
    start_Menu(stopped.Run);
    press_Auto();
    ASSERT_TRUE(wait(stopped.Reached, 1000));
    stop_Row();
    pause(3000);
    keep_Changes();
    // From here the keys come from look_On. The operator must be back before AUTO is pressed, or
    // the knitting would go on with pages being left.
    get_Keycode = look_On;
    for (i32 menu = 2; menu <= 5; menu++) {
        Update_Sub_Icon_Menu(menu);
        hmi_loop_str.Level[0] = menu;
        hmi_loop_str.Depth = 1;
        for (i32 i = 0; i <= START_STOP; i++) // the last one is the stop page
            if (isub[i].Show && isub[i].Enable) look(i + 1);
    }
    get_Keycode = poll_Operator;
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 3000));
}
// These conditions stop the row while something is at work, such as the blower here. It then has
// an entry in state, and a page that switches it off is found out.
static bool blows() { return Work.Nb_Pass > 8 && sim_Output(INTARSIA_BLOW) == 1; }
static bool draws() { return Work.Nb_Pass > 8 && sim_Output(TKDW_LOW_MOT) > 0; }
static bool presses_Off() { return Work.Nb_Pass > 1; }
static bool goes_Over() { return Package.Synth_Panel && Work.Nb_Pass > 2; } // to the next panel
INSTANTIATE_TEST_SUITE_P(All, Looks,
                         testing::Values(T_Stopped{"", "stripes", RUN_KNIT, blows},
                                         T_Stopped{"three_systems", "stripes", RUN_KNIT, draws},
                                         T_Stopped{"solenoid_guides", "stripes", RUN_KNIT, draws},
                                         T_Stopped{"", "stripes", RUN_PRESSOFF_PROGRAM, presses_Off},
                                         T_Stopped{"", "pullover", RUN_KNIT, goes_Over}));
