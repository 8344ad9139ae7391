// Directives of a pass: what they leave in the pass buffer and the device records. The program around them is
// built by the program writer.
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include "comm/MsgPools.h"
#include "exec/Knit.h"
#include "exec/KnitDir.h"
#include "program/Cursor.h"
#include "program/Fixture.h"
#include "records/YarnDevices.h"
#include <array>
#include <random>

using Directive = std::array<i32, 5>;

// Each test hands run a list of directives and then reads the pass and the guide records. The pass
// is buffer 1, which CALC_CurrentIndex selects, and each guide gets its own row of 15 moves; row 0
// stays unused because guides count from 1. What a run leaves there is still there for the next
// run of the same test, so entries add up until a table is full.
struct Directives : Program {
    T_CmdStruct& pass = CmdStruct[1];
    T_Mvt_Async moves[17][15];

    void SetUp() override {
        Program::SetUp();
        init_MsgBuffers();
        init_CmdBuffers();
        init_DelayedAction();
        CmdManage.CALC_CurrentIndex = 1;
        Cnt.Offset = 1000;
        YG_All.With_Motor = 1;
        for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Mot.Mvt_Async = moves[i];
        to_Left();
    }
    void to_Left() {
        pass.DirIndexMask = 0;
        pass.Dir = 1;
    }
    // Needle numbers fall towards the right, so here the carriage meets needle 103 before needle
    // 100.
    void to_Right() {
        pass.DirIndexMask = 0x80;
        pass.Dir = -1;
    }
    // Runs them as those of the present pass. True = the work was not aborted.
    bool run(const std::vector<Directive>& list, u8 comb = 0) {
        close_DEZ_File(0);
        init_Adaptation_Struct();
        CodeSelection(1, 1, 1, 10, 0);
        PassType record;
        record.S[1].Sel_KN_F = 1;
        // Wrong numbers have to get this far: build_and_Load must still return 0 with them, and
        // the refusal is to come from Calc_Knit_Dir.
        for (const Directive& d : list) SetDir_WO_Check(&record, d[0], d[1], d[2], d[3], d[4]);
        CodePass(&record, 1);
        EXPECT_EQ(build_and_Load(), 0);
        get_First_Traverse();
        Sample.Data[0].WithComb = comb;
        // Set right before the call, so that any other value afterwards comes from Calc_Knit_Dir.
        // This is how an abort shows.
        McState.CarMode = 2;
        Calc_Knit_Dir();
        return McState.CarMode == 2;
    }
    // Four counts a needle on top of the Cnt.Offset from SetUp: needle 10 is at 1040. The two have
    // to be changed together.
    static i32 at(i32 needle) { return needle * 4 + 1000; }
};

TEST_F(Directives, SetStopsAndZonesOfGuides) {
    EXPECT_TRUE(
        run({{DIR_STOPS, 3, 10, 200, 0}, {DIR_ZONE, 3, 20, 30, 0}, {DIR_STOPS_TRAP_SPEED, 4, 5, 6, 30}}));
    EXPECT_EQ(YG[3].Pos_First, at(10));
    EXPECT_EQ(YG[3].Pos_Last, at(200));
    // A zone reaches half a needle, 2 counts, beyond its outer needles: 20 to 30 becomes 1078 to
    // 1122.
    EXPECT_EQ(YG[3].Pos_Sync_First, at(20) - 2);
    EXPECT_EQ(YG[3].Pos_Sync_Last, at(30) + 2);
    EXPECT_EQ(pass.pCarSpeed, &Car_Speed.Trap);
    EXPECT_EQ(pass.YG_Trap_Speed[4], 1);
    EXPECT_EQ(YG[4].Pos_Last, at(6));
    EXPECT_FALSE(
        run({{DIR_STOPS, 40, 1, 2, 0}, {DIR_STOPS, 3, 11, 2, 0}})); // no such guide; the rest still counts
    EXPECT_EQ(YG[3].Pos_First, at(11));
    EXPECT_EQ(pass.NbCmd_Used, 0); // the commands of the abort do not begin the pass
}

