// Every settings page, each of its lines changed: what the page shows afterwards is what the machine reads at
// its next start.
#include "devices/yarn/YarnTraps.h"
#include "exec/sequences/Sequences.h"
#include "machine/SettingsPages.h"
#include "program/RackingMDP.h"
#include "program/Save.h"
#include "screens/production/LastWork.h"

using namespace pages;

static std::vector<u16> fitted_Components() {
    std::vector<u16> fitted;
    for (u16 id = 0; id < NB_COMPONENT_NAMES; id++)
        if (component_exists(id)) fitted.push_back(id);
    return fitted;
}

using SettingsPages = OnMachine<const char*>;
INSTANTIATE_TEST_SUITE_P(All, SettingsPages, testing::Values("", "one_system", "solenoid_guides"));

TEST_P(SettingsPages, KeepWhatTheyShow) {
    open_Pages();
    for (const auto& p : PAGES) {
        const char* own = strcmp(GetParam(), "one_system") == 0 ? "" : GetParam();
        if (strcmp(p.Machine, own) != 0) continue;
        p.Read();
        const size_t nb = look(p.Page).size();
        i32 changed = 0;
        const std::vector<u16> fitted = fitted_Components();
        // From the last line to the first, twice: a flag shows and hides the lines below it.
        for (size_t i = 2 * nb; i-- > 0;) {
            const size_t line = i % nb;
            Screen.Conf_Unlocked = 1;
            if (look(p.Page)[line].empty() || strchr(p.Skipped, static_cast<i32>('1' + line))) continue;
            const std::string before = shown[line];
            edit(p.Page, line);
            const std::vector<std::string> after = look(p.Page);
            changed += after[line] != before;
            NbComponents = 0; // devices may have declared new components
            init_Variables_Components();
            p.Read();
            EXPECT_EQ(look(p.Page), after) << p.Name << ", line " << line + 1 << ", " << before;
        }
        EXPECT_GT(changed, 0) << p.Name;
        const std::vector<u16> left = fitted_Components();
        for (const u16 id : fitted)
            EXPECT_TRUE(std::count(left.begin(), left.end(), id))
                << p.Name << " took " << get_Component_Name(id);
    }
}

// ---- A setting is changed while a piece is stopped. The machine finishes the piece and knits the next one.
// SETTINGS=all tries each line of each page on every machine.

struct T_Changed {
    const char *Machine, *Program, *Page;
    size_t Line; // from 0
};
static std::ostream& operator<<(std::ostream& out, const T_Changed& c) {
    return out << c.Machine << " " << c.Program << ": " << c.Page << " " << c.Line + 1;
}
static std::vector<T_Changed> all_Changes() {
    if (!std::getenv("SETTINGS"))
        return {{"", "comb", "comb", 0}, {"", "stripes", "selectors", 1}, {"", "stripes", "yarn guides", 7}};
    std::vector<T_Changed> list;
    for (const auto& [machine, program] :
         {std::pair("", "stripes"), std::pair("", "comb"), std::pair("one_system", "comb"),
          std::pair("solenoid_guides", "stripes"), std::pair("three_systems", "stripes"),
          std::pair("weaving_guides", "woven"), std::pair("popup_guides", "popup"),
          std::pair("solenoid_comb", "comb"), std::pair("four_cams", "stripes"),
          std::pair("ten_cams", "stripes"), std::pair("trap_selectors", "stripes"),
          std::pair("weaving_units", "woven"), std::pair("older_weaving", "woven")})
        for (const auto& page : PAGES)
            for (size_t line = 0; line < 24; line++) list.push_back({machine, program, page.Name, line});
    return list;
}

