// Racking check: the measurements ordered in a pass, and the evaluation of the answers.
#include "carriage/Alarms.h"
#include "comm/CmdBuffers.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "devices/knitting/Selections.h"
#include "records/Bus.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include <gtest/gtest.h>

// Plays both sides of the racking check. plan() prepares pass 0 and has calc_CheckRacking order
// the measurements; answer() then builds the boards' replies and hands them to the callbacks
// stored in the commands, which evaluate them. Results end up in the pass's Racking.Check and in
// the failure counters of the global Racking. Those counters run on from test to test, so tests
// clear them or compare with an earlier value.
class RackCheck : public testing::Test {
  protected:
    void SetUp() override {
        init_MsgBuffers();
        init_CmdBuffers();
        for (u16 id : {CAR_MOT, SEL_COUNT_F, SEL_COUNT_B}) Component[id].Mask = 1;
        Mc.Gauge = 12;
        Mc.NbNeedles = 616;
        Cnt.Per_Needle = 4;
        Cnt.Offset = 1200;
        Cnt.ID_Cnt = SEL_COUNT_F;
        Racking.Check_Enable = Racking.Mot_Fitted = 1;
        Racking.Steps_HalfNeedle = 1354;
        Racking.Checking_Num = Racking.Checking_Den = 1;
        Racking.Rack_Mul = 1354;
        Racking.Rack_Div = 2 * 16;
        Racking.Checking_Offset = 2; // half a needle in counts: beds opposite at racking 100
        Racking.Delta_Pos_Max = 4;
        Racking.Delta_Rack_Max_max = 60;
    }
    T_CmdStruct& plan(u8 mask, i32 racking = 100) {
        // Frees the commands of the previous plan, so that NbCmd_Used counts this one alone.
        free_CmdStruct(0);
        CmdManage.CALC_CurrentIndex = 0;
        CmdManage.READ_CurrentIndex = 0;
        T_CmdStruct& pass = CmdStruct[0];
        pass.DirIndexMask = mask;
        pass.Kind = mask ? 2 : 1;
        pass.CarPos_R = 1400;
        pass.CarPos_L = 3000;
        pass.Racking.Value = racking;
        // Motor position for the racking, 0 at 100. The division drops the fraction: 104 gives 4 *
        // 1354 / 16 = 338.
        pass.Racking.MotPos = static_cast<i16>((racking - 100) * 1354 / 16);
        T_CmdEntry* tail = nullptr;
        calc_CheckRacking(&tail);
        return pass;
    }
    // The boards' answers to the four requests, as readings off by that much.
    static void answer(std::initializer_list<i32> errors) {
        T_CmdStruct& pass = CmdStruct[0];
        const auto& check = pass.Racking.Check;
        const i16 asked[] = {check.Front_1.Asked, check.Front_2.Asked, check.Back_1.Asked,
                             check.Back_2.Asked};
        const i32 front[] = {check.Front_1.Asked, check.Front_2.Asked};
        // The boards answer in the order of the places: both beds at the first, then at the second.
        for (i32 i : {0, 2, 1, 3}) {
            // The errors come as front 1, front 2, back 1, back 2, the order of the command table,
            // while the loop visits them in the order of the answers.
            const i32 error = errors.begin()[i];
            T_CmdEntry& cmd = pass.CmdTable[i];
            // A bed that stands as asked brings its needle where the front one is.
            const i32 reading = (i < 2 ? asked[i] : front[i - 2]) + error;
            cmd.Msg_Ans = {MSG_SHORT, static_cast<i16>(get_MsgIndex_READ(MSG_SHORT))};
            T_MsgRecord& msg = *msg_of(cmd.Msg_Ans);
            msg.Function = 0x80;
            // The reading goes in high byte first, and has to be there before the callback below
            // evaluates it.
            msg.pP[4] = static_cast<u8>(reading >> 8);
            msg.pP[5] = static_cast<u8>(reading);
            cmd.pFn_AnsOK(&cmd);
        }
    }
};

