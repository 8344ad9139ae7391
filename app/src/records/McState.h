#pragma once
// The state of the machine and of the application. Every thread reads it; all fields are atomic.
#include "Atomic.h"
#include "Types.h"

// What the carriage waits for at the end of a pass, in this order.
enum T_Reversal : u8 {
    NoReversal,
    WaitNextBuffer,  // the next pass, which isn't calculated yet; the carriage still moves
    WaitExtend,      // its standstill and the last answers of the pass; then the boards get the new direction
    WaitAccel,       // the permission to begin the next pass
    WaitEvent2Accel, // the commands that must be done before it accelerates
};

struct T_McState {
    Atomic<u8> Run = 1; // the application runs; every loop and every wait ends at 0
    Atomic<u8> AutoStartEndPanel_2B_Done, AutoStartEndPanel_Done; // end panel still to knit; knitted
    Atomic<u8> AutoOff;       // power off after the run is armed; also asks for the end panel
    Atomic<i64> AutoOff_Time; // countdown to it: start of the step, steps done
    Atomic<i32> AutoOff_Count;
    Atomic<i64> StopAlarm_Deadline; // the machine switches off then, unless the alarm has been answered
    Atomic<i32> ExitStatus;         // exit code for the supervisor
    Atomic<u8> NoComponents;        // no component fitted
    Atomic<u8> Sec_Cover, Sec_UpCover, Sec_Air; // settings: which safety inputs count
    Atomic<u8> Sec_Display;                     // a setting without effect
    Atomic<u8> Sec_McInit, Sec_McInit_Control; // settings: initialise before each panel, and check the result
    Atomic<i32> SecIn_State;                   // open covers, a bit each
    Atomic<u8> Battery_With;
    Atomic<u8> DirMask = 255;  // direction of the carriage: 0 to the left, 0x80 to the right, 255 not known
    Atomic<i32> CarMode;       // CAR_MODE_..., below
    Atomic<i32> CarMvt;        // CAR_MVT_..., below
    Atomic<u8> Decel_Reversal; // decelerate for a reversal, not for the end
    Atomic<T_Reversal> Reversal = NoReversal;
    Atomic<u8> Sec_Clear;                // covers closed: automatic allowed
    Atomic<u8> MainLight, MainLight_Req; // light output, state to restore
    Atomic<u8> Stop_Asked;               // the run stops as soon as the carriage can park
    Atomic<u8> Break_Reached;            // stands at a break point
    Atomic<u8> Break_Pending;            // timed stop is due
    Atomic<i64> Break_Time;
    Atomic<u16> Break_Row; // stop before this row, 0 none
    Atomic<i64> Time_StartMc;
    Atomic<i32> Stat_TurnOn, Stat_CarMove, Stat_Modif_Nb, Stat_Modif_TurnOn,
        Stat_Modif_CarMove; // s; may wrap
    // Settings
    Atomic<u16> StopAlarm_Delay; // an alarm that nobody answers switches the machine off; minutes, 0 = never
    Atomic<u16> Contrast;        // of the screen, percent
    Atomic<u16> BackLight;       // minutes without a touch until the screen goes dark, 0 = never
    Atomic<u16> LockTS;          // seconds without a touch until the touch panel locks itself, 0 = never
    Atomic<u8> AO_Light;         // the main light goes off and on with the screen
    Atomic<u8> BGraph;           // the operator may change values by touching their gauges
    Atomic<i16> TZ_Offset;       // hours by which the times of files on the network share differ

    Atomic<u8> isWorking; // the calculation thread is busy with a run
};
inline T_McState McState;

// Values of `ExitStatus`: what the supervisor does next. RELOAD runs the loader, then the application again; any
// other code powers the machine off.
constexpr i32 HALT_REQUEST = -99, EXIT_REBOOT = -98, EXIT_RELOAD = -97, EXIT_RESTART = -96, EXIT_STOP = -95;

constexpr i32 CAR_MODE_STOP = 0, CAR_MODE_MANUAL = 1, CAR_MODE_AUTO = 2, CAR_MODE_SERVICE = 3;
constexpr i32 CAR_MVT_STOP = 0, CAR_MVT_MOVING = 1, CAR_MVT_STOPPING = 3;
constexpr i32 CAR_MVT_TO_INIT = 4;     // on the way to the init sensor, where it parks
constexpr i32 CAR_MVT_INITIALIZED = 5; // parked there
// The carriage stands for the reversal and will go on by itself.
inline bool carriage_Turns() { return McState.Reversal > WaitNextBuffer; }
// The carriage is parked, and the next program hasn't sent its first pass.
inline bool is_Car_Parked() { return McState.CarMvt == CAR_MVT_INITIALIZED && !carriage_Turns(); }
inline bool is_Car_Moving() { // under power, and not yet stopping
    return McState.CarMvt == CAR_MVT_MOVING || McState.CarMvt == CAR_MVT_TO_INIT;
}
// The carriage has been stopped, and doesn't park by itself either: the operator may switch devices by hand.
inline bool carriage_Stands() { return McState.Run && McState.CarMode == CAR_MODE_STOP && !is_Car_Moving(); }
