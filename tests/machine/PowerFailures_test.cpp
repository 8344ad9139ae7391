// The supply fails while a piece is knitted, the machine switches off, and the piece is continued later. Every row
// must be knitted exactly once, with the same needles, guides and racking as in an undisturbed piece.
//
// POWER=1234 plays one seed, POWER=301-1000 many. Each start of the machine is a process of its own, in the same room.
#include "carriage/BatteryRun.h"
#include "carriage/CarriageRepos.h"
#include "config/GuideMotors.h"
#include "devices/fabric/LoadUp.h"
#include "machine/Machine_Fixture.h"
#include "machine/Seeds.h"
#include "screens/InterfacesInternal.h"
#include <cstring>
#include <map>
#include <random>
#include <set>

#include "Motors.h"
#include "Passes.h"
#include "Simulation.h"

static const struct {
    const char *machine, *program;
} WORKS[] = {{"", "jersey"},
             {"", "stripes"},
             {"", "intarsia"},
             {"", "transfer"},
             {"", "sleeve"},
             {"", "rib"},
             {"solenoid_guides", "stripes"},
             {"solenoid_guides", "transfer"},
             {"solenoid_guides", "shared_track"},
             {"popup_guides", "popup"},
             {"popup_guides", "stripes"},
             {"weaving_guides", "woven"},
             {"weaving_guides", "stripes"},
             {"weaving_guides", "two_backs"},
             {"older_weaving", "woven"},
             {"older_weaving", "stripes"},
             {"three_systems", "two_backs"},
             {"three_systems", "stripes"},
             {"three_systems", "transfer"},
             {"", "waistcoat.bmo"},
             {"", "pullover.bmo"},
             {"three_systems", "waistcoat.bmo"},
             {"weaving_guides", "blanket.bmo"},
             {"older_weaving", "blanket.bmo"},
             {"three_systems", "cardigan.bmo"}};

static constexpr const char *ROWS = "/rows", *END = "/end";

// One start of the machine. What happens in it: POWER_LEG = "program pass milliseconds how", with how
//   none      the piece is knitted to its end
//   failure   the supply fails so many milliseconds after that pass of the run, and the machine switches itself off
//   dip       it is back a second later
//   waiting   the supply fails before the carriage has started
//   stop      the operator stops the run, and starts it again
//   anew      the operator gives the saved panel up
//   silent    the same by initialising the guides: when the panel was to go on, a board of theirs fell silent after as
//             many commands as `pass` says
class Power : public Machine {
  protected:
    void SetUp() override {
        const char* leg = std::getenv("POWER_LEG");
        if (!leg) GTEST_SKIP() << "played by PowerFailures";
        std::istringstream(leg) >> program >> pass >> later >> how;
        may_Notice = KNITTED_OFF;
        Machine::SetUp();
        ALIM_FAULT_Ctrl = 1;
        set_RunBattery_With(1);
        McState.Battery_With = 1;
        sim_Panel("operator on");
        init_LoadUp_All(); // its feet may have been down at the power cut
        for (i32 i = 0; i < 2 && !sim_Input(CAR_INIT); ++i) ctrl_Car_Reposition();
        sim_Panel("operator off");
        if (!get_SavedPanel_State()) init_YarnGuides_All(3);
        if (!Sample.Name[0]) load_Work();
        Work.Pieces_ToDo = 1;
    }
    void TearDown() override {
        if (program.empty()) return;
        Machine::TearDown();
        exit_Variables();
    }

