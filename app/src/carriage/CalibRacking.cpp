// Two calibrations: the phase of the carriage motor, and the reference of the racking check.
#include "carriage/Calibration.h"
#include "carriage/Rack.h"
#include "carriage/ServiceMove.h"
#include "comm/MT_Generic_Out.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/NeedleBed.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/Power.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/YarnGuides.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Busy.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Racking.h"

static i32 find_Phase() {
    end_init();
    if (ctrl_Power() != 1) return -1;
    tell(TXT_PHASING_CAMS_OFF);
    cmd_YarnGuides_Out_All(0);
    cmd_SystCams_All(0);
    if (!get_UserConfirmationChoice(TXT_PRESS_OK)) return 0;
    tell(TXT_PHASING_IN_PROGRESS);
    get_Keycode();
    return show_Status(
        exchange_Static(WAIT_TRAVEL, [](i32 buffer) { return cmd_Mot_Autophasing(buffer, CAR_MOT); }),
        CAR_MOT);
}
u16 hmi_Calibrate_CarResolver() { return hmi_Init_Device(MENU_MOTOR_PHASING, find_Phase, MENU_CALIBRATION); }

// Racks the bed half a needle aside, where the operator can see whether its offset is right, then moves the carriage to
// read the counters of both beds. The old calibration holds until the new one is complete.
static i32 calibrate_Racking() {
    end_init();
    if (!component_exists(RACK_MOT)) {
        get_Msg_Confirmation(TXT_MOTOR_NOT_FITTED, TXT_PRESS_OK, ASK_CHOICE);
        return 0;
    }
    if (!get_Msg_Confirmation(TXT_BED_WILL_MOVE, TXT_PRESS_OK, ASK_CHOICE)) return 0;
    if (const i32 status = rack_Aside(); status != 0) return status;
    if (!get_Msg_Confirmation(TXT_IS_RACKING_CORRECT, TXT_PRESS_OK, ASK_CHOICE)) return 0;
    const i32 status = ctrl_Adjust_Param_Car(2);
    if (status != 0 || !Cnt.Adjusted) return status;
    Racking.Offset_Init = Racking.Offset;
    return update_Variables_NeedleBed();
}
u16 hmi_Calibrate_Racking() {
    return hmi_Init_Device(MENU_CHECKING_RACKING, calibrate_Racking, MENU_CALIBRATION);
}
