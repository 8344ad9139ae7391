#pragma once
// Alarms that wait for the operator, and the state of the carriage's buttons.
#include "Atomic.h"
#include "Types.h"

struct T_ErrState {
    // Displayed: an alarm waits for the operator's answer. Displayed_Esc: a message waits that only ESC closes.
    Atomic<u8> Displayed, Displayed_Esc;
    Atomic<u16> Key = 65535; // key of that answer, 65535 = none yet
    Atomic<u8> Power_On;     // the motors have power
    // The motors lost their power in a run. Until the carriage goes on, no motor moves and their time limits stand.
    Atomic<u8> Motors_Stand;
    // The power went off outside a run: number of the alarm that says why. 0 after the operator's next key.
    Atomic<u8> Power_Went;
    // Called by an open dialog at every key poll; 1 closes the dialog.
    i32 (*Confirm_Fn)(u16* key, void* context) = nullptr;
    void* Confirm_Ctx = nullptr;
};
inline T_ErrState ErrState;
inline u8 ALIM_FAULT_Ctrl = 0, ALIM_WARN_Ctrl = 0; // the boards watch these inputs of the power supply

constexpr i32 NB_ALARMS = 158, NO_ALARM = -32768;
struct T_Alarms {           // one entry per row of the table in carriage/Alarms.cpp, under the lock there
    i32 Nb = 0;             // NB_ALARMS after the machine start
    i32 Current = NO_ALARM; // row on screen
    u8 Active[NB_ALARMS] = {}, Logged[NB_ALARMS] = {};
    u8 Over[NB_ALARMS] = {};    // the cause has gone, but the operator has not answered yet
    u64 Slaves[NB_ALARMS] = {}; // boards concerned
    u16 Value[NB_ALARMS] = {};  // what the board reported with it
};
inline T_Alarms Alarms;

struct T_Buttons {
    Atomic<u16> Man, Auto; // held, and pressed after the last stop: a button held since before moves nothing
    Atomic<u16> TkDw_Close, TkDw_Open; // held
    Atomic<u8> TkDw_Page;              // the take-down's page is open in a run: all buttons turn the rollers
    Atomic<u8> TkDw_Driven;            // the rollers have been turned by hand since that page was opened
    Atomic<u8> Pressed;                // a button was pressed; the main thread takes it as a key
};
inline T_Buttons Buttons;
