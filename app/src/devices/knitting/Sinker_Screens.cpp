// The sinkers' entry of the initialisation menu and their control screen.
#include "Clock.h"
#include "Log.h"
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "devices/Device.h"
#include "devices/Pictures.h"
#include "devices/knitting/Sinker.h"
#include "hmi/HMI_Pages.h"
#include "records/KeyCodes.h"
#include "records/Machine.h"
#include "records/Work.h"

// Gives the operator access to the sinkers: one entry runs their initialisation, the other shows a
// code for each system and lets a touch change it. At standstill the codes are read from the
// inputs, while the machine runs they are worked out from Sinker.State. The display and the touch
// handler share the same codes and direction, so a change made by touch is what the page draws
// next.
u16 hmi_Init_Sinker_All() { return hmi_Init_Device(MENU_SINKERS, init_Sinker_Out_All); }

// Codes of the screen: 0 off, 1 front, 2 back, 3 both, 11 unknown, -1 invalid.
static void read_Codes(i32* codes) {
    if (!is_Sinker_Sec_With()) return;
    for (i32 system = 0; system < System.Nb; system++) {
        for (i32 bed = 0; bed < 2; bed++) {
            const u16 input = Sinker.ID_St_Ctrl[2 * system + bed];
            if (!component_exists(input) || get_In_Static(input) != 1) continue;
            if (bed == 0)
                codes[system] = 1;
            else
                codes[system] = codes[system] == 1 ? 3 : 2;
        }
    }
}
static i32 code_of_States(u32 front, u32 back) {
    i32 code = front == 0 ? 0 : front <= 2 ? 1 : front == 4 ? 11 : -1;
    // The front result decides first: an invalid front state stays -1 whatever the back bed says.
    // Front 1 with back 2 gives 3, front 0 with back 2 gives 2.
    if (code == -1 || back == 0) return code;
    return back <= 2 ? (code == 1 ? 3 : 2) : back == 4 ? 11 : -1;
}

u16 hmi_Control_Sinker() {
    if (is_Model(MODEL_FOUR_CAMS)) return KEY_ESC;
    my_assert(Sinker.Nb > 0);
    i32 codes[3] = {};
    u8 direction = 0;
    const i32 running = CmdManage.READ_CurrentIndex;
    if (!is_Machine_Running()) {
        read_Codes(codes);
    } else if (running >= 0) {
        direction = CmdStruct[running].DirIndexMask;
        for (i32 system = 0; system < System.Nb; system++)
            codes[system] = code_of_States(Sinker.State[2 * system], Sinker.State[2 * system + 1]);
    }
    const auto touched = [&](i32 picture) {
        modify_Sinker_State_Ctrl(picture, codes, &direction);
        update_Sinker_Out(picture, codes, direction);
        if (is_Machine_Running()) return;
        // The sinkers need time to move before their inputs are read back.
        sleep_ms(250);
        read_Codes(codes);
    };
    return run_PicturePage({MENU_STITCH_CAMS, init_Disp_Sinker_Ctrl, free_Image_Sinker_Ctrl,
                            [&] { disp_Sinker_State_Ctrl(codes, direction); }, touched});
}
