/*
 * Reads the supply inputs and tells the operator about faults. ctrl_Power takes one reading and
 * records it; has_Power and wait_Power build on it, the first giving up after one alarm, the
 * second reading again after each confirmation.
 */
#include "devices/Power.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/Questions.h"
#include "records/Alarms.h"
#include "records/McState.h"

i32 ctrl_Power() {
    if (!component_exists(POWER_CTRL)) return 0;
    const i32 level = get_In_Checked(POWER_CTRL);
    if (level < 0) return level;
    // Reached with a valid level only: a failed reading leaves the recorded state as it was.
    ErrState.Power_On = level == 1;
    if (level == 0) disp_Alarm(ALARM_POWER_OFF);
    return level;
}

bool has_Power() {
    if (ctrl_Power() == 1) return true;
    confirm_Alarm();
    return false;
}

bool wait_Power() {
    while (ctrl_Power() != 1) {
        const bool again = get_UserConfirmationChoice(TXT_PRESS_OK);
        clear_Alarm();
        // Also ends when the run was called off while the question stood.
        if (!again || !McState.Run) return false;
    }
    return true;
}

i32 ctrl_Alim() {
    ALIM_FAULT_Ctrl = 1;
    ALIM_WARN_Ctrl = 0;
    if (!component_exists(ALIM_FAULT)) return 0;
    i32 level = get_In_Checked(ALIM_FAULT);
    if (level == 1) {
        get_Alarm_Confirmation(ALARM_SUPPLY_FAULT, TXT_PRESS_OK, ASK_OK);
        ALIM_FAULT_Ctrl = 0; // the input reports a fault already: it can't be watched
        return 0;
    }
    // The warning input counts only on machines with a battery.
    if (level < 0 || !get_Battery_With() || !component_exists(ALIM_WARN)) return level;
    level = get_In_Checked(ALIM_WARN);
    if (level == 1) get_Alarm_Confirmation(ALARM_SUPPLY_WARNING, TXT_PRESS_OK, ASK_OK);
    return level < 0 ? level : 0;
}
