// The machine is broken on purpose. From a number, the seed, a storm draws a machine, a program, and what happens
// to them at any moment of a run: something fails, hands touch it, settings are changed, the power goes and comes
// back. Whatever it was:
//   - the application lives, and ends when it is asked to
//   - a machine that stands has said why, or was asked to stand
//   - "Stop now" ends every run
//   - it loses neither fabric nor yarn, and nothing pulls or presses on (JUDGED)
//   - as long as every part does what it is told, nothing runs into anything (ALLOWED)
//   - when everything is mended, a new piece is knitted to its end
//   - no needle was selected that the program does not name
//   - config.txt and a saved panel are whole
//
// A seed repeats itself exactly:  STORM=1234 ./test debug -R Storm;  STORM=301-1000 plays many.
// STORM_MACHINE=eight_cams and STORM_PROGRAM=transfer.dez choose what else is drawn.
//
// A new device joins with lines in PARTS (what can fail), HANDS (what can be pressed or opened) or PAGES
// (SettingsPages.h).
#include "carriage/BatteryRun.h"
#include "exec/StartKnitting.h"
#include "machine/Machine_Fixture.h"
#include "machine/Machines.h"
#include "machine/Seeds.h"
#include "machine/SettingsPages.h"
#include "program/Save.h"
#include "screens/InterfacesInternal.h"
#include "start/MachineStart.h"
#include <cstring>
#include <random>
#include <set>
#include <unistd.h>

// Parts that can fail. Not every machine has all of them.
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
// Faults, as commands of the panel: PART is any of those above, #N a number from 1 to N.
static constexpr char REFUSAL[] = "fail all 5 #3 -1 #300"; // any command, maybe twice
static const char* const FAULTS[] = {"answer PART lost #3",
                                     "answer PART twice #3",
                                     "answer PART #1500 #3",
                                     "fail PART 128 #3",
                                     "fail PART 5 #3",
                                     "silent PART #3",
                                     "overrun",
                                     "push YG#16_MOT #400",
                                     "lose PART #60",
                                     "shock",
                                     REFUSAL,
                                     "refuse #3",
                                     "twice #200",
                                     "error CAR_Back #21",
                                     "error IO #21"};

// Runs that the operator may start before the next piece.
static constexpr RunMode RUNS[] = {RUN_AUTOSTART_7, RUN_PRESSON, RUN_PRESSOFF};

// Of what the simulated machine notices. ALLOWED: a machine without faults may do this too, since it knits off old
// fabric, begins on empty needles, and has forgotten its solenoid guides after a power cut. JUDGED: forbidden even
// with faults.
static constexpr const char* ALLOWED[] = {
    KNITTED_OFF, "lost their loops", "which does not knit",
    "_SEL is driven against its stop"}; // a trap unit's homing turns back there
static constexpr const char* JUDGED[] = {"pulls on",        "presses on",      "sets off by itself",
                                         "doesn't say why", "comes to no end", "the machine believes",
                                         "than told",       "is racked"};

static constexpr const char* SAVED_PANEL = "/home/user/save/log/savepanel.txt";
static constexpr i32 ORDER = 2; // pieces

// From one start of the machine to the next:
static constexpr const char *NEEDLES = "/var/storm.needles", *CONFIG = "/var/storm.config",
                            *MACHINE = "STORM_MACHINE", *PROGRAM = "STORM_PROGRAM", *STARTS = "STORM_STARTS",
                            *LAST = "STORM_LAST";
static constexpr i32 MOST_CUTS = 3;

