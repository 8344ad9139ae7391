// The machine is broken on purpose. From a number, the seed, a storm draws a machine, a program, and what happens
// to them at any moment of a run. Whatever it was:
//   - the application lives, and ends when it is asked to
//   - a machine that stands has said why, or was asked to stand
//   - "Stop now" ends every run
//   - when everything is mended, a new piece is knitted to its end
//   - no needle was selected that the program does not name
//   - config.txt and a saved panel are whole
//
// A seed repeats itself exactly:  STORM=1234 ./test debug -R Storm;  STORM=301-1000 plays many.
//
// A new device joins with lines in PARTS (what can fail), HANDS (what can be pressed or opened) or PAGES.
#include "carriage/BatteryRun.h"
#include "carriage/Rack.h"
#include "devices/Clean.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/Stitch.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/sequences/PressSettings.h"
#include "machine/Machine_Fixture.h"
#include "machine/Seeds.h"
#include "program/Save.h"
#include "screens/InterfacesInternal.h"
#include "screens/service/HMI_Const.h"
#include "screens/service/Service.h"
#include <cstring>
#include <random>
#include <set>
#include <unistd.h>

static const struct {
    const char* name; // "": two_systems
    std::vector<const char*> programs;
} MACHINES[] = {
    {"", {"jersey", "transfer", "rib", "intarsia", "sleeve", "comb", "waistcoat.bmo", "pullover.bmo"}},
    {"weaving_guides", {"woven", "stripes", "two_backs"}},
    {"three_systems", {"jersey", "transfer"}},
    {"solenoid_guides", {"jersey", "transfer"}},
    {"popup_guides", {"popup", "stripes"}},
    {"older_weaving", {"woven", "stripes"}}};

// Not every machine has all.
// clang-format off
static const char* const PARTS[] = {
    "all", "IO", "CAR_Front", "CAR_Back", "CAR_MOT", "RACK_MOT", "CAR_INIT", "AUTO_LMP",
    "GREASING_BACK", "TKDW_UP_MOT", "TRANSF_CMD_S1_F", "STITCH_RL_MOT_S1_F", "CLEAN", "YG3_MOT",
    "YG_R_1", "YPICK_MOT_R_H1", "YF_1", "COMB_MOT_H1", "LOAD_UP_CMD_R", "SINKER_CMD_S1_F_RL",
    "TRAP_MOT_R_MVT", "TRAP_MOT_L_SEL", "YG_L_1", "YG4_MOT", "TKDW_LOW_MOT", "CAM_2_CMD_S2_B",
    "STITCH_LR_MOT_S2_B", "LOAD_UP_MOT_CMD_0", "YPICK_MOT_L_H1", "COMB_DIR_H1", "YARN_VAC_R",
    "STATE_LMP"};
// clang-format on
static const struct {
    const char *trip, *release;
} HANDS[] = {{"cover open", "cover closed"},
             {"press STOP", "release STOP"},
             {"press AUTO", "release AUTO"},
             {"press MAN", "release MAN"},
             {"air off", "air on"},
             {"supply warning", "supply ok"},
             {"input YARN_SEC_H1 1", "input YARN_SEC_H1 free"},
             {"upcover open", "upcover closed"},
             {"input LOAD_UP_SEC_R 1", "input LOAD_UP_SEC_R free"},
             {"input TKDW_UP_SEC_F_H1 1", "input TKDW_UP_SEC_F_H1 free"},
             {"press CLOSE", "release CLOSE"},
             {"press OPEN", "release OPEN"},
             {"input YARN_KNOT_H1 1", "input YARN_KNOT_H1 free"},
             {"input TKDW_LOW_SEC 1", "input TKDW_LOW_SEC free"},
             {"input YARN_FEEDER_SEC_1 1", "input YARN_FEEDER_SEC_1 free"},
             {"input LOAD_UP_MOT_SEC_0 1", "input LOAD_UP_MOT_SEC_0 free"},
             {"input RACK_SEC 1", "input RACK_SEC free"},
             {"input COMB_SEC_H1 1", "input COMB_SEC_H1 free"}};
static u16 (*const PAGES[])() = {ctrl_Const_Selectors,
                                 ctrl_Const_Clean,
                                 ctrl_Const_LoadUp,
                                 ctrl_Const_TkDw_Up,
                                 ctrl_Const_YarnFeeder_Tension,
                                 ctrl_Const_YarnTraps,
                                 ctrl_Const_Racking,
                                 ctrl_Const_Stitch_Corrections,
                                 ctrl_Const_Comb,
                                 ctrl_Const_TkDw_Low,
                                 ctrl_Const_Shock,
                                 ctrl_Const_YarnGuides_General,
                                 ctrl_Const_Display,
                                 ctrl_Const_YarnGuides_Mot_OffsetsPlating,
                                 hmi_Const_PressOn,
                                 hmi_Const_PressOff};

static constexpr const char* SAVED_PANEL = "/home/user/save/log/savepanel.txt";
static constexpr i32 ORDER = 2; // pieces

