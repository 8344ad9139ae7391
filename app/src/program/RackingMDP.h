#pragma once
// Racking corrections of this machine, by number of the racking parameter: every program gets them for the
// racking parameters that it leaves at 0. Kept in "racking.mdp". In use only while
// Racking.Racking_Machine_Correction is set. Main thread, or whichever thread loads or saves a program.
#include "Types.h"
#include "program/MDP.h"
#include <vector>

inline std::vector<T_MDP_Record> RackingCorrections;

void init_Variables_RackingCorrections();
void exit_Variables_RackingCorrections(); // writes the table unless it is empty, then forgets it
void Open_Racking_MDP();
void Save_Racking_MDP();
void Delete_Racking_MDP(); // forgets all corrections: leaves an empty file
i32 Update_Racking_MDP();  // takes in the program's unknown racking parameters; 1 when there were any
void Load_Racking_MDP();   // gives the program's racking parameters that are 0 their correction
void Modifiy_Racking_MDP(const T_ModDefParam* param); // the operator has changed it
