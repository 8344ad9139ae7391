#pragma once
// Reports of the boards (message type 0): a watched input has changed, or a board has an internal error. Calls the
// handler for it (Component[].Callback, Slaves_IntErr); without one the machine stops. Bus reader, unless said
// otherwise.
#include "records/Bus.h"

void manage_Msg_Error(T_MsgRecord* msg);
void stop_Everything();        // stops carriage and take-down, switches on lamp and buzzer; any thread
void init_Slaves_IntErr_pFn(); // installs the default handler for all internal errors that have an alarm
