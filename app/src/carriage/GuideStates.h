#pragma once
// When the carriage has stopped, the boards keep the positions of the yarn guides, which may be pushed by hand then.
// Before MAN moves it again they take them back:
//
//     0 hold them -- saving 1 --> 2 kept -- MAN: taking back 3 --> 0
//
// YG_All.Mot.State.Process is the step. A guide that fails doesn't keep the others from going on.
//
// While the carriage has not moved in its pass yet, guides that did not get to their places are sent there again.
#include "Atomic.h"
#include "Types.h"
#include "records/CmdStruct.h"

inline Atomic<u8> Pass_Begun = 1; // the carriage has moved in its pass; bus reader, and the start of a run

void delay_Save_YarnGuides();    // 1.5 s after the carriage was stopped
i32 save_YarnGuides_Mot_State(); // now; bus reader, or calculation thread at the end of the work
i32 restore_YarnGuides_Mot_State();
bool are_Guides_Ready(); // bus reader: the carriage may move. Else what must come first is under way, if possible
bool are_Guides_Asked(); // by one of the two; their boards owe answers
void give_Up_Guides();   // a board is silent

// Those that knitted in the pass stand where it left them: at its end, parked at the end of the work, or wherever the
// carriage was stopped.
enum T_PassEnd { PASS_TURNED, PASS_PARKED, PASS_STOPPED };
void settle_Guides(T_CmdStruct& pass, T_PassEnd end);
