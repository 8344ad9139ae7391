#pragma once
// Use of the three command buffers (records/CmdStruct.h): taking entries, linking them to chains, sending, emptying.
// exec/Executer.h describes how a run hands the buffers over.
#include "Types.h"
#include "records/CmdStruct.h"
#include <mutex>

inline std::mutex mutex_NbAns_Waited; // every change of a buffer's NbAns_Waited

i32 init_CmdBuffers();    // once, at the start
i32 init_CmdStruct_All(); // all buffers empty, before a run or a calibration

// Next free entry of a buffer, with chains and handlers empty. A full table first takes back finished
// entries; when none is finished the application ends.
i32 get_CmdIndex(i32 buffer);

// Takes back finished commands from the top of the table down to the first that is not; command lock held.
void reclaim_Cmds(i32 buffer);
inline Atomic<T_CmdEntry*> pCmd_Matched = nullptr; // entry whose handler runs: it isn't taken back
inline Atomic<i16> NbCmd_Kept;                     // entries of buffer 1 that an exchange still needs to read

// Sends a chain. The answers it asks for are counted in NbAns_Waited of the named buffer. 0, or the status of
// the first message that failed: the rest stays unsent.
i32 send_pCmd(i32 buffer, T_CmdEntry* pCmd);

// The level, torque or speed that a command sets at once; -1 for other commands, and for those with a later CMD_POS.
// send_pCmd keeps it in Component[].Last_Order.
i32 get_Order(const T_MsgRecord& msg);
// The component that a command watches, switches or moves at once; null for other commands.
struct T_Component;
T_Component* get_Commanded(const T_MsgRecord& msg);

i32 free_CmdStruct(i32 buffer); // frees the message records and resets the fields of the pass

// Makes the bus reader stop reading and gives up the reading indices.
void stop_IdleMode();
void start_IdleMode();          // the bus reader reads again, and looks for commands in buffer 0
inline Atomic<u8> Idle_Reading; // 1 = it does that: neither a pass nor an exchange is under way

// Handlers, run by the bus reader.
i32 inc_NbAns_Waited(T_CmdEntry* pCmd);                                // one more answer to wait for
i32 manage_Event(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg); // stores an input event in EventManage

// ---- Linking commands. Commands linked by pCmd_Next form a row, which is sent at once. pCmd_AnsOK of a command is the
// row that is sent after its OK answer. A new command always goes to the end of its row.

// Append a command to the row of pWith, or to the row that follows the answer of pBefore. Return the new command.
T_CmdEntry* together(T_CmdEntry* pWith, T_CmdEntry* pCmd);
T_CmdEntry* after(T_CmdEntry* pBefore, T_CmdEntry* pCmd);
T_CmdEntry* after_Any(T_CmdEntry* pBefore, T_CmdEntry* pCmd); // follows an error answer as well

// Appends a command, or a whole row, to the row from *pFirst to *pLast; both are null at first. A null pCmd is ignored.
void chain_Cmd(T_CmdEntry** pFirst, T_CmdEntry** pLast, T_CmdEntry* pCmd);
struct T_Chain { // the same as an object; the rows of a pass: PassCommands.h
    T_CmdEntry *pFirst = nullptr, *pLast = nullptr;
    T_CmdEntry* add(T_CmdEntry* pCmd) {
        chain_Cmd(&pFirst, &pLast, pCmd);
        return pCmd;
    }
};
