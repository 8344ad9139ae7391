// Every sample program on every machine: it is loaded as the operator does it and knitted, and an automatic start leads
// to the next one. What a machine cannot do is refused before the carriage sets off, and the screen says why.
// PROGRAMS=all knits two pieces of each, on all machines, batches too; without it, those that differ in numbers only knit a few.
#include "hmi/HMI_Texts.h"
#include "machine/Machine_Fixture.h"
#include "machine/Machines.h"
#include <set>

static const bool all = std::getenv("PROGRAMS");

class Programs : public OnMachine<const char*> {
  protected:
    void SetUp() override {
        OnMachine::SetUp();
        std::filesystem::create_directories("/home/user/kelvarn/config");
        ASSERT_EQ(0, open_TextFile(1));
        get_Keycode = [] {
            if (Screen.Comment.Pending) told.insert(Screen.Comment.Text);
            return poll_Operator();
        };
        // Solenoid guides go aside with a system that does not knit.
        may_Notice = YG_All.With_Motor ? KNITTED_OFF : " system ";
    }
    static void load_File(const std::string& name) {
        Screen.GoRoot = 0; // set by the end of a run
        std::filesystem::create_directory(WORK_DIR ".prod");
        std::filesystem::copy_file(WORK_DIR + name, WORK_DIR ".prod/" + name);
        hmi_Load_Knit(name.c_str());
    }
    // False when it was refused.
    static bool run(u32 mode) {
        sim_Panel("operator on"); // until the carriage is at its place
        const bool begun = work_Run_Start(mode) != KEY_ROOT;
        sim_Panel("operator off");
        if (begun) {
            EXPECT_TRUE(wait([] { return McState.isWorking && !Work.First_Run; }, 60));
            press_Auto();
            EXPECT_TRUE(wait(is_Idle, 20000)) << Screen.Alarm.Text;
        }
        work_Run_End(mode);
        return begun;
    }
    // Whether a message was shown, not only the request to press OK.
    static bool is_Told() { return told.size() > told.count(comment_Text(TXT_PRESS_OK)); }
    static inline std::set<std::string> told;
};
INSTANTIATE_TEST_SUITE_P(All, Programs,
                         testing::ValuesIn(ALL_MACHINES,
                                           ALL_MACHINES + (all ? std::size(ALL_MACHINES) : MOST_DIFFERENT)));

TEST_P(Programs, KnitOneAfterTheOther) {
    const std::set<std::string> numbers = {"gauge_5", "gauge_18", "few_traps"},
                                few = {"comb.dez", "stripes.dez", "transfer.dez"};
    i32 knitted = 0;
    for (const std::string& name : list_Files(WORK_DIR)) {
        if (name == "long.dez" || (!all && name.find(".bmo") != name.npos)) continue;
        if (!all && numbers.count(GetParam()) && !few.count(name)) continue;
        SCOPED_TRACE(name);
        told.clear();
        load_File(name);
        if (std::string(Sample.Name).find(name.substr(0, name.find('.'))) == std::string::npos) {
            EXPECT_TRUE(is_Told());
            continue;
        }
        if (knitted++ && !run(YG_All.With_Motor ? RUN_AUTOSTART_7 : RUN_YARNING)) {
            EXPECT_TRUE(is_Told());
        }
        const i32 pieces = all || Sample.Data[0].WithComb ? 2 : 1;
        Work.Pieces_ToDo = pieces;
        Work.Pieces_Done = 0;
        told.clear();
        EXPECT_TRUE(run(RUN_KNIT));
        // The order ends after one piece when the comb still holds the fabric, or a guide was left at the other side.
        const bool held = told.count(comment_Text(TXT_COMB_HOLDS_FABRIC)) || name == "left_behind.dez";
        EXPECT_EQ(held ? 1 : pieces, Work.Pieces_Done);
        ASSERT_FALSE(HasFailure());
    }
    EXPECT_GT(knitted, 1);
}