struct ChangedSettings : OnMachine<T_Changed> {
    static inline std::optional<i32> old_Value; // the next change restores it
    static inline bool to_Max;
    static inline i32 polls;
    static i32 answer(i32* value, i32 other) {
        const i32 before = *value;
        *value = old_Value.value_or(other);
        old_Value = old_Value ? std::nullopt : std::optional(before);
        return 1;
    }
    static void open() {
        open_Pages();
        get_Int_Value_FromHMI = [](i32, i32* value, i32 min, i32 max) {
            return answer(value, to_Max ? max : min);
        };
        get_Choice_Value_FromHMI = [](i32, i32* index, const i32*, i32 count) {
            return answer(index, (*index + (to_Max ? count - 1 : 1)) % count);
        };
    }
    static void change(u16 (*page)()) {
        polls = 0;
        get_Keycode = [] { return ++polls < 100 ? press() : u16{KEY_OK}; }; // OK to what a line asks
        Screen.GoRoot = 0;                                                  // the end of a run leads there
        Screen.Conf_Unlocked = 1;
        const size_t line = GetParam().Line;
        const std::vector<std::string> before = look(page);
        if (!before[line].empty()) edit(page, line);
        std::printf("%s -> %s\n", before[line].c_str(), look(page)[line].c_str());
        get_Keycode = poll_Operator;
    }
    // A value that does not suit this machine leads to an alarm, and the operator restores the old one.
    static void knit_On(u16 (*page)()) {
        if (!wait(is_Idle, 600)) {
            std::printf("Alarm : %s\n", Screen.Alarm.Text);
            change(page);
            press_Auto();
        }
        EXPECT_TRUE(wait(is_Idle, 600)) << Screen.Alarm.Text;
        EXPECT_EQ(1, Work.Pieces_Done);
    }
};
INSTANTIATE_TEST_SUITE_P(All, ChangedSettings, testing::ValuesIn(all_Changes()));

TEST_P(ChangedSettings, KnitOn) {
    const auto& page = *std::find_if(std::begin(PAGES), std::end(PAGES),
                                     [](const auto& p) { return strcmp(p.Name, GetParam().Page) == 0; });
    open();
    const std::vector<std::string> lines = look(page.Page);
    if (lines.size() <= GetParam().Line || lines[GetParam().Line].empty()) GTEST_SKIP();
    get_Keycode = poll_Operator;
    may_Notice = ":"; // with wrong measures the fabric is wrong too
    load(GetParam().Program);
    for (const bool max : {false, true}) {
        to_Max = max;
        knit_Loaded(1);
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 7; }, 600));
        stop_Row();
        ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_STOP; }, 10));
        change(page.Page);
        press_Auto();
        knit_On(page.Page);
        if (restart_Asked || HasFailure()) return;
        knit_Loaded(1);
        knit_On(page.Page);
        change(page.Page);
        if (restart_Asked || DEZ.Length <= 0) return; // the program no longer fits the machine
    }
}

// A shock sensor is switched on for a machine that had none. It works at once and after the next start.
TEST_F(Machine, AShockSensorIsFitted) {
    {
        ConfigCursor cursor;
        ASSERT_EQ(0, find_Path({"Security", "Shock"}));
        remove_Markup(&Config, "Shock");
    }
    init_Variables_Security();
    Shock.Enable = 0;
    open_Pages();
    edit(run<ctrl_Const_Shock>, 0);
    EXPECT_EQ(4, Shock.NbValues);
    init_Variables_Security();
    EXPECT_EQ(1, Shock.Enable);
    EXPECT_EQ(4, Shock.NbValues);
}

// On a weaving machine a weaving guide is carried by the guide beside it, whatever the numbers.
TEST_F(Machine, GuidesAreCoupled) {
    open_Pages();
    Mc.DEZ_Type = MODEL_ROTKAI_WEAVING;
    YG_All.Nb = 15; // the last one has no guide beside it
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
    change(4); // the type of a cam guide cannot be chosen
    change(3);
    EXPECT_EQ(std::make_pair(0, 0), pair(3));
    EXPECT_EQ(std::make_pair(0, 0), pair(4));
}

// The offset of a solenoid guide is changed while the carriage runs: the guide is released at the new place.
class SolenoidPages : public Machine {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("solenoid_guides"));
        Machine::SetUp();
    }
};
TEST_F(SolenoidPages, TuneAGuideInARun) {
    open_Pages();
    get_Keycode = poll_Operator;
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 20; }, 60));
    get_Keycode = press;
    edit(run<ctrl_Const_YarnGuides_Offsets>, 2);
    get_Keycode = poll_Operator;
    const size_t tuned = sim_Passes().size();
    EXPECT_EQ(-4, YG[3].Offset_10th_mm_Cnt); // two millimetres and a half
    ASSERT_TRUE(wait(is_Idle, 600));
    const std::vector<Sim_Pass> passes = sim_Passes();
    const auto taken = [&](size_t pass) {
        std::vector<i32> places;
        for (const Sim_Switching& output : passes[pass].outputs)
            if (std::strncmp(get_Component_Name(output.id), "YG3_CMD", 7) == 0)
                places.push_back(output.position);
        return places;
    };
    for (const size_t way : {0, 1}) {
        std::vector<i32> moved = taken(tuned - 6 + way);
        EXPECT_FALSE(moved.empty());
        for (i32& place : moved) place -= 4;
        EXPECT_EQ(moved, taken(tuned + 4 + way));
    }
}

