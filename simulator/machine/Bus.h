#pragma once
// The wire between the application and the simulated boards: frames both ways, the receive ring of the
// driver, and the log of every frame.
#include "CanDevice.h"
#include <vector>

// A message of any length, put together from its frames or still to be cut into them.
struct BusMessage {
    u32 address = 0; // identifier without message type, chain bit and counter
    u8 mt = 0, function = 0;
    i32 len = 0;
    u8 data[768] = {}; // from the command index on
    void put_Byte(i32 value) { data[len++] = static_cast<u8>(value); }
    void put(i32 value) {
        put_Byte(value >> 8);
        put_Byte(value);
    }
    u16 word(i32 at) const { return static_cast<u16>(data[at] << 8 | data[at + 1]); }
    i16 value(i32 at) const { return static_cast<i16>(word(at)); }
};

std::vector<MSG_CAN> bus_Frames(const BusMessage& message);
void bus_ToApplication(const BusMessage& message); // cut into frames, logged, laid into the receive ring
void bus_ToApplication(const MSG_CAN& frame);      // one frame as it is, for garbage

// What can go wrong on the wire, counted down as it happens.
struct BusFaults {
    i32 refuse = 0;       // frames of the application that find the transmit buffer busy; -1 = all
    i32 twice = 0;        // frames received twice; -1 = all
    i32 lost = 0;         // frames that are never received
    i32 repeat = 0;       // reports of inputs that come twice
    bool overrun = false; // the next frame received comes with the controller's overrun
};
extern BusFaults bus_faults; // under the machine's lock
