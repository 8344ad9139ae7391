#pragma once
// Commands for now: built into the buffer for event-time commands and sent in one go, under the command lock.
//
//     send_Now([](i32 Build, T_Chain& chain) {
//         chain.add(cmd_setOut(2, Build, Component[STATE_LMP].Mask, 0, STATE_LMP, POS_NOW, 3, 0));
//     });
//
// The callback neither waits nor draws. Nothing happens while no buffer takes commands (READ_BuildIndex -1:
// between two exchanges, at the start of a run); false then.
#include "comm/CmdBuffers.h"
#include "comm/CmdLock.h"
#include "comm/MsgPools.h"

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
