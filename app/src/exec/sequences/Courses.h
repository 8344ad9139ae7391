#pragma once
// Generated programs are made of passes, and a pass of a few courses: a guide, a system, the needles and stitches of
// each bed. Start and end sequences and the transitions between panels compose them with the operations below.
// Pass direction 0 goes to the left, 1 to the right. Stitches and speeds from 30001 on name the standard parameters
// of the program. Guides and systems from 1.
#include "program/GuidePasses.h"
#include "program/PassCoding.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/YarnGuides.h"
#include <functional>

// ---- Needles
// Codes the next selection and gives its number. parity: 0 every needle, 1 the odd ones, 2 the even ones.
i32 new_Sel(i32 first, i32 last, i32 parity = 0);
// Of first..last those needles that `wanted` says; 0 when there is none.
i32 new_Sel_Where(i32 first, i32 last, const std::function<bool(i32)>& wanted);
// The same, but it reaches from first to last whether these are wanted or not.
i32 new_Sel_Within(i32 first, i32 last, const std::function<bool(i32)>& wanted);
// Place k = 0, 1, .. for guides beside an edge.
inline i32 right_of(i32 needle, i32 k) { return needle - YG_All.Selvedge_First - k * YG_All.Selvedge_Next; }
inline i32 left_of(i32 needle, i32 k) { return needle + YG_All.Selvedge_First + k * YG_All.Selvedge_Next; }

// ---- Passes
void begin_Pass(PassType* pass, i32 direction, i32 racking,
                i32 speed = 30001); // speed of carriage and take-down
// Sinkers (0 none), coded; the record is cleared for the next pass in its direction.
void end_Pass(PassType* pass, i32 sinker, i32 sequence);
i32 course_Racking(); // half a needle aside when the sinkers need it
i32 get_system_yg_active_in_pass(const PassType& pass, i32 guide); // 0 none

// Needles of an article, or of two side by side: guide g knits the first, its partner g + YG_All.Nb_R the second.
struct T_Articles {
    i32 First = 0, Last = 0, First_2 = 0, Last_2 = 0; // 0 = there is no second one
};
inline i32 last_Needle(const T_Articles& work) { return work.First_2 ? work.Last_2 : work.Last; }
// The work on the bed from this pass on.
void mark_Work(PassType* pass, const T_Articles& work);
// The same in the program's first pass. beds: where the loops will hang, 1 front, 2 back, 3 both.
void open_Program(PassType* pass, const T_Articles& work, i32 beds = 3);
inline i32 beds_After(const T_PressOnParam& param) { // that press-on
    return !param.Jersey.With ? 3 : param.Jersey.Front ? 1 : 2;
}

// ---- Courses: system s with guide g; g = 0: the needles are knitted off
void yarn(PassType* pass, i32 s, i32 g, i32 sel_f, i32 sel_b, i32 stitch_f, i32 stitch_b);
// Odd needles on one bed, even ones on the other; the caller turns the parity after each feed.
// invert: see invert_sel.
void interlock(PassType* pass, i32 s, i32 g, i32 odd, i32 even, i32 parity, i32 invert = 0);
// One bed; `other`: stitch of the other one.
void jersey(PassType* pass, i32 s, i32 g, bool front, i32 sel, i32 stitch = 30002, i32 other = 0);
void transfer(PassType* pass, i32 s, bool to_front, i32 sel);
// The first half of a bed's loops goes over in system 2. The needles that take them open before it.
void first_Transfer(PassType* pass, bool to_front, i32 all, i32 half);

// A guide knits round: a course on its own bed, one on the other, first + front..last and first..last - 1 + front.
struct T_Tube {
    i32 Guide, First, Last;
    bool Front; // the front bed is its own
    i32 Sel_F, Sel_B;
};
T_Tube new_Tube(i32 guide, i32 first, i32 last); // codes the selections
void tube(PassType* pass, i32 s, const T_Tube& t, bool own_bed, T_YG_Conflicts* record);
i32 needle_Beside(const T_Tube& t); // that the first course on the other bed leaves out
// How far out a weaving guide waits, in needles.
inline i32 waiting_Distance() { return 50 * Mc.Gauge / 127; }

// ---- Guides
void read_Positions(i16 (&positions)[YG_MAX]); // where they stand now; -32768 = there is none
// To its trap. when: 0 before the pass, 9 after it, motorised guides only. Its place in the record follows.
void to_Trap(PassType* pass, i32 guide, i32 when, T_YG_Conflicts* record);
void follow(T_YG_Conflicts* record, i32 guide, i16 pos); // it and its cam guide stand there
void place(PassType* pass, i32 guide, i32 needle);
// The program's guides are those that stand over the bed, or nearer than the first trap.
void take_Guides_over_Bed();
// Whoever stands over the bed and isn't one of `ours` (a guide set) stays at its needle.
void hold_Others(PassType* pass, const i16* positions, const u8* ours);

// ---- The racking of the last pass knitted is brought back while the next courses are knitted: a needle every
// `Period` guide feeds. As long as a difference remains, the courses reach further on one side.
struct T_RackStep {
    u8 Active = 0;
    i32 Current = 100, Target = 100; // 100 none
    i32 Offset_First = 0, Offset_Last = 0;
    i32 Count = 0, Period = 8;
};
i32 fabric_Racking(u8 step); // to stay there: of the last pass, in whole needles; 100 without `step`
T_RackStep start_Racking(bool step, i32 period = 8);
void round_racking_pos(T_RackStep* state);
void update_racking_YG_Offset(T_RackStep* state);
void update_Pos_Rack(const PassType& pass,
                     T_RackStep* state); // after the pass was filled, before it is coded
u8 invert_sel(const T_RackStep& state);  // the back bed takes the other parity

// ---- The course of a guide over first..last. mode 3: it comes from its trap, with air; 1: it knits already.
// The system's flag of the guide is set before. Solenoid guides have a directive of their own to leave a trap.
void press_On_Course(PassType* pass, i32 guide, i32 first, i32 last, i32 right, i32 left, i32 mode,
                     T_YG_Conflicts* record, bool solenoid = !YG_All.With_Motor);
// ... of press-on guide k
void PressOnDir(PassType* pass, const T_PressOnParam& param, i32 first, i32 last, i32 k, i32 mode,
                T_YG_Conflicts* record);
// ... of its partner on the second article.
void PressOnDir_MultiArticle(PassType* pass, const T_PressOnParam& param, i32 first, i32 last, i32 k,
                             i32 mode, T_YG_Conflicts* record);
// ... with places of its own at both edges; spread: further out, 2 mm a guide.
void PressOnDir_One_by_One(PassType* pass, const T_PressOnParam& param, i32 first, i32 last, i32 k, i32 mode,
                           i32 k_right, i32 k_left, u8 spread, T_YG_Conflicts* record);
