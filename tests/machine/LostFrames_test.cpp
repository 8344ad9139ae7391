// One frame gets lost while the machine starts: a command, or the answer to it. The command is sent again, and the
// operator notices nothing.
#include "machine/Machine_Fixture.h"
#include "start/MachineStart.h"

static std::string told; // all alarms shown

using LostFrame = OnMachine<const char*>;
TEST_P(LostFrame, costs_no_start) {
    sim_Panel("operator on");
    get_Keycode = [] {
        told += Screen.Alarm.Text;
        return poll_Operator();
    };
    constexpr i32 STEP = 83; // of some 1500 commands
    bool lost = true;
    for (i32 nb = 0; lost; nb += STEP) {
        const std::string spared = std::to_string(nb),
                          fault = nb % 2 ? "answer all lost 1 " + spared : "silent all 1 -1 " + spared;
        SCOPED_TRACE(fault);
        sim_Panel(fault);
        EXPECT_EQ(0, init_Config_Slaves());
        EXPECT_EQ(0, init_Machine());
        EXPECT_EQ("", std::exchange(told, ""));
        lost = sim_Panel("state").find("fault: ") == std::string::npos;
        sim_Panel("mend");
    }
}
INSTANTIATE_TEST_SUITE_P(, LostFrame,
                         testing::Values("", "ten_cams", "solenoid_guides", "solenoid_comb"));
