// Random hands at the machine's buttons. Controlled by a seed, they press and release MAN, AUTO, the take-down
// buttons and the emergency stop, and open the cover, at any moment of a run or of the carriage's way home. `look`
// checks one rule:
//
//   The carriage moves slowly as long as a hand is on MAN, and by itself once another one was on AUTO for a second
//   meanwhile. Whatever stops it, a hand or a fault, has the last word: no press counts before all hands were away.
//
// Afterwards every button still works, and the piece is knitted to its end.
//
// A seed repeats itself exactly:  BUTTONS=1234 ./test debug -R Buttons;  BUTTONS=301-400 plays many.
#include "Carriage.h"
#include "Panel.h"
#include "carriage/Calibration.h"
#include "carriage/CarriageRepos.h"
#include "carriage/Restart.h"
#include "machine/Machine_Fixture.h"
#include "machine/Seeds.h"
#include "records/Fabric.h"
#include "screens/InterfacesInternal.h"
#include <cstring>
#include <random>

namespace {
std::mt19937 dice;
size_t draw(size_t below) { return dice() % below; } // the library's distributions differ

enum { MAN, AUTO, CLOSE, OPEN, STOP, COVER, NB_HANDS };
struct T_Hand {
    const char *press, *release;
    bool on = false, counts = false;
};
T_Hand hands[NB_HANDS] = {{"press MAN", "release MAN"},     {"press AUTO", "release AUTO"},
                          {"press CLOSE", "release CLOSE"}, {"press OPEN", "release OPEN"},
                          {"press STOP", "release STOP"},   {"cover open", "cover closed"}};
bool in_Run;         // else on the way home
bool by_Hand;        // repositioning: the carriage moves only while MAN is held
Atomic<bool> busy;   // the hands are at work
i64 next_Hand;       // time of the next press or release
bool troubled;       // answers get lost, or come late or twice; the supply fails, the carriage hits something
Atomic<bool> judged; // the rule is checked; the test waits for its end

void tell(const std::string& what) {
    const Sim_Access access;
    std::printf("%9.3f s  pass %3i  mode %i  %5.0f mm/s  %s\n", static_cast<double>(sim_Now()) / 1e6,
                i32{Work.Nb_Pass}, i32{McState.CarMode}, carriage_Speed(), what.c_str());
}

// ---- The check

bool lit, runs;             // the AUTO lamp is on; the carriage runs by itself
i64 both_Since, both_Until; // when MAN and AUTO began to be held together, and until when, after a second
i64 hand_Moved;             // last press of a button
double limit;               // mm/s
i64 limited;                // since when

void stopped() {
    runs = false;
    for (T_Hand& hand : hands) hand.counts = false;
}
void move_Hand(i32 which) {
    T_Hand& hand = hands[which];
    const bool all_New =
        std::none_of(hands, hands + COVER, [](const T_Hand& h) { return h.on && !h.counts; });
    if (which == MAN && hand.counts) limited = sim_Now(); // maybe nobody has looked since it was pressed
    hand.on = !hand.on;
    hand.counts = hand.on && all_New && (which == MAN || which == AUTO);
    tell(hand.on ? hand.press : hand.release);
    panel_Do(hand.on ? hand.press : hand.release);
    if (!hand.on) return;
    hand_Moved = sim_Now();
    if (runs || which == CLOSE || which == OPEN || which == STOP) stopped();
}

void expect(bool is_so, const char* what) {
    static const char* told; // it may go on for long
    if (is_so || told == what) return;
    tell(told = what);
    ADD_FAILURE() << what;
}
void look_ByHand() {
    const double before = limit;
    limit = hands[MAN].on ? Car_Speed.Vel_Man * 10 + 5 : 0;
    if (limit < before) limited = sim_Now();
    expect(std::abs(carriage_Speed()) <= limit || sim_Now() - limited < 1300 * MS,
           "the carriage moves, and MAN isn't held");
}
void look() {
    if (by_Hand) return look_ByHand();
    const i64 now = sim_Now();
    if (!hands[MAN].counts || !hands[AUTO].counts || hands[COVER].on) both_Since = now;
    if (now - both_Since > 980 * MS) both_Until = now;

    // The command that lights the lamp may get lost.
    const bool lamp = output_Level(AUTO_LMP) == 1 || (troubled && McState.CarMode >= CAR_MODE_AUTO);
    if (lamp && !lit) {
        expect(now - both_Until < (troubled ? 900 : 100) * MS,
               "it runs by itself, and nobody has asked for it");
        runs = true;
    }
    if (!lamp && runs) stopped();
    lit = lamp;

    const double before = limit;
    limit = runs ? 2000 : hands[MAN].counts ? Car_Speed.Vel_Man * 10 + 5 : 0;
    if (limit < before) limited = now;
    const bool slowing_Down = now - limited < (troubled ? 1300 : 500) * MS;
    expect(std::abs(carriage_Speed()) <= limit || slowing_Down, "the carriage moves, and no hand sends it");

    static i32 rollers;
    const i32 pull = output_Level(TKDW_UP_MOT);
    const bool sent = limit > 0 || slowing_Down || now - hand_Moved < SECOND;
    expect(rollers || !pull || sent, "the rollers set off, and no hand sends them");
    rollers = pull;
}

bool may_Press(i32 which) { // on the way home the take-down buttons are not used
    return (which != CLOSE && which != OPEN) ||
           (in_Run && TkDw_Up.Button_With && component_exists(TKDW_UP_BUTTON_OPEN));
}
void all_Away() {
    for (i32 i = 0; i < NB_HANDS; ++i)
        if (hands[i].on) move_Hand(i);
}
void disturb() {
    static constexpr const char* TROUBLES[] = {"answer all lost 1",
                                               "answer all lost 2",
                                               "answer all twice 2",
                                               "answer all 400 3",
                                               "answer all 1200 5",
                                               "answer CAR_MOT lost 1",
                                               "answer CAR_MOT 900",
                                               "twice 10",
                                               "silent CAR_MOT 1",
                                               "fail all 5 1",
                                               "silent all 1",
                                               "fail CAR_MOT 5 1",
                                               "shock",
                                               "cover open",
                                               "supply fault",
                                               "supply fault"};
    const char* what = TROUBLES[draw(std::size(TROUBLES))];
    if (!in_Run && std::strcmp(what, "shock") == 0) return;
    if (hands[COVER].on && std::strcmp(what, "cover open") == 0) return;
    tell(what);
    panel_Do(what);
    if (std::strcmp(what, "cover open") == 0) // within the time of a few frames
        sim_After(static_cast<i64>(1 + draw(20)) * MS / 2, [] {
            if (!hands[COVER].on) panel_Do("cover closed");
        });
    if (std::strcmp(what, "supply fault") == 0)
        sim_After((MS << draw(13)), [] {
            tell("supply ok");
            panel_Do("supply ok");
        });
}
i64 act() {             // one press or release; returns the time until the next one, us
    static bool starts; // else it would hardly ever run
    if (std::exchange(starts, draw(12) == 0)) {
        for (const i32 button : {MAN, AUTO})
            if (!hands[button].on) move_Hand(button);
        return (900 + static_cast<i64>(draw(3000))) * MS;
    }
    if (starts) {
        all_Away();
        return 300 * MS;
    }
    static constexpr i32 OFTEN[] = {MAN, MAN, MAN, AUTO, AUTO, AUTO, CLOSE, OPEN, STOP, COVER};
    i32 which = OFTEN[draw(std::size(OFTEN))];
    for (const i32 brief : {CLOSE, OPEN, STOP, COVER})
        if (hands[brief].on && draw(3) == 0) which = brief;
    if (may_Press(which)) move_Hand(which);
    return (20 * MS << draw(8)) + static_cast<i64>(draw(20)) * MS;
}
void play() { // as long as the machine is judged
    if (!judged) return;
    look();
    static i32 before; // a hand may also move just when the state of the machine changes
    const i32 state =
        McState.CarMode + 10 * McState.CarMvt + 100 * McState.Reversal + 1000 * ErrState.Displayed;
    if (std::exchange(before, state) != state && draw(8) == 0)
        next_Hand = sim_Now() + static_cast<i64>(draw(30)) * MS;
    if (troubled && busy && draw(300) == 0) disturb();
    if (busy && sim_Now() > next_Hand) next_Hand = sim_Now() + act();
    sim_After(10 * MS, play);
}
void end_Hands() {
    busy = false;
    if (troubled) panel_Do("mend");
    all_Away();
    sim_After(5 * SECOND, [] {
        judged = false;
        if (!in_Run) panel_Do("operator on");
    });
}
void lay_Hands(bool run) {
    const Sim_Access access;
    in_Run = run;
    lit = runs = output_Level(AUTO_LMP) == 1;
    both_Until = sim_Now(); // the automatic operator may have held both for a second just now
    busy = judged = true;
    play();
    sim_After(static_cast<i64>(5 + draw(40)) * SECOND, end_Hands);
}
} // namespace

