// Transfer cams, one per system and bed: on their control page, on that of the sinkers, and on the running
// screen.
#include "devices/Pictures.h"
#include "hmi/HMI_Param.h"
#include "hmi/Slots.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include <algorithm>
#include <cstring>

constexpr i32 BACK_WIDTH = 277, BACK_HEIGHT = 242;

void disp_SystCam_Background(i32 x, i32 y) { draw_Once({835, 5, BACK_WIDTH, BACK_HEIGHT}, x, y); }

// The three pictures of a bed lie one below the other, 85 apart: unknown at 5, out (0) at 90, and
// any other state at 175. That is why state_of_Bed may hand on a raw cam code as a state.
static T_PackRect picture_of_Cam(bool front, u8 state) {
    const i32 y = state == NOT_KNOWN ? 5 : state == 0 ? 90 : 175;
    return {static_cast<u16>(front ? 1281 : 1195), static_cast<u16>(y), 86, 85};
}

void init_Disp_SystCams(i32 x, i32 y) {
    for (i32 i = 0; i < 6; i++) {
        *SYSTCAMS_SLOTS[i] = -1;
        // Systems beyond System.Nb keep -1 in their slots. Even slots belong to front beds, odd
        // ones to back beds: slot 3 is the back bed of the second system, placed at x + 97, y.
        if (i / 2 >= System.Nb || !take_Picture(SYSTCAMS_SLOTS[i])) continue;
        const bool front = i % 2 == 0;
        move_Picture(*SYSTCAMS_SLOTS[i], x + 5 + i / 2 * 92, y + (front ? 157 : 0));
        set_Picture(*SYSTCAMS_SLOTS[i], picture_of_Cam(front, NOT_KNOWN));
        show_Picture(*SYSTCAMS_SLOTS[i], 1);
    }
}

static void set_State_SystCams_Ctrl(i32 slot, u8 state) {
    // The bed is found by comparing the picture with those held in the three front slots.
    const bool front =
        slot == index_SystCams_S1_F || slot == index_SystCams_S2_F || slot == index_SystCams_S3_F;
    set_Picture(slot, picture_of_Cam(front, state));
}

void disp_SystCams_State(const u8* states) {
    for (i32 i = 0; i < 2 * System.Nb; i++) {
        show_Picture(*SYSTCAMS_SLOTS[i], 0);
        set_State_SystCams_Ctrl(*SYSTCAMS_SLOTS[i], states[i]);
        show_Picture(*SYSTCAMS_SLOTS[i], 1);
    }
}

i32 get_IDSt_SystCams(i32 picture) {
    // Slots without a picture hold -1, so a negative picture is not searched for: it would match
    // one of them. Slot i and ID_St_Cmd[i] must stand for the same cam.
    for (i32 i = 0; picture >= 0 && i < std::min(SystCams.Nb, 6); i++)
        if (*SYSTCAMS_SLOTS[i] == picture) return SystCams.ID_St_Cmd[i];
    return 0;
}

void free_Image_SystCams() {
    for (i32* slot : SYSTCAMS_SLOTS) free_Picture(slot);
}

void init_Disp_SystCams_Ctrl() {
    const i32 x = centre_X(BACK_WIDTH), y = centre_Y(BACK_HEIGHT);
    disp_Title_Ctrl(MENU_STITCH_CAMS);
    disp_SystCam_Background(x, y);
    init_Disp_SystCams(x, y);
}

// ---- The pass being knitted

// A bed without a cam command has its cam out when it forms stitches: "A35" names the stitch of a bed at
// rest.
static u8 state_of_Bed(u8 cam, const T_CmdStitch& stitch) {
    // A cam code wins over the stitch. The blank after A35 is part of the name compared.
    if (cam != 0) return cam;
    char name[20];
    build_ParamString_Name(static_cast<u16>(stitch.Value), name);
    return stitch.Set == 1 && std::strcmp(name, "A35 ") != 0 ? 0 : NOT_KNOWN;
}

void disp_SystCams_State_Traverse(const T_CmdSystem* systems) {
    u8 states[6] = {NOT_KNOWN, NOT_KNOWN, NOT_KNOWN, NOT_KNOWN, NOT_KNOWN, NOT_KNOWN};
    // The order must be that of SYSTCAMS_SLOTS: front at 2 * s, back at 2 * s + 1.
    for (i32 s = 0; s < System.Nb; s++) {
        states[2 * s] = state_of_Bed(systems[s].SystCams_F, systems[s].Stitch_F);
        states[2 * s + 1] = state_of_Bed(systems[s].SystCams_B, systems[s].Stitch_B);
    }
    disp_SystCams_State(states);
}
