#pragma once
// The buttons MAN, AUTO and those of the take-down. While the operator holds MAN, the carriage moves slowly. When he
// has held AUTO with it for a second, the machine runs automatically; then any button stops it. While the carriage
// stands, AUTO and the take-down buttons turn the take-down rollers. All handlers run on the bus reader.
//
// A button that was held when the carriage stopped doesn't start it again: after every stop, and after every change of
// the module that handles the buttons, MAN and AUTO must both be released before a press counts (Buttons.Man, .Auto).
// So must they after a press while an alarm waits for its answer or the motors have no power.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include "records/Bus.h"

// The input handler (Component[].Callback) that moves the carriage with MAN and AUTO; service movements have their own.
// Value 1 = pressed.
i32 manage_ManAuto_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
inline Atomic<T_ComponentHandler> ManAuto_Handler = manage_ManAuto_Buttons;

inline T_DelaySlot Both_Held = -1;      // the delayed action for MAN and AUTO held for a second
void forget_Buttons();                  // the carriage stops: buttons that are held must be released first
void note_Button(u16 ID_St, u16 Value); // a report of MAN or AUTO
// True for a press that doesn't count, because a button must be released first. Watches both buttons again: the report
// of a release may have got lost.
bool refuse_HeldButton(u16 Value);

// Chooses the handler of MAN and AUTO: the take-down's while its page is open or one of its buttons is held, else
// ManAuto_Handler.
void route_ManAuto();
void release_ManAuto(); // MAN and AUTO do nothing until they are watched again

// The comment text that tells the operator how to start the standing carriage: hold MAN and AUTO, or release them
// first. 0 when the buttons wouldn't start it, or an alarm says why it stands. Any thread.
i32 carriage_Awaits();

// Add the commands that watch the buttons.
void cmd_InsCtrl_ManAuto_Buttons(i32 buffer, T_Chain& chain);
void cmd_InsCtrl_TkDwUp_Buttons(i32 buffer, T_Chain& chain);
void watch_ManAuto(); // sends those for MAN and AUTO at once, in a run or a service movement

// Starts the carriage if MAN is held and nothing prevents it; call this when something that did has ended. ask_Guides:
// the yarn guides must first return to where they were at the stop (GuideStates.h). Bus reader.
void go_On_Manual(bool ask_Guides = true);
