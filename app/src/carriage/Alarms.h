#pragma once
// The alarms of the machine: a table in order of priority, of which the first active row is shown. Any thread, mostly
// the bus reader, raises and removes alarms; the main thread acknowledges them. mutex_Display protects the table.
//
// A blocking alarm stays on the screen (`ErrState.Displayed` 1) until the operator acknowledges it.
#include "records/Alarms.h"
#include <vector>

struct T_MsgRecord;

i32 manage_Disp_Alarm_Init_All();              // once at the start; before it no alarm has a row
i32 manage_Disp_Alarm_Rm_All();                // removes all alarms, the alarm line and the marks at the cams
void keep_Alarms(std::vector<u16> components); // removes all alarms except those of these components

// These return 1 when an alarm is shown, else 0.
i32 manage_Disp_Alarm_Rm_Msg(const T_MsgRecord* msg); // a component is back to normal
i32 manage_Disp_Alarm();                              // shows the first active alarm
i32 manage_Disp_Alarm_Rm_Diplayed();                  // the operator has acknowledged the shown alarm

i32 manage_Disp_Alarm_Rm_Diplayed_From_MAN_Button(u16 state); // 1 when MAN has acknowledged the shown alarm

// Makes an alarm blocking that the caller has written into the alarm line itself, without a row of the table. After its
// acknowledgement the first active row is shown again.
void hold_OwnAlarm();

bool is_Alarm_Raised(u16 component);
bool ends_Run_Displayed();            // acknowledging the shown alarm ends the run
i32 get_IDSt_Alarm_Current_Display(); // number of the shown alarm, NB_COMPONENT_NAMES when none
u8 is_ID_St_YT_Mot(u16 component);    // a motor of a fitted yarn-trap unit
