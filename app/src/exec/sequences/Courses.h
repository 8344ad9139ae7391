#pragma once
// Generated programs are made of passes, and a pass of a few courses: a guide, a system, the needles and stitches of
// each bed. Start and end sequences and the transitions between panels compose them with the operations below.
// Pass direction 0 goes to the left, 1 to the right. Stitches and speeds are standard parameters, named
// in program/PassCoding.h. Guides and systems from 1.
#include "program/GuidePasses.h"
#include "program/PassCoding.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/YarnGuides.h"
#include <functional>

// ---- Needles
// Writes a new selection and returns its number. parity: 0 every needle, 1 the odd ones, 2 the even ones.
i32 new_Sel(i32 first, i32 last, i32 parity = 0);
// Selects the needles of first..last for which `wanted` is true; returns 0 when there is none.
i32 new_Sel_Where(i32 first, i32 last, const std::function<bool(i32)>& wanted);
// The same, but the range of the selection is first..last even when these two needles aren't wanted.
i32 new_Sel_Within(i32 first, i32 last, const std::function<bool(i32)>& wanted);
// Place k = 0, 1, .. for guides beside an edge.
inline i32 right_of(i32 needle, i32 k) { return needle - YG_All.Selvedge_First - k * YG_All.Selvedge_Next; }
inline i32 left_of(i32 needle, i32 k) { return needle + YG_All.Selvedge_First + k * YG_All.Selvedge_Next; }

// ---- Passes
void begin_Pass(PassType* pass, i32 direction, i32 racking,
                i32 speed = SPEED_INTERLOCK); // speed of carriage and take-down
// Writes the pass to a sequence, with its sinkers (0 none), and clears the record; its direction stays.
void end_Pass(PassType* pass, i32 sinker, i32 sequence);
i32 course_Racking(); // half a needle aside when the sinkers need it

// Needles of an article, or of two side by side: guide g knits the first, its partner g + YG_All.Nb_R the second.
struct T_Articles {
    i32 First = 0, Last = 0, First_2 = 0, Last_2 = 0; // 0 = there is no second one
};
inline i32 last_Needle(const T_Articles& work) { return work.First_2 ? work.Last_2 : work.Last; }
// Notes in the pass which needles have fabric from then on.
void mark_Work(PassType* pass, const T_Articles& work);
// The same for the first pass of a program. beds: where the loops will hang, 1 front, 2 back, 3 both.
void open_Program(PassType* pass, const T_Articles& work, i32 beds = 3);
inline i32 beds_After(const T_PressOnParam& param) { // beds with loops after that press-on
    return !param.Jersey.With ? 3 : param.Jersey.Front ? 1 : 2;
}

// ---- Courses: system s with guide g; g = 0: the needles are knitted off
void yarn(PassType* pass, i32 s, i32 g, i32 sel_f, i32 sel_b, i32 stitch_f, i32 stitch_b);
// Odd needles on one bed, even ones on the other; the caller turns the parity after each course.
// invert: see invert_sel.
void interlock(PassType* pass, i32 s, i32 g, i32 odd, i32 even, i32 parity, i32 invert = 0);
// One bed; `other`: stitch of the other one.
void jersey(PassType* pass, i32 s, i32 g, bool front, i32 sel, i32 stitch = STITCH_JERSEY, i32 other = 0);
void transfer(PassType* pass, i32 s, bool to_front, i32 sel);
// Transfers the first half of a bed's loops in system 2. System 1 opens the needles that take them.
void first_Transfer(PassType* pass, bool to_front, i32 all, i32 half);

// A guide knits a tube: a course on its own bed, then one on the other. Needles of the back bed: first + Front..last,
// of the front bed: first..last - 1 + Front.
struct T_Tube {
    i32 Guide, First, Last;
    bool Front; // the front bed is its own
    i32 Sel_F, Sel_B;
};
T_Tube new_Tube(i32 guide, i32 first, i32 last); // codes the selections
void tube(PassType* pass, i32 s, const T_Tube& t, bool own_bed, T_YG_Conflicts* record);
i32 needle_Beside(const T_Tube& t); // the needle that the first course on the other bed leaves out
// Distance from the fabric to the place where a weaving guide waits, in needles.
inline i32 waiting_Distance() { return 50 * Mc.Gauge / 127; }

// ---- Guides
void read_Positions(i16 (&positions)[YG_MAX]); // where they stand now; -32768 = there is none
// Sends a guide to its trap, and updates its position in the record. moment: for motorised guides only.
void to_Trap(PassType* pass, i32 guide, T_YG_Conflicts* record, T_DirectiveMoment moment = GO_AT_REVERSAL);
void follow(T_YG_Conflicts* record, i32 guide, i16 pos); // notes a new position, also of its cam guide
void place(PassType* pass, i32 guide, i32 needle);       // the guide starts the pass at that needle
// Sets Adapt.Busy_YGs, the guides of the generated program: all that stand over the bed or before the first trap.
void take_Guides_over_Bed();
// All guides over the bed that aren't in the guide set `ours` stay at their needles.
void hold_Others(PassType* pass, const i16* positions, const u8* ours);

// ---- The racking of the last pass is taken back while the next courses are knitted, by one needle every `Period`
// courses. As long as a difference remains, the courses reach further on one side.
struct T_RackStep {
    u8 Active = 0;
    i32 Current = 100, Target = 100; // 100 none
    i32 Offset_First = 0, Offset_Last = 0;
    i32 Count = 0, Period = 8;
};
i32 fabric_Racking(u8 step); // step 1: the racking of the last pass, in whole needles; step 0: 100
T_RackStep start_Racking(bool step, i32 period = 8);
void update_Pos_Rack(const PassType& pass,
                     T_RackStep* state); // after the pass was filled, before it is coded
u8 invert_sel(const T_RackStep& state);  // 1: with this racking the back bed needs the other parity

// ---- Directives for a guide that knits first..last
enum T_GuideFeed { KNITS_ALREADY, COMES_FROM_TRAP }; // out of its trap it knits at the speed for air
// The guide's flag in its system must be set before. Solenoid guides have a directive of their own to leave a trap.
void press_On_Course(PassType* pass, i32 guide, i32 first, i32 last, i32 right, i32 left, T_GuideFeed feed,
                     T_YG_Conflicts* record, bool solenoid = !YG_All.With_Motor);
// ... of press-on guide k
void PressOnDir(PassType* pass, const T_PressOnParam& param, i32 first, i32 last, i32 k, T_GuideFeed feed,
                T_YG_Conflicts* record);
// ... of its partner on the second article.
void PressOnDir_MultiArticle(PassType* pass, const T_PressOnParam& param, i32 first, i32 last, i32 k,
                             T_GuideFeed feed, T_YG_Conflicts* record);
// ... with places of its own at both edges; spread: further out, 2 mm a guide.
void PressOnDir_One_by_One(PassType* pass, const T_PressOnParam& param, i32 first, i32 last, i32 k,
                           T_GuideFeed feed, i32 k_right, i32 k_left, u8 spread, T_YG_Conflicts* record);