TEST_F(Directives, SendAGuideToItsPlaces) {
    to_Right();
    YG[5].Offset_YarnFeeding_LR = 7;
    // The last two digits of the first word are the guide, the hundreds say when it goes: 205 is
    // guide 5 with system 2, 905 the same guide at the reversal. The last two entries, 1505 and
    // 305, add no move and do not abort.
    EXPECT_TRUE(run({{DIR_MOVE, 205, 100, 180, 21},
                     {DIR_MOVE_BY, 5, 0, -4, 0},
                     {DIR_MOVE, 905, 0, 50, GUIDE_SPEED_3},
                     {DIR_MOVE, 2105, 0, 60, 0},
                     {DIR_MOVE, 1505, 0, 1, 0},
                     {DIR_MOVE, 305, 1, 1, 0}}));
    ASSERT_EQ(YG[5].Mot.Mvt_Async_Nb, 4u);
    EXPECT_EQ(moves[5][0].Syst, 0); // system 2 leads on the way to the right
    // Three needles ahead of needle 100 in the direction of the carriage.
    EXPECT_EQ(moves[5][0].Pos_Trig, at(103));
    // The 21 selects Speed_2 and puts the target 2 counts further on in the direction of travel:
    // 1720 becomes 1718 here, while a pass to the left adds the 2.
    EXPECT_EQ(moves[5][0].Target, at(180) - 2);
    EXPECT_EQ(moves[5][0].Vel, YG_All.Mot.Speed_2);
    EXPECT_EQ(moves[5][1].Syst, -9);
    EXPECT_EQ(moves[5][1].Relative, 1);
    // A relative move is a plain distance, 4 needles of 4 counts, without the offset that at()
    // adds.
    EXPECT_EQ(moves[5][1].Target, -16);
    EXPECT_EQ(moves[5][2].Syst, 9);
    EXPECT_EQ(moves[5][3].Syst, -11);

    std::vector<Directive> many(14, {DIR_MOVE, 6, 0, 5, 0});
    EXPECT_TRUE(run(many));
    EXPECT_EQ(YG[6].Mot.Mvt_Async_Nb, 14u);
    // With 14 moves left from the run before, the first of these takes the last place and the
    // second aborts.
    EXPECT_FALSE(run({{DIR_MOVE, 6, 0, 5, 0}, {DIR_MOVE, 6, 0, 5, 0}}));
    EXPECT_EQ(YG[6].Mot.Mvt_Async_Nb, 15u); // the table is full, no more
}

// The cam guide fetches the guide, takes it along, and goes to its own distance.
TEST_F(Directives, SendAGuideWithItsCamGuideInSteps) {
    YG[3].Type = GUIDE_POPUP;
    YG[3].Linked = 4;
    YG[4].Type = GUIDE_POPUP_CAM;
    YG[4].Linked = 3;
    YG[3].Pos_EndOfPass = 700;
    Work.Row_Count = 0;
    EXPECT_TRUE(run({{DIR_START, 3, 20, 90, 0}, {DIR_START, 4, 20, 90, 0}}));
    ASSERT_EQ(YG[4].Mot.Mvt_Async_Nb, 3u);
    ASSERT_EQ(YG[3].Mot.Mvt_Async_Nb, 1u);
    // The three moves of guide 4 carry -12, -11 and -10. Guide 3 has a single move with -11, the
    // same as the second of them, so the two travel together.
    EXPECT_EQ(moves[4][0].Syst, -12);
    EXPECT_EQ(moves[4][0].Target, 700);
    EXPECT_EQ(moves[4][1].Syst, -11);
    EXPECT_EQ(moves[4][2].Syst, -10);
    EXPECT_EQ(moves[3][0].Syst, -11);
    EXPECT_EQ(moves[3][0].Target, at(20));
    EXPECT_EQ(YG[3].Pos_EndOfWork, at(20));
    EXPECT_EQ(YG[4].Pos_Saved, at(20) - cnt_of_mm(20)); // its distance, outward
}

