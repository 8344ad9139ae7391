#pragma once
// Programs that the machine writes itself: press-on casts a piece on, press-off knits fabric off the needles without
// yarn, and the automatic start leads from the fabric that hangs on the needles to the loaded program.
#include "Types.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/Courses.h"
#include "records/Adapt.h"
#include "records/Package.h"
#include "records/Sample.h"

// Writes an automatic start; not 0 when there is a program to knit. kind: RUN_AUTOSTART_5 only takes guides to their
// traps, RUN_AUTOSTART_7 leads to the loaded program, RUN_ARTICLES to the next panel, RUN_YARNING brings all yarns in.
// abort: set when the run can't go on; may be null.
i32 AutoStart(i32 kind, u8* abort);
// Tries the start of kind RUN_ARTICLES without moving or asking anything. 0, or the comment that says why it is refused.
// Changes the recorded positions of the guides to those that it would lead to.
i32 find_Start_Obstacle();
u8 is_Autostart_Available();
// An automatic start before the first piece of a run: asks the operator for it, if the settings say so.
u8 ask_4_Run_Autostart(i32 run_mode);
u8 is_AutoStartB4Run_2B_Done(); // it is still to be knitted
void set_AutoStartB4Run_2B_Done(u8 done);
bool has_Start_Guides(); // there are guides to cast on; false: there are none, and the operator was told
// Before a piece is given up in a run: true when the program can begin again, which needs the right guides, hardly any
// racking, and room beside the fabric. False: the operator was told.
bool has_Start_Room();
// Names the guides that the operator must move to their traps by hand, if there are any. From then on solenoid guides
// count as parked. False = the operator refuses.
bool disp_Unmanaged_YarnGuide(const u8* unmanaged, u32 buttons);

// A program that the machine writes for itself takes the place of the loaded one until its run ends:
//     prepare_Generated() == 0, then a generator, then load_Generated(its parameters)
i32 prepare_Generated(); // saves the loaded program. -1 refused, and the operator knows why
// -1 nothing was written: the loaded program stays; -2 the new one cannot be read, or racks too far.
i32 load_Generated(void (*set_params)());
void drop_Generated(i16 slot);  // makes the displaced program's slot current again, without loading its image
bool restore_Program(i16 slot); // the same, and loads the program. False: its working copy is damaged

// Runs that the operator starts: 0 = ready, -1 = refused, and the operator was told why.
i32 init_Run_PressOn(u8 with_comb);
i32 init_Run_PressOff(u8 mode); // 0 per pass, 1 a written program

// The speeds and stitches that a written program names, from the settings.
void set_FloatParam_PressOn();
void set_FloatParam_PressOnWithComb();
void set_FloatParam_PressOff();

// Press-off without a program; calculation thread. set_Param_PressOff takes range, speeds and needles from the
// settings; -1 = it isn't known where the guides stand. Then calc_PressOff makes pass after pass, as `FnCalc`.
i32 set_Param_PressOff();
i32 calc_PressOff();

// ---- Parts of generated programs. Each appends its passes to sequence 1 of the work area. Numbers of selections and
// sequences continue from Adapt.Sel_Last and Adapt.Seq_Last. `positions`: carriage counts by guide, updated by each
// part. `parity`: 0 = the next interlock course knits the odd needles on the front bed and the even ones on the back
// bed, 1 = the other way round. The first pass of a program must have open_Program.
inline bool is_First_Course() { return !Adapt.Seq[1]; }

void find_Comb();        // if the comb's place isn't known: reads whether it is at home
u8 is_Comb_in_the_Way(); // the comb is over the bed, or its place isn't known

// One article
i32 Create_PressOnWithComb(); // the whole program; -1 = the range is no good
void Create_PressOff();       // the whole program
// Knits first..last off without yarn, except the needles of a hole. step_racking: keeps the racking of the last pass.
// opening: the program begins with it.
u8 AutoStart_PressOff(i32 first, i32 last, u8 hole, i32 hole_first, i32 hole_last, u8 step_racking,
                      u8 opening);
// Knits off the needles outside the zone, while the first press-on guide knits over the fabric that stays.
i32 AutoStart_PressOff_with_YG(i32* parity, i16* positions, i32 first, i32 last, i32 zone_first,
                               i32 zone_last);
// Takes guides at or over the bed to their traps. kind: as for AutoStart, or RUN_GENERATED after a press-on. unmanaged:
// set for guides that the operator must move.
u8 AutoStart_RangeGF(i32 kind, u8* unmanaged, i16* positions);
// A weaving guide (YG_List[1]) comes in, while guide YG_List[0] knits.
void Ins_YG_Weaving(const T_PressOnParam& param, i32 first, i32 last, i16* positions);

// Two articles
i32 Create_Adapt_MultiArticle();
i32 fill_PressOn_YG_FromTrap_MA(const T_PressOnParam& param, const i16* positions, u8* flags, i32 count);
void Interlock_InsYG_MultiArticle(const T_PressOnParam& param, i16* positions, const T_Articles& work);
void Interlock_PressOff_InsYG_MultiArticle(const T_PressOnParam& param, i16* positions, const T_Articles& old,
                                           const T_Articles& work);
u8 AutoStart_PressOff_MultiArticle(const T_PressOnParam& param, i16* positions, const T_Articles& old,
                                   const T_Articles& coming, u8 step_racking);
// -1 there is no room at the edges.
i32 AutoStart_GF_2_Edge_and_Cover_MultiArticle(const T_Articles& work, i32 cover_first, i32 cover_last,
                                               i32* parity, u8 swapped, i16* positions, i32 left_taken,
                                               i32 right_taken, u8 step_racking, u8 left_home);