    void load_Work() const {
        const size_t end = program.find(".bmo");
        if (end == program.npos) return load(program);
        const std::string name = program.substr(0, end);
        std::rename((WORK_DIR + name + ".bma").c_str(), (WORK_DIR + program).c_str()); // with its order
        load_Batch(name);
    }
    // Writes needles, yarn and racking of each row to a file.
    void note_Rows() {
        std::ofstream rows(ROWS, std::ios::app);
        for (const Sim_Pass& p : sim_Passes()) {
            if (p.number <= noted || (p.number == last_Pass() && !is_Idle())) continue;
            noted = p.number;
            if (between[p.number]) continue;
            std::set<std::string> parts;
            for (const Sim_Selection& s : p.selections) {
                std::string needles(s.bits.begin(), s.bits.end());
                if (needles.find_first_not_of('\0') != needles.npos)
                    parts.insert(std::to_string(s.board) + '/' + std::to_string(s.code) + '@' +
                                 std::to_string(s.first) + '#' +
                                 std::to_string(std::hash<std::string>()(needles) % 10000));
            }
            if (parts.empty()) continue;
            for (const Sim_Feed& feed : p.feeds)
                parts.insert(feed.name + " in " + std::to_string(feed.system));
            rows << (p.direction ? "<" : ">") << " rack " << rack[p.number];
            for (const std::string& part : parts) rows << "  " << part;
            rows << '\n';
        }
    }
    static i32 last_Pass() {
        const Sim_Access access;
        return passes.empty() ? 0 : passes.back().number;
    }
    bool look(const std::function<bool()>& isSo, i64 seconds) {
        return wait(
            [&] {
                const i32 needle = (sim_Carriage() - Cnt.Offset) / Cnt.Per_Needle, number = last_Pass();
                if (needle > 400 && needle < 450) rack[number] = sim_Motor(RACK_MOT); // the systems knit
                // The carriage is over the bed.
                if (needle > 0) between[number] = Package.Synth_Panel != 0;
                if (number > noted + 100) note_Rows();
                return isSo();
            },
            seconds);
    }
    // Guides that stand more than two motor steps beside the place from which the pass begins.
    static std::string misplaced_Guides() {
        const Sim_Access access;
        std::string names;
        for (i32 i = 1; i <= YG_All.Nb && YG_All.With_Motor; i++) {
            if (!YG[i].Enabled) continue;
            const i16 due = running_Pass().YG_Pos_StartOfPass[i];
            const double apart = motor_Steps(YG[i].Mot.ID_St) - ActCnt_2_YGStep(due, i);
            if (due != -32768 && std::abs(apart) > 2)
                names += std::string(" ") + YG[i].Name + " by " + std::to_string(apart);
        }
        return names;
    }
    static void end_As(const char* what) { std::ofstream(END) << what; }
    // Removes the old fabric and casts on again.
    void begin_Anew() {
        const u32 mode = YG_All.With_Motor ? RUN_AUTOSTART_7 : RUN_PRESSON;
        start_Menu(mode);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 2000));
        work_Run_End(mode);
        noted = last_Pass();
    }

    std::string program, how;
    i32 pass = 0, later = 0, noted = 0;
    std::map<i32, i32> rack;
    std::map<i32, bool> between; // the passes from one panel to the next, which depend on what hangs there
};

