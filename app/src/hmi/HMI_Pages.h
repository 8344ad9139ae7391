#pragma once
// Pages other than settings pages: menus of buttons, and pages on which the operator drives a device by hand, either a
// list with function keys or a picture. All return the key that ended them. Main thread.
//
//     u16 hmi_Test_Mot_YarnPick() {
//         static i32 Choice;                       // the cursor stays between two visits
//         const auto fill = [] {
//             Menu_set_Text(1, MENU_RIGHT);
//             Menu_set_Text(2, MENU_LEFT);
//         };
//         return run_ListPage(MENU_YARN_PICKERS, &Choice, 2, fill,
//                             {{KEY_F1, FN_MOVE_TO, move_Pick}, {KEY_F4, FN_INITIALISE, home_Pick}});
//     }
#include "Types.h"
#include "hmi/MenuPictures.h"
#include "hmi/TextNames.h"
#include <functional>
#include <initializer_list>
#include <vector>

bool may_Drive();        // devices may be driven by hand: the carriage stands. Else tells the operator
bool ends_Page(u16 key); // ESC, back to the root, an icon key; or all pages close, or the application stops

// A key of a list page. Its label is shown pressed while the action runs; the line counts from 0.
struct T_PageKey {
    u16 Key;      // KEY_F1 to KEY_F6; KEY_ENTER: a line was chosen
    i32 Function; // function text, 0 for KEY_ENTER and for labels that `fill` sets
    std::function<void(i32 line)> Action;
};

// prompt: menu text for the path line, 0 = the caller has added it already. fill: called once, sets the texts of the
// lines and which are shown (hmi/HMI_Menu.h).
u16 run_ListPage(i32 prompt, i32* choice, i32 lines, const std::function<void()>& fill,
                 const std::vector<T_PageKey>& keys);

// A page that shows the device itself and waits for touches and keys.
//
//     return run_PicturePage({MENU_Z_RELAYS, init_Disp_Relay_Z_Ctrl, free_Image_Relay_Z,
//                             [&] { disp_Relay_Z_State(states); }, touched});
struct T_PicturePage {
    i32 Prompt;                                 // menu text, or 0 as above
    void (*Build)();                            // takes pictures and buttons
    void (*Free)();                             // frees them, null = nothing to free
    std::function<void()> Draw;                 // shows the states of the device; called after every key
    std::function<void(i32)> Touched = nullptr; // a picture was touched; only while the carriage stands
    std::function<void(u16)> Pressed = nullptr; // a function key; null = function keys end the page
    std::function<bool()> Idle = nullptr;       // called while no key comes; true = Draw is needed
};
u16 run_PicturePage(const T_PicturePage& page);

// A menu of buttons. Lines that are not used, or hidden, keep their place. The menus of the menu tree:
// screens/HMI_Dispatch_Menus.cpp.
struct T_MenuEntry {
    i32 Text; // menu text, 0 = the line is not used
    bool Shown = true;
    u32 Picture = 0;
};
struct T_MenuLook {
    u8 Light; // 1 = no gaps for hidden lines, no numbers
    u16 Columns, Width, Height, Gap_X, Gap_Y;
    u32 Titles[2]; // in the box above, 0 none
};
u16 run_Menu(const T_MenuLook& look, i32* choice, const std::vector<T_MenuEntry>& entries, u16 key = 0,
             i32 function = 0); // one function key, if any
