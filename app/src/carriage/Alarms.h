#pragma once
// Every alarm of the machine: one table in order of priority, of which at most one row is shown. Raised and
// removed from any thread (mostly the bus reader), acknowledged on the main thread; one lock serves the
// table and the choice of what to show.
//
// A blocking alarm keeps the screen (`ErrState.Displayed` 1) until the operator acknowledges it.
#include "records/Alarms.h"

struct T_MsgRecord;

constexpr u8 ERR_COMMON = 0, ERR_INTERNAL = 1, ERR_COMPONENT = 2, ERR_APPL = 3;
constexpr u16 ERR_OTHER = 65535; // row of a kind that takes every number without a row of its own

enum T_ApplAlarm : u16 { // what the application itself finds
    APPL_OUT_OF_BOUNDS,  // the next pass leaves the carriage's travel
    APPL_RECEPTION,      // the bus cannot be read
    APPL_NO_BUFFER,      // an answer fits none of the command buffers
    APPL_COMB = 4,
    APPL_COMB_UP,   // not up in time
    APPL_COMB_DOWN, // not down in time
    APPL_COMB_EARLY,
    APPL_COMB_STATE,
    APPL_PASS, // direction of the pass, or the count of racking checks
    APPL_RACK_CARRIAGE,
    APPL_RACK_POSITION,
    APPL_NETWORK,
    APPL_PROGRAM, // the program cannot be carried out
    APPL_STOP_CODE,
    APPL_SINKER_STATE,
    APPL_SINKER_RANGE,
    APPL_YARN_CORRECTION,
    APPL_YARN_LENGTH,
    APPL_GUIDE_WAIT, // beyond the needle bed
    APPL_NO_ANSWER,  // of the boards
    APPL_ASSERTION
};

i32 manage_Disp_Alarm_Init_All(); // clears; the first call makes the table
i32 manage_Disp_Alarm_Rm_All();   // clears table, alarm line and cam marks

// The results of these tell whether an alarm is shown: 1 or 0.
i32 manage_Disp_Alarm_Ins_Msg(const T_MsgRecord* msg); // what a board reports, or a command that failed
i32 manage_Disp_Alarm_Ins_Appl(u16 number);            // T_ApplAlarm
i32 manage_Disp_Alarm_Rm_Msg(const T_MsgRecord* msg);  // a component is back to normal
i32 manage_Disp_Alarm();                               // chooses and shows
i32 manage_Disp_Alarm_Rm_Diplayed();                   // the shown alarm was acknowledged
i32 manage_Disp_Alarm_Rm_Diplayed_From_MAN_Button(u16 state); // 1 when the button acknowledged an alarm

i32 get_Nb_Alarms_Display();          // alarms raised
i32 get_IDSt_Alarm_Current_Display(); // number of the one shown, 442 when none
u8 is_ID_St_YT_Mot(u16 component);    // a motor of a fitted yarn-trap unit
