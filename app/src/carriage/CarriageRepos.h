#pragma once
// Brings the carriage to an end of the bed by hand, so that direction and position are known again: the
// operator confirms the direction and holds MAN until a sensor is reached. Main thread; the input handlers
// run on the bus reader.
#include "Types.h"
#include "comm/CmdBuffers.h"

i32 hmi_Car_Reposition();            // screen: 276, or 27 without components
i32 ctrl_Car_Reposition();           // 1 it stands at CAR_INIT, 0 elsewhere or refused, below 0 no answer
i32 ctrl_Car_RL_LR(u8 DirIndexMask); // the same in a given direction; -1 also when refused

void cmd_Reposition_InsSecurity(i32 StructIndex, T_Chain& chain);

// Input handlers.
i32 manage_Reposition_Man_Button(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
i32 manage_Reposition_InitEnd(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
i32 manage_Reposition_SecurityIn(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
