#pragma once
// Commands that are sent at once, also during a run: built into the buffer for event-time commands and sent together,
// under the command lock.
//
//     send_Now([](i32 buffer, T_Chain& chain) {
//         chain.add(cmd_Out(buffer, STATE_LMP, 3));
//     });
//
// The callback must neither wait nor draw. send_Now returns false and sends nothing while no buffer takes commands
// (READ_BuildIndex -1: between two exchanges, at the start of a run).
#include "comm/CmdBuffers.h"
#include "comm/CmdLock.h"
#include "comm/MT_Errors.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "records/Bus.h"

// Short forms of the usual commands, for the component's own boards: an output, the begin and end of the watch over an
// input, a motor move. Watches and moves ask for an answer, so that a refused one is sent again.
inline T_CmdEntry* cmd_Out(i32 buffer, u16 ID_St, u8 State, u8 Function = 0, u16 Pos = POS_NOW) {
    return cmd_setOut(buffer, boards_of(ID_St), Function, ID_St, Pos, State, 0);
}
inline T_CmdEntry* cmd_Watch(i32 buffer, u16 ID_St, i32 Level, u8 Option, u8 Function = ANSWER_WANTED,
                             u16 Pos = POS_NOW) {
    return cmd_EnableErr_In(buffer, boards_of(ID_St), Function, ID_St, Pos, static_cast<u8>(Level), Option);
}
inline T_CmdEntry* cmd_Unwatch(i32 buffer, u16 ID_St, u8 Function = 0, u16 Pos = POS_NOW) {
    return cmd_DisableErr(buffer, boards_of(ID_St), Function, ID_St, Pos);
}
inline T_CmdEntry* cmd_Move(i32 buffer, u16 ID_St, i16 Target, u16 Vel, u8 Ramp, u8 Mode = 0,
                            u8 Function = ANSWER_WANTED, u16 Pos = POS_NOW) {
    return cmd_MoveMot(buffer, boards_of(ID_St), Function, ID_St, Pos, Target, Vel, Ramp, Mode);
}

template <class Build> bool send_Now(Build build) {
    CmdLock lock;
    const i32 s = CmdManage.READ_BuildIndex;
    if (s < 0) return false;
    T_Chain chain;
    build(s, chain);
    send_pCmd(s, chain.pFirst);
    free_MsgIndex_Dynamic_READ(s);
    return true;
}
