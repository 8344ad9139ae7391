// Compares the machine's record of the fabric with the loops on its needles. A seed selects a machine and random runs
// of all kinds, one after the other: finished, stopped, restarted, refused. Afterwards:
//   - each loop hangs where the next start looks for it; that looks everywhere when it doesn't know
//   - after runs that came to their end, nothing else is looked for
//   - a guide that stands over the needles is known to stand there
//
// BED=1234 plays one seed, BED=1-1000 many.
#include "Guides.h"
#include "exec/sequences/Bounds.h"
#include "hmi/HMI_Texts.h"
#include "machine/Machine_Fixture.h"
#include "machine/Seeds.h"
#include "program/Save.h"
#include "screens/HMI_Stop.h"
#include "screens/InterfacesInternal.h"
#include <cstring>
#include <random>

// The seed draws one entry, and the run loads only programs listed with it. The first name goes to
// change_Machine as it stands; a program name with .bmo is loaded as a batch.
static const struct {
    const char* Name; // "": two_systems
    std::vector<const char*> Programs;
} MACHINES[] = {{"", {"jersey", "transfer", "rib", "intarsia", "sleeve", "comb", "waistcoat.bmo"}},
                {"solenoid_guides", {"jersey", "transfer", "rib"}},
                {"solenoid_comb", {"jersey", "transfer", "comb"}},
                {"three_systems", {"jersey", "transfer", "two_backs", "wrap.bmo"}},
                {"weaving_guides", {"stripes", "woven", "two_backs"}}};
// One entry is drawn per run, so repeats are weights: of ten draws, three are RUN_KNIT and two
// RUN_AUTOSTART_7 on average.
static constexpr u32 MODES[] = {
    RUN_KNIT,        RUN_KNIT,        RUN_KNIT,        RUN_PRESSON, RUN_PRESSOFF,
    RUN_AUTOSTART_7, RUN_AUTOSTART_7, RUN_AUTOSTART_5, RUN_YARNING, RUN_PRESSOFF_PROGRAM};

class Bed : public Machine {
  protected:
    void SetUp() override {
        const char* seed = std::getenv("BED");
        // A range such as 1-1000 is left to Beds, which plays its seeds singly. The skip leaves
        // machine null, and TearDown relies on that.
        if (!seed || std::strchr(seed, '-')) GTEST_SKIP() << "BED=1234 plays one";
        std::setvbuf(stdout, nullptr, _IOLBF, 0);
        random.seed(static_cast<u32>(std::atoi(seed)));
        machine = &MACHINES[draw(std::size(MACHINES))];
        ASSERT_EQ(0, change_Machine(machine->Name));
        may_Notice = "pass"; // yarn is not checked here
        Machine::SetUp();
        std::filesystem::create_directory("/home/user/kelvarn/config");
        ASSERT_EQ(0, open_TextFile(1));
        // Bounds of 0 say that nothing hangs, whereas -1 says that nobody knows. The first run
        // thus starts from a known, empty bed.
        Press_Off_Set_Bounds(0, 0, 0);
        get_Keycode = [] { // the operator moves the guides that a question names before the start
            const u16 key = poll_Operator();
            if (key != KEY_NONE && Screen.Comment.Text[0] && !YG_All.With_Motor && !is_Machine_Running()) {
                const Sim_Access access;
                for (const Guide& guide : guides_All()) guide_Push(*guide_Find(guide.name), guide.trap);
            }
            return key;
        };
    }
    void TearDown() override {
        if (machine) Machine::TearDown();
    }

    // Takes the remainder of the generator's raw output, so below must not be 0. Each call uses up
    // one number: an added, removed or reordered draw changes everything a seed plays after it.
    size_t draw(size_t below) { return random() % below; } // the library's distributions differ
    static void tell(const std::string& what) {
        std::printf("%8.1f s  pass %3i  %s\n", static_cast<double>(clock_ms()) / 1000, i32{Work.Nb_Pass},
                    what.c_str());
    }

    void load_Another() {
        if (Sample.Name[0]) close_DEZ_File(0);
        const std::string name = machine->Programs[draw(machine->Programs.size())];
        tell("loads " + name);
        const size_t batch = name.find(".bmo");
        // A batch is passed without its suffix: waistcoat.bmo becomes load_Batch("waistcoat").
        batch == name.npos ? load(name) : load_Batch(name.substr(0, batch));
    }
    void set_Ranges() {
        // first is 1 to 500 and the range spans 21 to 100 needles, so last reaches 599 at most.
        const i32 first = 1 + static_cast<i32>(draw(500)), last = first + 20 + static_cast<i32>(draw(80));
        const bool all = draw(2);
        PressOff.SampleBased = static_cast<u8>(draw(3));
        PressOff.FirstNeedle = all ? 1 : first;
        PressOff.LastNeedle = all ? Mc.NbNeedles : last;
        PressOn.SampleBased = static_cast<u8>(draw(2));
        PressOn.FirstNeedle = first;
        PressOn.LastNeedle = last;
    }

