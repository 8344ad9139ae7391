#include "carriage/CarriageConst.h"
#include "config/Vocabulary.h"
#include "machine/Machine_Fixture.h"
#include "records/Package.h"
#include "records/Work.h"

using Standing = OnTheBus;

TEST_F(Standing, counts_stops_once) {
    Package.Batch = 1;
    Package.Current = 2;
    McState.CarMode = CAR_MODE_AUTO;
    Time_Stop_Panel_Init(0);
    Time_Stop_Panel_Init(1);
    Time_Stop_Panel_Manage(2); // nothing was open
    EXPECT_EQ(0, Work.Time_Stop_Panel.Total);
    Time_Stop_Panel_Manage(0);
    sleep_ms(3000);
    Time_Stop_Panel_Manage(0); // still the same stop
    sleep_ms(3000);
    Time_Stop_Panel_Manage(2);
    Time_Stop_Panel_Manage(2);
    EXPECT_GE(Work.Time_Stop_Panel.Total, 5);
    EXPECT_EQ(Work.Time_Stop_Panel.Total, Package.Panel[2].Stop_Total);
    EXPECT_EQ(0, Work.Time_Stop_Panel.Start);
}

TEST_F(Standing, ramps_from_the_configuration) {
    for (u8 ramp = 0; ramp < NB_MOT_RAMPS; ++ramp) EXPECT_GE(get_mot_ramp(ramp, 50), 0) << i32{ramp};
    EXPECT_GT(get_mot_ramp(CAR_MOT_RAMP_ERR, 50), 0);
}
