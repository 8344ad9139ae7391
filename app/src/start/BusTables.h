#pragma once
// Builds the tables of records/Bus.h from the boards in "config.txt". A command names its boards by a 64-bit mask, one
// bit per board; the tables translate it to the bus addresses that frames carry. Built by the main thread during the
// start, read by every thread without a lock, freed at the end (start/Shutdown.cpp).
//
//   Slave[k]      board k, mask bit k; boards of one interface stand together, in the order of their Index
//   Broadcast[n]  0 all boards, 1..7 those of interface n, from 8 one group per board type
#include "Types.h"
#include "records/Bus.h"

constexpr i32 NB_SLAVE_MASKS = 64; // boards beyond have mask 0 and cannot be addressed

// 0, -499 or -898 (unknown interface): the start ends with a faulty configuration.
i32 init_Variables_Master();
i32 init_Variables_Slaves();
void init_Variables_Broadcasts();
void update_DeviceFile(); // after the interfaces are open: their descriptors into the tables
