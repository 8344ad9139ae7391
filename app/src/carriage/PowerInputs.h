#pragma once
// The inputs that report a loss of power. When the machine is switched off, the application ends at once. On a supply
// fault it switches the power output off and ends after a delay, unless the supply returns. The manage_ functions are
// input handlers and run on the bus reader.
#include "comm/CmdBuffers.h"
#include "config/Vocabulary.h"
#include <algorithm>

struct T_MsgRecord;

// The safety chain: while one of these is tripped the motors have no power, and MAN and AUTO do nothing.
constexpr u16 Power_Chain[] = {POWER_CTRL, STOP_EM, CAR_OVER_RUN, RACK_SEC};
inline bool cuts_Power(u16 id) {
    return std::find(std::begin(Power_Chain), std::end(Power_Chain), id) != std::end(Power_Chain);
}

i32 manage_MachineOff_SecurityIn(u64 slaves, u16 id, u16 state, T_MsgRecord* msg);
i32 manage_AlimCtrl_Static(u64 slaves, u16 id, u16 state, T_MsgRecord* msg);
i32 manage_Stop_Static(u64 slaves, u16 id, u16 pressed, T_MsgRecord* msg);
void disp_SupplyFault(); // shows a lasting supply fault again after the alarm line was cleared
// Watches the supply fault with the handler of a run, which saves the piece (BatteryRun.h).
void cmd_InsSecurity_AlimCtrl(i32 buffer, T_Chain& chain);
// The same when the carriage first starts in a run: before that there is no piece to save.
void cmd_Supply_SetOff(i32 buffer, T_Chain& chain);

// Makes the boards end all watches of inputs, then watches power, supply and emergency stop again. An immediate
// exchange, on the main or the calculation thread.
i32 send_DisabledError_All(u64 slaves);
// A board hasn't confirmed the end of its watches: reports of inputs without a handler are ignored.
inline Atomic<u8> Watches_Kept;
