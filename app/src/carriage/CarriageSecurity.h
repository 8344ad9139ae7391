#pragma once
// The safety inputs of a run, and the stops that everybody uses. A tripped input stops carriage and devices,
// shows its alarm and is watched for its return; when the last alarm has gone, everything is armed anew.
#include "Types.h"
#include "comm/CmdNow.h"
#include "records/McState.h"

// Arms the inputs one after the other as the boards answer.
void cmd_InsSecurity_Run(i32 StructIndex, T_Chain& chain);

// Input handler of all of them; bus reader. pMsg: the board's report.
i32 manage_Run_SecurityIn(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);

// Any thread.
void stop_Carriage();            // during a run: carriage, lamp and take-down
void stop_Carriage_Appl_Error(); // the same with lamp, buzzer and dead buttons, after a fault of our own
i32 stop_Air();                  // every air output off that is on; what was on stays recorded

// Ends the work after a failure of its own: lamp and buzzer are quiet. The caller has stopped the carriage, but
// one that parks after the last pass goes on to the init side.
void abort_Work();
// A broken limit in the program: logs it, stops the carriage, shows alarm 13 and ends the work. The pass is
// still computed to its end. my_assert_Abort gives the condition, so that callers can leave the table alone.
void abort_Pass(const char* file, int line, const char* expression);
#define my_assert_Abort(condition, text) ((condition) ? true : (abort_Pass(__FILE__, __LINE__, text), false))

// Parts of a stop. stop_Now sends its commands and changes the mode together: no other thread starts or speeds
// up the carriage in between.
template <class Build> void stop_Now(Build build) {
    CmdLock lock;
    send_Now(build);
    McState.CarMode = CAR_MODE_STOP;
}
void chain_Air(i32 Build, T_Chain& chain, u8 State); // the air outputs recorded as on
void note_CarStop();                                 // network and stop times learn that the carriage stands
void delay_Save_YarnGuides(); // 1.5 s later the boards keep the positions of the guide motors, if any
