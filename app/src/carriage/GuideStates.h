#pragma once
// While the carriage is stopped, the operator may push the yarn guides aside. So the boards save the positions of the
// guides after a stop and move the guides back before MAN starts the carriage. YG_All.Mot.State.Process:
//
//     READY 0 --stop--> SAVING 1 --> SAVED 2 --MAN--> RESTORING 3 --> READY 0: the carriage starts
//
// A guide that fails doesn't prevent the others from being saved or restored.
//
// If the carriage hasn't moved in its pass yet, guides that didn't reach their start positions are moved there, too.
#include "Atomic.h"
#include "Types.h"
#include "records/CmdStruct.h"

inline Atomic<u8> Pass_Begun = 1; // the carriage has moved in its pass; bus reader, and the start of a run

void delay_Save_YarnGuides();    // saves the positions in 1.5 s
i32 save_YarnGuides_Mot_State(); // saves them now; bus reader, or calculation thread at the end of the work
// True when the carriage may start. Otherwise begins what must be done first; go_On_Manual is called when it is done.
// Bus reader.
bool are_Guides_Ready();
bool are_Guides_Asked(); // saving or restoring: answers of boards are missing
void give_Up_Guides();   // a board doesn't answer: ends saving or restoring

// Records where the guides stand that knitted in the pass. `end`: a reversal, the carriage has parked, or was stopped.
enum T_PassEnd { PASS_TURNED, PASS_PARKED, PASS_STOPPED };
void settle_Guides(T_CmdStruct& pass, T_PassEnd end);
