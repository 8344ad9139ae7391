#pragma once
// Types, names and numbers of the yarn guides, on the machine and in a program, and their use in the loaded program.
// `guide` is always the machine's guide number, 1..YG_All.Nb.
#include "Types.h"
#include "records/Sample.h"
#include "records/YarnGuides.h"

// ---- Types (T_GuideType). YG.Linked of a guide is its cam guide, that of a cam guide the guide that it moves.
u8 is_YG_type_cam(i32 type);      // a cam guide
u8 is_YG_type_with_cam(i32 type); // a guide that a cam guide moves
u8 is_YG_Weaving(i32 guide);      // or its cam guide
u8 is_YG_Weaving_cam(i32 guide);
u8 is_YG_Popup_cam(i32 guide);
i32 get_YG_set_type(i32 guide); // type of the guide; when a cam guide moves it, the type of that
i32 get_cam_type(i32 type);     // type of the cam guide that a guide gets on this machine
// By type: comment text when the operator may choose it instead of `type`, 0 = he may not.
void fill_choices(i32 (&choices)[9], i32 type);
u8 is_Machine_With_New_Bars();
u8 is_Machine_With_Weaving_YG();
u8 is_Machine_With_Popup_YG();

// ---- Names
u8 motor_is_came_model(i32 guide);  // a cam guide, by its name
i32 get_yg_name_id(i32 guide);      // the number in its name
i32 get_YG_Index(const char* name); // the guide of that name; YG_All.Nb + 1 or 0 when there is none
// The machine's guide that the program in the slot means by a number; 0 none. For machine_Guide the number may have any
// value.
i32 get_yg_model_to_motor(i32 number, i32 slot = Sample.Current);
i32 machine_Guide(i32 number, i32 slot = Sample.Current);
i32 get_motor_to_yg_model(i32 guide);      // machine guide -> program's number, 0 none
u8 convert_mot_or_yg_in_dir(i32 kind);     // 1 when the directive's first argument is a guide
void rename_ygs(i32 guide, i32 cam);       // after `cam` was coupled with the guide, or uncoupled
void clean_came_in_ygs_choices(i32 guide); // removes a guide that has become a cam guide from all settings

// ---- Guides that take part in a generated program
u8 is_yg_front(i32 guide);    // on the front bar of its side
u8 is_YG_Knit_OFF(i32 guide); // switched off for knitting by the operator
u8 is_YG_able_to_knit(i32 guide);
// Whether the guide belongs to a group. Guides that the program uses and that are able to knit: kind 0 those that are
// not in its second guide list, 1 those in it, 2 all. Guides that the program uses, without cam guides: 5 all, 6 those
// in the second list, 7 the others. Other kinds: every guide. A guide that is switched off belongs to none.
u8 is_YG_to_be_managed_by_adapt(i32 guide, i32 kind);
// The same for guides that must be brought in. at_trap 1: only if the guide stands beyond the yarn pick.
u8 is_YG_to_be_introduced(i32 guide, i32 kind, u8 at_trap, const i16* positions);

// ---- The loaded program
u8 is_YG_Weave_Knit(i32 guide);
u8 is_YG_Plating_Knit(i32 guide);
u8 is_Sample_Weave_YG();
u8 is_Sample_With_Plating_YG();
i32 YG_Type_Check();           // 0 = the program needs other guides than the machine has (DEZ_Header_Verify)
void calc_YG_WaitToTrap_Pos(); // where each guide waits for its way to the trap
i32 calc_Variables_YarnFeeder(); // sets YF.YG from the feeder lists of the guides
void update_YG_YF_list();        // sets the feeder lists of the guides from YF.YG

// Weaving guides (GUIDE_WEAVING) that a transition has to move, without those on the track of a transition guide.
// mode: guides that the new panel uses, 0 those in its second guide list, 1 the others, 2 all, 3 those in the fabric
// already, 4 those that must be brought in; 5 all guides in the fabric, used or not.
struct T_Weaving_YG_List {
    u8 In_List[YG_MAX] = {};
    i32 Nb = 0, Nb_Right = 0;                         // right guides come first
    i32 YG[YG_MAX] = {};                              // entries 1..Nb
    i32 Offset_R[YG_MAX] = {}, Offset_L[YG_MAX] = {}; // by guide: needles from the panel's edge
};
i32 nb_YG_Weaving_to_Manage(T_Weaving_YG_List* list, i32 mode, i32 sides); // sides: 1 right, 2 left
