// Yarn guides are not built yet: neutral answers, so that the rest can run.
#include "devices/yarn/YarnGuides.h"
#include "records/KeyCodes.h"

i32 init_YarnGuides_All_None(i32) { return 0; }
i32 cmd_Move_YG_None(T_CmdEntry**) { // the moves asked for are done with
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Mot.Mvt_Async_Nb = 0;
    return 0;
}
i32 edit_YarnGuides_Mot_OffsetsPlating(i32) { return 0; }
i32 edit_YarnGuides_Mot_OffsetsYarnFeeding(i32, i32, u8) { return 0; }
void set_YG_PlatingWeawed_Offset_Cste_YarnFeeding() {}
u16 hmi_Init_YarnGuides_All() { return KEY_ESC; }
u16 hmi_Test_Mot_YarnGuides() { return KEY_ESC; }
u16 hmi_Calibrate_YarnGuides() { return KEY_ESC; }
u16 ctrl_Conf_YarnGuides(u8*) { return KEY_ESC; }
u16 hmi_Const_YarnGuides() { return KEY_ESC; }
u16 ctrl_Const_YarnGuides_General() { return KEY_ESC; }
u16 ctrl_Const_YarnGuides_Anticipations() { return KEY_ESC; }
u16 ctrl_Const_YarnGuides_Offsets() { return KEY_ESC; }
u16 ctrl_Const_YarnGuides_Type() { return KEY_ESC; }
u16 ctrl_Const_YarnGuides_Mot_OffsetsPlating() { return KEY_ESC; }
u16 ctrl_Const_YarnGuides_Mot_OffsetsWeawed() { return KEY_ESC; }
u16 ctrl_Const_YarnGuides_Mot_OffsetsYarnFeeding() { return KEY_ESC; }
