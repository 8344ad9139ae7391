#pragma once
// The bus reader: the one thread that receives. It puts messages together, answers the boards' error reports,
// matches answers and events to their commands and runs their handlers, runs the delayed actions, and takes
// the carriage through its reversals. None of that ever happens on another thread or at the same time.
#include "Atomic.h"
#include "Types.h"

inline Atomic<u32> Nb_Empty; // how often the reader found the device empty; wraps

void init_Reader();     // what must hold before the thread starts
void* read_CanA(void*); // its body; ends when RunRxCanA is 0
