#pragma once
// Done, to do and total: the three boxes of the counter screens. They edit the counters of `Work`, in which a
// run counts meanwhile. Main thread.
#include "gui/DFB_Buttons.h"
#include <string>

struct T_Counters {
    T_SelectVal Done, ToDo, Total;

    // titles: comment texts of the entry by number: done, to do, total. x: of the first box, on the screen.
    void show(i32 x, i32 y, i32 step, const i32 (&titles)[3]);
    void refresh();      // shows the current counters of `Work`
    bool follow() const; // a run has counted on since the boxes were drawn
    bool manage();       // at every key poll; true when the operator changed a counter
};

std::string text_of_Time(const char* format, i32 seconds); // format: hours, minutes, seconds
i32 piece_Time();                // seconds since the piece in hand was begun, 0 when there is none
void ask_Reset(void (*reset)()); // function key F1: asks, then calls `reset`
// The progress bar of these screens: the seconds of the piece in hand over those of the last one, or its passes while
// none is known. Hidden when nothing runs.
void put_Progress(i32 bar, i32 x, i32 y, i32 seconds, i32 last);
