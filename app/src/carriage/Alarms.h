#pragma once
// Every alarm of the machine: one table in order of priority, of which at most one row is shown. Raised and
// removed from any thread (mostly the bus reader), acknowledged on the main thread; one lock serves the
// table and the choice of what to show.
//
// A blocking alarm keeps the screen (`ErrState.Displayed` 1) until the operator acknowledges it.
#include "records/Alarms.h"
#include <vector>

struct T_MsgRecord;

constexpr u8 ERR_COMMON = 0, ERR_INTERNAL = 1, ERR_COMPONENT = 2, ERR_APPL = 3;
constexpr u16 ERR_OTHER = 65535; // row of a kind that takes every number without a row of its own

i32 manage_Disp_Alarm_Init_All(); // clears; the first call makes the table
i32 manage_Disp_Alarm_Rm_All();   // clears table, alarm line and cam marks
// The same, but those of these components that are raised stay.
void keep_Alarms(std::vector<u16> components);

// The results of these tell whether an alarm is shown: 1 or 0.
i32 manage_Disp_Alarm_Rm_Msg(const T_MsgRecord* msg);         // a component is back to normal
i32 manage_Disp_Alarm();                                      // chooses and shows
i32 manage_Disp_Alarm_Rm_Diplayed();                          // the shown alarm was acknowledged
i32 manage_Disp_Alarm_Rm_Diplayed_From_MAN_Button(u16 state); // 1 when the button acknowledged an alarm

// An alarm of none of its rows was shown and waits for the operator. What waited before comes back behind it.
void hold_OwnAlarm();

bool is_Alarm_Raised(u16 component);
bool ends_Run_Displayed();            // to acknowledge the one shown ends the run
i32 get_IDSt_Alarm_Current_Display(); // number of the one shown, 442 when none
u8 is_ID_St_YT_Mot(u16 component);    // a motor of a fitted yarn-trap unit
