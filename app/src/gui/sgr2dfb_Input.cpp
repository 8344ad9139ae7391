// What comes from panel and keyboard: events, the queue of keys, where the panel was touched last. The poll:
// screens/TouchPanel.cpp.
#include "Clock.h"
#include "Files.h"
#include "Process.h"
#include "gui/DFB_Buttons.h"
#include "gui/Draw.h"
#include "gui/Keycode.h"
#include "records/McState.h"
#include <utility>

// ---- Events

bool next_Event(IDirectFBEventBuffer* buffer, bool keys, DFBInputEvent* event) {
    while (buffer != nullptr && buffer->HasEvent(buffer) == DFB_OK) {
        DFBEvent any;
        if (buffer->GetEvent(buffer, &any) != DFB_OK) return false;
        if (any.clazz != DFEC_INPUT) continue;
        const bool is_key = any.input.type == DIET_KEYPRESS || any.input.type == DIET_KEYRELEASE;
        if (is_key != keys) continue;
        *event = any.input;
        return true;
    }
    return false;
}

constexpr i32 REST = 300; // ms: fingers that pause shorter go on tapping
static bool Goes_On;      // the last press did
static bool Held;         // the finger lay on the panel when all was thrown away: lifting it is no touch

u16 read_Touch() {
    // Several touches may wait, and the cursor stands where the last one was: a panel tells the place of each.
    static i32 told[2] = {-1, -1};
    static i64 lifted = 0;
    DFBInputEvent event;
    while (next_Event(ms_buffer, false, &event)) {
        if (event.type == DIET_AXISMOTION && (event.flags & DIEF_AXISABS) && event.axis <= DIAI_Y) {
            const i32 range = event.max - event.min, size = event.axis == DIAI_X ? SCREEN_W : SCREEN_H;
            told[event.axis] =
                range > 0 ? (event.axisabs - event.min) * (size - 1) / range : std::max(event.axisabs, 0);
        }
        if (event.type != DIET_BUTTONPRESS && event.type != DIET_BUTTONRELEASE) continue;
        mousepos.Pressed = event.type == DIET_BUTTONPRESS;
        const i64 time = event.timestamp.tv_sec * i64{1000} + event.timestamp.tv_usec / 1000;
        if (mousepos.Pressed)
            Goes_On = time >= lifted && time < lifted + REST;
        else
            lifted = time;
        if (std::exchange(Held, false) && !mousepos.Pressed) continue;
        int x = 0, y = 0;
        dlayer->GetCursorPosition(dlayer, &x, &y);
        mousepos.X = static_cast<u16>(told[0] < 0 ? x : told[0]);
        mousepos.Y = static_cast<u16>(told[1] < 0 ? y : told[1]);
        return mousepos.Pressed ? KEY_TOUCH_PRESS : KEY_TOUCH_RELEASE;
    }
    return KEY_NONE;
}

bool drop_Input() {
    bool any = false;
    if (kb_buffer != nullptr && kb_buffer != ms_buffer) kb_buffer->Reset(kb_buffer);
    for (; read_Touch() != KEY_NONE; any = true) // who taps twice to start does not stop
        if (!Goes_On && is_Stop_Shown() && is_Touched(&isub[START_STOP])) Stop_Touched = 1;
    while (pop_Key_Fifo() != KEY_NONE) any = true;
    Held = mousepos.Pressed;
    lift_Buttons();
    return any;
}

void await_Reader() { Unread_Until = clock_ms() + REST; }

// ---- Keys and places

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
