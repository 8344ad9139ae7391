// Press-on with a comb of type 1: the hanging guide lays its yarn over the needles of the comb's grid, the ravelling
// guide closes the gaps and knits a few courses of jersey, and both go back to their traps.
#include "exec/sequences/Courses.h"
#include "exec/sequences/Sequences.h"
#include "program/Guides.h"
#include "program/Placement.h"
#include "records/Fabric.h"
#include "records/Sample.h"

namespace {
// Standard parameters of this program (set_FloatParam_PressOnWithComb)
constexpr i32 SPEED_HANGING = 30001, SPEED_RAVELLING = 30002, TAKE_DOWN_RAVELLING = 30001;
constexpr i32 STITCH_HANGING = 30001, STITCH_HANGING_BACK = 30002, STITCH_RAVELLING = 30003;

struct T_Hanging { // the work while its passes are composed
    i32 First, Last;
    i32 Direction = 0;
    PassType Pass;
    i16 Positions[YG_MAX];
    T_YG_Conflicts Record;

    void begin() { NullPass(&Pass, Direction); }
    // Codes the pass; the next one goes the other way.
    void end(i32 sequence = 1) {
        CodePass(&Pass, sequence);
        Direction = !Direction;
        begin();
    }
    void knit(i32 guide, i32 sel, i32 stitch) {
        const i32 s = Direction ? 2 : 1;
        Pass.S[s].YG[guide] = 1;
        Pass.S[s].Sel_KN_F = sel;
        Pass.S[s].Stitch_F = stitch;
    }
    void jersey(i32 sel) {
        Pass.Speed = SPEED_RAVELLING;
        Pass.TakeDown = TAKE_DOWN_RAVELLING;
        knit(PressOnWithComb.Ravelling.YG, sel, STITCH_RAVELLING);
    }
    void from_Trap(i32 guide) {
        const i32 speed = Pass.Speed; // PressOnDir_One_by_One changes it
        T_PressOnParam alone;
        alone.YG_List[0] = guide;
        alone.YG_Nb = 1;
        PressOnDir_One_by_One(&Pass, alone, First, Last, 0, COMES_FROM_TRAP, 0, 0, 0, &Record);
        Pass.Speed = speed;
    }
    void travel(i32 guide, i32 right, i32 left) {
        press_On_Course(&Pass, guide, First, Last, right, left, KNITS_ALREADY, &Record);
    }
    void home(i32 guide) { to_Trap(&Pass, guide, &Record); }
};

bool is_Left(i32 guide) { return guide > YG_All.Nb_R; }
}

static void code_Hanging(i32 first, i32 last) {
    const i32 hanging = PressOnWithComb.Hanging.YG, ravelling = PressOnWithComb.Ravelling.YG;
    const i32 grid = Comb.Needle_Dist, start = Comb.FirstNeedle;
    T_Hanging work{first, last};
    read_Positions(work.Positions);
    init_conflicts(work.Positions, &work.Record, 0);
    work.begin();
    work.Pass.Racking = 100;
    open_Program(&work.Pass, {first, last}, 1);
    for (i32 guide : {hanging, ravelling}) { // needle where the guide waits while the comb holds the fabric
        SetDir(&work.Pass, DIR_FIRST_ROW, get_motor_to_yg_model(guide), 1, first, 0);
        const i32 last_Row = guide == hanging ? 1 : 2; // only the order of these numbers counts
        SetDir(&work.Pass, DIR_LAST_ROW, get_motor_to_yg_model(guide), last_Row, last, first);
    }
    if (is_Left(hanging)) work.end(); // a left guide starts with a pass to the right

    // Over the grid, and back over every second needle of it.
    i32 from = start + grid * ((first + grid - start) / grid),
        to = start + grid * ((last - 1 - start) / grid);
    work.Pass.Speed = SPEED_HANGING;
    work.knit(hanging, new_Sel_Within(from, to, [&](i32 n) { return (n - from) % grid == 0; }),
              STITCH_HANGING);
    work.from_Trap(hanging);
    work.end();
    (work.Direction ? to : from) += work.Direction ? -grid / 2 : grid / 2;
    work.Pass.Speed = SPEED_HANGING;
    work.knit(hanging, new_Sel_Within(from, to, [&](i32 n) { return odd(n - from) == 0; }),
              STITCH_HANGING_BACK);
    const i32 away = 5 * Mc.Gauge;
    work.travel(hanging, right_of(first, 0) - (is_Left(hanging) ? 0 : away),
                left_of(last, 0) + (is_Left(hanging) ? away : 0));
    work.end();

    // The ravelling guide knits the needles between, then also those beside them.
    if (is_Left(ravelling) != (work.Direction == 1)) work.end();
    for (bool again : {false, true}) {
        const bool right = work.Direction == 1;
        work.jersey(new_Sel_Within(first, last, [&](i32 n) {
            if (n >= from && n <= to) return true;
            if (n < from) return right ? again && n > first : odd(n - first) == 0;
            return right ? odd(last - n) == 0 : again && n < last;
        }));
        if (again)
            work.travel(ravelling, right_of(first, 0), left_of(last, 0));
        else
            work.from_Trap(ravelling);
        work.end();
    }

    const i32 all = new_Sel(first, last), repeated = ++Adapt.Seq_Last;
    const auto knit = [&](i32 sequence) {
        work.jersey(all);
        work.end(sequence);
    };
    CodeCycle(PressOnWithComb.Ravelling.NbCycles, repeated, 1);
    knit(repeated);
    knit(repeated);
    if (work.Direction) knit(1);

    // Left guides reach their traps in the pass to the left, right ones in the last one. A left hanging guide on the
    // ravelling guide's track goes after that one has left the side: beside the needles, where it waits while the
    // comb holds the fabric, or to its trap, in a pass to the left of its own.
    const bool meet = is_Left(hanging) && YG_All.With_Motor && YG[hanging].SameTrack == ravelling;
    work.jersey(all);
    if (is_Left(hanging) && !meet) work.home(hanging);
    if (is_Left(ravelling)) work.home(ravelling);
    work.end();
    if (!is_Left(ravelling)) {
        work.jersey(all);
        work.home(ravelling);
    }
    if (meet && !Comb.KeepOnNeedleBed) work.end();
    if (!is_Left(hanging) || meet) work.home(hanging);
    work.end();
    if (meet && !Comb.KeepOnNeedleBed) work.end(); // back to the right
}

i32 Create_PressOnWithComb() {
    Adapt.With_Comb = 1;
    Adapt.First_Pass = Adapt.Before_Knit = 0;
    for (i32 g = 1; g <= YG_All.Nb; g++)
        Adapt.Busy_YGs[g] = Adapt.Free_YGs[g] =
            g == PressOnWithComb.Hanging.YG || g == PressOnWithComb.Ravelling.YG;

    i32 first = PressOnWithComb.FirstNeedle, last = PressOnWithComb.LastNeedle;
    if (PressOnWithComb.SampleBased == 1) {
        const T_SampleData& program = current_Sample();
        if (program.Bed_Offset == 0 && calc_Sample_Offset()) return -1;
        first = program.Sel.FirstRow_Offset + program.Bed_Offset + 1;
        last = first + program.Sel.FirstRow_Length - 1;
    }
    if (first < 1 || last > Mc.NbNeedles || last - first < 4 * Mc.Gauge || Comb.Needle_Dist < 1) return -1;
    if (Comb.Type == 1) code_Hanging(first, last);
    return 0;
}
