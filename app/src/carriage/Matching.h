#pragma once
// Which command an answer, an event or a report belongs to: it names the command's index, and by its direction the buffer.
// What follows from it: comm/Delivery.h. Bus reader only.
#include "CanDevice.h"
#include "records/CmdStruct.h"

// Takes the record over. 1 when no buffer fits the message: the reader then starts over at once.
i32 match_Answer(T_MsgRef MsgLocation, const MSG_CAN* pMsgCan);
// An input reports: so it is watched, even if its board's answer to that got lost.
void match_Report(const T_MsgRecord& report);
