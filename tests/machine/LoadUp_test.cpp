// The load-up presses on the fabric, keeps clear of the yarn guides, and stops the machine when the fabric piles up.
#include "carriage/Calibration.h"
#include "devices/fabric/LoadUp.h"
#include "devices/hmi_Manual.h"
#include "machine/Machine_Fixture.h"
#include "program/Image.h"
#include "program/Save.h"
#include "program/Writer.h"
#include "screens/InterfacesInternal.h"
#include <regex>

// One run of the LoadUpRun tests. SetUp writes Move and Setting into the configuration before the
// machine starts; an empty Setting leaves everything else in it as it is, and Value is then not
// used.
struct T_LoadUpRun {
    std::string Machine, Program;
    bool Move = false;        // the setting that switches the feet for each guide
    std::string Setting = ""; // another one that is not the usual one
    i32 Value = 0;
};
// GoogleTest calls this to show the parameter of a failed test. Move and Value are not printed, so
// the two runs of "intarsia" look alike here and differ only in their index.
void PrintTo(const T_LoadUpRun& run, std::ostream* out) {
    *out << run.Machine << ' ' << run.Program << ' ' << run.Setting;
}

class LoadUpRun : public Machine, public testing::WithParamInterface<T_LoadUpRun> {
  protected:
    // Static, because the handler in SetUp is a lambda without captures and can only reach
    // variables that outlive the call.
    static inline std::vector<i32> alarms; // texts
    // Text of the one alarm that a stop by the cover may raise; goes_on_after_a_stop_anywhere
    // accepts no other.
    static constexpr i32 COVER = 11;

    // The order matters: the machine is chosen first, then its configuration file is edited, and
    // only then does Machine::SetUp start with these values. The alarm handler is in place before
    // knitting begins, so that an alarm in the first row is recorded too.
    void SetUp() override {
        ASSERT_EQ(0, change_Machine(GetParam().Machine));
        const char path[] = "/home/user/save/config/config.txt";
        // Sets Move from 0 to 1 wherever Enable="1" stands right before it; entries that are
        // switched off stay as they are. In the replacement, $01 is the first group and the last 1
        // is the new digit. "$11" would be read as group 11.
        if (GetParam().Move)
            write_File(path,
                       std::regex_replace(read_File(path), std::regex("( Enable=\"1\" Move=\")0"), "$011"));
        // Replaces the digits after each occurrence of the setting and leaves the closing quote
        // alone: with Up_NbSteps and 50, the text becomes Up_NbSteps="50 and the old quote
        // follows.
        if (const std::string setting = GetParam().Setting; !setting.empty())
            write_File(path, std::regex_replace(read_File(path), std::regex(setting + "=\"\\d+"),
                                                setting + "=\"" + std::to_string(GetParam().Value)));
        Machine::SetUp();
        // Fails if the expression above matched nothing, or if the file already had Move set for a
        // run that wants it off.
        ASSERT_EQ(GetParam().Move, LoadUp.Move);
        disp_Alarm = [](i32 number) { alarms.push_back(number); };
        knit(GetParam().Program);
    }
    // The outputs to watch on this machine: the two motors if the load-up has them, otherwise the
    // two switched commands. Valid only after SetUp, which fills LoadUp.
    static std::vector<u16> feet() {
        return LoadUp.With_Motor ? std::vector<u16>{LOAD_UP_MOT_CMD_0, LOAD_UP_MOT_CMD_1}
                                 : std::vector<u16>{LOAD_UP_CMD_R, LOAD_UP_CMD_L};
    }
    // Counts each switching to a level above 0, among the outputs as well as the motor moves of
    // all simulated passes. The levels 30, 0, 25, 0 count as 2; going from 30 straight to 25 would
    // count as 2 as well.
    static i32 times_Down(u16 foot) {
        i32 times = 0;
        for (const Sim_Pass& pass : sim_Passes())
            for (const auto* list : {&pass.outputs, &pass.moves})
                for (const Sim_Switching& to : *list) times += to.id == foot && to.level > 0;
        return times;
    }
};

