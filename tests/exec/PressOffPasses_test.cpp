/*
 * Has the press-off and parking generators write passes and knits them on a simulated bed, then
 * compares what hangs there, where the guides stand and, for some cases, the coded text of the
 * program. The generators keep a record of the guides in Positions, so several checks hold that
 * record against the place that the bed worked out. Program, positions and settings are shared,
 * which is why the loops over cases clear or reset them between two runs.
 */
#include "Generators.h"
#include "records/Fabric.h"

TEST_F(Generators, PressOffLeavesTheHole) {
    Needle_Bed b = bed(50, 350);
    // Fabric hangs on 50..350 and the range is 1..400 with a hole at 101..300: needles 50..100 and
    // 301..350 lose their loops, the rest stays.
    EXPECT_EQ(AutoStart_PressOff(1, 400, 1, 101, 300, 0, 1), 1);
    b.knit();
    EXPECT_EQ(b.ranges(), "101..300");
    EXPECT_NE(program_Text().find("11(1,1,1,400) 12(1,1,400,0) 19(1,400,3,0) 11(1,1,101,300) 13(1,400,1,0)"),
              std::string::npos);

    EXPECT_EQ(AutoStart_PressOff(101, 300, 1, 1, 400, 0, 0), 0); // nothing beside the hole
    Comb.With = 1;
    Comb.State = 5;
    EXPECT_EQ(AutoStart_PressOff(1, 400, 1, 101, 300, 0, 0), 0); // the comb holds the fabric
    Racking.Pos = 105;
    // The comb is still set, but with the sixth argument at 1 the passes are written all the same.
    EXPECT_EQ(AutoStart_PressOff(1, 600, 0, 0, 0, 1, 0), 1);
    Comb.With = 0;
    EXPECT_EQ(Adapt.Sel_Last, 2);
    // This bed knits both press-offs in turn: the first leaves 101..300, the second takes that as
    // well.
    Needle_Bed all = bed(1, 600);
    all.knit();
    EXPECT_EQ(all.ranges(), "");
    EXPECT_EQ(all.Faults, "");
    // The bed counts as empty, and the last pass clears it for good.
    EXPECT_NE(program_Text().find("7:104 13:30001 31:2 39:2 47:30001 48:30001 | 11(1,1,0,0) 12(1,0,0,0)"),
              std::string::npos);
    EXPECT_NE(program_Text().find("7:104 13:30003 31:2 39:2 47:30001 48:30001 | 13(1,600,1,0) 29(5,100,0,0)"),
              std::string::npos);
}

TEST_F(Generators, AGuideKnitsTheRemainingFabric) {
    EXPECT_EQ(AutoStart_PressOff_with_YG(&Parity, Positions, 1, 400, 101, 300), 0); // never the first course
    PassType pass;
    struct {
        i32 guide, from;
        u8 jersey;
        const char* loops;
        i32 passes;
    } const cases[] = {{2, 30, 0, "front 101..300 back 101..300", 2},
                       {8, 430, 0, "front 101..300 back 101..300", 4},
                       {2, 30, 1, "front 101..300 back", 2}};
    for (const auto& t : cases) {
        PressOn.YG_List[0] = t.guide;
        PressOn.Jersey.With = PressOn.Jersey.Front = t.jersey;
        Positions[t.guide] = needle_Pos(t.from);
        Needle_Bed b = bed(41, 360);
        free_Adaptation();
        const i32 sel = Adapt.Sel_Last;
        // One empty pass each way comes first, as the call above was refused as the first course.
        // They are the 2 in 2 + t.passes.
        for (i32 direction : {0, 1}) {
            begin_Pass(&pass, direction, 100);
            end_Pass(&pass, 0, 1);
        }
        EXPECT_EQ(AutoStart_PressOff_with_YG(&Parity, Positions, 41, 360, 101, 300), 1);
        b.knit();
        EXPECT_EQ(b.loops(), t.loops) << program_Text();
        EXPECT_EQ(b.Faults, "");
        EXPECT_EQ(b.Passes, 2 + t.passes);
        EXPECT_EQ(Adapt.Sel_Last, sel + 8);
        EXPECT_EQ(pos_Needle(Positions[t.guide]), b.Place[size_t(t.guide)]);
    }
    // PressOn outlives the test, so the guide list and jersey flags set above must not reach the
    // next one.
    PressOn = T_PressOn();
}

