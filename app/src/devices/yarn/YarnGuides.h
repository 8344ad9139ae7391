#pragma once
// Yarn guides: settings, positions, moves of every pass, initialisation and pages. Motorised guides stand on
// motors of their own; solenoid guides are taken along by the carriage. Guide numbers 1..YG_All.Nb.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/YarnGuides.h"

i32 init_Variables_YarnGuides(); // reads the settings, binds the slots below
void exit_Variables_YarnGuides();

// Bound to the solenoid or the motorised variant.
i32 init_YarnGuides_All_None(i32 mode);
i32 cmd_Move_YG_None(T_CmdEntry** tail);
i32 calc_YG_ToTrap_None(i32 step, i32 more, i32* sides);
inline i32 (*init_YarnGuides_All)(i32 mode) = init_YarnGuides_All_None; // 0 on success
inline i32 (*cmd_Move_YG)(T_CmdEntry** tail) = cmd_Move_YG_None;        // moves of the pass
// One step of the way to the traps; `more`: the program goes on; `sides`: bit 1 right, bit 2 left. Next step.
inline i32 (*calc_YG_ToTrap)(i32 step, i32 more, i32* sides) = calc_YG_ToTrap_None;

// Kinds and names
u8 is_YG_type_cam(i32 type);      // 1 for the cam guide types 4, 7, 8
u8 is_YG_type_with_cam(i32 type); // 1 for types 2 and 6
u8 is_YG_Weaving(i32 guide);
u8 motor_is_came_model(i32 guide);
i32 get_yg_model_to_motor(i32 number); // program's guide number -> machine guide, 0 none
i32 get_motor_to_yg_model(i32 guide);  // machine guide -> program's number, 0 none
u8 convert_mot_or_yg_in_dir(i32 kind); // 1 when the directive's first argument is a guide
u8 has_Disabled_YG();
u8 has_Disabled_YG_in_context(i32 run_mode);
void Disabled_YG_Name_List(char* text, i32 size);
u8 is_YG_Weave_Knit(i32 guide); // in the current program
u8 is_YG_Plating_Knit(i32 guide);
i32 get_yg_name_id(i32 guide); // the number in its name
i32 YG_Type_Check();           // 0 = the program's guides do not fit the machine's

// Positions, in carriage counts
i32 ActCnt_2_YGStep(i16 position, i32 guide); // motor steps
i32 ActCnt_2_YGStep_Rel(i16 distance, i32 guide);
i16 pos_actcnt_YG(i32 guide);
i16 get_yg_came_offset_ActCnt(i32 guide);
u8 are_YGs_onSameTrack(i32 a, i32 b);
i16 calc_dist_same_track(i32 guide);
void calc_YG_WaitToTrap_Pos();
T_YG* calc_YG_BackToTrap(); // the guide that goes back to its trap after the pass, null none
void update_YG_Pos_EndofWork();
void set_YG_PlatingWeawed_Offset_Cste_YarnFeeding();
void init_YG_Mot_Plating();
void init_YG_Mot_Release();

// Motor states and moves before a run; 0 on success
i32 save_YarnGuides_Mot_State();
i32 save_YarnGuides_Mot_State_Delayed(u32 unused); // a delayed action
i32 restore_YarnGuides_Mot_State();
i32 save_restore_pos_YG_Mot_All_Static(u8 from_records);
i32 cmd_YarnGuides_Out_All(u8 state);
i32 disable_Tork_YarnGuides_Mot_All();
i32 mv_YarnGuides_to_Bounds(i16 right, i16 left, i32 nb, i32* guides, i32 type, u8 clear_to_traps);
i32 mv_YarnGuides_to_Bounds_MultiArticle(i16 right, i16 right_inner, i16 left, i16 left_outer, i32 nb,
                                         i32* guides, i32 type);
i32 mv_YarnGuides_to_Bounds_AutoStart(i16 right, i16 left, i32 sample);
i32 mv_YarnGuides_to_Bounds_YarnTrap(i32 type);

// Pages; the key that ended them
u16 hmi_Init_YarnGuides_All();
u16 hmi_Test_Mot_YarnGuides();
u16 hmi_Calibrate_YarnGuides();
u16 ctrl_Conf_YarnGuides(u8* restart);
u16 hmi_Const_YarnGuides();
u16 ctrl_Const_YarnGuides_General();
u16 ctrl_Const_YarnGuides_Anticipations();
u16 ctrl_Const_YarnGuides_Offsets();
u16 ctrl_Const_YarnGuides_Type();
u16 ctrl_Const_YarnGuides_Mot_OffsetsPlating();
u16 ctrl_Const_YarnGuides_Mot_OffsetsWeawed();
u16 ctrl_Const_YarnGuides_Mot_OffsetsYarnFeeding();

// Editors of one value for the running screen; direction: 1 right to left, 2 left to right. 1 when it
// changed.
i32 edit_YarnGuides_Mot_OffsetsPlating(i32 direction);
i32 edit_YarnGuides_Mot_OffsetsYarnFeeding(i32 guide, i32 direction, u8 write);
