#pragma once
// Programs that the machine writes itself: automatic start, press-on, press-off.
#include "Types.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/Courses.h"
#include "records/Adapt.h"
#include "records/Package.h"
#include "records/Sample.h"

// Automatic start: kind 5, 7 or 8; not 0 when a program was written. `abort` may be null.
i32 AutoStart(i32 kind, u8* abort);
u8 is_Autostart_Available();
u8 is_AutoStartB4Run_2B_Done();
void set_AutoStartB4Run_2B_Done(u8 done);
u8 ask_4_Run_Autostart(i32 run_mode);
bool has_Start_Guides(); // that cast on; false = there are none, and the operator knows
// In a run: guides and racking allow the program to begin again, and there is room beside the fabric; else the same.
bool has_Start_Room();
// Names the guides that the operator must move himself, if there are any. False = he says no.
bool disp_Unmanaged_YarnGuide(const u8* unmanaged, u32 buttons);

// A program that the machine writes for itself takes the place of the loaded one until its run ends:
//     prepare_Generated() == 0, then a generator, then load_Generated(its parameters)
i32 prepare_Generated(); // saves the loaded program. -1 refused, and the operator knows why
// -1 nothing was written: the loaded program stays; -2 the new one cannot be read.
i32 load_Generated(void (*set_params)());
void drop_Generated(i16 slot);  // the loaded program's slot is current again, without its image
bool restore_Program(i16 slot); // and with it, when one was displaced. False: the working copy is damaged

// Runs that the operator starts: 0 ready, -1 refused, and he knows why.
i32 init_Run_PressOn(u8 with_comb);
i32 init_Run_PressOff(u8 mode); // 0 per pass, 1 a written program

// The speeds and stitches that a written program names, from the settings.
void set_FloatParam_PressOn();
void set_FloatParam_PressOnWithComb();
void set_FloatParam_PressOff();

// Press-off without a program: pass generator, calculation thread. Before it the range, speeds and needles, from
// the settings; -1 = no guide is known to stand beside the needles.
i32 set_Param_PressOff();
i32 calc_PressOff();

// ---- What the generated programs are made of: each appends its passes to sequence 1 of the work area. Numbers of
// selections and sequences go on from Adapt.Sel_Last and Adapt.Seq_Last. `positions`: carriage counts by guide, they
// follow the guides; `parity`: of the next interlock feed, 0 or 1. The first pass of a program opens it.
inline bool is_First_Course() { return !Adapt.Seq[1]; }

void find_Comb();        // whether it is at home, when nobody knows
u8 is_Comb_in_the_Way(); // over the bed, or nobody knows where

// One article
i32 Create_PressOnWithComb(); // the whole program; -1 = the range is no good
void Create_PressOff();       // the whole program
// Knits first..last off without yarn, but for a hole. step_racking: as the last pass has left it.
u8 AutoStart_PressOff(i32 first, i32 last, u8 hole, i32 hole_first, i32 hole_last, u8 step_racking,
                      u8 opening);
// The same, while the first press-on guide knits over what stays.
i32 AutoStart_PressOff_with_YG(i32* parity, i16* positions, i32 first, i32 last, i32 zone_first,
                               i32 zone_last);
// Guides that the last work has left at or over the bed go to their traps. kind: of the start; 6 after a press-on.
// unmanaged: the guides it leaves.
u8 AutoStart_RangeGF(i32 kind, u8* unmanaged, i16* positions);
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
