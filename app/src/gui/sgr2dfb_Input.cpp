// Input from touch panel and keyboard: events, the key queue, the last touch. The key poll that uses them is in
// screens/TouchPanel.cpp.
#include "Clock.h"
#include "Files.h"
#include "Process.h"
#include "gui/DFB_Buttons.h"
#include "gui/Draw.h"
#include "gui/Keycode.h"
#include "records/McState.h"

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

// Place of a touch. A panel reports it, in pixels, in events before the press. The cursor, which a mouse moves, isn't
// enough: when several touches wait, it is already at the last one.
static void read_Place(const DFBInputEvent& event, int* x, int* y) {
    static i32 reported[2] = {-1, -1};
    if (event.type == DIET_AXISMOTION && (event.flags & DIEF_AXISABS) && event.axis <= DIAI_Y)
        reported[event.axis] = std::max(event.axisabs, 0);
    dlayer->GetCursorPosition(dlayer, x, y);
    if (reported[0] >= 0) *x = reported[0];
    if (reported[1] >= 0) *y = reported[1];
}

static bool release_Due; // read_Touch has returned a press, so it also returns the release

// Drops the touch that hasn't ended; one on the red key is noted, because it always counts.
static void forget_Touch() {
    if (mousepos.Pressed && is_Stop_Shown() && is_Touched(&isub[START_STOP])) Stop_Touched = 1;
    mousepos.Pressed = release_Due = false;
}

u16 read_Touch() {
    DFBInputEvent event;
    while (next_Event(ms_buffer, false, &event)) {
        int x = 0, y = 0;
        read_Place(event, &x, &y);
        const bool press = event.type == DIET_BUTTONPRESS, release = event.type == DIET_BUTTONRELEASE;
        if (!press && !(release && release_Due)) continue; // the release of a dropped touch
        release_Due = press;
        mousepos = {press, static_cast<u16>(x), static_cast<u16>(y)};
        if (!press) return KEY_TOUCH_RELEASE;
        if (!Touch_Pause.refuses()) return KEY_TOUCH_PRESS;
        forget_Touch();
    }
    return KEY_NONE;
}

void drop_Input() {
    if (kb_buffer != nullptr && kb_buffer != ms_buffer) kb_buffer->Reset(kb_buffer);
    do forget_Touch();
    while (read_Touch() != KEY_NONE);
    _key_fifo_nb = 0;
    release_Buttons();
}

// ---- Keys and places

static u16 _key_fifo[KEY_FIFO_SIZE]; // oldest first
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
