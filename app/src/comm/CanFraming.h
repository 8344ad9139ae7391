#pragma once
// Splits messages into CAN frames, and joins received frames to messages.
//
// 29-bit identifier:
//
//   28   24 23    19 18     14 13    9 8      4  3    2..0
//   [ MT  ] [ BN   ] [ AdFn  ] [ BN  ] [ AdFn ] [ c ] [ - ]       c: one of several frames
//           destination        source
//
//   AdFn is the type of a board, BN its number in the type; BN 0 means all of the type, both 0 the whole bus.
//
// Up to 7 data bytes: one frame, the function byte first. More: 6 data bytes to a frame,
//
//   [ function ][ 0x80 | n ][ bytes 0..5  ]        n frames follow, at most 127
//   [ function ][ n - 1    ][ bytes 6..11 ]  ...  [ function ][ 0 ][ the rest ]
//
// Any thread may send. The functions for reception are for the bus reader only.
#include "CanDevice.h"
#include "Types.h"
#include "records/CmdStruct.h"

constexpr u32 CAN_ID_CHAINED = 8;
constexpr i32 NB_BYTES_MAX = 6 + 6 * 127;

u32 make_CanA_IdMask(u32 BN_Dest, u32 AdFn_Dest, u32 BN_Src, u32 AdFn_Src); // the address bits

i32 send_Msg2Can(i32 DeviceIndex, u64 Slaves, const T_MsgRecord* pMsg);    // 0, or the status of send_MsgCan
i32 split_Msg2MsgCan(i32 DeviceIndex, u32 CanId, const T_MsgRecord* pMsg); // the same, for one identifier
// The same for callers that send many long messages in a row: takes no lock, so frames of other threads may come
// between, and the caller must call check_CanRefused afterwards.
i32 send_Frames(i32 DeviceIndex, u32 CanId, const T_MsgRecord* pMsg);

// 0, or -10002 when the controller has refused the frame at 1000 tries. This is a broken invariant, which
// check_CanRefused reports as soon as the thread holds none of the locks of CmdLock.h; only once in a process.
i32 send_MsgCan(i32 DeviceIndex, MSG_CAN* pMsgCan);
void check_CanRefused();
inline Atomic<u8> Bus_Refuses; // 1 = check_CanRefused has found a refused frame

u64 Id2Mask(i32 DeviceIndex, u32 CanId); // the board that sent a frame, 0 = unknown

// Takes one received frame; 1 when it completes a message, whose record pMsgLocation then names.
void init_MsgIncomplete();
i32 manage_MsgCan(T_MsgRef* pMsgLocation, u64 Slaves, const MSG_CAN* pMsgCan);
i32 find_IndexMsgIncomplete(u64 Slaves, u8 MT, u8 Function); // place in the queue, -1 = none

// Data bytes into the error log, in as many lines as they take.
void Error_Disp_Bytes(const char* pPrefix, const u8* pData, i32 Nb, const char* pEnd = ",");
void Error_Disp_Can_Msg(const MSG_CAN* pMsgCan);
void Error_Disp_Msg(const T_MsgRecord* pMsg);
