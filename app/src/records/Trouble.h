#pragma once
// Functions for every module, on any thread, when something goes wrong: stop the carriage, raise an alarm, end the
// run or the process. Their bodies are in folders further down; only through this header may a module call downwards.
#include "Types.h"

struct T_CmdEntry;
struct T_MsgRecord;

// ---- The carriage stops (carriage/CarriageSecurity.cpp)
void stop_Carriage();            // during a run: stops carriage and take-down, sets the lamp
void stop_Carriage_Appl_Error(); // the same after a fault of the application: with buzzer, and buttons disabled
i32 stop_Air(); // switches off every air output that is on; the records keep which ones were on
void react_Error(const T_CmdEntry& cmd); // a command has failed, and its sender has provided nothing for that
// Handler of the inputs that stop a run; bus reader. pMsg: the board's report.
i32 manage_Run_SecurityIn(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);

// ---- Alarms (carriage/Alarms.cpp). 1 = an alarm is shown
enum T_ApplAlarm : u16 { // what the application itself finds
    APPL_OUT_OF_BOUNDS,  // the next pass, or the place of a command, is out of the carriage's reach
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
i32 manage_Disp_Alarm_Ins_Appl(u16 number, u64 boards = 0); // T_ApplAlarm; the boards that it is about
i32 manage_Disp_Alarm_Ins_Msg(const T_MsgRecord* msg);      // what a board reports, or a command that failed
// Handler of a board's internal error.
i32 manage_ErrInternal(u64 slaves, u16 id, u16 state, T_MsgRecord* msg);

// ---- The run ends
// The program breaks a limit: logs it, stops the carriage, shows alarm 13 and ends the work. The calculation of the
// pass still goes on to its end, so my_assert_Abort returns the condition: where it is false, the caller must not
// write into its table.
void abort_Pass(const char* file, int line, const char* expression);
#define my_assert_Abort(condition, text) ((condition) ? true : (abort_Pass(__FILE__, __LINE__, text), false))
// Stop request. The first slows the carriage down and lets it stop on the init side, as soon as it runs there; a second
// one asks for the stop at the end of the piece. Always 0.
i32 ctrl_Run_Stop();
// Key poll of the main thread: carries out a stop that waits for the carriage, or for the end of a pass on battery.
void follow_Stop();

i32 cancel_Panel_Saved(); // forgets the panel saved at a power failure and removes its file

// ---- The process ends (start/)
[[noreturn]] void disp_Assert_Error(); // a broken invariant: the fatal page
// For a failure that leaves nothing to shut down: closes the error log, saves and frees everything, and ends
// the process with this code.
[[noreturn]] void end_Start(i32 code);
[[noreturn]] void end_Unknown(i32 status); // the same for a status that should not occur
// Saves statistics and "config.txt" and frees every pool: the last step before the process ends. A second call does
// nothing.
i32 exit_Variables();
