#pragma once
// The present order: pieces done and to do, and the progress of a batch in its cycle. It is kept in a file of its own,
// because after a power failure the machine starts without a program: when the operator loads the same program again,
// the counters go on where they were.
//
//   order(done=3, todo=7, ..., name="pullover.bma")  pieces, or cycles of a batch; the program that they belong to
//   panels( 1 1 2 )                                  pieces of each panel in a cycle
//   work(file=1, current=0, cycle=2, done=14, ...)   one line per panel, as in the batch's work.txt
#include "Types.h"

#define ORDER_FILE "/home/user/save/log/order.txt"

i32 keep_Order();  // writes the file if a counter has changed. 0 or -1. Calculation thread and main thread
bool take_Order(); // sets the counters if the file belongs to the loaded program, else false. Main thread
