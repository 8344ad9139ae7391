// A piece is cast on over the comb of the simulated machine.
#include "exec/sequences/Bounds.h"
#include "machine/Machine_Fixture.h"
#include "records/Fabric.h"

TEST_F(Machine, CastsOnOverTheComb) {
    PressOnWithComb.FirstNeedle = 101;
    PressOnWithComb.LastNeedle = 300;
    start(RUN_PRESSON_COMB);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 400));
    std::string feeds;
    for (const Sim_Pass& pass : sim_Passes()) {
        for (const Sim_Feed& feed : pass.feeds)
            feeds += std::to_string(pass.number) + (pass.direction ? "> " : "< ") + feed.name + " " +
                     std::to_string(feed.system) + " " + std::to_string(feed.first) + ".." +
                     std::to_string(feed.last) + "\n";
    }
    EXPECT_EQ("", feeds);
    EXPECT_EQ(101, Press_Off_Read_Bound_R());
    EXPECT_EQ(300, Press_Off_Read_Bound_L());
}