class ThreeSystemsPages : public Machine {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("three_systems"));
        Machine::SetUp();
    }
};

// Guides wait as near to the fabric as the page allows, the carriage runs at full speed: the load-up foot is up in
// time.
TEST_F(ThreeSystemsPages, KeepGuidesOutOfTheWayOfTheLoadUpFoot) {
    open_Pages();
    get_Int_Value_FromHMI = [](i32, i32* value, i32 min, i32) {
        *value = min;
        return 1;
    };
    edit(run<ctrl_Const_YarnGuides_General>, 1);
    EXPECT_EQ(10, YG_All.Selvedge_First);
    get_Keycode = poll_Operator;
    load("two_backs");
    for (i32 i = 0; i < ModDefParams.Nb; i++)
        if (T_ModDefParam& param = ModDefParams.Param[i]; param.Type == 6) param.Value = param.Max;
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 600));
}

// "Lower take-down fitted" is answered with No by mistake and mended, with a restart between: it pulls as before.
TEST_F(ThreeSystemsPages, AMistakenNoDoesNotSwitchTheLowerTakeDownOff) {
    open_Pages();
    Screen.Conf_Unlocked = 1;
    for (const i32 fitted : {0, 1}) {
        edit(run<ctrl_Conf_TkDw_Low>, 0);
        init_Variables_TkDw_Low();
        EXPECT_EQ(fitted, TkDw_Low.With);
    }
    get_Keycode = poll_Operator;
    knit("jersey");
    EXPECT_TRUE(wait([] { return sim_Output(TKDW_LOW_MOT) == TkDw_Low.Torque_Max / 2; }, 60));
}

// During a run, pages refuse the changes that would disturb it, and accept the others.
TEST_F(Machine, PagesDoNotDisturbTheRun) {
    knit("jersey");
    open_Pages();
    const struct {
        u16 (*Page)();
        std::vector<size_t> Locked;
        size_t Free;
    } pages[] = {
        {run<hmi_Parametres>, {1}, 3},
        {run<ctrl_Conf_NeedleBed>, {1, 2}, 0},
        {run<ctrl_Conf_Security>, {1}, 0},
        {run<ctrl_Const_YarnGuides_General>, {1, 2, 3, 4}, 0},
        {run<ctrl_Const_YarnGuides_Mot_OffsetsWeawed>, {1, 2}, 0},
        {run<ctrl_Const_AirCheck>, {}, 1},
        {run<ctrl_Const_Shock>, {}, 2},
        {run<ctrl_Conf_Selectors>, {2, 6}, 0},
        {run<ctrl_Conf_System>, {4, 7}, 0},
        {run<ctrl_Conf_Comb>, {1, 2}, 3},
        {run<ctrl_Conf_LoadUp>, {1, 2}, 0},
        {run<ctrl_Conf_YarnGuides>, {3, 5}, 8},
    };
    YF[1].Prog_Set = 1; // the tension comes from the program
    for (const auto& p : pages) {
        Screen.Conf_Unlocked = 1;
        const std::vector<std::string> before = look(p.Page);
        for (size_t line : p.Locked) edit(p.Page, line - 1);
        EXPECT_EQ(before, look(p.Page));
        if (!p.Free) continue;
        edit(p.Page, p.Free - 1);
        EXPECT_NE(before, look(p.Page));
        edit(p.Page, p.Free - 1);
    }
    EXPECT_EQ(1, YF[1].Prog_Set);
    get_Keycode = poll_Operator;
    EXPECT_TRUE(wait(is_Idle, 600));
}

// Older machines don't know their air input yet: any page that stores the securities adds it.
TEST_F(Machine, ANewAirInputAsksForARestart) {
    open_Pages();
    remove_Component(AIR_SEC);
    restart_Asked = 0;
    edit(run<hmi_Parametres>, 5);
    EXPECT_EQ(1, restart_Asked);
}

