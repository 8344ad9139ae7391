#pragma once
// Motors other than the carriage's: each goes where it is sent, takes its time, and tells when it is there.
// Yarn-guide motors count steps; what they are told and asked in carriage counts they convert.
#include "Boards.h"
#include <vector>

i32 motor_Position(u16 id); // as its board counts
void motor_SetPosition(u16 id, i32 position);
bool motor_HasPlace(u16 id);                      // whether other parts depend on where it stands
void motor_Found(u16 id, double steps);           // stands there after a power cut; its board counts from 0
i32 motor_Home(const Command& command, i32 then); // to 0, then to `then`; LATER
i32 motor_Move(const Command& command);           // function 12; LATER
void motor_Stop(u16 id, i32 error = 0);           // a move under way ends here, and answers
void motors_Cut();                                // without power they stay where they are
i32 motor_Phase(const Command& command);          // LATER
i32 motor_Follow(const Command& command);         // function 19: with the carriage, then to its place
// Before the first needle the board looks whether the guide is with the carriage, also when it has refused to follow.
void motor_WatchFollow(const Command& command);
void motor_Distance(const Command& command); // function 21: how far from the carriage
void motor_Free(u16 id);                     // without torque no guide follows the carriage
void motors_Turn();                          // at each reversal: guides no longer follow the carriage
i32 motor_Save(const Command& command);      // saves its place, or brings it back there

void motor_Parameter(u16 id, u16 parameter, i32 value); // from the configuration
i32 motor_GetParameter(u16 id, u16 parameter, i32 missing);

double motor_Steps(u16 id); // true place
void motor_Stand(u16 id, double steps);
std::vector<u16> motors_Used();
bool motor_Moves(u16 id);
bool motors_Moving(); // those that sensors see: guides and traps

void motor_Lose(u16 id, i32 steps); // lost steps, until the next homing finds them
void motor_Push(u16 id, i32 by);    // by hand