// A load-up that never came down would raise no alarm either, so each foot must also have gone
// down at least six times.
TEST_P(LoadUpRun, works_in_a_whole_piece_without_an_alarm) {
    ASSERT_TRUE(wait(is_Idle, 4000)) << Work.Nb_Pass;
    EXPECT_EQ(std::vector<i32>{}, alarms);
    for (u16 foot : feet()) EXPECT_LT(5, times_Down(foot)) << get_Component_Name(foot);
}
// The cover stops the carriage at several delays, so that the feet are caught in different places
// of a row. After each stop the knitting must get more than four passes beyond the count taken
// before it, unless the piece ends first.
TEST_P(LoadUpRun, goes_on_after_a_stop_anywhere) {
    for (i32 moment : {0, 400, 800, 1300, 1700, 2300}) {
        SCOPED_TRACE(moment);
        const i32 pass = Work.Nb_Pass;
        if (is_Idle()) break; // a short piece
        pause(moment);
        sim_Panel("cover open");
        ASSERT_TRUE(wait(stands, 10));
        sim_Panel("cover closed");
        // The alarm has to be gone from the display before AUTO is pressed.
        ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() == 0; }, 10));
        press_Auto();
        ASSERT_TRUE(wait([&] { return Work.Nb_Pass > pass + 4 || is_Idle(); }, 60));
    }
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
    for (i32 alarm : alarms) EXPECT_EQ(COVER, alarm);
}
// The third value is Move; the last two name a setting and the number written for it. Each machine
// is thus tried with its usual settings or with a single deviation from them.
INSTANTIATE_TEST_SUITE_P(
    All, LoadUpRun,
    testing::Values(T_LoadUpRun{"", "intarsia"}, T_LoadUpRun{"", "intarsia", true},
                    T_LoadUpRun{"", "stripes", true}, T_LoadUpRun{"", "two_fronts", true},
                    T_LoadUpRun{"three_systems", "stripes"}, T_LoadUpRun{"three_systems", "rib"},
                    T_LoadUpRun{"three_systems", "two_backs"},
                    T_LoadUpRun{"three_systems", "two_backs", false, "Disable_Length", 0},
                    T_LoadUpRun{"three_systems", "stripes", false, "Up_NbSteps", 50},
                    T_LoadUpRun{"weaving_guides", "stripes"}, T_LoadUpRun{"weaving_guides", "stripes", true},
                    T_LoadUpRun{"solenoid_guides", "stripes", true}));

// ---- Places that the program gives