class Storm : public Machine {
  protected:
    void SetUp() override {
        const char* seed = std::getenv("STORM");
        if (!seed || std::strchr(seed, '-')) GTEST_SKIP() << "STORM=1234 plays one";
        std::setvbuf(stdout, nullptr, _IOLBF, 0);
        number = static_cast<u32>(std::atoi(seed));
        random.seed(number);
        const auto& drawn = any(MACHINES);
        machine = drawn.name;
        ASSERT_EQ(0, change_Machine(machine));
        program = drawn.programs[draw(drawn.programs.size())];
        may_Notice = "pass"; // anything can happen to a broken machine
        Machine::SetUp();
        get_Keycode = [] { // a key now and then: pages drop what was typed before they opened
            static std::minstd_rand moments;
            const u16 key = poll_Operator();
            return moments() % 10 ? u16{KEY_NONE} : key;
        };
    }
    void TearDown() override {
        if (machine) Machine::TearDown();
    }

    size_t draw(size_t below) { return random() % below; } // the library's distributions differ
    template <class T, size_t N> T any(T (&list)[N]) { return list[draw(N)]; }
    static void tell(const std::string& what) {
        std::printf("%8.1f s  pass %3i  %s\n", static_cast<double>(clock_ms()) / 1000, i32{Work.Nb_Pass},
                    what.c_str());
        std::ofstream("/var/log/bus.log", std::ios::app) << what << '\n';
    }
    static void panel(const std::string& command) {
        tell(command);
        const std::string answer = sim_Panel(command);
        if (!answer.empty()) tell(answer); // this machine has none
    }
    void remember_Needles() {
        for (const Sim_Pass& pass : sim_Passes())
            for (const Sim_Selection& s : pass.selections)
                selected.insert({s.code, s.board, s.first, s.last, s.bits});
    }

    // The program is saved on a key, which is pulled before, meanwhile or after.
    void save_OnKey() {
        tell("saves on a key");
        insert_Key();
        static size_t polls_Left;
        polls_Left = draw(20);
        keys_Pressed = {'1', '2', KEY_OK};
        const auto usual = get_Keycode.exchange([] {
            if (polls_Left-- == 0) panel("usb out");
            return press_Slowly();
        });
        hmi_Save_Knit();
        get_Keycode = usual;
        panel("usb out");
    }

    void disturb() {
        const std::string part = any(PARTS), times = " " + std::to_string(1 + draw(3));
        switch (draw(19)) {
        case 0: return panel("answer " + part + " lost" + times);
        case 1: return panel("answer " + part + " twice" + times);
        case 2: return panel("answer " + part + " " + std::to_string(20 + draw(1500)) + times);
        case 3: return panel("fail " + part + " " + std::to_string(draw(2) ? 128 : 5) + times);
        case 4: return panel("silent " + part + times);
        case 5: {
            panel("silent " + part);
            pause(static_cast<i64>(draw(3000)));
            return panel("mend");
        }
        case 6: {
            const auto& hand = HANDS[draw(std::size(HANDS))];
            panel(hand.trip);
            asked_ToStand = true;
            pause(static_cast<i64>(draw(4000)));
            return panel(hand.release);
        }
        case 7: return panel("overrun");
        case 8: // the hand's report comes twice
            panel("repeat" + times);
            asked_ToStand = true;
            panel("press AUTO");
            pause(300);
            return panel("release AUTO");
        case 9:
            tell("stop at the end of the piece");
            asked_ToStand = true;
            Work.Stop.fetch_or(STOP_PIECE);
            return;
        case 10: supply_Failed = asked_ToStand = true; return panel("supply fault");
        case 11: return panel("push YG" + std::to_string(1 + draw(16)) + "_MOT " + std::to_string(draw(400)));
        case 12: return panel("lose " + part + " " + std::to_string(1 + draw(60)));
        case 13: return panel("shock");
        case 14: return panel("refuse" + times);
        case 15: return panel("twice " + std::to_string(1 + draw(200)));
        case 16:
            return panel("error " + std::string(draw(2) ? "CAR_Back" : "IO") + " " +
                         std::to_string(draw(22)));
        case 17: return save_OnKey();
        default:
            tell("a page");
            operator_Key = KEY_ESC;
            any(PAGES)();
            operator_Key = KEY_OK;
        }
    }

    // The machine goes on, or it stands and says why. ended: what it has said before may end the run.
    void see(bool ended = false) {
        const i32 pass = Work.Nb_Pass, pieces = Work.Pieces_Done;
        const auto goes_On = [&] { return std::abs(Work.Nb_Pass - pass) > 3 || Work.Pieces_Done != pieces; };
        wait([&] { return goes_On() || is_Idle(); }, 90);
        if (goes_On() || (is_Idle() && pieces == ORDER)) return; // its end may come just now
        tell(is_Idle() ? "idle"
                       : "stands: mode " + std::to_string(McState.CarMode) + ", reversal " +
                             std::to_string(McState.Reversal) + ", alarms " +
                             std::to_string(get_Nb_Alarms_Display()));
        EXPECT_TRUE(asked_ToStand || ErrState.Displayed || get_Nb_Alarms_Display() > 0 ||
                    (ended && is_Idle()))
            << "it stands and does not say why";
    }