    void disturb(u32 mode) {
        // Half of the disturbances come within 10 s, the others within 200 s. If the run ends
        // sooner, nothing is disturbed.
        const i64 at = clock_ms() + static_cast<i64>(draw(draw(2) ? 10000 : 200000));
        wait([=] { return is_Idle() || clock_ms() >= at; }, 1000);
        if (is_Idle()) return;
        if (mode == RUN_KNIT && draw(2)) {
            tell("Restart");
            // A restart doesn't set stopped here; run() decides that afterwards from the pieces
            // done.
            u16 key = KEY_STOP_FIRST + 1;
            return Manage_Stop_Key(&key);
        }
        // From here on compare() no longer asks for exact bounds, only that the known ones enclose
        // all loops.
        stopped = true;
        if (draw(2)) {
            tell("cover");
            sim_Panel("cover open");
            wait(stands, 10);
            sim_Panel("cover closed");
        }
        tell("stop now");
        ctrl_Run_Stop();
    }

    void run(u32 mode) {
        tell("run " + std::to_string(mode));
        stopped = false;
        Work.Pieces_ToDo = 1;
        Work.Pieces_Done = 0;
        if (!sim_Input(CAR_INIT)) sim_Panel("operator on"); // the carriage must find its place first
        const u16 code = work_Run_Start(mode);
        sim_Panel("operator off");
        if (code == KEY_ROOT) {
            tell("refused");
        } else {
            wait([] { return is_Idle() || (McState.isWorking && !Work.First_Run); }, 60);
            // Nine runs in ten set off and are disturbed up to twice. The tenth is stopped first
            // without setting stopped, so outside RUN_KNIT its record must still be exact, as
            // after a refusal.
            if (draw(10)) {
                hold_ManAuto();
                for (size_t times = draw(3); times > 0 && !is_Idle(); times--) disturb(mode);
            } else {
                tell("stopped before it sets off");
                ctrl_Run_Stop();
            }
            EXPECT_TRUE(wait(is_Idle, 6000)) << "it stands: " << Screen.Alarm.Text;
            stopped |= mode == RUN_KNIT && Work.Pieces_Done == 0; // for a restart there was no room
        }
        work_Run_End(mode);
    }

    void compare() {
        const std::string needles = sim_Fabric();
        const i32 first = Press_Off_Read_Bound_R(), last = Press_Off_Read_Last();
        tell("hangs: " + needles + ", known: " + range(first, last));
        // Takes the outermost needles from the text: 12..40 60..80 gives 12 and 80. Without a dot,
        // rfind returns npos, adding 1 wraps to 0, and the single number serves as both ends.
        const i32 from = std::atoi(needles.c_str());
        const i32 to = from ? std::atoi(needles.c_str() + needles.rfind('.') + 1) : 0;
        const bool sure = first != -1 && !PressOff.Maybe_More;
        // Too wide a record passes, too narrow a one fails: with loops on 100 to 180, 90 to 200 is
        // fine but 110 to 200 is not.
        EXPECT_TRUE(!from || !sure || (first && first <= from && last >= to));
        const bool same = first == from && last == to;
        EXPECT_TRUE(same || !exact || stopped || !sure);
        // Carries over to the next run, which must match exactly only if this one did, wasn't
        // stopped, and left one unbroken group or MultiArticle is set. A later matching run
        // restores it.
        exact = same && !stopped && (needles.find(' ') == needles.npos || PressOff.MultiArticle);

        const Sim_Access access;
        for (const Guide& guide : guides_All()) {
            const double needle = guide_X(guide) / x_of_Needle(1);
            const u8 state = YG[guide.number].State;
            if (YG_All.With_Motor || needle < 1 || needle > Mc.NbNeedles) continue;
            EXPECT_TRUE(state != YG_IN_TRAP && state != YG_TO_TRAP) << guide.name << " stands at " << needle;
        }
    }

    std::mt19937 random;
    decltype(&MACHINES[0]) machine = nullptr;
    bool stopped = false; // the loops of the interrupted pass are uncertain
    bool exact = true;    // no uncertain run yet
};

TEST_F(Bed, one) {
    std::printf("%s\n", *machine->Name ? machine->Name : "two_systems");
    load_Another();
    // Ends at the first failure, so the output closes with the run that caused it.
    for (i32 i = 0; i < 8 && !HasFailure(); i++) {
        if (draw(2)) load_Another();
        set_Ranges();
        const u32 mode = MODES[draw(std::size(MODES))];
        if (draw(10) == 0) {
            tell("nobody knows what hangs there");
            Press_Off_Set_Bounds(-1, -1, 0);
        }
        run(mode);
        compare();
    }
}

class Beds : public testing::TestWithParam<i32> {};
TEST_P(Beds, of_many_seeds) {
    // Must equal the size of the range at the bottom, or seeds are left out or played twice. With
    // 4, parameter 1 plays 2, 6, 10 and so on up to 22.
    static constexpr i32 BLOCKS = 4;
    i32 first = 1, last = 24;
    if (const char* seeds = std::getenv("BED"))
        if (std::sscanf(seeds, "%i-%i", &first, &last) != 2) GTEST_SKIP() << "one alone is played";
    ASSERT_EQ(0, chdir("/"));
    // Needs a file system of its own, because /home and /var are really deleted for each seed and
    // restored from this copy. mkdir fails if /new exists already.
    ASSERT_EQ(0, std::system("mkdir /new && cp -a /home /var /new"));
    for (i32 seed = first + GetParam(); seed <= last; seed += BLOCKS) {
        ASSERT_EQ(0, std::system("rm -rf /home /var; cp -a /new/. /"));
        play_Seed("BED", seed, "Bed.one");
    }
}
INSTANTIATE_TEST_SUITE_P(All, Beds, testing::Range(0, 4));