class Storm : public Machine {
  protected:
    void SetUp() override {
        const char* seed = std::getenv("STORM");
        if (!seed || std::strchr(seed, '-')) GTEST_SKIP() << "STORM=1234 plays one";
        std::setvbuf(stdout, nullptr, _IOLBF, 0);
        number = static_cast<u32>(std::atoi(seed));
        if (const char* before = std::getenv(STARTS)) starts = std::atoi(before);
        random.seed(number + 1000000 * static_cast<u32>(starts));
        setenv(MACHINE, any(ALL_MACHINES), 0);
        machine = std::getenv(MACHINE);
        if (starts == 0) {
            ASSERT_EQ(0, change_Machine(machine));
        }
        Machine::SetUp();
        if (starts == 0) draw_Program();
        program = std::getenv(PROGRAM);
        if (starts > 0) power_Up();
        get_Keycode = [] { // a key now and then, since pages drop keys pressed before they opened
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
    void draw_Program() { // one that is made for this machine, and knitted in a day
        std::vector<std::string> programs;
        for (const std::string& name : list_Files(WORK_DIR))
            if (name != "long.dez" && ctrl_DEZ_File(name.c_str()) > 0) programs.push_back(name);
        setenv(PROGRAM, programs[draw(programs.size())].c_str(), 0);
    }
    static void tell(const std::string& what) {
        std::printf("%8.1f s  pass %3i  %s\n", static_cast<double>(clock_ms()) / 1000, i32{Work.Nb_Pass},
                    what.c_str());
        std::ofstream("/var/log/bus.log", std::ios::app) << what << '\n';
    }
    static void panel(const std::string& command) {
        tell(command);
        const std::string answer = sim_Panel(command);
        if (!answer.empty()) tell(answer); // a refusal: this machine does not have the part
    }
    void remember_Needles() {
        for (const Sim_Pass& pass : sim_Passes())
            for (const Sim_Selection& s : pass.selections) {
                std::string line = std::to_string(s.code) + ' ' + std::to_string(s.board) + ' ' +
                                   std::to_string(s.first) + ' ' + std::to_string(s.last);
                for (const u8 byte : s.bits) line += ' ' + std::to_string(byte);
                selected.insert(line);
            }
    }
    bool may_Be(const std::string& line) const override {
        const auto tells = [&](const char* what) { return line.find(what) != line.npos; };
        if (!broken && !excused.count(line))
            return std::any_of(std::begin(ALLOWED), std::end(ALLOWED), tells);
        return !pulls_Obey || std::none_of(std::begin(JUDGED), std::end(JUDGED), tells);
    }
    void mend() { // lost steps stay: the application does not know of them
        if (!broken || loses_Steps) return;
        for (const std::string& line : sim_Noticed()) excused.insert(line);
        broken = false;
    }

    // ---- The power goes, and comes back

    void cut_Power() {
        if (HasFailure() || starts >= MOST_CUTS) return;
        tell("the power is cut");
        remember_Needles();
        std::ofstream file(NEEDLES, std::ios::app);
        for (const std::string& line : selected) file << line << '\n';
        file.close();
        start_Again();
    }
    void start_Again() {
        setenv(STARTS, std::to_string(starts + 1).c_str(), 1);
        begin_Again("Storm.one");
    }
    void power_Up() {
        tell("start " + std::to_string(starts + 1) + (get_SavedPanel_State() ? ", a panel is saved" : ""));
        std::ifstream file(NEEDLES);
        for (std::string line; std::getline(file, line);) selected.insert(line);
        sim_Panel("operator on");
        EXPECT_EQ(0, init_Machine());
        sim_Panel("operator off");
        EXPECT_EQ(1, sim_Input(CAR_INIT));
    }

    // Switched on anew, the machine has forgotten where its solenoid guides are. The operator sees them.
    void take_Aside() {
        if (starts == 0 || YG_All.With_Motor) return;
        for (i32 i = 1; i <= YG_All.Nb; ++i)
            sim_Panel(std::string("guide ") + YG[i].Name + ' ' +
                      std::to_string(YG[i].Right ? -20 : Mc.NbNeedles + 20));
    }

    // Saves the program on a USB key, which is pulled out before, meanwhile or afterwards.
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

    void break_Something(std::string command) {
        if (const size_t at = command.find("PART"); at != command.npos) command.replace(at, 4, any(PARTS));
        for (size_t at; (at = command.find('#')) != command.npos;) {
            size_t end = at + 1;
            while (end < command.size() && std::isdigit(command[end])) ++end;
            const size_t most = std::stoul(command.substr(at + 1, end - at - 1));
            command.replace(at, end - at, std::to_string(1 + draw(most)));
        }
        break_Part(command);
    }
    void break_Part(const std::string& command) {
        for (const char* fault : {"fail", "silent", "push", "lose"}) // the other faults only disturb answers
            broken |= command.find(fault) == 0;
        loses_Steps |= command.find("lose ") == 0;
        for (const char* part : {" all", " IO", " TKDW", " COMB", "refuse"})
            pulls_Obey &= command.find(part) == command.npos || command.find("fail all 5 ") == 0;
        panel(command);
    }
    void silence() {
        break_Part(std::string("silent ") + any(PARTS));
        pause(static_cast<i64>(draw(3000)));
        panel("mend");
    }
    void trip() {
        const auto& hand = any(HANDS);
        panel(hand.trip);
        asked_ToStand = true;
        pause(std::max<i64>(10, static_cast<i64>(draw(4000)))); // no hand is faster
        panel(hand.release);
    }
    void report_Twice() { // the report of a hand
        panel("repeat " + std::to_string(1 + draw(3)));
        asked_ToStand = true;
        panel("press AUTO");
        pause(300);
        panel("release AUTO");
    }
    void stop_AfterPiece() {
        tell("stop at the end of the piece");
        asked_ToStand = true;
        last_Piece = count_Knitted() + 1; // a fault may stop the run earlier; it then goes on to there
        Work.Stop.fetch_or(STOP_PIECE);
    }
    static i32 count_Knitted() { // pieces, and panels of a batch
        i32 nb = Work.Pieces_Done;
        for (const T_PackagePanel& panel : Package.Panel) nb += panel.Done;
        return nb;
    }
    void fail_Supply() {
        supply_Failed = asked_ToStand = true;
        panel("supply fault");
    }
    // Changes every line of a settings page, as far as the machine allows it.
    void change_Settings() {
        const auto& page = any(pages::PAGES);
        if (*page.Machine && std::strcmp(page.Machine, machine) != 0) return;
        tell(std::string("changes settings: ") + page.Name);
        broken = true;
        if (access(CONFIG, F_OK) != 0) std::filesystem::copy_file(CONFIG_FILE, CONFIG);
        const auto keys = get_Keycode.load();
        const auto number_Asked = get_Int_Value_FromHMI;
        const auto yes_Asked = get_YesNo_Value_FromHMI;
        const auto choice_Asked = get_Choice_Value_FromHMI;
        const auto text_Asked = get_String_Value_FromHMI;
        pages::open_Pages();
        get_Keycode = [] {
            poll_Operator();
            return pages::press();
        };
        const size_t nb = pages::look(page.Page).size();
        for (size_t line = 0; line < nb; ++line) {
            Screen.Conf_Unlocked = 1;
            if (!pages::shown[line].empty() && !std::strchr(page.Skipped, static_cast<i32>('1' + line)))
                pages::edit(page.Page, line);
            pages::look(page.Page);
        }
        get_Keycode = keys;
        get_Int_Value_FromHMI = number_Asked;
        get_YesNo_Value_FromHMI = yes_Asked;
        get_Choice_Value_FromHMI = choice_Asked;
        get_String_Value_FromHMI = text_Asked;
    }

    void disturb() {
        static constexpr void (Storm::*OTHERS[])() = {
            &Storm::silence,         &Storm::trip,        &Storm::trip,       &Storm::report_Twice,
            &Storm::stop_AfterPiece, &Storm::fail_Supply, &Storm::save_OnKey, &Storm::cut_Power};
        if (draw(5) < 3)
            break_Something(any(FAULTS));
        else
            (this->*any(OTHERS))();
    }

    // The machine goes on, or it stands and shows why. ended: an alarm shown before may end the run.
    void see(bool ended = false) {
        const i32 pass = Work.Nb_Pass, pieces = Work.Pieces_Done;
        const auto goes_On = [&] { return std::abs(Work.Nb_Pass - pass) > 3 || Work.Pieces_Done != pieces; };
        wait([&] { return goes_On() || is_Idle(); }, 90);
        if (goes_On()) return;
        // The run may have been about to end; a guide that is left behind ends it after any piece.
        u8 misplaced[YG_MAX];
        if (is_Idle() &&
            (pieces == ORDER || count_Knitted() >= last_Piece || find_Misplaced_Guides(misplaced)))
            return;
        tell(is_Idle() ? "idle"
                       : "stands: mode " + std::to_string(McState.CarMode) + ", reversal " +
                             std::to_string(McState.Reversal) + ", alarms " +
                             std::to_string(get_Nb_Alarms_Display()) + ' ' + Screen.Alarm.Text);
        EXPECT_TRUE(asked_ToStand || ErrState.Displayed || get_Nb_Alarms_Display() > 0 ||
                    (ended && is_Idle()))
            << "it stands and does not say why";
    }

    // The operator mends all faults, answers the alarms, and holds MAN and AUTO.
    void go_On() {
        panel("mend");
        panel("supply ok");
        asked_ToStand = supply_Failed; // such a run is saved and ends

        // A press may only acknowledge the next alarm.
        bool told = get_Nb_Alarms_Display() > 0;
        for (i32 tries = 0; tries < 4 && !is_Idle(); ++tries) {
            reset_AlarmConfirmation();
            pause(2000);
            // Releases MAN and presses it again before the carriage has come to rest.
            const bool taps = draw(4) == 0;
            if (taps) {
                tell("taps MAN");
                sim_Panel("press MAN");
                pause(static_cast<i64>(50 + draw(500)));
                sim_Panel("release MAN");
                pause(static_cast<i64>(draw(3000)));
            }
            const bool said = get_Nb_Alarms_Display() > 0;
            told |= said;
            tell("MAN, then AUTO");
            if (hold_ManAuto() || !(said || taps)) break;
        }
        if (!is_Idle()) see(told);
    }
    void stop_Now() {
        tell("stop now");
        if (draw(2)) break_Something(REFUSAL);
        ctrl_Run_Stop();
        const auto ends = [] {
            if (ErrState.Displayed) reset_AlarmConfirmation(); // seen
            // A fault has stopped the carriage on its way to where the run can end: a second request ends it here.
            if (!(Work.Stop & STOP_NOW) && stands()) ctrl_Run_Stop();
            return is_Idle();
        };
        ASSERT_TRUE(wait(ends, 120)) << "the run does not end";
    }

    // Starts a run, which may be refused.
    void begin() {
        break_Something(REFUSAL);
        Work.Pieces_ToDo = ORDER;
        u16 slot = 0;
        sim_Panel("operator on");
        const bool begun = work_Run_Knit_Start(RUN_KNIT, &slot) == KEY_NONE;
        sim_Panel("operator off");
        if (!begun) return;
        wait([] { return !Work.First_Run || is_Idle(); }, 60);
        if (!is_Idle()) go_On();
    }

    u32 number = 0;
    std::mt19937 random;
    const char *machine = nullptr, *program = nullptr;
    void run_Other() {
        const RunMode mode = any(RUNS);
        if (mode == RUN_AUTOSTART_7 && !YG_All.With_Motor) return;
        tell("run " + std::to_string(mode));
        PressOn.SampleBased = 1; // beside a fabric as wide as the bed two articles have no room

        sim_Panel("operator on"); // takes the carriage to its place
        const bool begun = work_Run_Start(mode) != KEY_ROOT;
        sim_Panel("operator off");
        if (begun) {
            ASSERT_TRUE(wait([] { return McState.isWorking && !Work.First_Run; }, 60));
            press_Auto();
            // A guide that was pushed may be in the way.
            const auto is_Told = [] { return stands() && get_Nb_Alarms_Display() > 0; };
            ASSERT_TRUE(wait([&] { return is_Idle() || is_Told(); }, 1000)) << "the run does not end";
            if (!is_Idle()) stop_Now();
        }
        work_Run_End(mode);
    }

    i32 starts = 0; // of the machine, before this one
    bool broken = false, loses_Steps = false;
    std::set<std::string> excused; // noticed while there were faults
    bool pulls_Obey = true;        // comb and take-downs have got every command
    bool asked_ToStand = false, supply_Failed = false;
    i32 last_Piece = INT32_MAX; // of count_Knitted: the run was asked to end after it
    std::set<std::string> selected;
};

TEST_F(Storm, one) {
    const bool is_Batch = std::strstr(program, ".bmo");
    const auto load_Program = [&] {
        const std::string name = std::string(program, std::strcspn(program, "."));
        is_Batch ? load_Batch(name) : load(name);
    };
    ALIM_FAULT_Ctrl = 1;
    const bool ends = std::getenv(LAST); // only the new piece is left to do
    if (starts == 0) std::printf("seed %u: %s on %s\n", number, program, *machine ? machine : "two_systems");
    if (!Sample.Name[0]) load_Program();
    if (!ends) {
        draw(3) ? knit_Loaded(ORDER) : begin();
        if (draw(4) == 0) pause(static_cast<i64>(draw(is_Batch ? 600000 : 60000))); // to its later courses
    }
    for (size_t left = 1 + draw(4); !ends && left > 0 && !HasFailure(); --left) {
        pause(static_cast<i64>(draw(8000)));
        if (is_Idle()) break;
        disturb();
        see();
        if (supply_Failed && draw(2)) {
            wait([] { return !McState.Run; }, 80);
            cut_Power();
        }
        remember_Needles();
        if (is_Idle() || McState.CarMode != CAR_MODE_STOP) continue;
        if (draw(4) == 0) change_Settings();
        if (draw(2)) go_On();
    }
    pause(static_cast<i64>(draw(4000)));
    if (!ends && draw(5) == 0) cut_Power();
    if (!is_Idle()) stop_Now();
    if (HasFailure()) return;
    remember_Needles();
    panel("mend");
    panel("supply ok");
    pause(3000);
    if (!McState.Run) { // without supply the machine switches itself off after a while, perhaps just now
        EXPECT_TRUE(supply_Failed) << "it has switched itself off";
        return;
    }
    if (access(CONFIG, F_OK) == 0) { // the new piece is knitted with the machine's own settings
        std::filesystem::rename(CONFIG, CONFIG_FILE);
        unlink(NEEDLES);
        setenv(LAST, "1", 1);
        start_Again();
    }
    if (draw(3) == 0) run_Other();
    const bool saved_Panel = get_SavedPanel_State();
    if (saved_Panel)
        rename(SAVED_PANEL, "/tmp/panel"); // checked at the end, since loading it means to continue it
    cancel_Panel_Saved();
    const auto before = std::move(selected);
    selected.clear();
    tell("a new piece");
    mend();
    if (is_Batch) { // all its panels, and the way from the last to the first
        close_DEZ_File(1);
        Package.Current = 0;
        load_Program();
    }
    Work.Pieces_ToDo = 1 + is_Batch;
    Work.Pieces_Done = 0;
    take_Aside();
    start(RUN_KNIT);
    press_Auto();
    for (i32 i = 0; i < 60 && !is_Idle(); ++i) {
        wait(is_Idle, 60);
        remember_Needles();
    }
    EXPECT_TRUE(is_Idle()) << Screen.Alarm.Text;
    EXPECT_EQ(1 + is_Batch, Work.Pieces_Done);
    // Without motors a transition knits some needles to fetch a guide, depending on where the guide stands.
    if (YG_All.With_Motor || !is_Batch) {
        for (const auto& needles : before)
            EXPECT_TRUE(selected.count(needles)) << "needles that no pass names";
    }

    Config.Modified = 1;
    EXPECT_EQ(0, update_ConfigFile());
    T_RamFile file;
    EXPECT_EQ(0, open_ConfigFile(&file, CONFIG_FILE));
    if (saved_Panel) {
        std::filesystem::copy_file("/tmp/panel", SAVED_PANEL);
        EXPECT_EQ(1, BatteryRun_Load_File());
    }
}

// ---- Many storms, each in a process and a fresh room of its own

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
