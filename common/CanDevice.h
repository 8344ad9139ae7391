#pragma once
// The CAN device: one function for each request of its driver. Implemented twice: with the device node "/dev/cana",
// and by the simulated bus. Calls from several threads may overlap.
#include "Types.h"

// One frame, laid out as the driver exchanges it (24 bytes).
struct MSG_CAN {
    u8 rtr; // 1 = remote frame
    u8 eff; // 1 = 29-bit identifier
    u8 pad1[2];
    i32 timestamp; // ticks, set on reception
    u32 id;
    u8 len; // 0..8
    u8 data[8];
    u8 pad2[3];
};
static_assert(sizeof(MSG_CAN) == 24);

// Results of sending and receiving.
constexpr i32 CAN_OK = 0;
constexpr i32 CAN_ERR_OVERRUN = -10001; // received, but the controller has lost another frame
constexpr i32 CAN_ERR_TIMEOUT = -10002; // the transmit buffer stayed busy; or woken without a frame
constexpr i32 CAN_ERR_EMPTY = -10003;   // nothing received
constexpr i32 CAN_ERR_COMMAND = -10004; // the driver doesn't know the request
constexpr i32 CAN_ERR_BUSY =
    -10005; // the transmit buffer is busy; or received, but frames were dropped before

i32 can_Open(const char* name); // "cana"; a descriptor, or -1
i32 can_Close(i32 fd);
i32 can_Reset(i32 fd);
i32 can_GetErrorCounter(i32 fd); // receive errors * 256 + transmit errors
i32 can_Receive(i32 fd, MSG_CAN* msg);
i32 can_Send(i32 fd, MSG_CAN* msg);
i32 can_ReceiveNoBlock(i32 fd, MSG_CAN* msg);
i32 can_SetOut(i32 fd, i32 value); // this, can_ResOut and can_GetInp have no effect in the driver
i32 can_ResOut(i32 fd, i32 value);
i32 can_SysTimer(i32 fd, i32* ticks); // the clock of MSG_CAN.timestamp
i32 can_GetInp(i32 fd);
i32 can_WaitRx(i32 fd, i32 ticks); // ticks left (10 ms each), 0 at the time-out or when a frame waits already
i32 can_SendNoBlock(i32 fd, MSG_CAN* msg);