TEST_F(Power, leg) {
    if (how == "silent") {
        sim_Panel("silent YG_L_2 -1 -1 " + std::to_string(pass));
        u16 slot = 0;
        EXPECT_NE(KEY_NONE, work_Run_Knit_Start(RUN_KNIT, &slot));
        sim_Panel("mend");
        sim_Panel("operator on");
        EXPECT_EQ(0, init_YarnGuides_All(4));
        sim_Panel("operator off");
        how = "anew";
    }
    if (how == "anew") unlink(ROWS);
    // Between two panels nothing was saved.
    if (how == "anew" || (!get_SavedPanel_State() && !sim_Fabric().empty())) begin_Anew();
    if (how == "waiting" || how == "stop") {
        start(RUN_KNIT);
        pause(later);
        EXPECT_EQ(1, get_SavedPanel_State());
        if (how == "waiting") {
            end_As("saved");
            std::cout.flush();
            _exit(HasFailure());
        }
        ctrl_Run_Stop();
        ASSERT_TRUE(wait(is_Idle, 60));
        work_Run_End(RUN_KNIT);
        EXPECT_EQ(1, get_SavedPanel_State());
        noted = last_Pass();
    }
    start(RUN_KNIT);
    EXPECT_TRUE(wait([] { return misplaced_Guides().empty(); }, 20)) << misplaced_Guides();
    press_Auto();
    if (how == "failure" || how == "dip") {
        const i32 begin = noted;
        ASSERT_TRUE(look([&] { return last_Pass() >= begin + pass || is_Idle(); }, 4000));
        const i64 then = clock_ms() + later;
        look([&] { return clock_ms() >= then || is_Idle(); }, 2000);
        sim_Panel("supply fault");
    }
    if (how == "dip") {
        look([] { return false; }, 1);
        sim_Panel("supply ok");
    }
    const auto waits = [] { return is_Idle() || ErrState.Displayed; };
    ASSERT_TRUE(look(waits, 4000));
    if (!is_Idle() && how == "failure") {
        note_Rows();
        end_As("cut");
        sim_Panel("supply warning");
        EXPECT_TRUE(wait([] { return !McState.Run; }, 70));
        return;
    }
    if (!is_Idle()) {
        reset_AlarmConfirmation();
        press_Auto();
    }
    ASSERT_TRUE(look(is_Idle, 4000));
    note_Rows();
    work_Run_End(RUN_KNIT);
    if (how == "dip" && !Work.Pieces_Done) {
        if (!get_SavedPanel_State()) begin_Anew();
        start(RUN_KNIT);
        press_Auto();
        ASSERT_TRUE(look(is_Idle, 2000));
        note_Rows();
    }
    // Between two panels there is nothing to save: the rows show whether one is missing.
    end_As(Work.Pieces_Done ? "done" : get_SavedPanel_State() ? "saved" : Package.Batch ? "cut" : "lost");
    if (how == "failure") {
        EXPECT_TRUE(wait([] { return !McState.Run; }, 70)) << "it stays on without supply";
    }
}

static std::string play_Leg(const char* program, const std::string& leg) {
    unlink(END);
    setenv("POWER_LEG", (std::string(program) + " " + leg).c_str(), 1);
    play_Seed("POWER_RUN", 0, "Power.leg");
    return read_File(END);
}

static void play_Power(i32 seed) {
    std::mt19937 random(static_cast<u32>(seed));
    const auto draw = [&](size_t below) { return static_cast<i32>(random() % below); };
    const auto& work = WORKS[draw(std::size(WORKS))];
    const std::string known = "/known." + std::string(work.machine) + "." + work.program;
    const auto renew = [&] {
        ASSERT_EQ(0, std::system("rm -rf /home /var /rows; cp -a /new/. /"));
        ASSERT_EQ(0, change_Machine(work.machine));
    };
    if (access(known.c_str(), F_OK) != 0) {
        renew();
        ASSERT_EQ("done", play_Leg(work.program, "0 0 none"));
        std::rename(ROWS, known.c_str());
    }
    renew();
    std::ifstream rows(known);
    const auto nb = static_cast<size_t>(std::count(std::istreambuf_iterator<char>(rows), {}, '\n'));
    std::string legs, end;
    bool saved = false;
    for (i32 left = 1 + draw(4); left >= 0; left--) {
        static const char* const HOW[] = {"failure", "dip", "waiting", "stop"};
        const char* how = left == 0 ? saved && draw(3) == 0 ? "anew" : "none" : HOW[draw(saved ? 4 : 2)];
        const std::string leg = std::to_string(2 + draw(nb)) + ' ' + std::to_string(draw(3000)) + ' ' + how;
        legs += ", " + leg;
        SCOPED_TRACE("POWER=" + std::to_string(seed) + ' ' + work.machine + ' ' + work.program + legs);
        end = play_Leg(work.program, leg);
        saved = end == "saved";
        if (!saved && end != "cut") break;
    }
    // After giving up a panel of a batch, the panels before it stay finished.
    const bool later_Panels = std::strstr(work.program, ".bmo") && legs.find("anew") != legs.npos;
    const std::string due = later_Panels ? "tail -n $(cat /rows | wc -l) " : "cat ";
    if (end == "done" && std::system((due + known + " | diff -U2 - /rows > /difference").c_str()) == 0)
        return;
    ADD_FAILURE() << "POWER=" << seed << ' ' << work.machine << ' ' << work.program << legs << ": " << end
                  << '\n'
                  << read_File("/difference").substr(0, 1500);
}

