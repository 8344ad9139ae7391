#include "devices/Buzzer.h"
#include "comm/CmdLock.h"
#include "comm/MsgPools.h"
#include "config/Components.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "hmi/HMI_Settings.h"
#include <algorithm>
#include <cstdlib>

static const T_Setting BUZZER_CONF[] = {
    {"Enable", &Buzzer.Enable, 0},
    {"Enable_1", &Buzzer.Enable_1, 0},
    {"Timeout_Enable_1", &Buzzer.Timeout.Enable, 1},
    {"Time_1", &Buzzer.Timeout.Time, 30},
    {"Timeout_Enable_2", &Buzzer.Repeat.Enable, 0},
    {"Time_2", &Buzzer.Repeat.Time, 30},
    {"Max_Duration", &Buzzer.Max_Duration, -1},
};

i32 init_Variables_Buzzer() {
    set_Defaults(BUZZER_CONF);
    Buzzer.Armed = Buzzer.EndOfWork = Buzzer.State = 0;
    if (!component_exists(STATE_BUZZER)) return 0;
    read_Settings({"Buzzer", "Conf"}, BUZZER_CONF);
    for (u8* flag : {&Buzzer.Enable, &Buzzer.Enable_1, &Buzzer.Timeout.Enable, &Buzzer.Repeat.Enable})
        *flag = *flag == 1;
    return 0;
}

i32 update_Variables_Buzzer() {
    static constexpr T_IO_Component OUTPUT[] = {{STATE_BUZZER, "OUT", 16, 0, 27, 1}};
    const bool added = insert_Components(STATE_LMP, OUTPUT);
    write_Settings({"Buzzer", "Conf"}, BUZZER_CONF, "Security");
    return added ? -1 : 0;
}

static bool usable() { return Buzzer.Enable && component_exists(STATE_BUZZER); }

static i32 timeout_Buzzer_On(u32 unused);

// The buzzer was switched on: starts its cycle, Timeout.Time seconds of sound and Repeat.Time seconds of pause.
static void start_Cycle() {
    Buzzer.State = 1;
    Buzzer.Armed = 0;
    cancel_Delay(Buzzer.Repeat.idxDelayedAction);
    if (!Buzzer.Timeout.Enable || Buzzer.Timeout.idxDelayedAction != -1) return;
    if (Buzzer.Max_Duration > 0)
        Buzzer.Nb_Cycle = static_cast<i32>(Buzzer.Max_Duration * 60LL /
                                           std::max<i64>(1, i64{Buzzer.Timeout.Time} + Buzzer.Repeat.Time));
    start_Delay(Buzzer.Timeout.idxDelayedAction, Buzzer.Timeout.Time * 1000, timeout_Buzzer_On);
}
static void end_Cycle() {
    Buzzer.State = 0;
    cancel_Delay(Buzzer.Timeout.idxDelayedAction);
    cancel_Delay(Buzzer.Repeat.idxDelayedAction);
}

// While an immediate exchange is under way no commands can be built: the buzzer is switched 10 ms later, to the state
// recorded by then.
static i32 switch_Later(u32) {
    if (!send_Out_Now(STATE_BUZZER, Buzzer.State == 1)) set_DelayedAction(10, switch_Later, 0);
    return 0;
}
static void switch_Buzzer(u8 state) {
    if (!send_Out_Now(STATE_BUZZER, state)) set_DelayedAction(10, switch_Later, 0);
}

void set_Buzzer_On() {
    if (!usable() || !Buzzer.Armed) return;
    const CmdLock lock; // here and below: against the delayed actions of the bus reader
    switch_Buzzer(1);
    start_Cycle();
}
void set_Buzzer_Off() {
    if (!usable()) return;
    const CmdLock lock;
    switch_Buzzer(0);
    end_Cycle();
}
void set_Buzzer_On_Static() {
    if (!usable() || Buzzer.State != 0) return;
    set_Out_Checked(STATE_BUZZER, 1);
    const CmdLock lock;
    start_Cycle();
}
void set_Buzzer_Off_Static() {
    if (!usable()) return;
    set_Out_Checked(STATE_BUZZER, 0);
    const CmdLock lock;
    end_Cycle();
}

// Switches the buzzer to the next part of its cycle: 1 sound, 2 pause. False when the cycle does not go on now: no
// command could be sent and `action` is called again in 10 ms, or the buzzer was switched off in the settings.
static bool enter_State(u8 state, T_DelaySlot& slot, T_DelayedFn action) {
    const bool wanted = usable();
    if (wanted && !send_Out_Now(STATE_BUZZER, state == 1)) {
        start_Delay(slot, 10, action);
        return false;
    }
    if (wanted) {
        free_MsgIndex_READ_Any();
        Buzzer.State = state;
    }
    return wanted;
}

static i32 timeout_Buzzer_Repeat(u32) {
    const CmdLock lock;
    if (enter_State(1, Buzzer.Repeat.idxDelayedAction, timeout_Buzzer_Repeat))
        start_Delay(Buzzer.Timeout.idxDelayedAction, Buzzer.Timeout.Time * 1000, timeout_Buzzer_On);
    return 0;
}
static i32 timeout_Buzzer_On(u32) {
    const CmdLock lock;
    if (!enter_State(2, Buzzer.Timeout.idxDelayedAction, timeout_Buzzer_On) || !Buzzer.Repeat.Enable ||
        (Buzzer.Max_Duration > 0 && --Buzzer.Nb_Cycle < 1))
        return 0;
    start_Delay(Buzzer.Repeat.idxDelayedAction, Buzzer.Repeat.Time * 1000, timeout_Buzzer_Repeat);
    return 0;
}

u16 ctrl_Conf_Buzzer(u8* restart) {
    static T_SettingsPage page{MENU_BUZZER, update_Variables_Buzzer};
    page.Restart = restart;
    const bool timed = Buzzer.Enable && Buzzer.Timeout.Enable, repeated = timed && Buzzer.Repeat.Enable;
    // The sign of Max_Duration switches the limit off and keeps its value.
    const auto is_Limited = [] { return Buzzer.Max_Duration > 0; };
    const auto limit = [](i32 on) {
        const i32 duration = std::max(1, std::abs(Buzzer.Max_Duration));
        Buzzer.Max_Duration = on ? duration : -duration;
    };
    return page.run({
        line_YesNo(TXT_BUZZER_IN_USE, Buzzer.Enable),
        line_YesNo(TXT_SOUND_AT_END, Buzzer.Enable_1).shown(Buzzer.Enable),
        line_YesNo(TXT_LIMIT_SOUND, Buzzer.Timeout.Enable).shown(Buzzer.Enable),
        line_Value(TXT_SOUND_TIME, Buzzer.Timeout.Time, 1, 32767).shown(timed),
        line_YesNo(TXT_REPEAT_AFTER_PAUSE, Buzzer.Repeat.Enable).shown(timed),
        line_Value(TXT_PAUSE, Buzzer.Repeat.Time, 1, 32767).shown(repeated),
        line_YesNo(TXT_LIMIT_DURATION, {is_Limited, limit}).asked(TXT_DURATION_LIMIT).shown(repeated),
        line_Value(TXT_DURATION_LIMIT, Buzzer.Max_Duration, 1, 32767).shown(repeated && is_Limited()),
    });
}
