// Control pages of the stitch cams: the picture of the transfer cams and the grid of the eight-cam systems.
// SystCams_Test.cpp has those of the others.
#include "Clock.h"
#include "Log.h"
#include "comm/Component_General.h"
#include "devices/Device.h"
#include "devices/Pictures.h"
#include "devices/knitting/SystCams.h"
#include "gui/DFB_Image.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Pages.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include "records/Screen.h"
#include "records/Work.h"

u16 hmi_Init_SystCams_All() { return hmi_Init_Device(MENU_STITCH_CAMS, init_SystCams_All); }

void hmi_Set_SystCams_Error(i32 component) { Set_Image_Cam_Ctrl_Error_NV2(component); }
void hmi_Reset_SystCams_Error(i32 component) { Reset_Image_Cam_Ctrl_Error_NV2(component); }
static void modify_SystCams_State(u8* states, i32 index) { states[index] = states[index] != 1; }

// ---- Transfer cams

static u16 hmi_Control_SystCams() {
    my_assert(SystCams.Nb > 0);
    u8 states[6] = {NOT_KNOWN, NOT_KNOWN, NOT_KNOWN, NOT_KNOWN, NOT_KNOWN, NOT_KNOWN};
    const auto touched = [&](i32 picture) {
        const i32 cam = get_IDSt_SystCams(picture);
        for (i32 i = 0; i < SystCams.Nb && i < 6; i++) {
            if (SystCams.ID_St_Cmd[i] != cam) continue;
            modify_SystCams_State(states, i);
            confirm_Refusal(set_Out_General(SystCams.ID_St_Cmd[i], states[i]), SystCams.ID_St_Cmd[i]);
        }
    };
    return run_PicturePage({MENU_STITCH_CAMS, init_Disp_SystCams_Ctrl, free_Image_SystCams,
                            [&] { disp_SystCams_State(states); }, touched});
}

// ---- Grid

// A key, or KEY_NONE when the states are to be read again.
static u16 wait_Key_or_Refresh() {
    const std::time_t until = clock_Time() + (is_Machine_Running() ? 1 : 5);
    u16 key = KEY_NONE;
    while (key == KEY_NONE && !Screen.GoRoot && McState.Run && clock_Time() < until) key = get_Keycode();
    return key;
}

// Inputs are read and outputs switched outside mutex_Display: a board that does not answer opens a dialog.
static u16 hmi_Control_SystCams_NV2() {
    clear_Menu();
    clear_AllFunctions();
    cat_Prompt(MENU_STITCH_CAMS);
    init_Disp_SystCams_Ctrl_NV2();
    i32 column = 0;
    u16 key;
    do {
        Get_Image_Cam_Ctrl_NV2(column);
        disp_SystCams_NV2(column);
        key = wait_Key_or_Refresh();
        i32 picture = -1;
        if (key == KEY_TOUCH_PRESS && get_Touch_Index_Image(&picture))
            column = Set_Image_Cam_State_NV2(picture, column);
    } while (!ends_Page(key));
    free_Image_SystCams_NV2();
    clear_Comment();
    return key;
}

u16 hmi_Control_SystCams_General() {
    switch (kind_TransfCam()) {
    case 0:
    case 1: return hmi_Control_SystCams();
    case 3:
    case 6: return is_Machine_Running() ? hmi_Control_SystCams_OBX() : hmi_Control_SystCams_GUI();
    case 4: return hmi_Control_SystCams_OBX();
    case 5: return hmi_Control_SystCams_NV2();
    default: return KEY_ESC;
    }
}
