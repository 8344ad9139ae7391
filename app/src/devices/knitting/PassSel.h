#pragma once
// Reads the pass being calculated: its needle selections, its cam codes, whether guides may leave their traps.
#include "Types.h"
#include "records/CmdStruct.h"

// Number of a selector: 8 * system, + 4 back bed, + 2 to the right (direction 0x80), + 1 tuck. From 24 on:
// transfer selectors.
constexpr i32 selector_Of(i32 system, bool front, u8 direction, bool tuck) {
    return 8 * system + (front ? 0 : 4) + (direction ? 2 : 0) + tuck;
}

// Selection of a selector in the buffer being computed: index in pCmdSel, or -1. front: bed; direction: 0 or
// 0x80; kind: 0 knit, 1 tuck, 2 and 3 the transfer selectors (system not used).
i32 Get_Selection_index_Status(i32 system, u8 front, u8 direction, i32 kind);
// The same; -1 also aborts the work, unless the operator leaves needles out.
i32 Get_Selection_index(i32 system, u8 front, u8 direction, i32 kind);
// Copy of a selection for another selector. False, and nothing written, when there is none.
bool Get_Selection_Stock(T_CmdSel* copy, i32 system, u8 front, u8 direction, u8 knit, i32 selector,
                         u8 racking);
i32 Get_Selection_Type(i32 system);     // beds with selections: 0 none, 1 front, 2 back, 3 both
i32 Report_Dir(i32 buffer, i32 system); // transfer code 0..11; any thread
i32 yg_output_possible();               // 1 = guides may leave or enter their traps in this pass
i32 is_pass_with_poinc(i32 buffer);     // 1 = a system has cam code 9, 10, 13 or 14, a punch action
