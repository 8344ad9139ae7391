#pragma once
// Needle selectors: on the carriage, they choose which needles knit, tuck or stay at rest. Their settings, pages and
// test; and the racking check, which measures in every pass whether the beds stand where the program put them
// (RackCheck.cpp).
#include "Types.h"
#include "records/CmdStruct.h"

constexpr i32 NB_SELECTOR_NAMES = 32; // eight per system, then the transfer selectors of has_Ten_Cams()
extern const char* const SELECTORS_TABLE_Names[NB_SELECTOR_NAMES];

i32 init_Variables_Selector();    // reads the settings
i32 update_Variables_Selectors(); // writes them back and sends the timings to the carriage boards

u16 ctrl_Conf_Selectors(u8* restart); // pages (main thread); result: the key that ended them
u16 ctrl_Const_Selectors();
u16 hmi_Test_Sel();

void calc_CheckRacking(
    T_CmdEntry** tail); // racking check: plans the measurements of a pass; calculation thread
