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

struct T_Transition {
    PassType Pass;                         // the course being made
    i32 Last = 1;                          // direction of the course before
    i32 Sequence = 1;                      // where it goes
    i32 Parity = 0;                        // of the next interlock feed
    bool Front = Adapt.Param.Jersey_Front; // bed of a jersey course: where the fabric hangs
    T_YG_Conflicts* Record = nullptr;      // where the guides stand; null: not followed
    bool Step_by_Step = false;             // it gets much wider, and the waiting guides go along
};

// ---- The two panels (TransitionPanels.cpp)
u8 New_Panel_With_Comb();
u8 Finish_On_Jersey(i32 end_kind);
u8 Augmentation_Prevue();  // it gets wider
u8 Diminution_Prevue();    // narrower; both when the panels overlap
bool is_Introduced(i32 g); // the new panel needs this guide, and it is not in the fabric
u8 Introduction_Prevue();  // there are such guides
u8 Introduction_Trameur_Prevue();
u8 Adaptation_Work();
u8 get_last_panel_bounds(i32* lower, i32* upper); // of the old panel, bed needles. 1 when there are any
// By Adapt.BigAdaptOffset needles or more on one side: the guides then go step by step.
u8 Is_Big_Augmentation();
u8 Is_Big_Diminution();
u8 Is_Big_Right_Diminution();
u8 Is_Big_Left_Diminution();
u8 Is_Big_Adaptation();
u8 No_Intersection_Btw_Panels();

// ---- Courses
i32 use_Sel(T_Range range, i32 parity = 0); // as new_Sel; equal selections are coded once
// A carriage goes there and back: when the last course went the same way, an empty one comes before.
void course(T_Transition* t, i32 direction, i32 racking = 100);
void row(T_Transition* t, T_Range fabric); // counts one, and tells where the fabric is
void end(T_Transition* t, i32 sinker);     // 0 none, 1 front, 2 back, 3 both beds
template <class Fn> void repeat(T_Transition* t, i32 count, Fn courses);

// Selections of system s; the guide knits the odd needles on one bed, the even ones on the other ...
void halves(T_Transition* t, i32 s, i32 g, T_Range range, bool odd_front);
void code_knit_sel(T_Transition* t, i32 s, i32 g, T_Range range); // ... or jersey, as the fabric then is
void knit_Off(T_Transition* t, i32 s, T_Range range);

// ---- Guides of a course
inline i32 guide(i32 k) { return adapt_YG(k); } // transition guide k = 0, 1, 2; 0 none
i32 index_Of(i32 g);                            // k of a transition guide, 3 for any other
inline i32 nb_Guides() { return nb_Adapt_YGs(); }
inline i32 away(i32 k) { return Adapt.Adapt_YG_Pos[k + 1]; } // its distance from the fabric's edges
// Knits the range and goes from `low` needles before it to `high` behind it, or back. fetch: it may stand anywhere.
void feed(T_Transition* t, i32 s, i32 g, T_Range range, i32 low, i32 high, bool fetch = false);
void move(T_Transition* t, i32 when, i32 g, i32 needle); // 0 before the pass, 9 after it
void send_To_Trap(T_Transition* t, i32 g, i32 when);
// Its yarn comes along for the first time; it stops `low` and `high` needles beside the range.
void from_Trap(T_Transition* t, i32 s, i32 g, T_Range range, i32 low, i32 high, i32 seconds = 5);
void restore_Partner(T_Transition* t, i32 g);
// The new panel's guides of a side that only wait keep their distance from an edge. from: the first such guide.
void keep_Distance(T_Transition* t, i32 side, i32 when, i32 edge, i32 from = 1);
inline bool is_In_Fabric(i32 g) { return Adapt.New_Panel.YG_Used[g] && !Adapt.Free_YGs[g]; }

// ---- Generators. 1 = courses were written.
i32 Ecarter_GFs(T_Transition* t);
void Enter_Adapt_GFS(T_Transition* t, T_Range range, bool interlock, bool front);
void Enter_Adapt_GF_RL(T_Transition* t, T_Range range, bool interlock, bool front);
void Enter_Adapt_GF_LR(T_Transition* t, T_Range range, bool interlock, bool front);
void Sortir_Adapt_GFs(T_Transition* t, T_Range range);
// Guide g knits the range, needles beyond the cut go off: those below it to the left, those above it to the right.
void adapt_yg_pass(T_Transition* t, i32 g, T_Range range, i32 cut, i32 direction);
void Insert_YGs(T_Transition* t);

void Augmentation(T_Transition* t, i32 cycles);
void Diminutions(T_Transition* t);

void adapt_yg_weaving_prep_tub(T_Transition* t, T_Range range, bool to_back, bool single, bool full);
enum T_Weaving_Kind { WEAVE_RIGHT = 1, WEAVE_BACK = 2, WEAVE_LEFT = 3 };
void adapt_ygs_weavings_pass(T_Transition* t, T_Weaving_Kind kind, const T_Weaving_YG_List& list,
                             T_Range range, i32 cut);
void Insert_Weaving_YGs(T_Transition* t);

void Demaillage(T_Transition* t);
void FinAdaptationJersey(T_Transition* t);
void JerseyExec(T_Transition* t, T_Range range, i32 shift); // shift: of the old panel's zones

// ----

template <class Fn> void repeat(T_Transition* t, i32 count, Fn courses) {
    if (count == 1) courses();
    if (count <= 1) return;
    const auto close = [t] { // what is repeated begins to the left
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
