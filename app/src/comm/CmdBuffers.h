#pragma once
// Life of the three command buffers (records/CmdStruct.h): taking entries, sending chains, emptying. See
// exec/Executer.h for how a run passes them on.
#include "Types.h"
#include "records/CmdStruct.h"
#include <mutex>

inline std::mutex mutex_NbAns_Waited; // every change of a buffer's NbAns_Waited

i32 init_CmdBuffers();    // once, at the start
i32 init_CmdStruct_All(); // all buffers empty, before a run or a calibration

// Next free entry of a buffer, with chains and handlers empty. A full table first takes back finished
// entries; when none is finished the application ends.
i32 get_CmdIndex(i32 StructIndex);

// Takes back finished commands from the top of the table down to the first that is not; command lock held.
void reclaim_Cmds(i32 StructIndex);
inline Atomic<T_CmdEntry*> pCmd_Matched = nullptr; // its handler runs: not to be taken back
inline Atomic<i16> NbCmd_Kept;                     // entries of buffer 1 that an exchange still wants to read

// Sends a chain. The answers it asks for are counted in NbAns_Waited of the named buffer. 0, or the status of
// the first message that failed: the rest stays unsent.
i32 send_pCmd(i32 StructIndex, T_CmdEntry* pCmd);

// The level, torque or speed that a command gives its component from now on; -1: it is another one, or for later. The
// last one sent is in Component[].Told.
i32 get_Order(const T_MsgRecord& msg);

i32 free_CmdStruct(i32 StructIndex); // every record back, every field of the pass at its start value

// Makes the bus reader stop reading and gives up the reading indices.
void stop_IdleMode();
void start_IdleMode();          // the reader reads again, against buffer 0
inline Atomic<u8> Idle_Reading; // no pass is under way, and no exchange

// Handlers.
i32 inc_NbAns_Waited(T_CmdEntry* pCmd);                                // one more answer to wait for
i32 manage_Event(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg); // an input event into EventManage

// ---- Commands stand in rows. A row (pCmd_Next) is sent together; the next row hangs on the OK answer of one
// command (pCmd_AnsOK). Whatever is added goes to the end of its row, never over a command that is there.

// Into the row of a command, or into the row behind its answer. Gives the added command back.
T_CmdEntry* together(T_CmdEntry* pWith, T_CmdEntry* pCmd);
T_CmdEntry* after(T_CmdEntry* pBefore, T_CmdEntry* pCmd);
T_CmdEntry* after_Any(T_CmdEntry* pBefore, T_CmdEntry* pCmd); // behind an error answer as well

// A row by its first and last command, both null at first. Takes a whole row too; null is left out.
void chain_Cmd(T_CmdEntry** pFirst, T_CmdEntry** pLast, T_CmdEntry* pCmd);
struct T_Chain { // the same as an object; the rows of a pass: PassCommands.h
    T_CmdEntry *pFirst = nullptr, *pLast = nullptr;
    T_CmdEntry* add(T_CmdEntry* pCmd) {
        chain_Cmd(&pFirst, &pLast, pCmd);
        return pCmd;
    }
};
