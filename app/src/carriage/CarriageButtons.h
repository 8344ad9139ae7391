#pragma once
// The carriage's buttons. MAN held moves it slowly; AUTO held for a second meanwhile starts automatic
// running; any button stops that again. In stop mode AUTO and the take-down buttons turn the take-down
// rollers. All handlers run on the bus reader.
//
// Who stops the carriage does not start it: every stop, and whoever takes the buttons over, forgets the hands that are
// on MAN and AUTO (Buttons.Man, Buttons.Auto). No press counts before all of them have let go.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include "records/Bus.h"

// Input handlers (Component[].Callback); Value 1 = pressed.
i32 manage_ManAuto_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
i32 manage_TkDwUp_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);

// Who moves the carriage with MAN and AUTO: in a service movement somebody else.
inline Atomic<T_ComponentHandler> ManAuto_Handler = manage_ManAuto_Buttons;

inline T_DelaySlot Both_Held = -1;       // the second has begun in which both must stay
void forget_Hands();
void note_Hand(u16 ID_St, u16 Value); // MAN or AUTO reports
// True for a press that doesn't count. Both buttons are then watched anew: their board may have failed to tell that a
// hand let go.
bool refuse_Old_Hand(u16 Value);

// Who is told of MAN and AUTO: the take-down while its page is open or a hand is on one of its buttons, else
// ManAuto_Handler.
void route_ManAuto();
void release_ManAuto(); // nobody, until they are watched again

// What the standing carriage waits for, as a comment text: somebody who holds the buttons, or first lets go of them.
// 0 when that would not move it, or an alarm says why it stands. Any thread.
i32 carriage_Awaits();

// Watch the buttons.
void cmd_InsCtrl_ManAuto_Buttons(i32 StructIndex, T_Chain& chain);
void cmd_InsCtrl_TkDwUp_Buttons(i32 StructIndex, T_Chain& chain);
void watch_ManAuto(); // at once

T_CmdEntry* cmd_Car_Move_Man(i32 StructIndex); // chain that starts a manual move; unsent
// Bus reader: while MAN is held the standing carriage moves as soon as nothing keeps it. AUTO may be held already.
void go_On_Manual(bool ask_Guides = true);
i32 set_Ready4Auto(u32); // delayed action: into automatic mode
