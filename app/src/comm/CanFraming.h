#pragma once
// Splits messages into CAN frames, and joins received frames to messages.
//
// 29-bit identifier:
//
//   28   24 23    19 18     14 13    9 8      4  3    2..0
//   [ MT  ] [ BN   ] [ AdFn  ] [ BN  ] [ AdFn ] [ c ] [ - ]       c: one of several frames
//           destination        source
//
//   MT is the message type (Messages.h), AdFn the type of a board, BN its number in the type. BN 0 means all boards of
//   the type, both 0 the whole bus.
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

// ---- Sending. The result is 0, or CAN_ERR_TIMEOUT: the controller has refused a frame at 1000 tries.
i32 send_Msg2Can(i32 DeviceIndex, u64 Slaves, const T_MsgRecord* pMsg);
// The same for one identifier, for callers that send many long messages in a row: takes no lock, so frames of other
// threads may come between, and the caller must call check_CanRefused afterwards.
i32 send_Frames(i32 DeviceIndex, u32 CanId, const T_MsgRecord* pMsg);
// A refused frame is a broken invariant: shows the fatal page, unless the thread still holds a lock of CmdLock.h. The
// last lock to be released calls it again.
void check_CanRefused();
inline Atomic<u8> Bus_Refuses; // 1 = check_CanRefused has found a refused frame

// ---- Receiving
void init_MsgIncomplete(); // forgets messages of which frames are missing
// Takes one received frame. 1 when it completes a message: pMsgLocation names its record, which the caller must free.
i32 manage_MsgCan(T_MsgRef* pMsgLocation, u64 Slaves, const MSG_CAN* pMsgCan);
u64 Id2Mask(i32 DeviceIndex, u32 CanId); // the board that sent a frame, 0 = unknown

// ---- Write data bytes into the error log, in as many lines as they take
void Error_Disp_Bytes(const char* pPrefix, const u8* pData, i32 Nb, const char* pEnd = ",");
void Error_Disp_Can_Msg(const MSG_CAN* pMsgCan);
void Error_Disp_Msg(const T_MsgRecord* pMsg);
