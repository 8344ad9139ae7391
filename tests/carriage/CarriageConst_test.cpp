/*
 * Asks for each motor ramp at 50 and takes a negative answer as missing from the configuration.
 */
#include "carriage/CarriageConst.h"
#include "config/Vocabulary.h"
#include "machine/Machine_Fixture.h"

using Standing = OnTheBus;

TEST_F(Standing, every_ramp_is_in_the_configuration) {
    for (u8 ramp = 0; ramp < NB_MOT_RAMPS; ++ramp) EXPECT_GE(get_mot_ramp(ramp, 50), 0) << i32{ramp};
    EXPECT_GT(get_mot_ramp(CAR_MOT_RAMP_ERR, 50), 0);
}