class LoadUpProgram : public Machine {
  protected:
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("three_systems"));
        Machine::SetUp();
    }
    // High byte first, the same order in which add_Places reads the length of the parameters. Bits
    // above the lower 16 are dropped: 0xFFF5 becomes FF, F5.
    static void put_Word(std::vector<u8>& bytes, i32 word) {
        bytes.push_back(static_cast<u8>(word >> 8));
        bytes.push_back(static_cast<u8>(word));
    }
    // A block for the motor behind this number of systems: down over needles 10 to 40 and 60 to 90.
    static void put_Block(std::vector<u8>& bytes, i32 systems, i32 up, bool left) {
        // The first word tells the motors apart: 0xFFF5 for one system, 0xFFF4 for two.
        for (i32 word : {0xFFF6 - systems, 4, 4}) put_Word(bytes, word);
        // For a step to the left the needles are written as 10, 40, 60, 90, otherwise mirrored as
        // 90, 60, 40, 10. The values keep their order, so the foot goes 30, up, 25, up in both
        // directions.
        for (const auto& [needle, value] : {std::pair{10, 30}, {40, up}, {60, 25}, {90, up}}) {
            put_Word(bytes, left ? needle : 100 - needle);
            put_Word(bytes, value);
        }
    }
    // Loads the program and adds a parameter for the load-up, and a block for each motor to every pass.
    static void add_Places(const std::string& program) {
        load(program);
        // The positions from read_Step and ModDefParams refer to the original bytes. These stay
        // unchanged while the longer program grows beside them; inserting in place would shift
        // every later position.
        const std::vector<u8> file(DEZ.Data, DEZ.Data + DEZ.Length);
        std::vector<u8> longer;
        i32 taken = 0;
        // Appends what has not been copied yet, up to pos, and remembers pos. Calls must come with
        // rising positions, since a smaller one would give a reversed range.
        const auto copy_to = [&](i32 pos) {
            longer.insert(longer.end(), file.begin() + taken, file.begin() + pos);
            taken = pos;
        };
        // Stands in the blocks instead of a fixed height and refers to the parameter added below.
        // It depends on the number of parameters before the addition: with 3 of them it is 35533.
        const i32 reference = 35536 - ModDefParams.Nb;
        // Byte 0xFF ends the sequence. Each round skips two bytes and reads steps until read_Step
        // returns something other than 1; the Next of that last step is where the following round
        // begins.
        for (i32 pos = Sample.Data[0].Seq.DEZ_Pos; file[pos] != 0xFF;) {
            T_Step step;
            for (pos += 2; read_Step(pos, &step) == 1; pos = step.Next) {
                // Copies the step itself first, so that the new blocks land directly behind a step
                // to the left or right. Steps of other kinds are only copied.
                copy_to(step.Next);
                if (step.Kind != STEP_LEFT && step.Kind != STEP_RIGHT) continue;
                for (i32 systems : {1, 2}) put_Block(longer, systems, reference, step.Kind == STEP_LEFT);
            }
            pos = step.Next;
        }
        const i32 params = ModDefParams.DEZ_Pos, length = file[params] << 8 | file[params + 1];
        Init_DEZBuffer();
        // Only the bytes from here on belong to the new parameter. Their number is added to the
        // length of the section, and they are appended at its end.
        const i32 start = DEZBufferInd;
        AddDEZDefParam(9, "Load-up", 0, 100, 0, 1);
        copy_to(params);
        // Length and count are both replaced, and the four old bytes are skipped. With a length of
        // 50, 3 parameters and a new entry of 20 bytes, the words become 70 and 4. The old entries
        // follow, then the new one, then the rest of the file.
        put_Word(longer, length + DEZBufferInd - start);
        put_Word(longer, ModDefParams.Nb + 1);
        taken += 4;
        copy_to(params + 2 + length);
        longer.insert(longer.end(), DEZBuffer + start, DEZBuffer + DEZBufferInd);
        copy_to(static_cast<i32>(file.size()));
        close_DEZ_File(0);
        write_File(WORK_DIR "places.dez", std::string(longer.begin(), longer.end()));
    }
};

TEST_F(LoadUpProgram, knits_a_piece) {
    // Keeps the last alarm, and 0 means that none came. Atomic, so that the handler may run in
    // another thread than the test.
    static Atomic<i32> alarm;
    disp_Alarm = [](i32 number) { alarm = number; };
    add_Places("stripes");
    knit("places");
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(0, alarm);
    EXPECT_EQ(1, Work.Pieces_Done);
    for (u16 motor : {LOAD_UP_MOT_CMD_0, LOAD_UP_MOT_CMD_1}) {
        // The four moves must follow each other without a gap, but others may come before and
        // after. The 0 is the height that the parameter gives, so this also proves that the
        // reference in the blocks is resolved.
        const std::vector<i32> moves = moves_of(motor), wanted = {30, 0, 25, 0};
        EXPECT_NE(moves.end(), std::search(moves.begin(), moves.end(), wanted.begin(), wanted.end()));
    }
}

// ---- Faults

struct T_Trouble {
    // Happens is a line for the simulated panel.
    std::string Machine, Happens;
    i32 Alarm; // its text; 0: any that names the motor
};
void PrintTo(const T_Trouble& trouble, std::ostream* out) { *out << trouble.Happens; }

