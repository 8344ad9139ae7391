#pragma once
// Delivery of commands to the boards. A module sends a command with send_pCmd (CmdBuffers.h) and learns only how it
// ended: done (pCmd_AnsOK, pFn_AnsOK) or failed (pCmd_AnsErr, pFn_AnsErr; react_Error when both are null). What can go
// wrong in between is handled here:
//
//   refused    The board answers with an error. The command is sent once more at once; refused again, it has failed.
//              Settings that the pass needs (cams, sinkers, stitch motors, load-up feet, yarn feeders) and watches of
//              inputs are sent again when the operator next starts the carriage.
//   no answer  The command or its answer got lost. After a time limit the command is sent once more, but a move only
//              while the motor stands; the stop of a motor, the power output, the watch of MAN and, in a run, that of
//              any input are repeated until they are answered. Never repeated: moves by a distance, which would be done
//              twice, and commands for a carriage position, which may have been passed. But when the carriage is beyond
//              the end of its pass, yarn feeders are set again, air is switched off, and the boards are asked again for
//              the position events that didn't come.
//   late       The board was only slow, and answers the repeated command, too: the second answer is ignored. So is an
//              answer that comes in a later pass, when another command has the same number and isn't sent yet.
//   doubled    The bus delivers an answer twice: only the first answer of each board counts.
//   overtaken  The same component has got a newer command: the old one isn't repeated.
//   cut off    The emergency stop has cut the power of the motor, whose board reports a failure. The command doesn't
//              fail: it waits, and is sent again when the power is back and the operator presses MAN. So a yarn guide
//              on its way into a trap still gets there, and so do motors that are initialised between two panels, and a
//              yarn picker that began to move at a carriage position. Yarn guides and load-up that move while the
//              carriage runs are brought back by carriage/GuideStates.h and devices/fabric/LoadUp.h.
//
// The table in Delivery.cpp says which commands are repeated, and after how many milliseconds: in a run, in a service
// movement and in an immediate exchange (StaticExchange.h). A board that never answers is named by the watch in
// carriage/HandOver.cpp, or by the caller of the exchange.
#include "Atomic.h"
#include "Types.h"
#include "records/Bus.h"
#include "records/CmdStruct.h"

// ---- Answers. carriage/Matching.cpp calls these on the bus reader, exchange lock held. `buffer` holds the command.
void take_Answer(i32 buffer, T_CmdEntry& cmd, T_MsgRef answer); // also events; takes over the record
// The command is done or has failed, as if `boards` had answered. Also for a watch whose input reports while the answer
// is missing: the report shows that the board has got the command.
void take_Outcome(i32 buffer, T_CmdEntry& cmd, u64 boards, bool failed);
bool is_Late(const T_MsgRecord& answer); // to a command that was repeated, is done or is no longer waited for
// Signs of progress, counted since the start: awaited answers, and motors that have arrived or that their boards, when
// the answer was late, have seen on their way.
inline Atomic<u32> Nb_Answers, Nb_Moves;

// ---- Repeating commands. Bus reader.
// The carriage has come to the last stop of its travel (carriage/CarriageManage.h).
inline Atomic<u8> At_LastStop;
// The carriage sets off, and its pass now moves the yarn guides: their unanswered commands aren't repeated any more.
void overtake_Guides();
void repeat_Unanswered(); // call it again and again; any thread that waits for a stop calls it, too
// The operator starts the carriage: repeats what was refused. watches_Only: MAN was pressed while the power is off;
// only watches are repeated, because the one for the return of the power may be among them.
void repeat_Refused(bool watches_Only = false);
void resume_Moves(); // the power is back and the operator has pressed MAN: repeats what was cut off

// ---- Outputs that the operator has switched in a stopped row
// 1 = switched: set_Out_General sets it. Before the carriage goes on, those of yarn guides, cams and sinkers are put back
// (restore_Outputs, carriage/CarriageButtons.cpp).
inline Atomic<u8> Switched_By_Hand[NB_COMPONENT_NAMES];
inline bool is_Switched_By_Hand(u16 ID_St) { return ID_St < NB_COMPONENT_NAMES && Switched_By_Hand[ID_St]; }
// Switches such an output as the row needs it where the carriage stands: first to its state `before` the row, which may
// be NOT_KNOWN when the row has changed it since. Then the row's own commands are sent again: the boards do those at
// once whose place the carriage has passed. Bus reader, command lock held.
void restore_Output(u16 ID_St, u8 before);
// One of those commands: it switches an output at a place of the carriage, and keeps its entry until the pass ends.
bool is_Output_ofPass(const T_CmdEntry& cmd);

// ---- Commands that are cut off
void confirm_CutOff(); // bus reader: the safety chain reports that the power is off, if only for a moment
bool is_CutOff();      // any thread: some commands wait for the power and the operator
bool forget_CutOff();  // the run ends, and nothing waits any more; true when something did
void fail_CutOff();    // the same for an exchange: these commands have failed, and their handlers run
