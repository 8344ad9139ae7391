#pragma once
// The spine of the operator interface, on the main thread. The operator's place in the menu tree is a stack
// of choices (`hmi_loop_str`); each cycle of the loop renders it as a path such as "5-2-3", lets the
// dispatcher (screens/HMI_Dispatch.h) run the one screen of that path, and acts on the code that the screen
// returns:
//
//   NAV_ENTRY + n     go down to entry n (a function key goes down likewise: F1 pushes 212)
//   KEY_NONE          show the same path again
//   KEY_ESC           one level back (so does every code not listed)
//   KEY_ROOT          back to the root menu
//   NAV_NO_SCREEN     the path has no screen: one level back
//   10000 to 10999    an icon: screens/HMI_Icons.h moves the stack
//
// A screen calls `cat_Prompt` once when it opens, runs its own key loop, and leaves it when `Screen.GoRoot`
// is set or `McState.Run` is 0.
#include "Types.h"

struct T_hmi_loop_str {
    i32 Depth = 0;        // levels in use
    i32 Level[20] = {};   // [0] main menu 1..6, [1] its entry, deeper: lines from 1, keys
    u8 Root_Request = 0;  // 1 = going back to the root, one level per cycle
    u16 Icon_Then = 0;    // key of the main icon to open when the root is reached, 0 none
    i32 Main_Last = 0;    // main icon shown selected, 0 none
    i32 Sub_Selected = 0; // sub icon shown selected; -1 = rebuild the row
    i32 Sub_Last[6] = {}; // last entry of each main menu, in the order of sub_Last()
};
inline T_hmi_loop_str hmi_loop_str;
void go_Root(); // leaves all levels and shows the root menu

constexpr i32 PATH_SIZE = 100;
void make_Path(char* path); // "5-2-3"

// Last entry chosen in main menu 1..6; that of menu 1 tells what kind of knitting is in hand.
i32& sub_Last(i32 menu);

// Stores what the operator has changed in settings, order and program, so that it survives a power cut. A full disk is
// reported once.
void keep_Changes();

void hmi_Root(); // called by `main` after the start-up; returns when the application ends
u16 hmi_Manage_Loop();
