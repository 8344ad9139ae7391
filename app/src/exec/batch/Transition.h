#pragma once
// The program that leads from the panel on the needles to the next one. It is made of courses: one way of the carriage
// in which some guides knit a range of needles. Needles count from Adapt.Needle_Offset. `<` is a course to the left
// (direction 0), `>` one to the right (1). Calculation thread, between two panels.
//
//   old panel   guides aside or to their traps                                   TransitionGuides.cpp
//               its fabric off the needles, when the new one lies elsewhere      TransitionJersey.cpp
//               interlock over both panels, or a jersey edge that wanders out    TransitionWidth.cpp, -Jersey.cpp
//               needles outside the new panel off                                TransitionWidth.cpp
//               weaving guides in, transition guides out, the panel's guides in  TransitionWeaving.cpp, -Guides.cpp
//   new panel
#include "exec/batch/Batch.h"
#include "exec/sequences/Courses.h"
#include "program/Guides.h"
#include "program/ParkPos.h"
#include "records/Adapt.h"

struct T_Range {
    i32 Low = 0, High = 0;
};
inline T_Range all_Limits() { return {Adapt.Limits_All[0], Adapt.Limits_All[1]}; }
inline T_Range new_Limits() { return {Adapt.Limits_New[0], Adapt.Limits_New[1]}; }
inline T_Range current_Limits() { return {Adapt.Limits_Current[0], Adapt.Limits_Current[1]}; }
inline void set_Limits(i32 (&limits)[2], T_Range range) {
    limits[0] = range.Low;
    limits[1] = range.High;
}
void AdaptAig(); // Limits_All = Limits_Current and Limits_New

enum : i32 { ON_THE_RIGHT = 1, ON_THE_LEFT = 2 }; // sides, as bits

i32 old_Jersey_Bed(); // where all fabric of the old panel hangs: 1 front, 2 back; 0 it has not ended in jersey

struct T_Transition {
    PassType Pass;                    // the course being made
    i32 Last = 1;                     // direction of the course before
    i32 Sequence = 1;                 // to which courses are written
    i32 Parity = 0;                   // of the next interlock feed
    T_YG_Conflicts* Record = nullptr; // where the guides stand; null: not followed
    bool Step_by_Step = false;        // the fabric gets much wider: waiting guides move along
    // Whether all fabric hangs on one bed, and whether that is the front one. At first as the old panel has left it.
    bool In_Jersey = old_Jersey_Bed() != 0, Front = old_Jersey_Bed() != 2;
};

// ---- The two panels (TransitionPanels.cpp)
u8 New_Panel_With_Comb();
bool is_New_Start();              // the new panel begins on empty needles
u8 Augmentation_Prevue();         // the new panel has needles that the old one has not
u8 Diminution_Prevue();           // the old panel has needles that the new one has not
bool is_Introduced(i32 g);        // the new panel needs this guide, and it is not in the fabric
u8 Introduction_Prevue();         // there are such guides
u8 Introduction_Trameur_Prevue(); // there are such weaving guides
u8 Adaptation_Work();             // fabric must be knitted between the panels
u8 get_last_panel_bounds(i32* lower, i32* upper); // of the old panel, bed needles. 1 when there are any
// "Big": by Adapt.BigAdaptOffset needles or more on one side; the width then changes step by step.
u8 Is_Big_Augmentation();
u8 Is_Big_Diminution();
u8 Is_Big_Right_Diminution();
u8 Is_Big_Left_Diminution();
u8 Is_Big_Adaptation();
u8 No_Intersection_Btw_Panels();

// ---- Courses
i32 use_Sel(T_Range range, i32 parity = 0); // as new_Sel; equal selections are coded once
// Begins a course. When the last one ran in the same direction an empty pass is written before it.
void course(T_Transition* t, i32 direction, i32 racking = 100);
void row(T_Transition* t, T_Range fabric); // counts a row; `fabric`: needles with fabric after it
void end(T_Transition* t, i32 sinker);     // writes the course; sinkers 0 none, 1 front, 2 back, 3 both beds
template <class Fn> void repeat(T_Transition* t, i32 count, Fn courses); // `courses` writes them

// Guide g knits the range in system s: odd needles on one bed, even ones on the other.
void halves(T_Transition* t, i32 s, i32 g, T_Range range, bool odd_front);
void code_knit_sel(T_Transition* t, i32 s, i32 g, T_Range range); // the same, or jersey on jersey
void knit_Off(T_Transition* t, i32 s, T_Range range);             // without yarn: the loops fall off

