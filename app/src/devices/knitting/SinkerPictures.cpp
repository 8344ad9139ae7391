// Sinkers: on their control page, and on the running screen. Each pair of a system is drawn in two halves,
// because a movement may work on one side only, according to the carriage's direction.
#include "devices/Pictures.h"
#include "devices/knitting/Sinker.h"
#include "hmi/Slots.h"
#include "records/Machine.h"

constexpr i32 BACK_WIDTH = 277, BACK_HEIGHT = 242;

static bool is_Front(i32 i) { return i % 4 < 2; }

static T_PackRect picture_of_Sinker(bool front, u8 state) {
    const i32 y = state == 0 ? 885 : state == NOT_KNOWN ? 800 : 970;
    return {static_cast<u16>(front ? 926 : 840), static_cast<u16>(y), 43, 85};
}

static void set_State_Sinker_Ctrl(i32 slot, u8 state) {
    bool front = false;
    for (i32 i = 0; i < 12; i++) front |= is_Front(i) && *SINKER_SLOTS[i] == slot;
    set_Picture(slot, picture_of_Sinker(front, state));
}

void init_Disp_Sinker(i32 x, i32 y) {
    for (i32 i = 0; i < 12; i++) {
        i32* slot = SINKER_SLOTS[i];
        *slot = -1;
        if (i / 4 >= System.Nb || !take_Picture(slot)) continue;
        dfb_Image_set_clearMode(&Image[*slot], 0);
        move_Picture(*slot, x + (i % 2 ? 48 : 5) + i / 4 * 92, y + (is_Front(i) ? 157 : 0));
        set_Picture(*slot, picture_of_Sinker(is_Front(i), NOT_KNOWN));
        show_Picture(*slot, 1);
    }
}

static void disp_Sinker_State(const u8* states) { // twelve: 0 at rest, NOT_KNOWN, else at work
    for (i32 i = 0; i < 4 * System.Nb; i++) {
        show_Picture(*SINKER_SLOTS[i], 0);
        set_State_Sinker_Ctrl(*SINKER_SLOTS[i], states[i]);
        show_Picture(*SINKER_SLOTS[i], 1);
    }
}

void free_Image_Sinker() {
    for (i32* slot : SINKER_SLOTS) free_Picture(slot);
}

// ---- The pass being knitted

namespace {
enum Half : u8 { OFF, ON, TRAILING, LEADING }; // by the direction of the carriage
}
// By the movement of the pass: front pair, back pair.
static constexpr Half MOVEMENTS[10][2] = {
    {OFF, OFF},           {ON, OFF},      {OFF, ON},      {ON, ON},          {TRAILING, OFF}, {OFF, TRAILING},
    {TRAILING, TRAILING}, {LEADING, OFF}, {OFF, LEADING}, {LEADING, LEADING}};

// direction 1 to the left, 2 to the right; right: which half. A half works only where the system selects
// needles.
static u8 state_of_Half(Half half, bool right, u8 direction, u8 selects) {
    if (half == OFF) return 0;
    if (half == ON) return selects;
    if (direction != 1 && direction != 2) return NOT_KNOWN;
    return right == ((half == TRAILING) == (direction == 1)) ? selects : u8(0);
}

void disp_Sinker_State_Traverse(const T_CmdSystem* systems, u8 direction) {
    u8 states[12];
    for (u8& state : states) state = NOT_KNOWN;
    for (i32 i = 0; is_Sinker_active() && i < 4 * System.Nb; i++) {
        const i32 kind = systems[i / 4].Sinker_Kind;
        const Half half = kind >= 0 && kind <= 9 ? MOVEMENTS[kind][is_Front(i) ? 0 : 1] : OFF;
        states[i] = state_of_Half(half, i % 2 == 1, direction, is_System_with_Sel(systems, i / 4) ? 1 : 0);
    }
    disp_Sinker_State(states);
}

// ---- Control page

void init_Disp_Sinker_Ctrl() {
    const i32 x = centre_X(BACK_WIDTH), y = centre_Y(BACK_HEIGHT);
    disp_Title_Ctrl(MENU_SINKER_CONTROL);
    disp_SystCam_Background(x, y);
    init_Disp_Sinker(x, y);
    init_Disp_SystCams(x, y); // after the sinkers, so that a touch finds these first
    take_Picture(&index_Image_CAR_RL);
    set_Picture(index_Image_CAR_RL, PICTURE_CAR_RL);
    move_Picture(index_Image_CAR_RL, x - 70, y + 98);
    take_Picture(&index_Image_CAR_LR);
    set_Picture(index_Image_CAR_LR, PICTURE_CAR_LR);
    move_Picture(index_Image_CAR_LR, x + BACK_WIDTH, y + 98);
}

void disp_Sinker_State_Ctrl(const i32* codes, u8 direction) {
    u8 states[12] = {};
    for (i32 i = 0; i < 4 * System.Nb; i++) {
        const i32 code = codes[i / 4];
        states[i] = code < 0 || code > 3 ? NOT_KNOWN : static_cast<u8>(code >> (is_Front(i) ? 0 : 1) & 1);
    }
    disp_Sinker_State(states);
    const bool to_right = direction == 0x80;
    show_Picture(to_right ? index_Image_CAR_RL : index_Image_CAR_LR, 0);
    show_Picture(to_right ? index_Image_CAR_LR : index_Image_CAR_RL, 1);
}

// System from 0 and bed of a touched half; false for any other picture.
static bool find_Half(i32 picture, i32* system, bool* front) {
    for (i32 i = 0; picture >= 0 && i < 12; i++) {
        if (*SINKER_SLOTS[i] != picture) continue;
        *system = i / 4;
        *front = is_Front(i);
        return true;
    }
    return false;
}

void modify_Sinker_State_Ctrl(i32 picture, i32* codes, u8* direction) {
    if (picture < 0) return;
    i32 system;
    bool front;
    if (find_Half(picture, &system, &front)) {
        i32& code = codes[system];
        if (code >= 0 && code <= 3)
            code ^= front ? 1 : 2;
        else if (code == 11)
            code = 0;
    } else if (picture == index_Image_CAR_RL) {
        *direction = 0x80;
    } else if (picture == index_Image_CAR_LR) {
        *direction = 0;
    }
}

void update_Sinker_Out(i32 picture, const i32* codes, u8 direction) {
    if (picture < 0) return;
    i32 system;
    bool front;
    if (find_Half(picture, &system, &front)) {
        set_Sinker_Out_General(system + 1, codes[system], direction);
    } else if (picture == index_Image_CAR_RL || picture == index_Image_CAR_LR) {
        for (system = 0; system < System.Nb; system++)
            set_Sinker_Out_General(system + 1, codes[system], direction);
    }
}

void free_Image_Sinker_Ctrl() {
    free_Image_Sinker();
    free_Image_SystCams();
    free_Picture(&index_Image_CAR_RL);
    free_Picture(&index_Image_CAR_LR);
}