using LoadUpTrouble = OnMachine<T_Trouble>;
// A fault in the middle of the knitting must raise an alarm and bring the carriage to rest. Once
// it is mended, the same piece must be finished.
TEST_P(LoadUpTrouble, stops_and_goes_on) {
    static std::vector<i32> alarms;
    disp_Alarm = [](i32 number) { alarms.push_back(number); };
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    sim_Panel(GetParam().Happens);
    ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 20));
    EXPECT_TRUE(wait(stands, 5));
    // Only the first alarm counts, as others may follow from it. For the expected 0, the handler
    // must have recorded no text number although an alarm is on display.
    EXPECT_EQ(GetParam().Alarm, alarms.empty() ? 0 : alarms[0]);
    sim_Panel("mend");
    // One confirmation need not be enough, so confirming and AUTO are tried up to three times,
    // until the carriage is in automatic mode.
    for (i32 i = 0; i < 3 && McState.CarMode != CAR_MODE_AUTO; i++) {
        reset_AlarmConfirmation();
        press_Auto();
    }
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(All, LoadUpTrouble,
                         testing::Values(T_Trouble{"", "input LOAD_UP_SEC_R 1", 26},
                                         T_Trouble{"", "input LOAD_UP_SEC_L 1", 27},
                                         T_Trouble{"three_systems", "input LOAD_UP_MOT_SEC_0 1", 80},
                                         T_Trouble{"three_systems", "input LOAD_UP_MOT_SEC_1 1", 81},
                                         T_Trouble{"three_systems", "fail LOAD_UP_MOT_CMD_0 128 1", 0}));

// ---- Without power a foot stays down while the carriage comes to rest, maybe over a guide. The simulated machine
// notices a foot that runs into a guide.

class LoadUpCutOff : public LoadUpProgram {
  protected:
    // An emergency stop in the next row, so many milliseconds after its begin. brief: the power is back before the
    // carriage stands, which may still pass a place where the row moves a foot.
    static void cut_Off(i32 moment, bool brief = false) {
        // Waiting for the count to change makes the moment start at the begin of a row, wherever
        // the caller is in the present one.
        const i32 pass = Work.Nb_Pass;
        ASSERT_TRUE(wait([=] { return Work.Nb_Pass != pass; }, 60));
        pause(moment);
        sim_Panel("press STOP");
        if (brief)
            pause(30);
        else
            ASSERT_TRUE(wait(stands, 5));
        sim_Panel("release STOP");
        // After a brief cut the carriage may still be rolling when the power returns. The alarm is
        // confirmed only when the power is on and the carriage stands.
        ASSERT_TRUE(wait([] { return ErrState.Power_On != 0 && stands(); }, 5));
        reset_AlarmConfirmation();
    }
};
TEST_F(LoadUpCutOff, is_up_before_the_carriage_goes_on) {
    knit("stripes", 2);
    for (i32 moment = 600; moment < 720; moment += 3) {
        // The odd step of 3 ms makes the two kinds of cut alternate: 600 is long, 603 brief, 606
        // long. The next call waits for a new pass, which comes only if the carriage has gone on
        // after this one.
        cut_Off(moment, moment % 2);
        press_Auto();
    }
}
// The second press comes while the foot is on its way. AUTO, pressed with MAN, doesn't turn the rollers.
TEST_F(LoadUpCutOff, is_up_before_the_carriage_goes_on_when_MAN_is_tapped_and_pressed_again_with_AUTO) {
    // Slows the motors down. The second press comes only about 16 ms after the first, and the foot
    // must still be moving then.
    LoadUp.Vel = 500;
    knit("stripes", 2);
    for (i32 moment = 600; moment < 720; moment += 6) {
        cut_Off(moment);
        for (const char* touch : {"press MAN", "release MAN", "press MAN", "press AUTO"}) {
            sim_Panel(touch);
            sleep_ms(8);
        }
        EXPECT_EQ(0, TkDw_Up.Tir_On);
        EXPECT_TRUE(wait([] { return McState.CarMode == CAR_MODE_AUTO; }, 30));
        sim_Panel("release AUTO");
        sim_Panel("release MAN");
    }
}
struct T_Fault {
    const char *Happens, *Alarm; // Alarm: part of the line
};
void PrintTo(const T_Fault& fault, std::ostream* out) { *out << fault.Happens; }
class LoadUpCutOffFault : public LoadUpCutOff, public testing::WithParamInterface<T_Fault> {};
TEST_P(LoadUpCutOffFault, keeps_the_carriage_standing_and_is_named_by_an_alarm) {
    knit("stripes");
    cut_Off(650);
    sim_Panel(GetParam().Happens);
    sim_Panel("press MAN");
    // Ends at whichever comes first, the alarm or a movement of the carriage. The speed checked
    // next tells which it was.
    EXPECT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0 || sim_Carriage_Speed() != 0; }, 10));
    EXPECT_EQ(0, sim_Carriage_Speed());
    EXPECT_NE(std::string::npos, std::string(Screen.Alarm.Text).find(GetParam().Alarm)) << Screen.Alarm.Text;
    mend_And_Finish();
}
INSTANTIATE_TEST_SUITE_P(All, LoadUpCutOffFault,
                         testing::Values(T_Fault{"silent LOAD_UP_MOT_CMD_0", "(78)"},
                                         T_Fault{"fail LOAD_UP_MOT_CMD_1 128 1", "(53)"},
                                         T_Fault{"fail LOAD_UP_MOT_CMD_0 129 1", "(58)"}));

