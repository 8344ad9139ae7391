#pragma once
// Repositioning: when direction and position of the carriage are unknown, the operator confirms a direction and holds
// MAN until the carriage reaches the sensor at an end of the bed. Main thread; the input handlers run on the bus
// reader.
#include "Types.h"
#include "comm/CmdBuffers.h"

i32 hmi_Car_Reposition();            // page; returns KEY_ROOT, or KEY_ESC on a machine without components
i32 ctrl_Car_Reposition();           // 1 = at CAR_INIT, 0 = elsewhere or refused, negative = no answer
i32 ctrl_Car_RL_LR(u8 DirIndexMask); // the same in a given direction; -1 also when the operator refuses

void cmd_Reposition_InsSecurity(i32 StructIndex, T_Chain& chain);

// Input handlers.
i32 manage_Reposition_Man_Button(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
i32 manage_Reposition_InitEnd(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
i32 manage_Reposition_SecurityIn(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
