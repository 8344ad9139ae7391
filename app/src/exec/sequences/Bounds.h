#pragma once
// Where the fabric hangs on the needles, and where press-on, press-off and automatic start work. The fabric is one
// piece, or two side by side: "articles". Needles count from 1, first <= last; right is the lower one. Slots: see
// records/Sample.h.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Package.h"

// ---- The fabric of the last panel, as exec/Hanging.h records it
// merge: the record grows, it never shrinks; two articles become one range when no gap is left between them.
// offset: distance to the second article, 0 = there is none; wider: by how many needles that one is wider than
// the first.
void Press_Off_Set_Bounds(i32 left, i32 right, u8 merge, i32 offset = 0, i32 wider = 0);
void Press_Off_Set_Bounds_MA(i32 left, i32 right, i32 offset, i32 wider = 0);
i32 Press_Off_Read_Bound_R(); // -1 not known, 0 the bed is empty
i32 Press_Off_Read_Bound_L();
i32 Press_Off_Read_Offset_MA(); // to the second article, 0 without
i32 Press_Off_Read_Last();      // last needle with fabric, of both articles
u8 is_PressOff_Bounds_MultiArticle();
u8 Get_NeedleBed_Empty();
void Set_NeedleBed_Empty(); // the pass being calculated leaves nothing on the needles

void calc_Program_Range(i32* first, i32* last); // what the loaded program's first row selects

// ---- Press-on. mode: 1 with comb
i32 check_Bounds_PressOn(u8 mode); // 0, -1 no program, -2 nothing selected, -3 the needles set
void disp_Bounds_Error_PressOn(i32 code);
i32 calc_Bounds_PressOn(i32* first, i32* last, u8 mode); // the same codes; always gives the range
// One article or two: the second range is set for two only.
i32 calc_Bounds_PressOn_Gen(i32* first1, i32* last1, i32* first2, i32* last2, u8 mode);
u8 is_PressOn_MultiArticle();
u8 check_YGs_PressOn(u8 mode); // 0 = the press-on guides don't fit; the operator has seen why
// 1 when all press-on guides are right ones with a partner, as two articles side by side need.
u8 check_YG_Right_MultiArticle(const T_PressOnParam& param);

// ---- Press-off
i32 check_Bounds_PressOff(); // 0, -1 no program, -2 no needle beside it, -3 the needles set, -4 other articles
void disp_Bounds_Error_PressOff(i32 code);
i32 calc_Bounds_PressOff(i32* first, i32* last); // -1 beyond the bed; always gives the range
u8 is_PressOff_MultiArticle();
// Needles inside the range that stay as they are: the next program's, or those between two articles.
u8 is_PressOff_with_Inner_Bounds();
i32 calc_Inner_Bounds_PressOff(i32* first, i32* last, i32 lowest, i32 highest); // 0; not 0 = there are none

// ---- Automatic start: old fabric and new program together
i32 calc_Bounds_Yarning(i32* first, i32* last); // the program's; -1 none loaded
// 0, -1 no program, -2 the old fabric is not known. old_: as recorded
i32 calc_Bounds_Autostart(i32* first, i32* last, i32* old_right, i32* old_left, i32* program_first,
                          i32* program_last);
// Where the guides are to stand; not 0 = no such place.
i32 calc_YG_Bounds_Yarning(i32* first, i32* last, i32 slot);
i32 calc_YG_Bounds_Autostart(i32* first, i32* last, i32* program_first, i32* program_last, i32 slot);
u8 is_SameType_Current_Last_PanelMA(i32 slot); // two articles there and before, with the same guides
