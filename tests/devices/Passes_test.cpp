// What the devices of the knitting systems send in a pass.
#include "Pass.h"
#include "comm/Messages.h"
#include "comm/StaticExchange.h"
#include "devices/Clean.h"
#include "devices/Relay_Z.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/Stitch.h"
#include "devices/knitting/SystCams.h"
#include "records/Fabric.h"
#include "records/Params.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <gtest/gtest.h>

constexpr u8 SET_OUT = 0, MOVE = 12;

TEST(Cams, EveryCodeMovesItsCams) {
    // cams are listed as a word of digits: system 1 front, then back, 1 = out
    struct {
        T_Model Model;
        i32 System;
        u8 Direction, Front, Back;
        const char* Expected;
    } cases[] = {
        {MODEL_BASIC, 0, 0, 1, 0, "10"},           // one transfer cam a bed
        {MODEL_BASIC, 1, 0x80, 50, 0, "10"},       // any code but 0 transfers
        {MODEL_FOUR_CAMS, 0, 0, 1, 4, "10110110"}, // four cams a bed
        {MODEL_FOUR_CAMS, 0, 0x80, 1, 50, "11010100"},
        {MODEL_PELV_2, 0, 0, 2, 0, "1001001001000011"}, // eight cams a bed
        {MODEL_PELV_2P, 0, 0x80, 10, 10, "1010000110101001"},
        {MODEL_VELKOR, 1, 0, 21, 0, "00001010001000000000"}, // ten cams a bed
        {MODEL_VELKOR, 0, 0x80, 20, 50, "00001001000000000000"},
    };
    for (const auto& c : cases) {
        T_TestPass pass(c.Direction, c.Model);
        init_Variables_SystCams();
        pass.Pass.S[c.System].SystCams_F = c.Front;
        pass.Pass.S[c.System].SystCams_B = c.Back;
        cmd_SystCams(&pass.Tail, c.System);
        const i32 cams = SystCams.Nb / 2, first = c.System * cams;
        std::string moved(cams, '?');
        for (const auto& out : pass.sent(MT_GENERIC_OUT, SET_OUT))
            for (i32 i = 0; i < cams; i++)
                if (SystCams.ID_St_Cmd[first + i] == out.Component)
                    moved[i] = static_cast<char>('0' + out.Value);
        EXPECT_EQ(moved, c.Expected) << "model " << c.Model << " codes " << int{c.Front} << " "
                                     << int{c.Back};
    }
}

TEST(Cams, SystemWithoutNeedlesKeepsItsCamsIn) {
    T_TestPass pass;
    init_Variables_SystCams();
    pass.Pass.S[0].SystCams_F = 1;
    pass.Pass.S[0].Sel_Last = 0;
    cmd_SystCams(&pass.Tail, 0);
    for (const auto& out : pass.sent(MT_GENERIC_OUT, SET_OUT)) EXPECT_EQ(out.Value, 0);
    EXPECT_EQ(pass.Pass.S[0].SystCams_F, 0);
}

// The ten cams of a bed move one after the other, those of the other bed in opposite order; a transfer at the
// load-up's place takes the carriage beyond it.
TEST(Cams, TenCamsMoveInTurnAndGetTheirTravel) {
    T_TestPass pass(0, MODEL_VELKOR);
    Mc.Gauge = 12;
    init_Variables_SystCams();
    LoadUp.Range.First = 5000;
    LoadUp.Range.Last = 9000;
    pass.Pass.SelPos_R = 3000;
    pass.Pass.S[0].SystCams_F = pass.Pass.S[0].SystCams_B = 12;
    cmd_SystCams(&pass.Tail, 0);
    const i32 inch = 12 * 16, step = inch * 20 / 127; // 4 mm
    const auto out = pass.sent(MT_GENERIC_OUT, SET_OUT);
    ASSERT_EQ(20u, out.size()); // front and back in turn
    for (i32 k = 0; k < 10; k++) {
        EXPECT_EQ(POS_REVERSAL + 16 + (11 - k) * step, out[2 * k].Position);
        EXPECT_EQ(POS_REVERSAL + 16 + k * step, out[2 * k + 1].Position);
    }
    const i32 extension = 10 * step + inch;
    EXPECT_EQ(2000, pass.Pass.CarPos_R); // reaches further already
    EXPECT_EQ(9000 + inch * 425 / 127 + 32 + extension, pass.Pass.CarPos_L);

    // No system has needles, and the row before ends beyond that place: the last cam must be watched all the same.
    pass.Pass.SelPos_R = NO_POS_R;
    pass.Pass.CarPos_R = 11000;
    cmd_SystCams(&pass.Tail, 0);
    EXPECT_LT(16 + 11 * step + 2 * inch, pass.Pass.CarPos_L - pass.Pass.CarPos_R);
}

// In a transfer by both systems only one of them has needles of its own.
TEST(Cams, ASystemWithoutNeedlesGetsTheTravelOfTheTransferThatItTakesPartIn) {
    T_TestPass pass(0, MODEL_VELKOR);
    Mc.Gauge = 12;
    init_Variables_SystCams();
    System.Align[3] = 500;
    pass.Pass.pCmdSel[0] = {1, 0, 29, 100, 400, 100, 400};
    pass.Pass.S[1].Sel_First = 617;
    pass.Pass.S[1].Sel_Last = 0;
    pass.Pass.S[1].SystCams_F = pass.Pass.S[1].SystCams_B = 21;
    cmd_SystCams(&pass.Tail, 1);
    const i32 inch = 12 * 16, extension = 10 * (inch * 20 / 127) + inch;
    EXPECT_EQ(1000 + 400 * 16 + 8 + 500 + 32 + extension, pass.Pass.CarPos_L);
}

