#include "comm/MT_Display.h"
#include "Log.h"
#include "gui/sgr2dfb.h"

void cmd_WriteTextPosition(u8 MoveMode, u8 Highlight, const char* pText, i32 x1, i32 y1, i32 x2, i32 y2) {
    if (MoveMode != 9 && MoveMode != 10) LOG_ERROR("Erreur : MoveMode inconnu.");
    my_assert_Text(x2 < 800, "x2 < (int)800");
    my_assert_Text(y2 < 600, "y2 < (int)600");
    const std::lock_guard lock(mutex_Display);
    SGR_Fill(static_cast<u16>(x1), static_cast<u16>(y1), static_cast<u16>(x2), static_cast<u16>(y2),
             Highlight ? 1 : 0);
    SGR_PutStr(static_cast<u16>(x1), static_cast<u16>(y1 + 1), pText, Highlight ? 0 : 1);
}