// A slow foot needs longer to rise, so it must start earlier before a guide. Waiting for the end
// is enough of a check, because the simulated machine notices a collision.
TEST_F(LoadUpProgram, leaves_the_guides_in_time_at_its_lowest_speed) {
    LoadUp.Vel = 500;
    knit("stripes");
    EXPECT_TRUE(wait(is_Idle, 600));
}

// The operator switches the load-up off while the carriage stands in a row.
using LoadUpOff = OnMachine<std::string>;
TEST_P(LoadUpOff, goes_up_when_it_is_switched_off_in_a_row) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8 && sim_Carriage_Speed() > 50; }, 60));
    stop_Row();
    // The motors and the load-up as a whole have separate switches. Both are cleared, as the test
    // runs on machines with and without motors.
    for (T_LoadUpMot& motor : LoadUp.Mot) motor.Enable = 0;
    LoadUp.Enable = 0;
    const i32 pass = Work.Nb_Pass;
    press_Auto();
    ASSERT_TRUE(wait([=] { return Work.Nb_Pass > pass + 4; }, 60));
    for (const u16 output : {LOAD_UP_CMD_R, LOAD_UP_CMD_L}) EXPECT_EQ(0, sim_Output(output));
    for (const u16 motor : {LOAD_UP_MOT_CMD_0, LOAD_UP_MOT_CMD_1})
        EXPECT_EQ(LoadUp.Up_NbSteps, sim_Motor(motor));
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(All, LoadUpOff, testing::Values("", "three_systems"));

// ---- Motors driven by hand while the carriage stands in a row

class LoadUpByHand : public Machine {
  protected:
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("three_systems"));
        Machine::SetUp();
    }
    // Stops in a row while the first motor is down, or after it has gone up.
    static void stop_Row(bool down) {
        const auto is_Down = [] { return sim_Motor(LOAD_UP_MOT_CMD_0) > 0; };
        const i32 pass = Work.Nb_Pass;
        // Waits for a foot that is up, then for a new descent, and then for the state asked for.
        // With down = false the stop thus comes right after a rise, and not just anywhere in a row
        // without load-up.
        ASSERT_TRUE(wait([=] { return Work.Nb_Pass > pass + 8 && !is_Down(); }, 60));
        ASSERT_TRUE(wait(is_Down, 60));
        ASSERT_TRUE(wait([=] { return is_Down() == down; }, 60));
        Machine::stop_Row();
    }
};

