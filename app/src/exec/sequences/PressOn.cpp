// Writes the press-on: the guides come in one after the other with interlock on both beds, while the racking of the
// last work is taken back; then interlock with all guides, and jersey on one bed if the settings say so. At the end the
// guides go to their traps, if wanted.
#include "exec/sequences/PressOn.h"
#include "devices/yarn/YarnFeeder.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/Courses.h"
#include "records/Adapt.h"
#include "records/Fabric.h"
#include "records/Sides.h"
#include <algorithm>

constexpr i32 HALF_RACKED = 99;

struct T_PressOn_Work {
    const T_PressOnParam& Param;
    i32 First, Last; // needles
    i32 Nb;          // guides, each in the system of its place in the list
    i32 Odd, Even;   // selections
    i32* Parity;     // of the next course
    T_RackStep Rack;
    i16* Positions;
    T_YG_Conflicts* Conflicts; // null: positions are not followed
};

static bool is_Right(i32 guide) { return guide <= YG_All.Nb_R; }
static i32 nb_Guides(const T_PressOnParam& param) { return std::min({param.YG_Nb, System.Nb, 3}); }
static i32 count_Right(const T_PressOnParam& param) {
    return static_cast<i32>(std::count_if(param.YG_List, param.YG_List + nb_Guides(param), is_Right));
}
static bool is_Out(const T_PressOn_Work& work, i32 guide) {
    const T_End end = end_Of(is_Right(guide) ? RIGHT : LEFT);
    return is_Past(end.Side, work.Positions[guide], end.at(end.Pick));
}
static void feed(T_PressOn_Work& work, PassType* pass, i32 s, i32 guide) {
    interlock(pass, s, guide, work.Odd, work.Even, *work.Parity, invert_sel(work.Rack));
    *work.Parity = 1 - *work.Parity;
}

// ---- The guides come in

// Place in the guide list of the guide that knits in a system, -1 none. When the guides of one side need all systems,
// one of them comes in later.
static i32 entering_Guide(const T_PressOn_Work& work, i32 pass, i32 s) {
    const i32 right = count_Right(work.Param), left = work.Nb - right;
    i32 k = s - 1, from = 0, to = work.Nb - 1;
    if (pass == 0) {
        to = right - 1;
        if (right == System.Nb) k = s, from = 1;
    } else if (pass == 1 && right == System.Nb) {
        from = 1;
    } else if (pass == 1 && left == System.Nb) {
        if (s == System.Nb) return 0;
        from = 1;
        to = left - 2;
    } else if (pass == 1 && right == 0) {
        k = s - 2;
    } else if (pass == 2 && left == System.Nb) {
        to = left - 2;
    }
    return k >= from && k <= to ? k : -1;
}

// Start positions of the guides. Those that are still at their traps come to a place beside the needles.
static void place_Guides(const T_PressOn_Work& work, PassType (&pass)[2], bool use_Positions,
                         bool standalone) {
    const i32 first = work.First + work.Rack.Offset_First, last = work.Last + work.Rack.Offset_Last;
    for (i32 k = 0; k < work.Nb; k++) {
        const i32 guide = work.Param.YG_List[k];
        const i32 needle =
            before_Traps(is_Right(guide) ? right_of(first, k) : left_of(last, work.Nb - 1 - k));
        const bool out = !use_Positions || is_Out(work, guide);
        const bool second = !is_Right(guide) && use_Positions && (out || !standalone);
        if (!out) {
            place(&pass[second], guide, needle);
            continue;
        }
        SetDir(&pass[second], DIR_MOTOR_FROM_TRAP, guide, 0, needle, GUIDE_SPEED_1);
        if (LoadUp.With_Motor) SetDir(&pass[second], DIR_TAKEDOWN, 5, 100, 0, 0);
    }
}

static void bring_In(T_PressOn_Work& work, PassType (&pass)[2], bool use_Positions) {
    const i32 left = work.Nb - count_Right(work.Param);
    i32 passes = 2;
    if (work.Nb == System.Nb || left > 0) passes += 2;
    if (!YG_All.With_Motor && left == work.Nb) passes += 2;
    const bool follow = YG_All.With_Motor && use_Positions;
    bool knits[3] = {};
    for (i32 i = 0; i < passes || i % 2 || work.Rack.Active; i++) {
        PassType& now = pass[i % 2];
        now.Racking = work.Rack.Current;
        now.Speed = now.TakeDown = SPEED_INTERLOCK;
        for (i32 j = 1; j <= System.Nb; j++) {
            const i32 s = i % 2 ? System.Nb + 1 - j : j, k = entering_Guide(work, i, s);
            if (k < 0) continue;
            const i32 guide = work.Param.YG_List[k];
            if (i == 0 && follow && !is_Out(work, guide)) knits[k] = true;
            feed(work, &now, s, guide);
            PressOnDir(&now, work.Param, work.First + work.Rack.Offset_First,
                       work.Last + work.Rack.Offset_Last, k, knits[k] ? KNITS_ALREADY : COMES_FROM_TRAP,
                       work.Conflicts);
            knits[k] = true;
        }
        if (follow && i == (work.Nb < System.Nb ? 1 : 3))
            for (i32 k = 0; k < work.Nb; k++) SetDir_Open_Trap(&now, work.Param.YG_List[k]);
        update_Pos_Rack(now, &work.Rack);
        end_Pass(&now, 3, 1);
    }
}

