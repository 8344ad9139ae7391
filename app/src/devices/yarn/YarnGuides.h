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
void init_Variables_YarnGuides_Out(); // binds them
i32 init_YarnGuides_Out_All(i32 mode);
i32 cmd_Move_YG_Out(T_CmdEntry** tail);
inline i32 (*init_YarnGuides_All)(i32 mode) = init_YarnGuides_All_None; // 0 on success
inline i32 (*cmd_Move_YG)(T_CmdEntry** tail) = cmd_Move_YG_None;        // moves of the pass
// One step of the way to the traps; `more`: the program goes on; `sides`: bit 1 right, bit 2 left. Next step.
inline i32 (*calc_YG_ToTrap)(i32 step, i32 more, i32* sides) = calc_YG_ToTrap_None;

// ---- Types: 0 plain, 1 plating (solenoid guides); 2 weaving and 6 popup, carried by a cam guide of type 4 or 8,
// and 7. YG.Linked is the cam guide's guide, and the other way round.
u8 is_YG_type_cam(i32 type);      // 1 for the cam guide types 4, 7, 8
u8 is_YG_type_with_cam(i32 type); // 1 for types 2 and 6
u8 is_YG_Weaving(i32 guide);      // 2, 4, 8
u8 is_YG_Weaving_cam(i32 guide);
u8 is_YG_Popup_cam(i32 guide);
i32 get_YG_set_type(i32 guide); // of a carried guide that of its cam guide
i32 get_cam_type(i32 type);     // of the cam guide that a guide of type 2 or 6 gets here
void fill_choices(i32 (&choices)[9],
                  i32 type); // comment texts of the types offered instead of `type`, 0 = not
u8 is_Machine_With_New_Bars();
u8 is_Machine_With_Weaving_YG();
u8 is_Machine_With_Popup_YG();

// ---- Names
u8 motor_is_came_model(i32 guide);         // a cam guide, by its name
i32 get_yg_name_id(i32 guide);             // the number in its name
i32 get_YG_Index(const char* name);        // the other way; YG_All.Nb + 1 or 0 when there is none
i32 get_yg_model_to_motor(i32 number);     // program's guide number -> machine guide, 0 none
i32 get_motor_to_yg_model(i32 guide);      // machine guide -> program's number, 0 none
u8 convert_mot_or_yg_in_dir(i32 kind);     // 1 when the directive's first argument is a guide
void rename_ygs(i32 guide, i32 cam);       // after `cam` was coupled with the guide, or uncoupled
void clean_came_in_ygs_choices(i32 guide); // a guide that has become a cam guide is nobody's choice any more
i32 YarnGuide_cal_Trap_Num();              // after a change of the links; 1

// ---- Out of service (YG.Enabled 0)
u8 has_Disabled_YG();
u8 has_Disabled_YG_in_context(i32 run_mode); // one that the run would use
void Disabled_YG_List(char* text, i32 size); // "3 11", for the settings
void Disabled_YG_Name_List(char* text, i32 size);
void Disable_YG(char* text);                       // exactly those of the list, which is cut up
u8 add_etc_at_string(char* text, i32 n, i32 size); // 1: cut to whole names within n bytes, and " ..."
void update_adapt_presson_ygs(const u8* set);      // takes them off the lists of transition and press-on

// ---- The loaded program
u8 is_YG_Weave_Knit(i32 guide);
u8 is_YG_Plating_Knit(i32 guide);
u8 is_Sample_Weave_YG();
u8 is_Sample_With_Plating_YG();
i32 YG_Type_Check(); // 0 = its guides are not the machine's: DEZ_Header_Verify
void calc_YG_WaitToTrap_Pos();

// ---- Positions, in carriage counts
i32 ActCnt_2_YGStep(i16 position, i32 guide); // motor steps
i32 ActCnt_2_YGStep_Rel(i16 distance, i32 guide);
void calc_YG_PosPark();                   // the counter is calibrated: YG.Mot.Pos
i16 pos_actcnt_YG(i32 guide);             // where it will start from, outside runs
i16 get_yg_came_offset_ActCnt(i32 guide); // from a carried guide to its cam guide
// Ahead of the carriage while it follows a system (from 0) in a pass of that Dir.
i16 pos_synch_YG_Mot(const T_YG& guide, i32 system, i32 dir);
u8 are_YGs_onSameTrack(i32 a, i32 b);
i16 calc_dist_same_track(i32 guide);
T_YG* calc_YG_BackToTrap(); // the guide that goes back to its trap after the pass, null none
void update_YG_Pos_EndofWork();
void set_Offset_YarnFeeding_for_YG_Type(T_YG& guide);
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
