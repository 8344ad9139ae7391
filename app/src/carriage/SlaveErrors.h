#pragma once
// Trouble reported by the boards (message type 0): finds the handler in charge, else stops the machine.
// Everything here runs on the bus reader thread.
#include "records/Bus.h"

// Arguments: boards that report, internal error or component, value or level, the message (may be null).
using T_ErrHandler = T_ComponentHandler;

void manage_Msg_Error(T_MsgRecord* msg);
void stop_Everything(); // nobody is in charge: everything that moves stops, and the operator must look; any thread
void init_Slaves_IntErr_pFn(); // the default handler again, for every error that has an alarm of its own