TEST(Cams, ATransferWhoseNeedlesAreAllLeftOutIsNoFault) {
    T_TestPass pass(0, MODEL_VELKOR);
    init_Variables_SystCams();
    Work.Sample = 1;
    Sample.Cut_Start_1 = Sample.Cut_Length_1 = 20;
    pass.Pass.pCmdSel[0].Sel = -1;
    pass.Pass.S[1].SystCams_F = pass.Pass.S[1].SystCams_B = 21;
    Is_Work_Thread = true;
    cmd_SystCams(&pass.Tail, 1);
    EXPECT_FALSE(Work.Pass_Aborted);
}

static void make_Motors() {
    for (i32 i = 0; i < 8; i++) Stitch.Mot[i].ID_St = static_cast<u16>(300 + i);
    Stitch.Bound_Min = -500;
    Stitch.Bound_Max = 600;
}

TEST(StitchMotors, SetTheStitchOfThePassAndPrepareTheNext) {
    make_Motors();
    Stitch.Nb_Mot = 2;
    T_TestPass pass;
    T_CmdStitch& front = pass.Pass.S[0].Stitch_F;
    front.Set = front.Next_Set = 1;
    front.Value = 700; // beyond the bound
    front.Next_Value = 90;
    front.Dyn_Nb = 2;
    front.Dyn[0] = {150, static_cast<u16>(1000 + 150 * 16), 120};
    front.Dyn[1] = {200, static_cast<u16>(1000 + 200 * 16), 110};
    cmd_Stitch(&pass.Tail, 0);
    const auto moves = pass.sent(MT_GENERIC_OUT, MOVE, true);
    ASSERT_EQ(moves.size(), 4u);
    EXPECT_EQ(moves[0].Component, 300); // right to left motor, at the reversal
    EXPECT_EQ(moves[0].Position, POS_REVERSAL);
    EXPECT_EQ(moves[0].Value, 600);
    EXPECT_EQ(moves[1].Position, 1000 + 150 * 16 + System.Centre[0] + System.Offset_0_Stitch);
    EXPECT_EQ(moves[1].Value, 120);
    EXPECT_EQ(moves[2].Value, 110); // on the way of the carriage
    EXPECT_EQ(moves[3].Component, 301);
    EXPECT_EQ(moves[3].Value, 90);
}

TEST(Sinkers, SwitchOnBeforeTheFirstNeedleAndOffBehindTheLast) {
    for (u8 direction : {0, 0x80}) {
        T_TestPass pass(direction);
        static T_ModDefParam speed;
        speed.Value = 100;
        pass.Pass.pCarSpeed = &speed;
        pass.Pass.CarPos_R = pass.Pass.CarPos_L = 4000;
        Sinker.With = 1;
        Sinker.Enable = 1;
        Sinker.Control = 1;
        Sinker.Nb = 4;
        u16 output = 118, input = 218;
        for (u16& component : Sinker.ID_St_Cmd) component = output++;
        for (u16& component : Sinker.ID_St_Ctrl) component = input++;
        pass.Pass.S[0].Sinker_Kind = 3; // both beds
        cmd_Sinker_mvt(&pass.Tail, 0);

        const auto out = pass.sent(MT_GENERIC_OUT, SET_OUT);
        ASSERT_EQ(out.size(), 8u);
        for (size_t i = 0; i < 4; i++) {
            EXPECT_EQ(out[i].Position, POS_REVERSAL + 16);
            EXPECT_EQ(out[i].Value, (i % 2 == 0) == (direction == 0)); // output of this direction
            EXPECT_EQ(out[i + 4].Value, 0);
        }
        const i32 last = 1000 + 16 * (direction ? 100 : 200) + System.Centre[0];
        EXPECT_EQ(out[4].Position, last + (direction ? -System.Offset_0_Stitch : System.Offset_0_Stitch));
        // the carriage passes both control points
        for (const auto& watch : pass.sent(MT_ERRORS, 3)) {
            EXPECT_GE(watch.Position, pass.Pass.CarPos_R);
            EXPECT_LE(watch.Position, pass.Pass.CarPos_L);
        }
        Sinker = {};
    }
}

TEST(SmallDevices, CleanEveryNthPassAndWhenTheProgramAsks) {
    Clean.Enable = 1;
    Clean.Nb = 3;
    Clean_Init_NbPassTodo();
    std::string cleaned;
    for (i32 i = 0; i < 9; i++) {
        T_TestPass pass;
        if (i == 4) pass.Pass.Elem_Nb = 1, pass.Pass.Elem[0].Kind = 2;
        calc_Clean(&pass.Tail);
        cleaned += pass.sent(MT_GENERIC_OUT, SET_OUT).empty() ? '-' : 'x';
    }
    EXPECT_EQ(cleaned, "--x-x--x-");
}

TEST(SmallDevices, RelaysAreToldOnlyChanges) {
    std::string told;
    {
        T_TestPass pass;
        init_Variables_Relay_Z();
    }
    for (u8 request : {0, 1, 1, 0, 0}) {
        T_TestPass pass;
        pass.Pass.Relay_Z[2] = request;
        calc_Relay_Z(&pass.Tail);
        const auto out = pass.sent(MT_GENERIC_OUT, SET_OUT);
        told += out.empty() ? '-' : static_cast<char>('0' + out[0].Value);
    }
    EXPECT_EQ(told, "-1-0-");
}
