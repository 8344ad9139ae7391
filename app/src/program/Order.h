#pragma once
// The order in hand: how many pieces are done and to do, and how far a batch has come in its cycle. It stands in a file
// of its own, written whenever a counter has changed: after a power cut the machine begins without a program, and the
// operator who loads it again goes on where he was. A program on a key brings no order along.
//
//   order(done=3, todo=7, ..., name="pullover")      pieces, or cycles of a batch, and the program that they belong to
//   panels( 1 1 2 )                                  how many pieces of each a cycle has
//   work(file=1, current=0, cycle=2, done=14, ...)   a panel, as in the batch's own work.txt
#include "Types.h"

#define ORDER_FILE "/home/user/save/log/order.txt"

i32 keep_Order();  // writes it when it has changed. 0 or -1. Calculation thread and main thread
bool take_Order(); // the loaded program goes on with its order; false when there is none. Main thread
