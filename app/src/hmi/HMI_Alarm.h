#pragma once
// The alarm line: an alarm text with what it concerns (board, motor, guide, place) is shown, logged and passed on to
// the network. One function for each kind of alarm; those of the devices: devices/DeviceAlarms.h. Any thread.
//
// To append other details, hold `mutex_Display` from the first call to the last:
//
//     DisplayLock lock(mutex_Display);
//     build_AlarmString(117);
//     append_AlarmString(" : %s", name);
//     disp_AlarmText();
#include "hmi/TextNames.h"
#include "records/Screen.h"
#include <string>

void append_AlarmString(const char* format, ...) __attribute__((format(printf, 1, 2)));
inline void append_AlarmString(const std::string& text) { append_AlarmString("%s", text.c_str()); }
void disp_AlarmText(); // shows and logs `Screen.Alarm.Text`
void hold_Alarm(); // the alarm shown last stays until the operator has answered it; newer ones don't cover it
const T_AlarmLine* shown_Alarm(); // null = none; under `mutex_Display`

i32 get_Nb_Alarms_Display(); // number of active alarms

// `alarm` = alarm text number, `slaves` = the boards concerned.
void build_AlarmString(i32 alarm); // fills `Screen.Alarm.Text`, shows nothing
void disp_Alarm_v0(i32 alarm);
void clear_Alarm_v0();
inline void (*disp_Alarm)(i32 alarm) = disp_Alarm_v0; // both are pointers so that tests can replace them
inline void (*clear_Alarm)() = clear_Alarm_v0;
void disp_Alarm_Generic(u16 error, u64 slaves);
void disp_Alarm_Internal(u16 error, u64 slaves);
void disp_Alarm_Component(u16 component);
void disp_Alarm_Timeout(u64 slaves);
void disp_Alarm_FB(i32 alarm, u64 slaves);
void disp_Alarm_Board(i32 alarm, u64 slaves);
