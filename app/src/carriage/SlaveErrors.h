#pragma once
// Trouble reported by the boards (message type 0): finds the handler in charge, else stops the machine.
// Everything here runs on the bus reader thread.
#include "records/Bus.h"

// Arguments: boards that report, internal error or component, value or level, the message (may be null).
using T_ErrHandler = T_ComponentHandler;

constexpr i32 NB_INTERNAL_ERRORS = 24;
inline Atomic<T_ErrHandler> Slaves_IntErr[NB_INTERNAL_ERRORS]; // by internal error; null = the machine stops

void manage_Msg_Error(T_MsgRecord* msg);
void init_Slaves_IntErr_pFn(); // the default handler again, for every error that has an alarm of its own
i32 manage_ErrInternal(u64 slaves, u16 id, u16 state, T_MsgRecord* msg);
// Handler of the selector test: selectors off, then the event for the screen (`EventManage`).
i32 manage_IntErr_Test_Sel_Static(u64 slaves, u16 id, u16 state, T_MsgRecord* msg);
