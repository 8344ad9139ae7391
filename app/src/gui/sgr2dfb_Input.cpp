// The queue of keys, and where the panel was touched last. The poll: screens/TouchPanel.cpp.
#include "Clock.h"
#include "Files.h"
#include "Process.h"
#include "gui/DFB_Buttons.h"
#include "gui/Draw.h"
#include "gui/Keycode.h"
#include "records/McState.h"

void push_Key_Fifo(u16 key) {
    if (_key_fifo_nb < KEY_FIFO_SIZE) _key_fifo[_key_fifo_nb++] = key;
}

u16 pop_Key_Fifo() {
    if (_key_fifo_nb <= 0) return KEY_NONE;
    const u16 key = _key_fifo[0];
    std::copy(_key_fifo + 1, _key_fifo + _key_fifo_nb, _key_fifo);
    _key_fifo_nb--;
    return key;
}

i32 init_Keyboard_DFB() { return 0; }
i32 close_Keyboard_DFB() { return 0; }

void PrintScreen_ARM() {
    static const char TOOL[] = "/home/user/debug/printscreen";
    if (FileExists(TOOL)) run_Program({TOOL});
}

i32 get_TouchPos(u16* x, u16* y) {
    const bool known = mousepos.X != 0 && mousepos.Y != 0;
    *x = known ? mousepos.X : 0;
    *y = known ? mousepos.Y : 0;
    return known;
}

void wait_Touch_Released() {
    while (mousepos.Pressed && McState.Run) {
        get_Keycode();
        sleep_us(10);
    }
}

i32 Header_Pressed() { return mousepos.X >= 31 && mousepos.X <= 769 && mousepos.Y >= 6 && mousepos.Y <= 69; }
