#pragma once
// Who is reached how: from the boards of "config.txt" to the tables of records/Bus.h. Every command goes to a
// set of boards, a 64-bit mask with one bit per board; frames carry bus addresses. Built once at the start by
// the main thread, read by every thread without a lock, freed at the end by exit_Variables_Slaves (both with
// delete[]).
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
void swap_Slave(T_Slave* a, T_Slave* b); // the boards change places, the masks stay
void update_DeviceFile();                // after the interfaces are open: their descriptors into the tables
