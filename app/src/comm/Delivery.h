#pragma once
// Sees to it that a command gets to its board. Whoever has sent it (send_pCmd) hears only how it ended, done or failed, by
// the row and the handler behind that answer. What may happen in between:
//
//   refused    It is told once more at once. Refused again it has failed; cams, sinkers, stitch motors, load-up feet,
//              yarn feeders and watches are told again when the operator sends the carriage on.
//   lost       No answer comes, whichever of the two was lost: it is told once more, a stop until it is answered. Not
//              what would be too much the second time, nor what a row has needed at its place.
//   late       The board answers twice then, and nobody wonders at the second answer.
//   doubled    The first answer of each board counts.
//   overtaken  The same part has been told something else since: it is not told again.
//   cut off    The emergency stop has taken the motor's power. That is no failure: it is told again when the power is back
//              and the operator presses MAN. So nothing that hangs on it gets lost, as the yarns of guides on their way
//              into their traps.
//
// Which command, after how long: the table in Delivery.cpp. In an exchange (StaticExchange.h) only a stop is lost: another
// command's second answer might be taken for one to the next exchange. Whoever stays silent is named by the watch in
// carriage/HandOver.h.
#include "Atomic.h"
#include "Types.h"
#include "records/CmdStruct.h"

// For the matching of answers; bus reader, exchange lock.
void take_Answer(i32 StructIndex, T_CmdEntry& cmd, T_MsgRef answer);          // takes the record over
void take_Outcome(i32 StructIndex, T_CmdEntry& cmd, u64 boards, bool failed); // known without an answer
bool is_Late(const T_MsgRecord& answer); // to a command that was told again, or isn't waited for any more
inline Atomic<u32> Nb_Answers;           // taken so far: who waits for a row of them sees that it goes on

// What is to be told again; bus reader.
void repeat_Unanswered(); // in each of its rounds; also who waits for a stop, on any thread
void repeat_Refused(bool watches_Only = false); // he sends the carriage on; watches: he wants to
void resume_Moves();                            // the power is back, and he presses MAN

// What is cut off.
void confirm_CutOff(); // the safety chain has reported; it may be closed again at once
bool is_CutOff();      // some wait for the operator; any thread
bool forget_CutOff();  // the run ends: true when there were any