// A stopped piece still needs its guides: they cannot be switched off.
TEST_F(Machine, AStoppedPieceKeepsItsGuides) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 7; }, 60));
    stop_Row();
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_STOP; }, 10));
    open_Pages();
    for (const size_t line : {0, 5, 1}) {
        Screen.Comment.Text[0] = 0;
        edit(run<ctrl_Const_YarnGuides_General>, line);
        EXPECT_EQ(line == 1 ? "" : comment_Text(TXT_CHANGE_NOT_POSSIBLE), Screen.Comment.Text) << line;
    }
    EXPECT_EQ(1, YG_All.Enable);
    get_Keycode = poll_Operator;
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 600));
}

// Yarn pickers that were off when a run began have not been homed: they stay off until its end.
TEST_F(Machine, YarnPickersJoinInOnceTheyAreHomed) {
    YarnPick.Enable = 0;
    knit("stripes");
    open_Pages();
    const auto change = [] {
        Screen.GoRoot = 0;
        get_Keycode = press;
        edit(run<ctrl_Const_YarnTraps>, 3);
        get_Keycode = poll_Operator;
        return i32{YarnPick.Enable};
    };
    EXPECT_EQ(0, change());
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, change());
    YarnTrap.TrapMot[1].Request = TRAP_CUT; // as after a stop: the next run doesn't home the pickers
    knit_Loaded(1);
    EXPECT_EQ(0, change()); // they can be switched off
    EXPECT_EQ(0, change());
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, change());
    knit_Loaded(1);
    EXPECT_EQ(0, change()); // by mistake
    EXPECT_EQ(1, change());
    EXPECT_TRUE(wait(is_Idle, 600));
}

// The security of a cover is switched on or off while the cover is open: a stopped piece follows at once.
TEST_F(Machine, ACoverIsOpenWhenItsSecurityChanges) {
    McState.Sec_Cover = 0;
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 7; }, 60));
    stop_Row();
    sim_Panel("cover open");
    for (const i32 others : {0, 1}) { // alarms that stay
        if (others) sim_Panel("input CAR_FAULT 1");
        for (const u8 on : {1, 0}) {
            open_Pages();
            Screen.Conf_Unlocked = 1;
            edit(run<ctrl_Conf_Security>, 0);
            get_Keycode = poll_Operator;
            pause(1000);
            EXPECT_EQ(on, McState.Sec_Cover);
            EXPECT_EQ(on + others, get_Nb_Alarms_Display());
            EXPECT_EQ(!on, McState.Sec_Clear);
        }
    }
    sim_Panel("input CAR_FAULT free");
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 600));
}

// A panel saved at a supply failure still hangs on its needles: its place cannot be changed, that of another program
// can.
TEST_F(Machine, ASavedPanelKeepsItsNeedles) {
    ALIM_FAULT_Ctrl = 1;
    set_RunBattery_With(1);
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 7; }, 60));
    sim_Panel("supply fault");
    ASSERT_TRUE(wait([] { return is_Idle() && get_SavedPanel_State(); }, 60));
    sim_Panel("supply ok");
    pause(1000);
    Screen.GoRoot = 0; // the root page was shown
    for (const char* program : {"jersey", "rib"}) {
        close_DEZ_File(0);
        load(program);
        open_Pages();
        edit(run<hmi_Parametres>, 0);
        EXPECT_EQ(program == std::string("jersey"), Sample.Centered) << program;
        get_Keycode = poll_Operator;
    }
}

TEST_F(Machine, ShiftedArticlesKeepTheirNeedlesWhenThePowerIsCut) {
    load("two_fronts");
    open_Pages();
    edit(run<hmi_Parametres>, 1);
    EXPECT_EQ(Mc.NbNeedles, Sample.Offset_Center);
    close_DEZ_File(0);
    write_File(CRASH_MARKER, ""); // exists while the application runs
    init_Variables_Knit();
    EXPECT_EQ(Mc.NbNeedles, Sample.Offset_Center);
}