TEST_F(Directives, SendGuidesToTheirTrapsAndOut) {
    YarnTrap.With_OnBed = 1;
    YarnTrap.Nb_R = 6;
    YarnTrap.Nb_L = 2;
    T_TrapMot traps[9];
    YarnTrap.TrapMot = traps;
    // Guide 2 is given the number by which trap 8 goes, so that the action ordered for this guide
    // ends up in traps[8].
    YG[2].Trap.Num = 130;
    EXPECT_TRUE(run({{DIR_TO_TRAP, 1, TO_CUT, 0, 8},
                     {DIR_TRAP_ACTION, 2, REQUEST_OPEN, 0, 1},
                     {DIR_TRAP_ACTION, 2, 3, 0, 0}}));
    EXPECT_EQ(YG[1].Trap.Num, 130);
    EXPECT_EQ(YG[1].Trap.Mvt, 1);
    EXPECT_EQ(traps[8].Request, 5);
    EXPECT_EQ(traps[8].Sel_Choice, 0);
    // Six traps and two make eight, so trap 9 does not exist.
    EXPECT_FALSE(run({{DIR_TO_TRAP, 1, TO_CUT, 0, 9}}));
    EXPECT_FALSE(run({{DIR_TO_TRAP, 1, 3, 0, 0}}));

    YG[8].State = YG_STOP_R; // stands beside the fabric already
    EXPECT_TRUE(run({{DIR_FROM_TRAP, 8, 1, 2, 0},
                     {DIR_FROM_TRAP, 3, 1, 2, 0},
                     {DIR_FROM_TRAP, 4, 1, 2, 0},
                     {DIR_FROM_TRAP, 5, 1, 2, 0},
                     {DIR_FROM_TRAP, 6, 1, 2, 0}}));
    // Guide 8 is left out, so guides 3 to 6 fill the four places. They are still waiting in the
    // next run, where guide 7 finds no room and aborts the work.
    EXPECT_EQ(YG_Trap[0], 3);
    EXPECT_EQ(YG_Trap[3], 6);
    EXPECT_EQ(FromTrap_Step, FROM_TRAP_CARRY);
    EXPECT_FALSE(run({{DIR_FROM_TRAP, 7, 1, 2, 0}}));

    EXPECT_TRUE(run({{DIR_MOTOR_FROM_TRAP, 5, 0, 40, 21},
                     {DIR_MOTOR_FROM_TRAP, 506, 0, 40, 0},
                     {DIR_MOTOR_FROM_TRAP_NOW, 507, 0, 40, 0}}));
    // Hundreds in the first word turn the request from 1 into 2, as for guide 6. The NOW directive
    // keeps it at 1 in spite of them, as for guide 7.
    EXPECT_EQ(YG[5].FromTrap_Request, 1);
    EXPECT_EQ(YG[5].FromTrap_Target, at(40) + 2);
    EXPECT_EQ(YG[6].FromTrap_Request, 2);
    EXPECT_EQ(YG[7].FromTrap_Request, 1);
    YG[5].Trap.Mvt = 1; // on its way in: it stays out
    EXPECT_TRUE(run({{DIR_MOTOR_FROM_TRAP, 5, 0, 50, 0}}));
    EXPECT_EQ(YG[5].Trap.Mvt, 0);
    // The same 9 that DIR_MOVE gets from 905: a guide that is still outside needs an ordinary move
    // and no fetching.
    EXPECT_EQ(moves[5][0].Syst, 9);
    // The traps live in this test only; the global pointer must not outlast them.
    YarnTrap.TrapMot = nullptr;
}

TEST_F(Directives, BringAGuideThatHasWaitedForItsTrapToTheFabricBeforeThePass) {
    YG[5].Trap.Mvt = TO_HOLD;
    pass.Trap_Mvt[5] = TO_HOLD; // when the pass began
    EXPECT_TRUE(run({{DIR_MOTOR_FROM_TRAP_NOW, 5, 0, 50, 0}}));
    EXPECT_EQ(YG[5].Trap.Mvt, 0);
    // Here it is -9, as for a DIR_MOVE without hundreds, since the guide has to be at the fabric
    // before the carriage comes.
    EXPECT_EQ(moves[5][0].Syst, -9);
    EXPECT_EQ(moves[5][0].Target, at(50));
}

TEST_F(Directives, ChangeStitchesAndDistancesWithinTheRow) {
    to_Right();
    std::vector<Directive> stitches(31, {DIR_DYNAMIC_STITCH, 1, 1, 50, 300});
    EXPECT_TRUE(run(stitches));
    // Systems are indexed from 0 in the order in which they arrive. To the right system 2 leads,
    // so system 1 is S[1].
    EXPECT_EQ(pass.S[1].Stitch_F.Dyn_Nb, 31);
    EXPECT_EQ(pass.S[1].Stitch_F.Dyn[30].Pos, at(50));
    // The 32nd change still raises the count but aborts already; the next one aborts and leaves
    // the count at 32.
    EXPECT_FALSE(run({{DIR_DYNAMIC_STITCH, 1, 1, 50, 300}}));
    EXPECT_FALSE(run({{DIR_DYNAMIC_STITCH, 1, 1, 50, 300}}));
    EXPECT_EQ(pass.S[1].Stitch_F.Dyn_Nb, 32);
    // A bed that does not exist aborts, whereas the unknown system in the next run is merely
    // passed over.
    EXPECT_FALSE(run({{DIR_DYNAMIC_STITCH, 1, 3, 50, 300}}));
    EXPECT_TRUE(run({{DIR_DYNAMIC_STITCH, 3, 1, 50, 300}})); // no such system

    to_Left();
    YG_All.Synch_Test_Disable = 14;
    EXPECT_TRUE(run({{DIR_SYNC_DISTANCE, 203, 60, 5, 0},
                     {DIR_SYNC_DISTANCE, 203, 60, 5, 1},
                     {DIR_SYNC_STOPS, 3, 2, 10, 90},
                     {DIR_SYNC_ZONE, 4, 1, 20, 30}}));
    const T_YGSync& sync = pass.YGSync[3];
    EXPECT_EQ(sync.Dyn[0].Syst, 1);
    // Five needles become 20 counts with the sign reversed. The absolute distance of the second
    // directive is kept in needles instead.
    EXPECT_EQ(sync.Dyn[0].Offset, -20);
    // The 14 needles of Synch_Test_Disable are added to needle 60.
    EXPECT_EQ(sync.Dyn[0].Pos_End, at(74));
    EXPECT_EQ(sync.Dyn[1].Offset_Needles, 5);
    EXPECT_EQ(sync.Dyn[1].Absolute, 1);
    EXPECT_EQ(sync.Zone[1].Pos_Last, at(90));
    // Stops alone do not make a zone valid; DIR_SYNC_ZONE does so for guide 4.
    EXPECT_EQ(sync.Zone[1].Valid, 0);
    EXPECT_EQ(pass.YGSync[4].Zone[0].Valid, 1);
    EXPECT_EQ(pass.YGSync[4].Zone[0].Pos_Sync_First, at(20) - 2);
}