class Pressed : public Machine {
  protected:
    void SetUp() override {
        const char* seed = std::getenv("BUTTONS");
        if (!seed || std::strchr(seed, '-')) GTEST_SKIP() << "BUTTONS=1234 plays one";
        std::setvbuf(stdout, nullptr, _IOLBF, 0);
        const i32 number = std::atoi(seed);
        dice.seed(static_cast<u32>(number));
        const auto& drawn = MACHINES[number % std::size(MACHINES)];
        program = drawn.program;
        ASSERT_EQ(0, change_Machine(drawn.machine));
        Machine::SetUp();
    }
    void TearDown() override {
        if (program) Machine::TearDown();
    }
    static constexpr struct {
        const char *machine, *program;
    } MACHINES[] = {{"", "jersey"},
                    {"weaving_guides", "woven"},
                    {"", "comb"},
                    {"three_systems", "jersey"},
                    {"older_weaving", "woven"},
                    {"solenoid_guides", "jersey"},
                    {"", "transfer"}};
    const char* program = nullptr;
};

TEST_F(Pressed, on_the_way_home) {
    sim_Panel("carriage " + std::to_string(50 + draw(500)));
    McState.DirMask = draw(2) ? 0x80 : 0;
    lay_Hands(false);
    EXPECT_EQ(0, ctrl_Init_Carriage());
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}