// ---- All guides knit

// A course with all guides. all: selection of a jersey course, 0 = interlock. end: the last pair of courses, in which
// the guides go to their sides.
static void knit_Course(T_PressOn_Work& work, i32 direction, i32 all, bool end, i32 sequence) {
    const T_PressOnParam& param = work.Param;
    const bool front = param.Jersey.Front;
    PassType pass;
    begin_Pass(&pass, direction, all ? HALF_RACKED : work.Rack.Current, all ? SPEED_JERSEY : SPEED_INTERLOCK);
    const auto stays = [&](i32 k) { return !end || !direction || is_Right(param.YG_List[k]); };
    for (i32 i = 0; i < work.Nb; i++) {
        const i32 k = direction && !all ? work.Nb - 1 - i : i;
        if (!stays(k)) continue;
        if (all)
            jersey(&pass, k + 1, param.YG_List[k], front, all, STITCH_JERSEY, PASS_UNSET);
        else
            feed(work, &pass, k + 1, param.YG_List[k]);
    }
    for (i32 k = 0; k < work.Nb; k++) {
        const i32 guide = param.YG_List[k];
        if (!stays(k)) continue;
        PressOnDir(&pass, param, work.First, work.Last, k, KNITS_ALREADY, end ? work.Conflicts : nullptr);
        if (end && param.FinishOnTrap && is_Right(guide) == (direction == 1))
            to_Trap(&pass, guide, work.Conflicts);
    }
    if (end && direction) restore_pos(&pass, work.Conflicts, GO_AT_REVERSAL);
    end_Pass(&pass, !all ? 3 : front ? 1 : 2, sequence);
}

static void knit_Cycle(T_PressOn_Work& work, i32 courses, i32 all) {
    CodeCycle(courses * 2 / work.Nb, ++Adapt.Seq_Last, 1);
    for (i32 direction : {0, 1}) knit_Course(work, direction, all, false, Adapt.Seq_Last);
}

// ---- From both beds to one

// All loops go to one bed.
static void transfer_Pair(i32 sequence, bool to_Front, i32 all, i32 odd, i32 even) {
    PassType pass;
    begin_Pass(&pass, 0, HALF_RACKED);
    first_Transfer(&pass, to_Front, all, odd);
    end_Pass(&pass, 0, sequence);
    begin_Pass(&pass, 1, HALF_RACKED);
    transfer(&pass, 1, to_Front, even);
    end_Pass(&pass, 0, sequence);
}

static void begin_Jersey(T_PressOn_Work& work, i32 all) {
    for (i32 direction : {0, 1}) { // slack courses, one on each bed
        PassType pass;
        begin_Pass(&pass, direction, HALF_RACKED);
        jersey(&pass, 1, work.Param.YG_List[0], !direction, all, STITCH_SLACK);
        PressOnDir(&pass, work.Param, work.First, work.Last, 0, KNITS_ALREADY, nullptr);
        end_Pass(&pass, direction ? 2 : 3, 1);
    }
    transfer_Pair(1, work.Param.Jersey.Front, all, work.Odd, work.Even);
}

void Interlock_Press_On(const T_PressOnParam& param, i32 first, i32 last, i32* parity, u8 use_positions,
                        i16* positions, u8 standalone, u8 step_racking) {
    const i32 nb = nb_Guides(param);
    if (nb < 1) return;
    T_YG_Conflicts conflicts;
    if (positions) init_conflicts(positions, &conflicts, 0);
    const i32 odd = new_Sel(first, last, 1), even = new_Sel(first, last, 2);
    T_PressOn_Work work{param,     first,
                        last,      nb,
                        odd,       even,
                        parity,    start_Racking(step_racking),
                        positions, positions ? &conflicts : nullptr};

    PassType pass[2];
    for (i32 direction : {0, 1}) NullPass(&pass[direction], direction);
    if (standalone || !YG_All.With_Motor)
        SetDir(&pass[0], DIR_GUIDES_WAIT, first, last, beds_After(param), 0);
    mark_Work(&pass[0], {first, last});
    if (YG_All.With_Motor) place_Guides(work, pass, use_positions, standalone);
    bring_In(work, pass, use_positions);

    knit_Cycle(work, param.Interlock.NbCycles, 0);
    i32 all = 0;
    if (param.Jersey.With) {
        all = new_Sel(first, last);
        begin_Jersey(work, all);
        knit_Cycle(work, param.Jersey.NbCycles, all);
    }
    for (i32 direction : {0, 1}) knit_Course(work, direction, all, true, 1);
}