TEST_F(Machine, TheRackingCheckNeedsItsCalibration) {
    open_Pages();
    for (const i32 offset : {-32768, 5}) {
        const bool calibrated = offset == 5;
        Racking.Checking_Offset = offset;
        Screen.Comment.Text[0] = 0;
        edit(run<ctrl_Const_NeedleBed>, 0);
        EXPECT_EQ(calibrated, Racking.Check_Enable);
        EXPECT_EQ(calibrated ? "" : comment_Text(TXT_CHANGE_NOT_POSSIBLE), Screen.Comment.Text);
        EXPECT_EQ(!calibrated, look(run<ctrl_Const_NeedleBed>)[1].find("-") != std::string::npos);
    }
}

TEST_F(Machine, AMistypedBedOfTwelveNeedlesLeavesTheTorqueAlone) {
    open_Pages();
    Screen.Conf_Unlocked = 1;
    const i32 torque = Comb.Torque.Value;
    get_Int_Value_FromHMI = [](i32, i32* needles, i32, i32) {
        *needles = 12;
        return 1;
    };
    edit(run<ctrl_Conf_NeedleBed>, 1);
    EXPECT_EQ(12, Mc.NbNeedles);
    EXPECT_EQ(torque, Comb.Torque.Value);
}

// Else the next piece would be knitted beside its needles.
TEST_F(Machine, AnotherSelectionOffsetNeedsTheCounterAdjustedAgain) {
    open_Pages();
    Screen.Conf_Unlocked = 1;
    ASSERT_TRUE(Cnt.Adjusted);
    edit(run<ctrl_Conf_Selectors>, 1); // a time
    EXPECT_TRUE(Cnt.Adjusted);
    edit(run<ctrl_Conf_Selectors>, Cnt.ID_Cnt == SEL_COUNT_F ? 3 : 4);
    EXPECT_FALSE(Cnt.Adjusted);
}

// A mistyped value limits another setting, with a restart before it is mended: the other one is as before.
TEST_F(Machine, AMistypedLimitLowersNothingForGood) {
    open_Pages();
    static i32 typed;
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) {
        std::swap(*value, typed); // the next time it types the old value
        return 1;
    };
    const struct {
        u16 (*Page)();
        size_t Line;
        i32 Wrong;
        void (*Read)();
        i32 (*Limited)();
    } CASES[] = {
        {run<ctrl_Conf_TkDw_Up>, 3, 2, read<init_Variables_TkDw_Up>,
         []() -> i32 { return get_TkDw_Up_Opening(); }},
        {run<ctrl_Conf_NeedleBed>, 1, 1350, read<init_Variables_NeedleBed, init_Variables_Comb>,
         []() -> i32 { return Comb.Torque.Value; }},
    };
    for (const auto& c : CASES) {
        const i32 before = c.Limited();
        typed = c.Wrong;
        for (const bool mended : {false, true}) {
            Screen.Conf_Unlocked = 1;
            edit(c.Page, c.Line);
            c.Read();
            EXPECT_EQ(mended, c.Limited() == before) << c.Wrong;
        }
    }
}

// The operator tries offsets: the last one is kept when he has seen that it is right.
TEST_F(Machine, ARackingOffsetIsKeptOnceItIsRight) {
    open_Pages();
    may_Notice = "RACK_MOT is driven against its stop";
    get_Keycode = press_Slowly;
    static std::deque<i32> typed;
    static bool stops;
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) {
        if (typed.empty()) return 0;
        if (stops) sim_Panel("press STOP");
        *value = typed.front();
        typed.pop_front();
        return 1;
    };
    const i16 out_Of_Reach = static_cast<i16>(-Racking.Pos_Max * Racking.Mot_Steps / Racking.Mot_Mm);
    const struct {
        const char* Name;
        i16 Before;
        std::deque<i32> Typed;
        std::deque<u16> Answers; // the bed may move; is the racking right? or an alarm
        bool Stops;
        i16 Kept;
    } CASES[] = {
        {"the second is right", 0, {200, 300}, {KEY_OK, KEY_ESC, KEY_OK}, false, 300},
        {"none is right", 7, {300}, {KEY_OK, KEY_ESC}, false, 7},
        {"it is out of reach", 7, {out_Of_Reach}, {KEY_OK, KEY_OK}, false, 7},
        {"the old one is out of reach", out_Of_Reach, {300}, {KEY_OK, KEY_OK, KEY_OK}, false, 300},
        {"the bed is stopped", 7, {300}, {KEY_OK, KEY_OK, KEY_OK}, true, 7},
    };
    for (const auto& c : CASES) {
        Racking.Offset = c.Before;
        const T_Setting stored[] = {{"Offset", &Racking.Offset}};
        write_Settings({"Racking", "Const"}, stored);
        typed = c.Typed;
        stops = c.Stops;
        keys_Pressed = c.Answers;
        keys_Pressed.push_front(KEY_F1);
        ctrl_Const_Racking();
        EXPECT_TRUE(typed.empty()) << c.Name;
        EXPECT_TRUE(keys_Pressed.empty()) << c.Name;
        EXPECT_EQ(c.Kept, Racking.Offset) << c.Name;
        init_Variables_Racking();
        EXPECT_EQ(c.Kept, Racking.Offset) << c.Name << ", after the next start";
    }
}

