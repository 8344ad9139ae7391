#pragma once
// What an answer or an event sets off: finds the command by its index, keeps the message with it, counts the
// answer, then sends the command's follow-up chain and calls its handler. A command that failed without
// having either stops the carriage with lamp, buzzer and alarm. Bus reader only.
#include "Atomic.h"
#include "CanDevice.h"
#include "Types.h"
#include "records/CmdStruct.h"

// Takes the record over. 1 when no buffer fits the message: the reader then starts over at once.
i32 match_Answer(T_MsgRef MsgLocation, const MSG_CAN* pMsgCan);
inline Atomic<u32> Nb_Answers; // taken so far: who waits for a row of them sees that it goes on

// A motor that stands for want of power answers with an error, maybe before the safety chain reports. Its command is
// not given up: it counts as not answered, and is sent again when the operator goes on. So nothing that hangs on it
// gets lost, as the yarns of guides on their way into their traps.
void confirm_CutOff(); // the safety chain has reported; it may be closed again at once
bool is_CutOff();      // some wait for that; any thread
void resume_CutOff();  // bus reader
bool forget_CutOff();  // the run ends: true when there were any

// A board that refuses a command is told once more at once. When it refuses again the operator learns it; cams, sinkers,
// stitch motors, load-up feet and yarn feeders then stay as before, and an input is not watched. They are told again when
// he sends the carriage on; watches already when he wants to and the power seems to be gone.
void repeat_Refused(bool watches_Only = false); // bus reader

// A frame may get lost on the bus. What a board does at once, as to watch a button or to move a motor, it is told once more
// when no answer comes; a stop of the carriage again and again. So is at the turn what it was to watch from a place on.
void repeat_Unanswered(); // the bus reader in each round, and who waits for a stop
// An input reports: so it is watched, even if its board's answer to that got lost.
void match_Report(const T_MsgRecord& report);