// ---- Jersey courses in which a yarn feeder measures the yarn length, to correct the stitches

// The first press-on guide with a feeder that can measure: its place in the list, or -1.
static i32 measured_Guide(const T_PressOnParam& param) {
    if (!LFA_allowed() || param.LFA_Value < 1) return -1;
    i32 feeders[12];
    for (i32 k = 0; k < param.YG_Nb; k++)
        if (get_YF_from_Str(YG[param.YG_List[k]].YarnFeeder, feeders) > 0) return k;
    return -1;
}

static void Stitch_Auto(const T_PressOnParam& param, i32 first, i32 last) {
    const i32 odd = new_Sel(first, last, 1), even = new_Sel(first, last, 2), all = new_Sel(first, last);
    const i32 inner[2] = {Adapt.Sel_Last + 1, Adapt.Sel_Last + 2};
    Adapt.Sel_Last += 2;
    for (i32 direction : {0, 1}) CodeSelection_LFA(inner[direction], first, last, direction ? 128 : 0);

    const i32 k = measured_Guide(param), guide = param.YG_List[k];
    // A course there and back; `dirs` adds the directives of both.
    const auto knit_Pair = [&](i32 sequence, i32 s, i32 who, bool front, auto dirs) {
        for (i32 direction : {0, 1}) {
            PassType pass;
            begin_Pass(&pass, direction, HALF_RACKED, SPEED_JERSEY);
            jersey(&pass, s, who, front, inner[direction], STITCH_JERSEY, STITCH_INTERLOCK);
            dirs(&pass);
            end_Pass(&pass, 0, sequence);
        }
    };
    // Each pair begins on the right: a left guide must be brought over before, and back afterwards.
    const auto carry_Left = [&](i32 way, bool front) {
        for (i32 direction = 0; direction < 2 && !is_Right(guide); direction++) {
            PassType pass;
            begin_Pass(&pass, direction, HALF_RACKED, SPEED_JERSEY);
            for (i32 i = 0; i <= k && direction == way; i++) {
                if (is_Right(param.YG_List[i])) continue;
                jersey(&pass, i + 1, param.YG_List[i], front, all, STITCH_JERSEY, PASS_UNSET);
                PressOnDir(&pass, param, first, last, i, KNITS_ALREADY, nullptr);
            }
            end_Pass(&pass, 0, 1);
        }
    };
    carry_Left(1, true);
    const i32 turn = ++Adapt.Seq_Last;
    const auto none = [](PassType*) {};
    if (k > 0) knit_Pair(turn, 1, param.YG_List[0], true, none);
    transfer_Pair(turn, false, all, odd, even);
    if (k > 0) knit_Pair(turn, 1, param.YG_List[0], false, none);

    for (bool front : {true, false}) { // each system alone; only the first one's start is run
        const i32 start = Adapt.Seq_Last + 1;
        for (i32 s = 1; s <= System.Nb; s++) {
            knit_Pair(++Adapt.Seq_Last, s, guide, front, [&](PassType* pass) {
                if (front)
                    SetDir(pass, DIR_STOPS, guide, before_Traps(right_of(first, k)),
                           before_Traps(left_of(last, k)), 3);
                SetDir(pass, DIR_YARN_REFERENCE, guide, 0, 0, 0);
            });
            knit_Pair(++Adapt.Seq_Last, s, guide, front, [&](PassType* pass) {
                SetDir(pass, DIR_YARN_LENGTH, guide, 0, (last - first + 1) * param.LFA_Value / 100, 0);
            });
        }
        CodeCycle(1, start, 1);
        for (i32 s = 1; s <= System.Nb; s++) CodeCycle(5, start + 2 * s - 1, 1);
        if (front) CodeCycle(1, turn, 1);
    }
    carry_Left(0, false);
}

// ---- The program that the operator starts

void put_Right_First() { std::stable_partition(PressOn.YG_List, PressOn.YG_List + PressOn.YG_Nb, is_Right); }

void Create_PressOn() {
    Adapt.First_Pass = Adapt.Before_Knit = Adapt.With_Comb = 0;
    i16 positions[YG_MAX];
    read_Positions(positions);
    take_Guides_over_Bed();
    put_Right_First();
    for (i32 k = 0; k < PressOn.YG_Nb; k++) Adapt.Busy_YGs[PressOn.YG_List[k]] = 1;
    i32 first, last, parity = count_Right(PressOn) == 0;
    calc_Bounds_PressOn(&first, &last, 0);
    if (measured_Guide(PressOn) < 0) {
        Interlock_Press_On(PressOn, first, last, &parity, 1, positions, 1, 0);
        return;
    }
    T_PressOnParam param = PressOn;
    param.FinishOnTrap = 0;
    param.Jersey.With = param.Jersey.Front = 1;
    param.Jersey.NbCycles = 3;
    Interlock_Press_On(param, first, last, &parity, 0, positions, 1, 0);
    Stitch_Auto(param, first, last);
}
