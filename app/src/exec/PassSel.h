#pragma once
// Small services around the pass being computed: finding its needle selections, what its cams do, whether
// guides may go out, and the end of the work after a failure.
#include "Types.h"
#include "records/CmdStruct.h"

// Selection of a selector in the buffer being computed: index in pCmdSel, or -1. front: bed; direction: 0 or
// 0x80; kind: 0 knit, 1 tuck, 2 and 3 the transfer selectors (system not used).
i32 Get_Selection_index_Status(i32 system, u8 front, u8 direction, i32 kind);
i32 Get_Selection_index(i32 system, u8 front, u8 direction, i32 kind); // -1 also aborts the work
// Copy of a selection for another selector. False, and nothing written, when there is none.
bool Get_Selection_Stock(T_CmdSel* copy, i32 system, u8 front, u8 direction, u8 knit, i32 selector,
                         u8 racking);
i32 Get_Selection_Type(i32 system);     // 1 front bed, 2 back bed, or both
i32 Report_Dir(i32 buffer, i32 system); // transfer code 0..11; any thread
i32 yg_output_possible();               // 1 = guides may leave or enter their traps in this pass

// Ends the work: pass 0 on the calculation side, 2 on the reader's. Always 0.
i32 abort_Work(i32 pass, i32 buffer);

// A broken limit in the program: logs it, stops the carriage, shows alarm 13 and ends the work. The pass is
// still computed to its end. my_assert_Abort gives the condition, so that callers can leave the table alone.
void abort_Pass(const char* file, int line, const char* expression);
#define my_assert_Abort(condition, text) ((condition) ? true : (abort_Pass(__FILE__, __LINE__, text), false))
