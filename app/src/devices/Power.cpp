#include "devices/Power.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "config/Vocabulary.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_v1.h"
#include "records/Alarms.h"
#include "records/Bus.h"

// The level of a supply input; without one the operator has been told which board it was.
static i32 read_Input(u16 component) {
    const u64 slaves = Component[component].Mask;
    const i32 level = show_Timeout(get_In_Static(component, slaves), slaves);
    if (level < 0 && level >= -255) disp_Alarm_Generic(static_cast<u16>(-level), slaves);
    return level;
}

i32 ctrl_Power() {
    if (!component_exists(POWER_CTRL)) return 0;
    const i32 level = read_Input(POWER_CTRL);
    if (level < 0) return level;
    ErrState.Power_On = level == 1;
    if (level == 0) disp_Alarm(2);
    return level;
}

i32 ctrl_Alim() {
    ALIM_FAULT_Ctrl = 1;
    ALIM_WARN_Ctrl = 0;
    if (!component_exists(ALIM_FAULT)) return 0;
    i32 level = read_Input(ALIM_FAULT);
    if (level == 1) {
        get_Alarm_Confirmation(7, 21, ASK_OK);
        ALIM_FAULT_Ctrl = 0; // a fault that stands already is not watched for
        return 0;
    }
    if (level < 0 || !get_Battery_With() || !component_exists(ALIM_WARN)) return level;
    level = read_Input(ALIM_WARN);
    if (level == 1) get_Alarm_Confirmation(8, 21, ASK_OK);
    return level < 0 ? level : 0;
}