TEST_F(Directives, SetTheTensionsOfTheFeeders) {
    YF_All.Nb = 4;
    // Guide 3 draws from feeders 1 and 2. The second word of DIR_TENSION picks the one with that
    // yarn.
    std::strcpy(YG[3].YarnFeeder, "1 2");
    YF[2].YarnNum = 2;
    EXPECT_TRUE(
        run({{DIR_TENSION, 3, 1, 0, 60}, {DIR_TENSION, 1203, 2, 50, 70}, {DIR_TENSION_RAMP, 3, 5, 11, 0}}));
    EXPECT_EQ(pass.YF[1].Nb, 1);
    EXPECT_EQ(pass.YF[1].Set[0].Work, 60);
    EXPECT_EQ(pass.YF[1].Set[0].Pos, 0);
    EXPECT_EQ(pass.YF[2].Set[0].Back, 70);
    EXPECT_EQ(pass.YF[2].Set[0].Pos, System.Centre[1] + at(50) + YG_All.Offset_Std * 2);
    EXPECT_EQ(YF[1].Evol.Target_Value, 65); // five more
    EXPECT_EQ(YF[1].Evol.End_Row, 10);
    EXPECT_TRUE(run(std::vector<Directive>(25, {DIR_TENSION, 3, 1, 0, 61})));
    // Beyond 20 entries further tensions are dropped without an abort, unlike moves and stitches.
    EXPECT_EQ(pass.YF[1].Nb, 20);
    EXPECT_EQ(YF[1].Evol.Active, 0);
}

TEST_F(Directives, CountRowsAndWorkTheDevices) {
    Work.Row_Count = 0;
    EXPECT_TRUE(run({{DIR_ROW, 5, 0, 3, 120},
                     {DIR_ROW, 4, 0, 0, 110},
                     {DIR_ARTICLE, 1, 1, 60, 0},
                     {DIR_ARTICLE, 2, 71, 130, 0},
                     {DIR_BLOW_CLEAN, 1, 200, 50, 0},
                     {DIR_BLOW_CLEAN, 2, 200, 50, 0},
                     {DIR_BLOW_CLEAN, 1, BOUND_OF_PASS, 5, 0},
                     {DIR_BLOW_CLEAN, 1, 1, 1, 0},
                     {DIR_RELAY_Z, 2, 0, 0, 0},
                     {DIR_RELAY_Z, 4, 0, 0, 0},
                     {DIR_TAKEDOWN, 5, 150, 0, 0},
                     {DIR_TAKEDOWN, 5, 80, 0, 0},
                     {DIR_TAKEDOWN, 6, 90, 0, 0},
                     {DIR_CAMS, 2, 9, 10, 0},
                     {DIR_CAMS, 3, 1, 1, 0},
                     {DIR_CAMS_50, 0, 0, 0, 0},
                     {DIR_LOADUP_RECALC, 0, 0, 0, 0},
                     {DIR_LOADUP_RANGE, 20, 30, 0, 0},
                     {DIR_LOADUP_RANGE, 9, 8, 0, 0},
                     {200, 1, 2, 3, 4}}));
    EXPECT_EQ(pass.RowNum, 4);
    EXPECT_EQ(pass.Row_Max, 5);
    EXPECT_EQ(Work.Row_Count, 2);
    // The 0 in the second DIR_ROW does not replace the 3 of the first.
    EXPECT_EQ(pass.Needle_R, 3);
    EXPECT_EQ(pass.Needle_L, 110);
    // The distance from one article to the next, 1 to 71 or 60 to 130, and not the gap between
    // them.
    EXPECT_EQ(pass.Art_Dist, 70);
    EXPECT_EQ(pass.Elem_Nb, 3);
    EXPECT_EQ(pass.Elem[0].From, 50); // met first on the way to the left
    EXPECT_EQ(pass.Elem[1].From, 200);
    EXPECT_EQ(pass.Relay_Z[2], 1);
    EXPECT_EQ(pass.D29_Speed, 80);
    // To the left system 1 leads, so the cams of system 2 are in S[1].
    EXPECT_EQ(pass.S[1].SystCams_B, 10);
    EXPECT_EQ(LoadUp.Recalc, 1);
    EXPECT_EQ(LoadUp.Range.First, at(20));
    // The reversed range 9 to 8 has changed nothing, and the unknown directive 200 has not aborted
    // the run.
    EXPECT_EQ(LoadUp.Range.Last, at(30));
}

