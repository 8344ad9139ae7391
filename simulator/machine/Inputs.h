#pragma once
// Inputs and outputs of all boards, by component number. An input has the level that its rule gives, unless a
// hand or a fault holds it at another one.
#include "Types.h"
#include "config/Vocabulary.h"
#include <string>

struct Board;

void inputs_Build(); // which input follows which output

i32 input_Level(u16 id);
void input_Set(u16 id, i32 level);       // by hand: buttons, covers, supply
void input_Hold(u16 id, i32 level);      // stuck at a level; -1 = free again
void input_Rule(u16 id, i32 (*level)()); // from now on `level` gives it
void inputs_Changed();                   // call after anything that may change a level: the boards report
i32 input_Analog(u16 id);

i32 output_Level(u16 id); // 0 off, 1 on, 2 inverted, 3 blinking; analog outputs their value
void output_Set(u16 id, i32 level);
bool motors_Powered(); // switched on, and no emergency stop

// What a board watches. A watch reports the level once, at once if the input already has it; an event reports every
// change to the level. index: returned in the report.
void watch_Arm(const Board* board, u16 id, i32 level, i32 option, u16 index);
void watch_Disarm(const Board* board, u16 id);
bool watch_Armed(u16 id, i32 level, i32 option = -1); // -1: any
bool input_Watched(u16 id);                           // by a watch or an event
void event_Arm(const Board* board, u16 id, i32 level, u16 index);
void event_Disarm(const Board* board, u16 id);
constexpr u16 ALL = 0xFFFF;

void reports_WantAck(bool want); // off at first
void report_Acknowledged(u16 index);

i32 component_Number(const std::string& name); // by name or number; -1 = none