TEST_F(Generators, GuidesAreParked) {
    struct {
        i32 kind;
        std::vector<std::pair<i32, i32>> stand; // guide, needle
        const char* parked;
        i32 passes;
    } const cases[] = {
        {7, {}, "", 0},
        {7, {{2, 100}, {3, 250}, {8, 300}}, "2 3 8 ", 2},
        {7, {{2, 100}}, "2 ", 2},           // first a pass to the left without guides
        {9, {{2, 100}, {3, 250}}, "3 ", 2}, // the program uses 2 ..
        {6, {{2, 100}, {4, 250}}, "4 ", 2}, // .. and 4 in its second list
        {1, {{2, 100}}, "", 0},
    };
    Sample.Data[0].YG[2].Used = Sample.Data[0].YG[4].Used = Sample.Data[0].YG[4].Second = 1;
    for (const auto& t : cases) {
        free_Adaptation();
        for (const auto& stand : t.stand) Positions[stand.first] = needle_Pos(stand.second);
        Needle_Bed b = bed();
        EXPECT_EQ(AutoStart_RangeGF(t.kind, Unmanaged, Positions), t.passes > 0);
        b.knit();
        std::string parked;
        for (const auto& stand : t.stand) {
            const i32 g = stand.first;
            // A place this far off the bed counts as parked, and just then the record must equal
            // the trap position as well.
            const bool away = b.Place[size_t(g)] < -900 || b.Place[size_t(g)] > 2900;
            EXPECT_EQ(away, Positions[g] == YG[g].Mot.Pos);
            if (away) parked += std::to_string(g) + " ";
            // A guide that was left over the bed, as 2 at needle 100 for kind 9, would otherwise
            // show up in the next case.
            Positions[g] = YG[g].Mot.Pos;
        }
        EXPECT_EQ(parked, t.parked) << t.kind;
        EXPECT_EQ(b.Passes, t.passes);
        EXPECT_EQ(b.Faults, "");
    }
    // Groups at the traps and over the bed, both sides: an empty pass wherever the direction doesn't fit.
    free_Adaptation();
    for (i32 g : {1, 2, 7, 8}) {
        // Odd guides stand one step beyond the pick position, even ones over needle 300, so each
        // side has one of both sorts.
        const T_End end = end_Of(side_Of(YG[g]));
        Positions[g] = g % 2 ? end.at(end.Pick + 1) : needle_Pos(300);
    }
    AutoStart_RangeGF(5, Unmanaged, Positions);
    const std::string text = program_Text();
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 6) << text;
}

// Without motors, the places of the guides follow from the state after the last run. Two guides move per pair of
// passes.
TEST_F(Generators, SolenoidGuidesAreParked) {
    YG_All.With_Motor = 0;
    const auto stand = [](i32 g, i32 outward, u8 state) {
        const T_End end = end_Of(side_Of(YG[g]));
        YG[g].Pos_EndOfWork_Copy = end.at(outward);
        YG[g].State_Copy = state;
    };
    const i32 pick = YarnPick.Offset_R_Cnt;
    stand(1, pick - 5, YG_STOP_R); // outside the bed
    // Guides 1 and 2 have the same place and differ only in the state; 2 alone ends up in
    // Unmanaged.
    stand(2, pick - 5, YG_STOP_L); // out of reach for the carriage
    stand(3, -400, YG_STOP_L);
    stand(4, pick + 5, YG_STOP_L); // at the traps
    stand(5, pick + 5, YG_IN_TRAP);
    for (i32 g : {7, 8, 9}) stand(g, pick + 5, YG_STOP_L);
    std::string before;
    for (i32 i = 0; i < 2; i++) { // a second time the same
        free_Adaptation();
        EXPECT_EQ(AutoStart_RangeGF(9, Unmanaged, Positions), 1);
        EXPECT_EQ(std::count(std::begin(Unmanaged), std::end(Unmanaged), 1), 1);
        EXPECT_EQ(Unmanaged[2], 1);
        // The guides are not set up anew for the second run, so the copies it starts from must
        // still serve. The first run has nothing to compare with.
        EXPECT_TRUE(i == 0 || program_Text() == before);
        before = program_Text();
    }
    EXPECT_EQ(std::count(before.begin(), before.end(), '\n'), 8);
    EXPECT_NE(before.find("30:64 57:128 | 11(1,1,1,616) 12(1,1,616,0) 19(1,616,3,0) 2(7,1,0,0) 2(8,1,0,0)"),
              std::string::npos);
    EXPECT_NE(before.find("57:4 84:1 | 2(1,1,0,0) 2(3,1,0,0)"), std::string::npos);
}
