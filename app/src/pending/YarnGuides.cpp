// Yarn guides are not built yet: neutral answers, so that the rest can run.
#include "devices/yarn/YarnGuides.h"
#include "records/KeyCodes.h"

i32 init_YarnGuides_All_None(i32) { return 0; }
i32 cmd_Move_YG_None(T_CmdEntry**) { // the moves asked for are done with
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Mot.Mvt_Async_Nb = 0;
    return 0;
}
i32 calc_YG_ToTrap_None(i32 step, i32, i32*) {
    return step == TO_TRAP_UNIT ? TO_TRAP_UNIT : TO_TRAP_NONE;
} // no guide goes
i32 edit_YarnGuides_Mot_OffsetsPlating(i32) { return 0; }
i32 edit_YarnGuides_Mot_OffsetsYarnFeeding(i32, i32, u8) { return 0; }
u8 are_YGs_onSameTrack(i32, i32) { return 0; }
i16 calc_dist_same_track(i32) { return 0; }
void set_YG_PlatingWeawed_Offset_Cste_YarnFeeding() {}
i32 save_YarnGuides_Mot_State() { return 0; }
i32 save_YarnGuides_Mot_State_Delayed(u32) { return 0; }
i32 restore_YarnGuides_Mot_State() { return 0; }
i32 save_restore_pos_YG_Mot_All_Static(u8) { return 0; }
i32 disable_Tork_YarnGuides_Mot_All() { return 0; }
i32 mv_YarnGuides_to_Bounds(i16, i16, i32, i32*, i32, u8) { return 0; }
i32 mv_YarnGuides_to_Bounds_MultiArticle(i16, i16, i16, i16, i32, i32*, i32) { return 0; }
i32 mv_YarnGuides_to_Bounds_AutoStart(i16, i16, i32) { return 0; }
i32 mv_YarnGuides_to_Bounds_YarnTrap(i32) { return 0; }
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
