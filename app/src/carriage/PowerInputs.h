#pragma once
// Inputs that tell that the machine loses its power: switched off (the application ends at once) or a supply
// fault (power output off, the application ends after a delay unless the supply returns).
// Handlers run on the bus reader thread.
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
void disp_SupplyFault(); // again, after the alarm line was cleared: tells why the machine is about to end
// Watches the supply fault in a run: there is a piece to save.
void cmd_InsSecurity_AlimCtrl(i32 buffer, T_Chain& chain);
// The same when the carriage sets off for the first time; until then there is none.
void cmd_Supply_SetOff(i32 buffer, T_Chain& chain);

// Ends every watch of these boards, then watches power, supply and emergency stop again. Main or calculation thread, an
// exchange: comm/Component_Static.h.
i32 send_DisabledError_All(u64 slaves);
inline Atomic<u8>
    Watches_Kept; // a board has refused that or gave no answer: it may still report what nobody expects
