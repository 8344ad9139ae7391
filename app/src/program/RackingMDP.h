#pragma once
// Racking corrections of this machine, by number of the racking parameter. Programs get them for racking parameters
// that are 0. Stored in "racking.mdp", and only used while Racking.Racking_Machine_Correction is set. Main thread, or
// the thread that loads or saves a program.
#include "Types.h"
#include "program/MDP.h"
#include <vector>

inline std::vector<T_MDP_Record> RackingCorrections;

void init_Variables_RackingCorrections();
void exit_Variables_RackingCorrections(); // writes the table unless it is empty, then forgets it
void Open_Racking_MDP();
void Save_Racking_MDP();
void Delete_Racking_MDP(); // forgets all corrections: leaves an empty file
i32 Update_Racking_MDP();  // adds the program's racking parameters that the table lacks; 1 = there were some
void Load_Racking_MDP();   // sets the program's racking parameters that are 0 to their correction
void Modifiy_Racking_MDP(const T_ModDefParam* param); // stores a value that the operator has changed