// The number of rows before a stop is kept while the function is off. A speed above the motor's limit is refused.
TEST_F(Machine, PagesWithRulesOfTheirOwn) {
    open_Pages();
    Screen.Conf_Unlocked = 1;
    for (const i32 rows : {12, -12, 12}) {
        StopAndRestart.NbRowToWait = static_cast<i16>(rows);
        edit(run<hmi_Parametres>, 12);
        StopAndRestart.NbRowToWait = 0;
        init_Variables_Security(); // from config.txt
        EXPECT_EQ(-rows, StopAndRestart.NbRowToWait);
    }
    StopAndRestart.NbRowToWait = 0;
    edit(run<hmi_Parametres>, 12);
    EXPECT_EQ(-1, StopAndRestart.NbRowToWait);
    for (const i32 fitted : {0, 1}) {
        edit(run<ctrl_Conf_Comb>, 0);
        EXPECT_EQ(fitted, Comb.Enable);
    }

    restart_Asked = 1; // asked for by another page
    edit(run<ctrl_Conf_YarnGuides>, 16);
    EXPECT_EQ(1, restart_Asked);

    static const char* typed;
    const auto usual = std::exchange(
        get_String_Value_FromHMI,
        +[](i32, char* text, i32, u8, u8) -> i32 { return strcpy(text, typed) != nullptr; });
    const struct {
        size_t Line;
        const char* Typed;
        i16 Start_1, Start_2;
    } cut_Zones[] = {{9, "10 5", 10, 0},
                     {10, "12 4", 10, 0},
                     {10, "20 4", 10, 20},
                     {9, "17 4", 10, 20},
                     {9, "0 0", 0, 20}};
    Comb.With = 0; // this comb allows no cut needles
    for (const auto& zone : cut_Zones) {
        typed = zone.Typed;
        edit(run<hmi_Parametres>, zone.Line);
        EXPECT_EQ(zone.Start_1, Sample.Cut_Start_1) << typed;
        EXPECT_EQ(zone.Start_2, Sample.Cut_Start_2) << typed;
    }
    Comb.With = 1;
    Sample.Cut_Start_2 = 0;
    get_String_Value_FromHMI = usual;

    load("rib");
    edit(run<ctrl_Const_Racking>, 2);
    ASSERT_EQ(1u, RackingCorrections.size()); // a correction of this program will be kept
    EXPECT_EQ(1, RackingCorrections[0].Number);

    for (u16 factor : {180, 250}) {
        Car_Speed.Vel_Max = 120;
        update_Components_ConfigFile(CAR_MOT, "Const", IDP::Vel_Num, &factor);
        edit(run<ctrl_Conf_Carriage>, 0);
        EXPECT_EQ(factor == 180 ? 160 : 120, Car_Speed.Vel_Max);
    }
}

// A lower maximum speed takes effect at once, in loaded and generated programs too.
TEST_F(Machine, ATopSpeedHoldsAtOnce) {
    Car_Speed.Standard.Value = Adapt.Std_Params.Speed[0].Value = 110;
    Car_Speed.Vel_Max = 45;
    update_Variables_Carriage();
    EXPECT_EQ(45, Adapt.Std_Params.Speed[0].Max);
    EXPECT_EQ(45, Adapt.Std_Params.Speed[0].Value);
    knit("jersey");
    i32 fastest = 0;
    EXPECT_TRUE(wait(
        [&] {
            fastest = std::max(fastest, std::abs(sim_Carriage_Speed()));
            return is_Idle();
        },
        1200));
    EXPECT_GT(fastest, 40);
    EXPECT_LE(fastest, 46);
}

