#pragma once
// The menu tree: which screen belongs to which path. Main thread, called by the navigation loop.
#include "Types.h"
#include <type_traits>

// Runs the screen of that path and returns its navigation code. restart: set to 1 by settings that need the application
// to start again.
u16 hmi_Display_Menu_V1(char* path, u8* restart);
u16 run_MenuPath(const char* path, u8* restart); // a menu, or a line of one; NAV_NO_SCREEN for another path

// Any screen as the tables call it; those that may ask for a restart get the flag.
template <auto Screen_Fn> u16 run(u8* restart) {
    if constexpr (std::is_invocable_v<decltype(Screen_Fn), u8*>)
        return static_cast<u16>(Screen_Fn(restart));
    else
        return static_cast<u16>(Screen_Fn());
}