TEST_F(Directives, OrderTorqueAndMovesOfTheComb) {
    Comb.Enable = pass.WithComb = 1;
    pass.pComb = &Comb.Torque;
    EXPECT_TRUE(run({{DIR_COMB_TORQUE, 4, 500, 0, 0},
                     {DIR_COMB_TORQUE, 4, 36000, 0, 0},
                     {DIR_COMB_MOVE, 1, 0, 0, 0}})); // a program without comb
    EXPECT_EQ(pass.pComb, &Comb.Torque);
    EXPECT_EQ(pass.WithComb, 1);
    EXPECT_TRUE(run({{DIR_COMB_TORQUE, 4, 500, 0, 0},
                     {DIR_COMB_TORQUE, 4, 36000, 0, 0},
                     {DIR_COMB_TORQUE, 4, 35500, 0, 0},
                     {DIR_COMB_MOVE, 3, 0, 0, 0}},
                    1));
    // The pass now points to a torque of its own, so Comb.Torque keeps its value for other passes.
    EXPECT_EQ(pass.pComb, &Comb.Torque_Dir); // references to nothing change nothing
    EXPECT_EQ(Comb.Torque_Dir.Value, 500);
    EXPECT_EQ(pass.WithComb, 0);
    EXPECT_TRUE(Comb.Move_UnderNeedleBed && !Comb.Move_OverNeedleBed);
}

// A program may say anything.
TEST_F(Directives, NeverWriteOutsideTheTables) {
    T_TrapMot traps[9];
    YarnTrap.TrapMot = traps;
    YarnTrap.With_OnBed = 1;
    YarnTrap.Nb_R = 6;
    YarnTrap.Nb_L = 2;
    YF_All.Nb = 12;
    i16 weaving[6][3] = {};
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        YG[i].Type = i % 9;
        // Pairs the guides both ways: 1 with 2, 3 with 4.
        YG[i].Linked = i % 2 ? i + 1 : i - 1;
        YG[i].Mot.Weaving = &weaving;
        std::strcpy(YG[i].YarnFeeder, "1 5 12 13");
    }
    // The flag is 0 unless it is given, so a plain run repeats the same lists; another seed tries
    // others.
    std::mt19937 random(u32(98 + testing::GTEST_FLAG(random_seed)));
    // Values at and just past limits, such as 16 and 17. Read as signed 16 bits, 35536 is -30000
    // and 65535 is -1.
    const i32 words[] = {0,   1,   2,   3,    5,    16,    17,    64,    65,   99,
                         100, 205, 616, 1203, 9999, 30001, 35536, 35537, 65535};
    for (i32 round = 0; round < 400; round++) {
        std::vector<Directive> list(1 + random() % 60);
        for (Directive& d : list) {
            d[0] = i32(random() % 110);
            for (size_t i = 1; i < 5; i++)
                d[i] = random() % 3 ? words[random() % std::size(words)] : i32(random() % 65536);
        }
        round % 2 ? to_Left() : to_Right();
        // The result does not matter here, as random lists may well abort.
        run(list, u8(random() % 5));
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            ASSERT_LE(YG[i].Mot.Mvt_Async_Nb, 15u);
            // Emptied only every seventh round, so that the tables also run full in between.
            if (round % 7 == 0) YG[i].Mot.Mvt_Async_Nb = 0;
        }
        if (round % 5 == 0) free_CmdStruct(1);
    }
    YarnTrap.TrapMot = nullptr;
}
