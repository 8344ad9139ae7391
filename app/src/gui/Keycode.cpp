#include "gui/Keycode.h"
#include "Clock.h"
#include "gui/sgr2dfb.h"
#include <directfb.h>

#include "network/Network.h"
#include "records/McState.h"
#include "records/Screen.h"

static bool has_Event(IDirectFBEventBuffer* buffer) { return buffer && buffer->HasEvent(buffer) == DFB_OK; }

// All that waits is read, not thrown away: a release must be seen, and the red stop key works.
void drain_Keys() {
    while (!NC_Display_StopCode() && McState.Run &&
           (get_Keycode() != KEY_NONE || has_Event(kb_buffer) || has_Event(ms_buffer)))
        sleep_us(1);
}

u16 wait_Key() {
    u16 key;
    do key = get_Keycode();
    while (key == KEY_NONE && McState.Run && !Screen.GoRoot);
    return key;
}

u16 get_NoKey() {
    sleep_ms(1);
    return 65535;
}