class PowerFailures : public testing::TestWithParam<i32> {};
TEST_P(PowerFailures, of_many_seeds) {
    static constexpr i32 BLOCKS = 10;
    i32 first = 1, last = 20;
    if (const char* seeds = std::getenv("POWER"))
        if (std::sscanf(seeds, "%i-%i", &first, &last) != 2) last = first;
    ASSERT_EQ(0, chdir("/"));
    ASSERT_EQ(0, std::system("mkdir /new && cp -a /home /var /new"));
    for (i32 seed = first + GetParam(); seed <= last; seed += BLOCKS) play_Power(seed);
}
INSTANTIATE_TEST_SUITE_P(All, PowerFailures, testing::Range(0, 10));

// The piece goes on with the pass in which the comb takes the fabric.
TEST(PowerFailure, before_the_comb_rises) {
    ASSERT_EQ(0, chdir("/"));
    ASSERT_EQ(0, change_Machine("one_system"));
    EXPECT_EQ("saved", play_Leg("comb", "5 0 failure"));
    EXPECT_EQ("done", play_Leg("comb", "0 0 none"));
}

// The program was written for guides with motors.
TEST(PowerFailure, of_a_machine_with_solenoid_guides_saves_the_piece) {
    ASSERT_EQ(0, chdir("/"));
    ASSERT_EQ(0, change_Machine("solenoid_comb"));
    EXPECT_EQ("saved", play_Leg("comb", "110 0 failure"));
}

static i32 put_Out_Of_Service(const std::string& guides) {
    const std::string edit = "s/ Disabled=\"[^\"]*/ Disabled=\"" + guides + "/";
    return std::system(("sed -i '" + edit + "' /home/user/save/config/config.txt").c_str());
}

// It would come out of its trap for a stripe.
TEST(PowerFailure, of_a_machine_with_a_guide_out_of_service_saves_the_piece) {
    ASSERT_EQ(0, chdir("/"));
    ASSERT_EQ(0, put_Out_Of_Service("9"));
    EXPECT_EQ("saved", play_Leg("stripes", "25 0 failure"));
}

// It was repaired before the piece goes on.
TEST(PowerFailure, a_guide_that_is_in_service_again_goes_to_its_trap) {
    ASSERT_EQ(0, chdir("/"));
    ASSERT_EQ(0, put_Out_Of_Service("6"));
    EXPECT_EQ("saved", play_Leg("jersey", "5 0 failure"));
    ASSERT_EQ(0, put_Out_Of_Service(""));
    EXPECT_EQ("done", play_Leg("jersey", "0 0 none"));
}

TEST(PowerFailure, guides_stay_in_their_places_however_often_the_piece_goes_on) {
    ASSERT_EQ(0, chdir("/"));
    for (i32 i = 0; i < 4; i++) EXPECT_EQ("saved", play_Leg("jersey", "5 0 failure"));
}

TEST(PowerFailure, guides_find_their_places_after_a_board_was_silent) {
    ASSERT_EQ(0, chdir("/"));
    EXPECT_EQ("saved", play_Leg("jersey", "5 0 failure"));
    EXPECT_EQ("done", play_Leg("jersey", "12 0 silent"));
}
