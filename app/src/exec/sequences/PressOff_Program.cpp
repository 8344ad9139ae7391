// Press-off as a written program: each bed is knitted off; loops that still hang are transferred to the other bed and
// knitted off there.
#include "exec/sequences/Courses.h"
#include "exec/sequences/Sequences.h"

// Standard parameters of this program (set_FloatParam_PressOff)
constexpr i32 SPEED_TRANSFER = 30002, SPEED_EMPTY = 30003, TAKE_DOWN_SLOW = 30002;
constexpr i32 TRANSFER_1_1 = 30001, TRANSFER_2_1 = 30002, TRANSFER_1_2 = 30003, TRANSFER_2_2 = 30004,
              STITCH_OFF = 30005;

// Transfer code, to the front or to the back bed. MODEL_PELV_2P has no codes for all systems at once.
static i32 transfer_Code(bool front) {
    if (is_Model(MODEL_PELV_2P)) return front ? 2 : 1;
    return front ? 21 : 23;
}

// Six passes: knit off the back bed, transfer, empty pass; the same for the front bed. cleared: from the last pass that
// selects them the needles count as empty.
static void code_Block(i32 first, i32 last, i32 sequence, bool cleared = false) {
    const i32 sel = new_Sel(first, last);
    PassType pass;
    i32 row = 0;
    const auto begin = [&](i32 speed, i32 take_down) {
        begin_Pass(&pass, row++ % 2, 99, speed);
        pass.TakeDown = take_down;
        if (speed == SPEED_TRANSFER) SetDir(&pass, DIR_SELECTION, 1, 2 - row % 2, sel, 0);
        const bool empty = cleared && row >= 5;
        SetDir(&pass, DIR_ROW, row, 2 - row % 2, empty ? 0 : first, empty ? 0 : last);
    };
    const auto knit_Off = [&](bool front) {
        begin(SPEED_INTERLOCK, SPEED_INTERLOCK);
        yarn(&pass, 1, 0, front ? sel : PASS_UNSET, front ? PASS_UNSET : sel, STITCH_OFF, STITCH_OFF);
    };
    const auto carry_Over = [&](bool front) {
        static constexpr i32 STITCHES[2][2][2] = {
            {{TRANSFER_2_2, TRANSFER_2_1}, {TRANSFER_1_1, TRANSFER_1_2}},  // back: system 1, 2
            {{TRANSFER_1_2, TRANSFER_1_1}, {TRANSFER_2_1, TRANSFER_2_2}}}; // front
        begin(SPEED_TRANSFER, TAKE_DOWN_SLOW);
        for (i32 s : {1, 2}) {
            auto& system = pass.S[s];
            (front ? system.Sel_TU_F : system.Sel_TU_B) = sel;
            system.Stitch_F = STITCHES[front][s - 1][0];
            system.Stitch_B = STITCHES[front][s - 1][1];
        }
        pass.S[front ? 2 : 1].Code = transfer_Code(front);
    };
    const auto end = [&] { end_Pass(&pass, 0, sequence); };

    knit_Off(false);
    SetDir(&pass, DIR_ROW_INDEX, 1, 1, 0, 0);
    SetDir(&pass, DIR_LOADUP_RANGE, first, last, 1, 0);
    SetDir(&pass, DIR_ARTICLE, 1, first, last, 0);
    end();
    carry_Over(true);
    end();
    begin(SPEED_EMPTY, TAKE_DOWN_SLOW);
    end();
    knit_Off(true);
    end();
    carry_Over(false);
    end();
    begin(SPEED_EMPTY, TAKE_DOWN_SLOW);
    end();
}

void Create_PressOff() {
    Adapt.First_Pass = Adapt.Before_Knit = Adapt.With_Comb = 0;
    take_Guides_over_Bed();
    i32 first, last;
    calc_Bounds_PressOff(&first, &last);
    code_Block(first, last, 1);
    const i32 repeated = ++Adapt.Seq_Last;
    CodeCycle(PressOn.Interlock.NbCycles, repeated, 1);
    code_Block(first, last, repeated);
    const bool all = first == 1 && last == Mc.NbNeedles;
    code_Block(first, last, 1, all || Press_Off_Read_Bound_R() != -1);
}