// The operator gives a run up because of a motor, and switches this motor off. Its foot stands down: the next run would
// take it into the yarn guides.
class LoadUpLeftDown : public LoadUpByHand {
  protected:
    void SetUp() override {
        LoadUpByHand::SetUp();
        knit("stripes");
        stop_Row(true);
        ctrl_Run_Stop();
        ASSERT_TRUE(wait(is_Idle, 60));
        work_Run_End(RUN_KNIT);
        LoadUp.Mot[0].Enable = 0;
        // The tests of this class mean nothing if the end of the run has already lifted the foot.
        ASSERT_LT(0, sim_Motor(LOAD_UP_MOT_CMD_0));
    }
};
TEST_F(LoadUpLeftDown, goes_up_before_the_next_run_although_its_motor_is_switched_off) {
    // The motor must already be up when this call returns, not only some time during the run.
    knit_Loaded(1);
    EXPECT_EQ(0, sim_Motor(LOAD_UP_MOT_CMD_0));
    EXPECT_TRUE(wait(is_Idle, 600));
}
TEST_F(LoadUpLeftDown, lets_the_carriage_move_only_when_the_operator_agrees_if_its_motor_fails) {
    may_Notice = "LOAD_UP_MOT_CMD_0 "; // is still down when the operator lets the carriage go
    sim_Panel("fail LOAD_UP_MOT_CMD_0 128 9");
    static std::string question;
    // Passes the keys of the operator on, except the first one given while an alarm text is shown:
    // the text is kept, and ESC refuses instead. The carriage must then stay without its
    // initialisation.
    get_Keycode = []() -> u16 {
        const u16 key = poll_Operator();
        if (key == KEY_NONE || !Screen.Alarm.Text[0] || !question.empty()) return key;
        question = Screen.Alarm.Text;
        return KEY_ESC;
    };
    EXPECT_NE(0, ctrl_Init_Carriage());
    EXPECT_NE(std::string::npos, question.find(LoadUp.Mot[0].Name)) << question;
    EXPECT_EQ(0, sim_Input(CAR_INIT));
    get_Keycode = poll_Operator;
    sim_Panel("operator on");
    EXPECT_EQ(0, ctrl_Init_Carriage());
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}

// The motors return to where the row needs them, with the page still open or closed.
TEST_F(LoadUpByHand, a_row_goes_on_as_it_was) {
    knit("stripes", 2);
    for (const bool down : {false, true}) {
        SCOPED_TRACE(down);
        stop_Row(down);
        const i32 place = sim_Motor(LOAD_UP_MOT_CMD_0);
        EXPECT_EQ(down, place > 0);
        static i32 polls, driven, after;
        // Static variables keep their values, so the count has to start again for the second
        // round.
        polls = 0;
        // One call takes about 10 ms. F2 comes at call 20, and at 40 the motor must be down and
        // MAN is pressed. At 60 it must be back in its place, and MAN is released. A second F2 at
        // 100 and ESC at 140 leave it up with the page closed.
        get_Keycode = []() -> u16 {
            sleep_ms(10);
            if (++polls == 20) return KEY_F2;
            if (polls == 40) driven = sim_Motor(LOAD_UP_MOT_CMD_0);
            if (polls == 40) sim_Panel("press MAN");
            if (polls == 60) after = sim_Motor(LOAD_UP_MOT_CMD_0);
            if (polls == 60) sim_Panel("release MAN");
            if (polls == 100) return KEY_F2;
            return polls == 140 ? u16{KEY_ESC} : u16{KEY_NONE};
        };
        EXPECT_EQ(KEY_ESC, hmi_Control_LoadUp_Mot());
        get_Keycode = poll_Operator;
        EXPECT_EQ(LoadUp.Down_NbSteps, driven);
        EXPECT_EQ(place, after);
        pause(200);
        EXPECT_EQ(LoadUp.Up_NbSteps, sim_Motor(LOAD_UP_MOT_CMD_0));
        sim_Panel("press MAN");
        // As soon as the carriage moves, the motor must already be where the row had it; arriving
        // later would be too late for the guides.
        EXPECT_TRUE(wait([] { return sim_Carriage_Speed() != 0; }, 5));
        EXPECT_EQ(place, sim_Motor(LOAD_UP_MOT_CMD_0));
        sim_Panel("release MAN");
        EXPECT_TRUE(wait(stands, 5));
        press_Auto();
    }
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(2, Work.Pieces_Done);
}

