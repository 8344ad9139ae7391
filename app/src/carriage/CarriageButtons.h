#pragma once
// The carriage's buttons. MAN held moves it slowly; AUTO held for a second meanwhile starts automatic
// running; any button stops that again. In stop mode AUTO and the take-down buttons turn the take-down
// rollers. All handlers run on the bus reader.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "records/Bus.h"

// Input handlers (Component[].Callback); Value 1 = pressed.
i32 manage_ManAuto_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
i32 manage_TkDwUp_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
i32 manage_TkDwUpManAuto_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg); // take-down screen

// Who answers MAN and AUTO: in a service movement somebody else.
inline Atomic<T_ComponentHandler> ManAuto_Handler = manage_ManAuto_Buttons;

// What the standing carriage waits for, as a comment text: somebody who holds the buttons. 0 when that would not move
// it, or an alarm says why it stands. Any thread.
i32 carriage_Awaits();

// Watch the buttons.
void cmd_InsCtrl_ManAuto_Buttons(i32 StructIndex, T_Chain& chain);
void cmd_InsCtrl_TkDwUp_Buttons(i32 StructIndex, T_Chain& chain);
void watch_ManAuto(); // MAN and AUTO at once, unless they control the take-down now
void route_ManAuto(); // to the take-down while a hand is on one of its buttons, else to the carriage

T_CmdEntry* cmd_Car_Move_Man(i32 StructIndex); // chain that starts a manual move; unsent
// Bus reader: while MAN is held the standing carriage moves as soon as nothing keeps it. AUTO may be held already.
void go_On_Manual(bool ask_Guides = true);
i32 set_Ready4Auto(u32); // delayed action: into automatic mode

void set_carriage_AUTO2STOP(u16 ID_St); // ID_St: the button to watch again
void set_carriage_MAN2STOP(Atomic<i32>* pDelayedAction,
                           u16 ID_St); // cancels that delayed action; may be null
