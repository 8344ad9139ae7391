#pragma once
// Yarn guides lead the yarns along the needle bed to the knitting systems. This header has their settings, positions,
// moves of every pass, initialisation and pages. Each motorised guide has a motor of its own; solenoid guides are taken
// along by the carriage. Guides are numbered 1..YG_All.Nb. Guides of some types, the weaving ones above all, are carried
// by a second guide, their cam guide (T_YG::Linked).
//
// Other files about guides:
//   records/YarnGuides.h     record and states; records/Sides.h: one formula for right and left
//   config/GuideMotors.h     the motor of a guide
//   program/Guides.h         types, names, and how the loaded program uses the guides
//   program/Tracks.h         distances between guides; program/GuidePasses.h: guides in generated passes
//   GuideWork.h              motor moves outside passes; carriage/GuideStates.h: while the carriage stands in a run
//   exec/KnitDir_Guides.cpp  directives of a pass for guides
//   exec/TrapSelection.h     ways into the traps and out of them, in a pass
//   YarnTraps.h              traps and yarn pickers; YarnFeeder.h: feeders and tension
//   YG_Screens.cpp           settings pages; HMI_YarnGuides.cpp: the window to choose guides
//   hmi_Manual.cpp           solenoid guides by hand
#include "Types.h"
#include "program/Guides.h"
#include "program/Tracks.h"
#include "records/CmdStruct.h"
#include "records/Machine.h"
#include "records/YarnGuides.h"

i32 init_Variables_YarnGuides();   // reads the settings, binds the slots below
i32 update_Variables_YarnGuides(); // writes them back; 0
void exit_Variables_YarnGuides();
// Stores where solenoid guides stand, when a run begins and when it has ended: no motor tells it when the machine is
// switched on again. is_Moved: the run that begins may take the guide anywhere.
void keep_Guide_Places(bool (*is_Moved)(i32 guide));

// Two variants of initialisation and pass moves: _Out for solenoid guides, _Mot for motorised ones. Call them through
// init_YarnGuides_All and cmd_Move_YG, which init_Variables_YarnGuides binds.
void init_Variables_YarnGuides_Out(); // solenoid guides: outputs, and the binding
i32 init_YarnGuides_Out_All(i32 mode);
i32 cmd_Move_YG_Out(T_CmdEntry** tail);
i32 cmd_Move_YG_Mot(T_CmdEntry** tail);
// mode: 3 start of the machine, 0 to 2 before a run or a panel, 4 complete initialisation
i32 init_YarnGuides_Mot_All(i32 mode);
inline i32 (*init_YarnGuides_All)(i32 mode) = init_YarnGuides_Out_All; // 0 on success
inline i32 (*cmd_Move_YG)(T_CmdEntry** tail) = cmd_Move_YG_Out;        // moves of the pass

// In the traps, the cam guide of a popup guide stands on the side of the bed, not beyond the guide.
inline bool is_Cam_Inside() { return is_Model(MODEL_PELV_2P); }

// The settings have too few traps for this motorised guide: it stands so far out that no pass can begin.
bool is_Trap_Missing(const T_YG& guide);

void calc_YG_Partners(); // after a change of types, links or names: finds tracks, traps, trap positions

// ---- Out of service (YG.Enabled 0)
u8 has_Disabled_YG();
u8 has_Disabled_YG_in_context(i32 run_mode); // the run would use a disabled guide
void Disabled_YG_List(char* text, i32 size); // "3 11", for the settings
void Disabled_YG_Name_List(char* text, i32 size);
void Disable_YG(char* text);                       // disables exactly the listed guides; cuts the text up
u8 add_etc_at_string(char* text, i32 n, i32 size); // 1: cut to whole names within n bytes, and " ..."
// Removes the guides of the set from the press-on's list. The operator is told when that changes, or when `adapt` says
// that one of them has knitted the transitions until now.
void update_adapt_presson_ygs(const u8* set, bool adapt);

