#pragma once
// Needle selectors: their settings, pages and test; and the racking check, which measures in every pass whether the
// beds stand where the program put them (RackCheck.cpp).
#include "Types.h"
#include "records/CmdStruct.h"

constexpr i32 NB_SELECTOR_NAMES = 32; // eight per system, then the transfer selectors of models 43 and 49
extern const char* const SELECTORS_TABLE_Names[NB_SELECTOR_NAMES];

i32 init_Variables_Selector();    // reads the settings
i32 update_Variables_Selectors(); // writes them back and sends the timings to the carriage boards

u16 ctrl_Conf_Selectors(u8* restart); // pages (main thread); result: the key that ended them
u16 ctrl_Const_Selectors();
u16 hmi_Test_Sel();

// Racking check. Plans the measurements of a pass (calculation thread).
void calc_CheckRacking(T_CmdEntry** tail);
// Answers of the first and second measurement, and the event by which they must be there (bus reader).
i32 manage_CheckRacking(T_CmdEntry* cmd);
i32 manage_CheckRacking2(T_CmdEntry* cmd);
i32 manage_CheckRacking_ActCntOut(T_CmdEntry* cmd);
u8 is_Pos_not_ok(u16 reading, u16 asked);
u8 is_racking_not_ok(u16 front, u16 back, u16 frontAsked, u16 backAsked, i32 askedRacking);
void appllog_rack_checking_error(const char* text); // diagnosis block in the error log