TEST_F(RackCheck, measures_near_the_start_of_a_pass) {
    const struct {
        u8 mask;
        i32 racking, front_1, back_1, front_2;
    } cases[] = {
        {0, 100, 62, 62, 74},       {0, 102, 62, 63, 74},       {0, 97, 62, 61, 74}, // from needle 50 on
        {0x80, 100, 438, 438, 426}, {0x80, 101, 438, 439, 426}, {0x80, 98, 438, 438, 426},
    };
    // The carriage starts at needle (1400 - 1200) / 4 = 50, or at (3000 - 1200) / 4 = 450 the
    // other way. The first place is 12 needles on, at 62 or 438, the second another 12, at 74 or
    // 426. The racking moves the back needle, not the front ones.
    for (const auto& c : cases) {
        const auto& check = plan(c.mask, c.racking).Racking.Check;
        EXPECT_EQ(c.front_1, check.Front_1.Needle);
        EXPECT_EQ(c.back_1, check.Back_1.Needle);
        EXPECT_EQ(c.front_2, check.Front_2.Needle);
        EXPECT_EQ(1, check.Pending);
        EXPECT_EQ(5, CmdStruct[0].NbCmd_Used);
    }
    // Without the motor two of the five commands fall away.
    Racking.Mot_Fitted = 0;
    plan(0);
    EXPECT_EQ(3, CmdStruct[0].NbCmd_Used);
}

TEST_F(RackCheck, leaves_out_what_it_cannot_measure) {
    const i32 before = Racking.Num_Tot_Pass;
    // The pass is made valid first and change then spoils one thing, so a count of 0 can be put
    // down to that one thing.
    const auto commands = [](auto change) {
        free_CmdStruct(0);
        T_CmdStruct& pass = CmdStruct[0];
        pass.DirIndexMask = 0;
        pass.Kind = 1;
        pass.CarPos_R = 1400;
        pass.CarPos_L = 3000;
        change(pass);
        T_CmdEntry* tail = nullptr;
        calc_CheckRacking(&tail);
        return pass.NbCmd_Used;
    };
    CmdManage.CALC_CurrentIndex = 0;
    EXPECT_EQ(0, commands([](T_CmdStruct& pass) { pass.CarPos_R = 32767; }));
    EXPECT_EQ(0, commands([](T_CmdStruct& pass) { pass.Kind = 9; }));
    EXPECT_EQ(0, commands([](T_CmdStruct&) { Racking.Rack_Div = 0; })); // a configuration without scale
    // The case before changed the global record. Left at 0, it would stop the next case before the
    // pass is counted.
    Racking.Rack_Div = 32;
    EXPECT_EQ(before, Racking.Num_Tot_Pass);
    // 1690 - 1400 = 290 counts are some 72 needles. Unlike the cases above, this pass still adds
    // to Num_Tot_Pass, so the length is judged after the counting.
    EXPECT_EQ(0, commands([](T_CmdStruct& pass) { pass.CarPos_L = 1690; })); // too short
    EXPECT_EQ(before + 1, Racking.Num_Tot_Pass);
}

TEST_F(RackCheck, one_good_measurement_is_enough) {
    const struct {
        std::initializer_list<i32> errors; // front 1, front 2, back 1, back 2
        u8 pending, position, racking;     // afterwards; failures counted
    } cases[] = {
        {{0, 0, 0, 0}, 0, 0, 0}, {{9, 0, 0, 0}, 0, 1, 0}, // first position wrong
        {{0, 9, 0, 0}, 0, 1, 0}, {{0, 0, 9, 0}, 0, 0, 1}, // first racking wrong
        {{0, 0, 0, 9}, 0, 0, 1},
    };
    for (const auto& c : cases) {
        // Cleared for each case, as the sums below expect the failures of one pass. The RL
        // counters are enough, since plan() gets mask 0 here.
        for (Atomic<i32>* counter : {&Racking.Front_1_RL_NotOK, &Racking.Front_2_RL_NotOK,
                                     &Racking.Back_1_RL_NotOK, &Racking.Back_2_RL_NotOK})
            *counter = 0;
        // A reference into the pass, so it shows what the callbacks write during answer().
        const auto& check = plan(0, 104).Racking.Check;
        answer(c.errors);
        // An error of 9 is beyond Delta_Pos_Max, 4. When the front reading is wrong, the back one
        // differs from it too, yet the case expects a position failure and no racking failure.
        EXPECT_EQ(c.position, Racking.Front_1_RL_NotOK + Racking.Front_2_RL_NotOK);
        EXPECT_EQ(c.racking, Racking.Back_1_RL_NotOK + Racking.Back_2_RL_NotOK);
        EXPECT_TRUE(check.Meas1_Ok || check.Meas2_Ok);
    }
}