// The left alignment of a system may be negative, and so may the distance of its end move.
TEST_F(Machine, AnEndMoveMayBeNegative) {
    open_Pages();
    Stitch.EndOfCourse_0 = 1;
    System.Align[0] = static_cast<i16>(-10 * Cnt.Half_Needle);
    for (const char* distance : {": 247", ": -10"}) {
        Screen.Conf_Unlocked = 1;
        edit(run<ctrl_Conf_Stitch>, 8);
        init_Variables_Stitch();
        EXPECT_NE(std::string::npos, look(run<ctrl_Conf_Stitch>)[8].find(distance)) << shown[8];
    }
}

// The load-up keeps the same needles free with outputs, which store needles, and with motors, which store millimetres.
TEST_F(Machine, TheLoadUpKeepsItsDistanceWhenItChangesItsKind) {
    open_Pages();
    ASSERT_FALSE(LoadUp.With_Motor);
    for (i32 change = 1; change <= 4; change++) {
        Screen.Conf_Unlocked = 1;
        edit(run<ctrl_Conf_LoadUp>, 0);
        init_Variables_LoadUp();
        EXPECT_EQ(change % 2, LoadUp.With_Motor);
        EXPECT_EQ(Mc.Gauge, LoadUp.Disable_Cnt / Cnt.Per_Needle) << change;
    }
}

// A higher limit of the stitch motors holds in generated programs, too.
TEST_F(Machine, AWiderStitchRangeHoldsAtOnce) {
    open_Pages();
    Screen.Conf_Unlocked = 1;
    edit(run<ctrl_Conf_Stitch>, 6);
    PressOn.Interlock.Stitch = 800;
    set_FloatParam_PressOn();
    EXPECT_EQ(800, Adapt.Std_Params.Stitch[0].Value);
}

// A correction of the operating times also moves the next greasing.
TEST_F(Machine, OperatingTimesAreCorrected) {
    open_Pages();
    static i32 entered;
    get_Int_Value_FromHMI = [](i32 comment, i32* value, i32 min, i32 max) {
        EXPECT_EQ(comment == 94 ? 800 : 0, min);
        EXPECT_EQ(comment == 94 ? 1240 : 840, max);
        *value = entered;
        return 1;
    };
    get_Keycode = press_Slowly;
    for (const u16 answer : {KEY_ESC, KEY_OK}) {
        Screen.Conf_Unlocked = 1;
        McState.Stat_TurnOn = 1200 * 3600;
        McState.Stat_CarMove = 800 * 3600;
        McState.Stat_Modif_Nb = McState.Stat_Modif_CarMove = 0;
        Greasing.Next = 5;
        entered = 790;
        keys_Pressed = {'2', KEY_F1, KEY_ESC, answer};
        EXPECT_EQ(KEY_ESC, ctrl_TimeStat_Modify(1200, 800));
        const bool done = answer == KEY_OK;
        EXPECT_EQ(done ? 790 * 3600 : 800 * 3600, McState.Stat_CarMove);
        EXPECT_EQ(done ? 36000 : 0, McState.Stat_Modif_CarMove);
        EXPECT_EQ(done, McState.Stat_Modif_Nb);
        EXPECT_EQ(done ? 0 : 5, Greasing.Next);
        EXPECT_EQ(0, Screen.Conf_Unlocked);
    }
}

TEST_F(Machine, AComponentMovesOnItsBoard) {
    open_Pages();
    Screen.Conf_Unlocked = 1;
    get_Keycode = press_Slowly;
    keys_Pressed = {'2', KEY_F1, '4', KEY_F1, '5', KEY_F1, KEY_ESC, KEY_ESC};
    u8 restart = 0;
    EXPECT_EQ(KEY_ESC, hmi_Conf_Components(&restart));
    EXPECT_EQ(1, restart);
    u8 number = 0, invert = 0;
    const T_Setting place[] = {{"ID_Si", &number}}, conf[] = {{"Invert", &invert}};
    std::vector<const char*> declared;
    for (const char* name : COMPONENTS_TABLE_Names)
        if (::read_Settings({"Components", name}, place) == 0) declared.push_back(name);
    ::read_Settings({"Components", declared[1]}, place);
    ::read_Settings({"Components", declared[1], "Conf"}, conf);
    EXPECT_EQ(255, number);
    EXPECT_EQ(1, invert);
}
