// Two pullovers are ordered, with two power cuts on the way. Each time the operator loads the batch again, removes
// the old fabric and knits on: only the unfinished panel is lost.
#include "carriage/CarriageRepos.h"
#include "devices/yarn/YarnGuides.h"
#include "machine/Machine_Fixture.h"
#include "machine/Seeds.h"
#include "program/MDP.h"
#include "screens/HMI.h"
#include "screens/production/LastWork.h"

static const char* const PANELS = "PANELS"; // variable: number of finished panels at which the power is cut

class Order : public Machine {
  protected:
    static i32 panels_Done() { return Package.Panel[1].Done + Package.Panel[2].Done + Package.Panel[3].Done; }
    static void load_Pullover() {
        const char* name = FileExists(WORK_DIR "pullover.bma") ? "pullover.bma" : "pullover.bmo";
        keys_Pressed = {'1'}; // the machine's own storage, folders first
        for (const std::string& file : list_Files(WORK_DIR))
            if (file < name || std::filesystem::is_directory(WORK_DIR + file))
                keys_Pressed.push_back(KEY_DOWN);
        keys_Pressed.push_back(KEY_ENTER);
        const auto usual = get_Keycode.exchange(press_Slowly);
        hmi_Load_Knit(nullptr);
        get_Keycode = usual;
    }
};
TEST_F(Order, goes_on) {
    const char* panels = std::getenv(PANELS);
    if (!panels) GTEST_SKIP() << "the other test plays it";
    const i32 last = std::atoi(panels);
    may_Notice = "pass";
    load_Pullover();
    ASSERT_STREQ("pullover.bma", Sample.Name);
    auto& tuned = ModDefParams.Param[0];
    if (panels_Done() == 0) {
        Work.Pieces_ToDo = 2;
    } else {
        EXPECT_EQ(2, Work.Pieces_Done + Work.Pieces_ToDo);
        EXPECT_EQ(tuned.Min + panels_Done(), tuned.Value);
        sim_Panel("operator on");
        if (!sim_Input(CAR_INIT)) {
            ASSERT_EQ(1, ctrl_Car_Reposition());
        }
        ASSERT_EQ(0, init_YarnGuides_All(4));
        start_Menu(RUN_AUTOSTART_7);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 1000));
        work_Run_End(RUN_AUTOSTART_7);
    }
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait([=] { return is_Idle() || (panels_Done() == last && Work.Nb_Pass > 3); }, 4000));
    tuned.Value = static_cast<i16>(tuned.Min + last);
    note_Param_Change();
    keep_Changes();
    write_File(CRASH_MARKER, ""); // exists while the application runs
    if (!is_Idle()) _exit(HasFailure());
    EXPECT_EQ(2, Work.Pieces_Done);
    EXPECT_EQ(2, Package.Panel[1].Done);
    EXPECT_EQ(2, Package.Panel[2].Done);
    EXPECT_EQ(4, Package.Panel[3].Done);
}
TEST(PowerCuts, lose_no_order) {
    for (const i32 panels : {1, 6, 8}) play_Seed(PANELS, panels, "Order.goes_on");
}
