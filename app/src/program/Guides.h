#pragma once
// Yarn guides as machine and program name them: types, names, numbers, and what the loaded program does with them.
// Guide numbers 1..YG_All.Nb.
#include "Types.h"
#include "records/YarnGuides.h"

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
i32 machine_Guide(i32 number);             // the same for any number of a file, 0 too
i32 get_motor_to_yg_model(i32 guide);      // machine guide -> program's number, 0 none
u8 convert_mot_or_yg_in_dir(i32 kind);     // 1 when the directive's first argument is a guide
void rename_ygs(i32 guide, i32 cam);       // after `cam` was coupled with the guide, or uncoupled
void clean_came_in_ygs_choices(i32 guide); // a guide that has become a cam guide is nobody's choice any more

// ---- Who takes part in a generated program
u8 is_yg_front(i32 guide);    // on the front bar of its side
u8 is_YG_Knit_OFF(i32 guide); // switched off for knitting by the operator
u8 is_YG_able_to_knit(i32 guide);
// kind 0 to 2: guides able to knit that the program uses, 0 not in its second list, 1 only these, 2 all; 5 to 7 those
// but cam guides, 5 all, 6 in the second list, 7 not; else every guide. Never one that is switched off.
u8 is_YG_to_be_managed_by_adapt(i32 guide, i32 kind);
// `at_trap`: only when it stands beyond the yarn pick.
u8 is_YG_to_be_introduced(i32 guide, i32 kind, u8 at_trap, const i16* positions);

// ---- The loaded program
u8 is_YG_Weave_Knit(i32 guide);
u8 is_YG_Plating_Knit(i32 guide);
u8 is_Sample_Weave_YG();
u8 is_Sample_With_Plating_YG();
i32 YG_Type_Check(); // 0 = its guides are not the machine's: DEZ_Header_Verify
void calc_YG_WaitToTrap_Pos();
i32 calc_Variables_YarnFeeder(); // who feeds whom, from the guides' feeder lists
void update_YG_YF_list();        // the guides' feeder lists from YF.YG

// Weaving guides that a transition takes care of: guides of type 2, not those on the track of a transition guide.
// mode 0 to 2: the new panel uses them, 0 in its second list, 1 not, 2 all; 3 it uses them and they are in the fabric;
// 4 it uses them and they must come in; 5 all that are in the fabric.
struct T_Weaving_YG_List {
    u8 In_List[YG_MAX] = {};
    i32 Nb = 0, Nb_Right = 0;                         // right guides come first
    i32 YG[YG_MAX] = {};                              // entries 1..Nb
    i32 Offset_R[YG_MAX] = {}, Offset_L[YG_MAX] = {}; // by guide: needles from the panel's edge
};
i32 nb_YG_Weaving_to_Manage(T_Weaving_YG_List* list, i32 mode, i32 sides); // sides: 1 right, 2 left
u8 is_YG_Weaving_to_Manage(i32 guide, i32 mode); // not when its partner on the track is one too
u8 is_YG_Weaving_to_Manage_wo_conflict(i32 guide, i32 mode);
