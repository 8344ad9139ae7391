#pragma once
// Finds the command that an answer, an event or a report belongs to. The message has the index of the command in its
// buffer, and the direction of the pass, which tells the buffer. What happens then: comm/Delivery.h. Bus reader only.
#include "CanDevice.h"
#include "records/CmdStruct.h"

// Becomes the owner of the record. 1 when no buffer fits the message: the reader then reads the next frame at once.
i32 match_Answer(T_MsgRef MsgLocation, const MSG_CAN* pMsgCan);
// A watched input reports. If the answer to its watch is still missing, it got lost: the watch counts as done.
void match_Report(const T_MsgRecord& report);
bool is_Idle(); // neither a pass nor an exchange is under way: outside runs, and between two programs