// ---- Positions, in carriage counts
void calc_YG_PosPark();       // trap positions (YG.Mot.Pos), after the calibration of the counter
i16 pos_actcnt_YG(i32 guide); // position of a guide outside runs
// Distance of a guide ahead of the carriage while it follows a system (from 0) in a pass of direction `dir`.
i16 pos_synch_YG_Mot(const T_YG& guide, i32 system, i32 dir);
bool is_Taken_Along(const T_CmdStruct& pass, i32 guide); // the guide follows a system in the pass
void follow_System(T_CmdSystem& system, i32 guide);      // lets the guide follow the system in its pass
T_YG* calc_YG_BackToTrap(); // lets a guide go back to its trap behind the last system; null = there is none
void update_YG_Pos_EndofWork(); // after a run: records where its last pass has left the guides
// Sets the guide's distance to the system that it feeds (Knit_Offset); and what comes off that distance, for all guides.
void set_Offset_YarnFeeding_for_YG_Type(T_YG& guide);
void set_YG_PlatingWeawed_Offset_Cste_YarnFeeding();
void init_YG_Mot_Plating(); // forgets the distances that a program has set
void init_YG_Mot_Release(); // ends the swings of cam guides that a program has asked for

// ---- Outside passes; 0 on success
// Moves all guides to the positions of their records (1), or to where their boards report them (0).
i32 save_restore_pos_YG_Mot_All_Static(u8 from_records);
i32 cmd_YarnGuides_Out_All(u8 state);  // outputs of the solenoid guides
void restore_YarnGuides_Out();         // those switched by hand, as restore_Output (comm/Delivery.h)
i32 disable_Tork_YarnGuides_Mot_All(); // the motors let go

// These clear the needles from `right` to `left`: guides of a type (T_GuideType, or GUIDES_ALL) that stand there park
// beside them. guides: `nb` guides that need the nearest places. CLEAR_TO_TRAPS: those between the needles and the
// traps move, too; CLEAR_PLACES: only those up to the last place that is needed.
constexpr i32 GUIDES_ALL = 9;
constexpr u8 CLEAR_PLACES = 0, CLEAR_TO_TRAPS = 1;
i32 mv_YarnGuides_to_Bounds(i16 right, i16 left, i32 nb, i32* guides, i32 type, u8 clear_to_traps);
// Two articles side by side: right guides park outside `right`, left ones inside `left`, the inner bound there.
i32 mv_YarnGuides_to_Bounds_MultiArticle(i16 right, i16 right_inner, i16 left, i16 left_outer, i32 nb,
                                         i32* guides, i32 type);
// same_articles: the last panel had two articles side by side, as this one.
i32 mv_YarnGuides_to_Bounds_AutoStart(i16 right, i16 left, u8 same_articles);
i32 mv_YarnGuides_to_Bounds_YarnTrap(i32 type); // only those in the way of the pickers

// Pages; the key that ended them
u16 hmi_Init_YarnGuides_All();
u16 hmi_Test_Mot_YarnGuides();
u16 ctrl_Conf_YarnGuides(u8* restart);
u16 ctrl_Const_YarnGuides_Anticipations(); // the general ones: screens/service/Service.h
u16 ctrl_Const_YarnGuides_Offsets();
i32 ctrl_Adjust_Offsets_YG_Mot(i32 guide); // by keys or by hand; 0, -1 refused, or the status of the motor
u16 ctrl_Const_YarnGuides_Type();
u16 ctrl_Const_YarnGuides_Mot_OffsetsPlating();
u16 ctrl_Const_YarnGuides_Mot_OffsetsWeawed();
u16 ctrl_Const_YarnGuides_Mot_OffsetsYarnFeeding();

// Editors of one value for the running screen; direction: 1 right to left, 2 left to right. 1 when it
// changed.
i32 edit_YarnGuides_Mot_OffsetsPlating(i32 direction);
i32 edit_YarnGuides_Mot_OffsetsYarnFeeding(i32 guide, i32 direction, u8 write);
