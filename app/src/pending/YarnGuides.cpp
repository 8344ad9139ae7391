// Yarn guides are not built yet: neutral answers, so that the rest can run.
#include "devices/yarn/YarnGuides.h"
#include "gui/Keycode.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include <cstdio>
#include <initializer_list>

i32 init_Variables_YarnGuides() {
    YG = new T_YG[static_cast<size_t>(YG_All.Nb) + 1];
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        std::snprintf(YG[i].Name, sizeof YG[i].Name, "%d", i % 100);
        YG[i].Right = i <= YG_All.Nb_R;
        YG[i].Mot.Mvt_Async = new T_Mvt_Async[static_cast<size_t>(2 * System.Nb + 11)];
    }
    for (T_SampleData& data : Sample.Data) data.YG = new T_SampleYG[static_cast<size_t>(YG_All.Nb) + 1];
    return 0;
}
void exit_Variables_YarnGuides() {
    for (i32 i = 1; YG && i <= YG_All.Nb; i++) delete[] YG[i].Mot.Mvt_Async;
    delete[] YG;
    YG = nullptr;
    for (T_SampleData& data : Sample.Data) {
        delete[] data.YG;
        data.YG = nullptr;
    }
}
i32 init_YarnGuides_All_None(i32) { return 0; }
i32 cmd_Move_YG_None(T_CmdEntry**) { // the moves asked for are done with
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Mot.Mvt_Async_Nb = 0;
    return 0;
}
i32 calc_YG_ToTrap_None(i32 step, i32, i32*) { return step == 7 ? 7 : 0; } // no guide goes
u8 is_YG_type_cam(i32 type) { return type == 4 || type == 7 || type == 8; }
u8 is_YG_type_with_cam(i32 type) { return type == 2 || type == 6; }
u8 is_YG_Weaving(i32) { return 0; }
u8 motor_is_came_model(i32) { return 0; }
i32 get_yg_model_to_motor(i32 number) { return number > 0 && number <= YG_All.Nb ? number : 0; }
i32 get_motor_to_yg_model(i32 guide) { return guide; }
u8 convert_mot_or_yg_in_dir(i32 kind) {
    for (i32 k : {1, 2, 3, 8, 10, 15, 23, 24, 25, 32, 33, 35, 37, 39, 42, 43, 46, 47, 49, 50, 60, 61, 62})
        if (k == kind) return 1;
    return 0;
}
u8 has_Disabled_YG() { return 0; }
u8 has_Disabled_YG_in_context(i32) { return 0; }
void Disabled_YG_Name_List(char* text, i32 size) {
    if (size > 0) text[0] = 0;
}
u8 is_YG_Weave_Knit(i32) { return 0; }
u8 is_YG_Plating_Knit(i32) { return 0; }
i32 get_yg_name_id(i32 guide) { return guide; }
i32 edit_YarnGuides_Mot_OffsetsPlating(i32) { return 0; }
i32 edit_YarnGuides_Mot_OffsetsYarnFeeding(i32, i32, u8) { return 0; }
i32 YG_Type_Check() { return 1; }
i32 ActCnt_2_YGStep(i16, i32) { return 0; }
i32 ActCnt_2_YGStep_Rel(i16, i32) { return 0; }
i16 pos_actcnt_YG(i32) { return 0; }
i16 get_yg_came_offset_ActCnt(i32) { return 0; }
u8 are_YGs_onSameTrack(i32, i32) { return 0; }
i16 calc_dist_same_track(i32) { return 0; }
void calc_YG_WaitToTrap_Pos() {}
T_YG* calc_YG_BackToTrap() { return nullptr; }
void update_YG_Pos_EndofWork() {}
void set_YG_PlatingWeawed_Offset_Cste_YarnFeeding() {}
void init_YG_Mot_Plating() {}
void init_YG_Mot_Release() {}
i32 save_YarnGuides_Mot_State() { return 0; }
i32 save_YarnGuides_Mot_State_Delayed(u32) { return 0; }
i32 restore_YarnGuides_Mot_State() { return 0; }
i32 save_restore_pos_YG_Mot_All_Static(u8) { return 0; }
i32 cmd_YarnGuides_Out_All(u8) { return 0; }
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
