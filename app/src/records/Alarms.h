#pragma once
// Alarms that wait for the operator, and the state of the carriage's buttons.
#include "Atomic.h"
#include "Types.h"

struct T_ErrState {
    Atomic<u8> Displayed, Displayed_Esc; // an alarm, a message closed by ESC only, waits
    Atomic<u16> Key = 65535;             // key that acknowledged
    Atomic<u8> Power_On;
    // In a run the power was gone. Until the carriage goes on no motor moves, and no time limit of one runs.
    Atomic<u8> Motors_Stand;
    // Outside a run it was gone: the number of the alarm that says why. 0 once the operator has touched the screen.
    Atomic<u8> Power_Went;
    // An open dialog asks it at every poll; 1 ends the wait.
    i32 (*Confirm_Fn)(u16* key, void* context) = nullptr;
    void* Confirm_Ctx = nullptr;
};
inline T_ErrState ErrState;
inline u8 ALIM_FAULT_Ctrl = 0, ALIM_WARN_Ctrl = 0; // the supply inputs are watched

constexpr i32 NB_ALARMS = 158, NO_ALARM = -32768;
struct T_Alarms {           // under one lock together with the choice of what is shown
    i32 Nb = 0;             // NB_ALARMS after the machine start
    i32 Current = NO_ALARM; // row on screen
    u8 Active[NB_ALARMS] = {}, Logged[NB_ALARMS] = {};
    u8 Over[NB_ALARMS] = {}; // the cause has gone, but the operator has not answered yet
    u64 Slaves[NB_ALARMS] = {};
    u16 Value[NB_ALARMS] = {};
};
inline T_Alarms Alarms;

struct T_Buttons {
    Atomic<u16> Man, Auto; // held, and pressed since the last stop: only such a hand moves the carriage
    Atomic<u16> TkDw_Close, TkDw_Open; // held
    Atomic<u8> TkDw_Page;              // the take-down's page is open in a run: all buttons turn the rollers
    Atomic<u8> TkDw_Driven;            // somebody has turned them since it was opened
    Atomic<u8> Pressed;                // a press for the main thread
};
inline T_Buttons Buttons;