TEST_F(Pressed, in_a_run) {
    load(program);
    Work.Pieces_ToDo = 1;
    start(RUN_KNIT);
    if (draw(4)) {
        press_Auto();
        pause(static_cast<i64>(draw(60000)));
    }
    lay_Hands(true);
    const auto see = [] {
        bool answers, over;
        {
            const Sim_Access access;
            answers = ErrState.Displayed && draw(100) == 0;
            over = !judged;
        }
        if (answers) reset_AlarmConfirmation();
        return over;
    };
    ASSERT_TRUE(wait(see, 100));
    ASSERT_TRUE(wait([&] { return see() && !ErrState.Displayed; }, 10));
    for (const i32 button : {MAN, AUTO, CLOSE, OPEN}) {
        if (is_Idle() || !may_Press(button)) break;
        if (McState.CarMode != CAR_MODE_AUTO) press_Auto();
        pause(static_cast<i64>(draw(3000)));
        sim_Panel(hands[button].press);
        EXPECT_TRUE(wait(stands, 5)) << hands[button].press;
        sim_Panel(hands[button].release);
        pause(1000);
    }
    if (!is_Idle()) press_Auto();
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// ---- The same, and answers get lost, come late or twice

class Troubled : public Pressed {
  protected:
    void SetUp() override {
        Pressed::SetUp();
        troubled = program && draw(2);
        ALIM_FAULT_Ctrl = draw(2) != 0;
        set_RunBattery_With(draw(2) != 0);
        McState.Battery_With = draw(2) != 0;
    }
    bool may_Be(const std::string& line) const override {
        static constexpr const char* FORBIDDEN[] = {
            "pulls on", "presses on", "sets off by itself", "doesn't say why", "comes to no end", "buffer"};
        return std::none_of(std::begin(FORBIDDEN), std::end(FORBIDDEN),
                            [&](const char* what) { return line.find(what) != line.npos; });
    }
    // Waits until the hands begin: at a moment when the state of the machine changes, or soon after it.
    static void await_Moment() {
        const size_t moment = draw(7);
        tell("moment " + std::to_string(moment));
        if (moment == 0) return; // before the first start
        press_Auto();
        const auto until = [](bool (*is_So)()) { ASSERT_TRUE(wait(is_So, 400)); };
        switch (moment) {
        case 1: pause(static_cast<i64>(draw(60000))); break;
        case 2: until([] { return McState.CarMvt == CAR_MVT_TO_INIT; }); break;
        case 3: until([] { return McState.CarMvt == CAR_MVT_INITIALIZED; }); break;
        case 4: until([] { return Work.Pieces_Done == 1; }); break;
        case 5: until([] { return Work.Pieces_Done == 1 && Work.Nb_Pass > 0; }); break;
        default: pause(static_cast<i64>(draw(20000))); ctrl_Run_Stop();
        }
        pause(static_cast<i64>(draw(draw(2) ? 300 : 3000)));
    }
    static void touch_Screen() { // an entry of the stop window, or the answer to an alarm
        size_t what;
        {
            const Sim_Access access;
            if (draw(100)) return;
            what = draw(60);
        }
        if (ErrState.Displayed) return reset_AlarmConfirmation();
        switch (what) {
        case 0: return ctrl_Run_Stop(), void();
        case 1: Work.Stop.fetch_xor(STOP_PIECE); return;
        case 2: Work.Stop.fetch_xor(STOP_REPEAT_INNER); return;
        case 3: McState.Break_Pending = 1; return;
        case 4: McState.Break_Row = static_cast<u16>(running_Pass().RowNum + 3); return;
        case 5: toggle_Stop_And_Restart(); return;
        default: return;
        }
    }
};

// The run ends in the end, and the next one knits its piece.
TEST_F(Troubled, in_a_run) {
    load(program);
    Work.Pieces_ToDo = 2;
    start(RUN_KNIT);
    await_Moment();
    lay_Hands(true);
    const auto see = [] {
        const bool going = is_Machine_Running();
        if (going) touch_Screen();
        const Sim_Access access;
        return !judged;
    };
    ASSERT_TRUE(wait(see, 100));
    if (draw(4) == 0) { // nobody comes for a while
        tell("nobody");
        operator_Key = KEY_NONE;
        {
            const Sim_Access access;
            sim_After(300 * SECOND, [] { operator_Key = KEY_OK; });
        }
        pause(301000);
        tell("somebody");
    }
    for (i32 i = 0; i < 12 && !is_Idle(); ++i) {
        pause(1500);
        if (ErrState.Displayed) reset_AlarmConfirmation();
        pause(500);
        if (McState.CarMode == CAR_MODE_AUTO || hold_ManAuto())
            wait([] { return is_Idle() || McState.CarMode == CAR_MODE_STOP; }, 1500);
    }
    ASSERT_TRUE(is_Idle()) << "the run doesn't end: movement " << McState.CarMvt << ", reversal "
                           << McState.Reversal << ", next buffer " << CmdManage.READ_NextIndex
                           << ", answers awaited " << running_Pass().NbAns_Waited;
    tell("another run");
    Work.Pieces_ToDo = 1;
    Work.Pieces_Done = 0;
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

TEST_F(Troubled, in_a_service_movement) {
    get_Int_Value_FromHMI = [](i32, i32*, i32, i32) { return 1; };
    u16 (*const services[])() = {hmi_Init_ActCnt, hmi_Init_Carriage, hmi_Calibrate_SelCnt,
                                 hmi_ctrl_Sensor_SelCnt, hmi_Calibrate_Racking};
    const size_t service = draw(std::size(services));
    tell("service " + std::to_string(service));
    if (draw(2)) {
        sim_Panel("carriage " + std::to_string(50 + draw(500)));
        McState.DirMask = draw(2) ? 0x80 : 0;
    }
    static i64 patience; // then the operator gives up
    patience = clock_ms() + 200000;
    get_Keycode = [] {
        operator_Key = clock_ms() > patience ? KEY_ESC : KEY_OK;
        return poll_Operator();
    };
    static Atomic<u8> begun;
    {
        const Sim_Access access;
        if (draw(2)) panel_Do("operator on"); // the carriage moves when the hands come
        sim_After(static_cast<i64>(draw(25000)) * MS, [] {
            for (const char* away : {"operator off", "release MAN", "release AUTO"}) panel_Do(away);
            lay_Hands(false);
            begun = 1;
        });
    }
    services[service]();
    ASSERT_TRUE(wait([] { return begun && !judged; }, 100));
    sim_Panel("operator off");
    pause(3000);
    EXPECT_EQ(0, sim_Carriage_Speed());
    tell("another one");
    sim_Panel("carriage init");
    sim_Panel("operator on");
    Cnt.Adjusted = 1;
    patience = clock_ms() + 200000;
    EXPECT_EQ(0, ctrl_Adjust_Param_Car(0));
}

// The operator holds MAN until the carriage is at one end of the bed.
TEST_F(Troubled, at_the_repositioning) {
    by_Hand = true;
    for (i32 i = 0; i < 3; ++i) {
        sim_Panel("carriage " + std::to_string(50 + draw(500)));
        McState.DirMask = draw(2) ? 0x80 : 0;
        static i64 patience;
        patience = clock_ms() + 90000;
        get_Keycode = [] {
            operator_Key = clock_ms() > patience ? KEY_ESC : KEY_OK;
            return poll_Operator();
        };
        {
            const Sim_Access access;
            sim_After(static_cast<i64>(draw(3000)) * MS, [] { lay_Hands(false); });
        }
        const i32 status = ctrl_Car_Reposition();
        tell("status " + std::to_string(status));
        ASSERT_TRUE(wait([] { return !judged && !busy; }, 100));
        sim_Panel("operator off");
        pause(3000);
        EXPECT_EQ(0, sim_Carriage_Speed());
    }
    tell("another one");
    by_Hand = false;
    sim_Panel("operator on");
    get_Keycode = poll_Operator;
    operator_Key = KEY_OK;
    for (i32 i = 0; i < 2 && !sim_Input(CAR_INIT); ++i) ctrl_Car_Reposition();
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}

class Presses : public testing::TestWithParam<const char*> {};
TEST_P(Presses, of_many_seeds) {
    i32 first = 1, last = 14;
    if (const char* seeds = std::getenv("BUTTONS"))
        if (std::sscanf(seeds, "%i-%i", &first, &last) != 2) GTEST_SKIP() << "one alone is played";
    ASSERT_EQ(0, chdir("/"));
    ASSERT_EQ(0, std::system("mkdir /new && cp -a /home /var /new"));
    for (i32 seed = first; seed <= last; ++seed) {
        ASSERT_EQ(0, std::system("rm -rf /home /var; cp -a /new/. /"));
        play_Seed("BUTTONS", seed, GetParam());
    }
}
INSTANTIATE_TEST_SUITE_P(All, Presses,
                         testing::Values("Pressed.on_the_way_home", "Pressed.in_a_run", "Troubled.in_a_run",
                                         "Troubled.in_a_service_movement", "Troubled.at_the_repositioning"));