// ---- Guides of a course
inline i32 guide(i32 k) { return adapt_YG(k); } // transition guide k = 0, 1, 2; 0 none
i32 index_Of(i32 g);                            // k of a transition guide, 3 for any other
inline i32 nb_Guides() { return nb_Adapt_YGs(); }
inline i32 away(i32 k) { return Adapt.Adapt_YG_Pos[k + 1]; } // its distance from the fabric's edges
// Knits the range and goes from `low` needles before it to `high` behind it, or back. fetch: it may stand anywhere.
void feed(T_Transition* t, i32 s, i32 g, T_Range range, i32 low, i32 high, bool fetch = false);
void move(T_Transition* t, T_DirectiveMoment moment, i32 g, i32 needle);
void send_To_Trap(T_Transition* t, i32 g, T_DirectiveMoment moment = GO_AT_REVERSAL);
// The guide leaves its trap for this course, and stops `low` and `high` needles beside the range. seconds: extra pull
// of the take-down (DIR_TAKEDOWN).
void from_Trap(T_Transition* t, i32 s, i32 g, T_Range range, i32 low, i32 high, i32 seconds = 5);
void restore_Partner(T_Transition* t, i32 g); // the other guide of its track goes back to its place
// Moves the waiting guides of the new panel on one side, so that they keep their distance to an edge. from: the first
// guide to move.
void keep_Distance(T_Transition* t, i32 side, T_DirectiveMoment moment, i32 edge, i32 from = 1);
inline bool is_In_Fabric(i32 g) { return Adapt.New_Panel.YG_Used[g] && !Adapt.Free_YGs[g]; }

// ---- Generators
i32 Ecarter_GFs(T_Transition* t); // the old panel's guides go aside or to their traps. 1 = written
// Transition guides come in and knit the range: all of them, or only in a course to the left (RL) or to the right (LR).
void Enter_Adapt_GFS(T_Transition* t, T_Range range, bool interlock, bool front);
void Enter_Adapt_GF_RL(T_Transition* t, T_Range range, bool interlock, bool front);
void Enter_Adapt_GF_LR(T_Transition* t, T_Range range, bool interlock, bool front);
void Sortir_Adapt_GFs(T_Transition* t, T_Range range); // transition guides go out again
// Guide g knits the range; needles beyond `cut` are knitted off: in a course to the left those below it, to the right
// those above it.
void adapt_yg_pass(T_Transition* t, i32 g, T_Range range, i32 cut, i32 direction);
void Insert_YGs(T_Transition* t); // guides of the new panel come in

void Augmentation(T_Transition* t, i32 cycles); // interlock over the needles of both panels
void Diminutions(T_Transition* t);              // knits the needles off that the new panel doesn't have

// Weaving guides: a short tube before they weave, their courses, and those of the new panel come in.
void adapt_yg_weaving_prep_tub(T_Transition* t, T_Range range, bool to_back, bool single, bool full);
enum T_Weaving_Kind { WEAVE_RIGHT = 1, WEAVE_BACK = 2, WEAVE_LEFT = 3 };
void adapt_ygs_weavings_pass(T_Transition* t, T_Weaving_Kind kind, const T_Weaving_YG_List& list,
                             T_Range range, i32 cut);
void Insert_Weaving_YGs(T_Transition* t);

void Demaillage(T_Transition* t);          // knits the whole old fabric off
void FinAdaptationJersey(T_Transition* t); // ends the transition with jersey, if the settings say so
// Widens jersey fabric to the range: a narrow edge moves over the empty needles. shift: of the old panel's zones.
void JerseyExec(T_Transition* t, T_Range range, i32 shift);

// ----

template <class Fn> void repeat(T_Transition* t, i32 count, Fn courses) {
    if (count == 1) courses();
    if (count <= 1) return;
    const auto close = [t] { // a repeated sequence must begin with a course to the left
        if (t->Last == 1) return;
        course(t, 1);
        end(t, 0);
    };
    close();
    const i32 outer = t->Sequence;
    CodeCycle(count, ++Adapt.Seq_Last, outer);
    t->Sequence = Adapt.Seq_Last;
    courses();
    close();
    t->Sequence = outer;
}