    // The operator mends it, sees what it says, and holds MAN and AUTO.
    void go_On() {
        panel("mend");
        panel("supply ok");
        asked_ToStand = supply_Failed; // such a run is kept and ends

        // A press may only acknowledge the next alarm.
        bool told = get_Nb_Alarms_Display() > 0;
        for (i32 tries = 0; tries < 4 && !is_Idle(); ++tries) {
            reset_AlarmConfirmation();
            pause(2000);
            const bool said = get_Nb_Alarms_Display() > 0;
            told |= said;
            tell("MAN, then AUTO");
            if (hold_ManAuto() || !said) break;
        }
        if (!is_Idle()) see(told);
    }
    void stop_Now() {
        tell("stop now");
        ctrl_Run_Stop();
        const auto ends = [] {
            if (ErrState.Displayed) reset_AlarmConfirmation(); // seen
            return is_Idle();
        };
        ASSERT_TRUE(wait(ends, 120)) << "the run does not end";
    }

    u32 number = 0;
    std::mt19937 random;
    const char *machine = nullptr, *program = nullptr;
    bool asked_ToStand = false, supply_Failed = false;
    std::set<std::tuple<u8, u16, i16, i16, std::vector<u8>>> selected;
};

TEST_F(Storm, one) {
    std::printf("seed %u: %s on %s\n", number, program, *machine ? machine : "two_systems");
    ALIM_FAULT_Ctrl = 1;
    const std::string name = program;
    const bool is_Batch = name.find(".bmo") != name.npos;
    is_Batch ? load_Batch(name.substr(0, name.find('.'))) : load(name);
    knit_Loaded(ORDER);
    if (draw(4) == 0) pause(static_cast<i64>(draw(is_Batch ? 600000 : 60000))); // to its later courses
    for (size_t left = 1 + draw(4); left > 0 && !HasFailure(); --left) {
        pause(static_cast<i64>(draw(8000)));
        if (is_Idle()) break;
        disturb();
        see();
        remember_Needles();
        if (!is_Idle() && McState.CarMode == CAR_MODE_STOP && draw(2)) go_On();
    }
    pause(static_cast<i64>(draw(4000)));
    if (!is_Idle()) stop_Now();
    if (HasFailure()) return;
    remember_Needles();
    panel("mend");
    panel("supply ok");
    pause(3000);
    if (!McState.Run) { // without supply it switches itself off after a while, maybe at this very moment
        EXPECT_TRUE(supply_Failed) << "it has switched itself off";
        return;
    }
    const bool saved_Panel = get_SavedPanel_State();
    if (saved_Panel)
        rename(SAVED_PANEL, "/tmp/panel"); // looked at in the end: to load it is to go on with it
    cancel_Panel_Saved();
    const auto before = std::move(selected);
    selected.clear();
    tell("a new piece");
    if (is_Batch) { // all its panels, and the way from the last to the first
        close_DEZ_File(1);
        Package.Current = 0;
        load_Batch(name.substr(0, name.find('.')));
    }
    Work.Pieces_ToDo = 1 + is_Batch;
    Work.Pieces_Done = 0;
    start(RUN_KNIT);
    press_Auto();
    for (i32 i = 0; i < 60 && !is_Idle(); ++i) {
        wait(is_Idle, 60);
        remember_Needles();
    }
    EXPECT_TRUE(is_Idle());
    EXPECT_EQ(1 + is_Batch, Work.Pieces_Done);
    for (const auto& needles : before) EXPECT_TRUE(selected.count(needles)) << "needles that no pass names";

    Config.Modified = 1;
    EXPECT_EQ(0, update_ConfigFile());
    T_RamFile file;
    EXPECT_EQ(0, open_ConfigFile(&file, CONFIG_FILE));
    if (saved_Panel) {
        std::filesystem::copy_file("/tmp/panel", SAVED_PANEL);
        EXPECT_EQ(1, BatteryRun_Load_File());
    }
}

// ---- Many of them: each in a process of its own, in a room that is as new

static void play(i32 seed) {
    if (std::system("rm -rf /home /var; cp -a /new/. /") != 0) return ADD_FAILURE();
    play_Seed("STORM", seed, "Storm.one");
}

class Storms : public testing::TestWithParam<i32> {};
TEST_P(Storms, of_many_seeds) {
    static constexpr i32 BLOCKS = 10;
#if defined __SANITIZE_THREAD__
    i32 first = 1, last = 20;
#elif defined __SANITIZE_ADDRESS__
    i32 first = 1, last = 60;
#else
    i32 first = 1, last = 300;
#endif
    if (const char* seeds = std::getenv("STORM"))
        if (std::sscanf(seeds, "%i-%i", &first, &last) != 2) GTEST_SKIP() << "one alone is played";
    ASSERT_EQ(0, chdir("/"));
    ASSERT_EQ(0, std::system("mkdir /new && cp -a /home /var /new"));
    for (i32 seed = first + GetParam(); seed <= last; seed += BLOCKS) play(seed);
}
INSTANTIATE_TEST_SUITE_P(All, Storms, testing::Range(0, 10));
