#pragma once
// The icon rows of the touch layout: six main menus at the side, their entries above, start and stop. They
// move the navigation stack (screens/HMI.h) directly, and remember the last entry of each main menu. Main thread.
#include "Types.h"

void Manage_Icons_Menu(u16* code);   // acts on an icon key and replaces it by a navigation code
void Update_Icons();                 // after every screen
void Update_Icon_Menu();             // main row: what is selected and what may be chosen
bool has_Pages(i32 menu);            // main menus 2 and 3 show the loaded program
void Update_Sub_Icon_Menu(i32 menu); // builds the sub row of a main menu
void Refresh_Icon_Menus();           // after the screen was cleared
void Update_MainPath(char* path);    // goes to the running screen of the work in hand; path may be null

i32 find_Current_Knitting_Context(); // RunMode of the work menu's last entry

void Create_Main_Menu_icons(); // and the function keys
void Set_Main_Icons_Text();    // again after a change of language