TEST_F(LoadUpByHand, does_not_move_before_the_carriage_has_come_to_rest) {
    knit("stripes");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8 && sim_Motor(LOAD_UP_MOT_CMD_0) > 0; }, 60));
    ASSERT_TRUE(wait([] { return sim_Motor(LOAD_UP_MOT_CMD_0) == 0; }, 60));
    static i32 polls, rolls, lowest;
    polls = rolls = lowest = 0;
    // AUTO at the tenth call stops the carriage. While it is still rolling out, every second call
    // presses F2, which must not move the motor; ESC follows when it has come to rest. Larger
    // positions are further down, so the maximum is the lowest place reached.
    get_Keycode = []() -> u16 {
        sleep_ms(10);
        if (++polls == 10) sim_Panel("press AUTO");
        lowest = std::max(lowest, sim_Motor(LOAD_UP_MOT_CMD_0));
        if (polls < 10 || polls % 2 || McState.CarMode != CAR_MODE_STOP) return KEY_NONE;
        if (McState.CarMvt != CAR_MVT_STOPPING) return KEY_ESC;
        rolls++;
        return KEY_F2;
    };
    EXPECT_EQ(KEY_ESC, hmi_Control_LoadUp_Mot());
    // Without a single F2 during the rolling out, the test would pass without having tried
    // anything.
    EXPECT_LT(0, rolls);
    EXPECT_EQ(0, lowest);
}

TEST_F(LoadUpByHand, goes_back_at_the_second_try) {
    knit("stripes");
    stop_Row(true);
    keys_Pressed = {KEY_F2};
    get_Keycode = press_Slowly;
    EXPECT_EQ(KEY_ESC, hmi_Control_LoadUp_Mot());
    get_Keycode = poll_Operator;
    pause(500);
    // The motor was moved by hand on the page and now fails to answer, so the first return to its
    // place ends in an alarm. The row has to be finished after mending.
    sim_Panel("silent LOAD_UP_MOT_CMD_0");
    sim_Panel("press MAN");
    EXPECT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 10));
    mend_And_Finish();
}

// The operator switches the motor off, but its foot is still in the way of the guides.
TEST_F(LoadUpByHand, a_row_goes_on_after_the_foot_of_a_broken_motor_has_been_lifted_by_hand) {
    knit("stripes");
    stop_Row(true);
    const auto is_Refused =
        [] { // MAN is held until the carriage has left the place where it stood, or an alarm comes
            reset_AlarmConfirmation();
            const i32 from = sim_Carriage();
            sim_Panel("press MAN");
            wait([=] { return get_Nb_Alarms_Display() > 0 || std::abs(sim_Carriage() - from) > 100; }, 20);
            sim_Panel("release MAN");
            EXPECT_TRUE(wait(stands, 5));
            return get_Nb_Alarms_Display() > 0;
        };
    sim_Panel("fail LOAD_UP_MOT_CMD_0 128 999");
    // While the foot need not move, MAN still takes the carriage a little further. This repeats,
    // ten times at most, until the broken motor is needed and the carriage is refused.
    for (i32 i = 0; i < 10 && !is_Refused();) i++;
    LoadUp.Mot[0].Enable = 0;
    const i32 stopped = sim_Carriage();
    EXPECT_TRUE(is_Refused());
    EXPECT_EQ(stopped, sim_Carriage());
    // Pushes by the negated position, so the foot ends at 0: from 30 the line ends in -30. The
    // motor stays switched off, and only the place of its foot has changed.
    sim_Panel("push LOAD_UP_MOT_CMD_0 -" + std::to_string(sim_Motor(LOAD_UP_MOT_CMD_0)));
    EXPECT_FALSE(is_Refused());
    EXPECT_NE(stopped, sim_Carriage());
}
