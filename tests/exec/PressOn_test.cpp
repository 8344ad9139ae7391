/*
 * Lets the press-on generators write their passes for many guide lists, rackings and starting
 * places and knits the result on a simulated bed. What counts is the outcome: loops over the
 * wanted range, no faults, the number of passes, and guides that end where they should. The loops
 * that knit first clear the adaptation program and place the guides again, since program,
 * positions and settings are global and a generator changes them. The small calculations for cover
 * guide, edge position and yarning length are checked with plain numbers.
 */
#include "Generators.h"
#include "exec/sequences/AutoStart.h"
#include "exec/sequences/Edges.h"
#include "exec/sequences/PressOn.h"

struct PressOnPasses : Generators {
    void TearDown() override {
        // The press-on settings go back to their defaults before the base class takes down the
        // rest, so no guide list stays for the next test.
        PressOn = T_PressOn();
        Generators::TearDown();
    }
};

// Any guides, any racking: the result is interlock or jersey over the range, and the guides are in their traps.
TEST_F(PressOnPasses, CastOn) {
    struct {
        const char* name;
        // Only the first nb guides of the list count: 2, 3, 4 with nb 2 takes the same 44 passes
        // as 2, 3.
        i32 systems, guides[3], nb;
        u8 jersey, front;
        // INT32_MIN gives the plain number of passes. Racked to 104 or 95 the same guides need six
        // more, 52 instead of 46.
        i32 racking;
        const char* loops;
        i32 passes;
        u8 motor;
    } const cases[] = {
        {"two right", 2, {2, 3, 0}, 2, 0, 0, INT32_MIN, "front 101..300 back 101..300", 46, 1},
        {"two right of three", 3, {2, 3, 0}, 2, 0, 0, INT32_MIN, "front 101..300 back 101..300", 44, 1},
        {"two of a longer list", 3, {2, 3, 4}, 2, 0, 0, INT32_MIN, "front 101..300 back 101..300", 44, 1},
        {"three right", 3, {2, 3, 4}, 3, 0, 0, INT32_MIN, "front 101..300 back 101..300", 32, 1},
        {"one left", 2, {8, 0, 0}, 1, 0, 0, INT32_MIN, "front 101..300 back 101..300", 86, 1},
        {"two left", 2, {8, 9, 0}, 2, 0, 0, INT32_MIN, "front 101..300 back 101..300", 46, 1},
        {"three left", 3, {8, 9, 10}, 3, 0, 0, INT32_MIN, "front 101..300 back 101..300", 32, 1},
        {"both sides", 3, {2, 8, 0}, 2, 0, 0, INT32_MIN, "front 101..300 back 101..300", 46, 1},
        {"both sides, three", 3, {2, 3, 8}, 3, 0, 0, INT32_MIN, "front 101..300 back 101..300", 32, 1},
        {"jersey behind", 2, {2, 3, 0}, 2, 1, 0, INT32_MIN, "front back 101..300", 250, 1},
        {"jersey in front", 3, {2, 8, 0}, 2, 1, 1, INT32_MIN, "front 101..300 back", 250, 1},
        {"racked left", 2, {2, 3, 0}, 2, 0, 0, 104, "front 101..300 back 101..300", 52, 1},
        {"racked right", 3, {2, 8, 0}, 2, 0, 0, 95, "front 101..300 back 101..300", 52, 1},
        {"solenoid", 2, {2, 3, 0}, 2, 0, 0, INT32_MIN, "front 101..300 back 101..300", 46, 0},
        {"solenoid left", 2, {8, 0, 0}, 1, 0, 0, INT32_MIN, "front 101..300 back 101..300", 88, 0},
    };
    for (const auto& t : cases) {
        free_Adaptation();
        init_Adaptation_Struct();
        System.Nb = t.systems;
        YG_All.With_Motor = t.motor;
        PressOn = T_PressOn();
        std::copy_n(t.guides, 3, PressOn.YG_List);
        PressOn.YG_Nb = t.nb;
        PressOn.Jersey.With = t.jersey;
        PressOn.Jersey.Front = t.front;
        Racking.Pos = t.racking;
        for (i32 g = 1; g <= YG_All.Nb; g++) Positions[g] = YG[g].Mot.Pos;
        Needle_Bed b = bed();
        Parity = 0;
        Interlock_Press_On(PressOn, 101, 300, &Parity, 1, Positions, 1, 1);
        b.knit();
        EXPECT_EQ(b.loops(), t.loops) << t.name;
        EXPECT_EQ(b.Faults, "") << t.name;
        EXPECT_EQ(b.Passes, t.passes) << t.name;
        for (i32 g = 1; g <= YG_All.Nb && t.motor; g++)
            EXPECT_TRUE(b.Place[size_t(g)] < 0 || b.Place[size_t(g)] > 600) << t.name << " guide " << g;
        if (getenv("SHOW") || HasFailure()) std::printf("%s\n%s\n", t.name, program_Text().c_str());
    }
}

TEST_F(PressOnPasses, ChooseTheCoverGuide) {
    const auto stand = [&](std::initializer_list<i32> needles) {
        // Guides without a needle of their own get a place far below the range, so they cannot be
        // chosen.
        std::fill(std::begin(Positions), std::end(Positions), INT16_MIN);
        i32 g = 0;
        for (i32 needle : needles) Positions[++g] = needle_Pos(needle);
    };
    struct {
        std::initializer_list<i32> needles;
        i32 cover, cover_MA;
    } const cases[] = {{{}, 0, 0},
                       {{150, 120, 180}, 1, 3},
                       {{150, 120, 180, 190}, 1, 4},
                       {{150, 150}, 1, 2},
                       {{100, 99, 200, 201}, 1, 3}};
    for (const auto& t : cases) {
        stand(t.needles);
        // Guide 1 at 150 wins over 2 at 120 and 3 at 180, so the number decides and not the
        // needle. The last row shows that both bounds belong to the range: 100 and 200 are in, 99
        // and 201 are out.
        EXPECT_EQ(find_YarnGuide_2_Cover(100, 200, Positions), t.cover);
        EXPECT_EQ(find_YarnGuide_2_Cover_MA(100, 200, Positions), t.cover_MA);
    }
    // The places fit 10 needles from the edge for the first guide and 6 more for each further one:
    // 101 - 22 = 79 and 300 + 16 = 316. Place 10 at either end of the bed finds no room and gives
    // 0.
    EXPECT_EQ(pos_Needle(calc_Pos_AutoStart_GF_2_Edge_and_Cover(101, 1, 3)), 79);
    EXPECT_EQ(pos_Needle(calc_Pos_AutoStart_GF_2_Edge_and_Cover(300, 0, 2)), 316);
    EXPECT_EQ(calc_Pos_AutoStart_GF_2_Edge_and_Cover(1, 1, 10), 0);
    EXPECT_EQ(calc_Pos_AutoStart_GF_2_Edge_and_Cover(600, 0, 10), 0);
}

// From any place the guides go beside the range, each to its own side.
TEST_F(PressOnPasses, TakeTheGuidesToTheEdges) {
    // A fixed seed repeats the same 300 runs, so a failure can be looked at again with its run
    // number.
    srand(1);
    YG_All.Dist_SameTrack_Cnt = static_cast<u16>(cnt_of_mm(100));
    i32 refused = 0;
    for (i32 run = 0; run < 300; run++) {
        free_Adaptation();
        init_Adaptation_Struct();
        System.Nb = 2 + run % 2;
        Racking.Pos = run % 5 == 0 ? 104 : 100;
        for (i32 g = 1; g <= YG_All.Nb; g++) {
            // In every third run guide g shares a track with g + 6, as 1 with 7 and 7 with 1.
            YG[g].SameTrack = run % 3 == 0 ? (g + 5) % 12 + 1 : 0;
            Positions[g] = rand() % 3 ? YG[g].Mot.Pos.load() : needle_Pos(20 + rand() % 560);
        }
        // A right guide beyond its left partner could not come to its own side, so the two swap
        // places.
        for (i32 g = 1; g <= 6; g++) { // two on a track cannot pass each other
            const i32 other = YG[g].SameTrack;
            if (other && Positions[g] >= Positions[other]) std::swap(Positions[g], Positions[other]);
        }
        const i32 first = 100 + rand() % 100, last = first + 100 + rand() % 200;
        const i32 old = first + rand() % 50;
        Needle_Bed b = bed(first, last);
        const i32 result =
            AutoStart_GF_2_Edge_and_Cover(first, last, old, old + 60, &Parity, Positions, 2, 2, 1);
        // A negative result is a refusal and ends the run unchecked; the limit after the loop
        // keeps these below one in ten.
        refused += result < 0;
        if (result < 0) continue;
        b.knit();
        EXPECT_EQ(b.Faults, "") << run;
        EXPECT_TRUE(b.Last_Right);
        for (i32 g = 1; g <= YG_All.Nb; g++) {
            const i32 needle = b.Place[size_t(g)];
            EXPECT_EQ(needle, pos_Needle(Positions[g])) << run << " guide " << g;
            // Guides 1 to 6 belong to the right side, where needle numbers are low, the others to
            // the left.
            EXPECT_TRUE(g <= 6 ? needle < first : needle > last) << run << " guide " << g << " " << needle;
        }
        if (HasFailure() || (getenv("SHOW") && run < 12)) {
            std::printf("%d..%d\n%s\n", first, last, program_Text().c_str());
            if (HasFailure()) break;
        }
    }
    EXPECT_LT(refused, 30);
}

// Groups of one side, one guide less than systems; each knits at its edge and stays there or goes home.
TEST_F(PressOnPasses, BringTheYarnsIn) {
    T_SampleData& program = Sample.Data[0];
    program.Sel.FirstRow_Offset = 100;
    program.Sel.FirstRow_Length = 200;
    struct {
        const char* name;
        i32 systems, count;
        u8 on_trap, anywhere, jersey;
        std::vector<i32> guides;
        const char* fabric;
        i32 passes;
    } const cases[] = {
        {"nobody", 3, 0, 0, 0, 0, {}, "", 0},
        {"one right", 3, 0, 0, 0, 0, {2}, "101..121", 2},
        {"three right", 3, 0, 0, 0, 0, {2, 3, 4}, "101..123", 4},
        {"both sides", 3, 0, 0, 0, 0, {2, 8}, "101..121 280..300", 6},
        {"to the traps", 3, 0, 1, 0, 0, {2, 8}, "101..121 280..300", 6},
        {"repeated", 3, 4, 1, 1, 0, {2, 3, 8}, "101..300", 4 + 6 + 4 + 8},
        {"in jersey", 2, 2, 0, 1, 1, {2, 8}, "101..300", 4 + 2 + 4 + 4},
    };
    for (const auto& t : cases) {
        free_Adaptation();
        init_Adaptation_Struct();
        PressOn = T_PressOn();
        PressOn.Jersey.With = t.jersey;
        // Three systems take groups of two guides, so 2, 3, 4 come in as two groups and need 4
        // passes where guide 2 alone needs 2.
        System.Nb = t.systems;
        for (i32 g = 1; g <= YG_All.Nb; g++) {
            program.YG[g].Used = std::count(t.guides.begin(), t.guides.end(), g) > 0;
            Positions[g] = YG[g].Mot.Pos;
        }
        Needle_Bed b = bed();
        Parity = 0;
        EXPECT_EQ(AutoStart_YGs_In(t.count, 0, t.on_trap, &Parity, t.anywhere, Positions, 0, 0, 0),
                  !t.guides.empty());
        b.knit();
        EXPECT_EQ(b.ranges(), t.fabric) << t.name;
        EXPECT_EQ(b.Faults, "") << t.name;
        EXPECT_EQ(b.Passes, t.passes) << t.name;
        for (i32 g : t.guides) {
            const i32 needle = b.Place[size_t(g)];
            // With on_trap the guide must be home again; otherwise it waits beside the range on
            // its own side, where the bed also has it.
            if (t.on_trap)
                EXPECT_EQ(Positions[g], YG[g].Mot.Pos) << t.name;
            else
                EXPECT_TRUE(needle == pos_Needle(Positions[g]) && (g <= 6 ? needle < 101 : needle > 300))
                    << t.name << " " << g << " " << needle;
        }
        if (getenv("SHOW") || HasFailure()) std::printf("%s\n%s\n", t.name, program_Text().c_str());
        if (HasFailure()) break;
    }
}

// Each group has a sequence of its own to repeat, as long as there are any: the last ones stand in the main one.
TEST_F(PressOnPasses, BringMoreYarnsInThanThereAreSequences) {
    set_Guides(24, 0);
    // Two systems leave one guide to a group, so 24 guides make 24 groups.
    System.Nb = 2;
    T_SampleData& program = Sample.Data[0];
    program.Sel.FirstRow_Offset = 100;
    program.Sel.FirstRow_Length = 200;
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        program.YG[g].Used = 1;
        YG[g].Mot.Pos = Positions[g] = needle_Pos(-100);
    }
    Needle_Bed b = bed();
    EXPECT_EQ(AutoStart_YGs_In(3, 0, 1, &Parity, 1, Positions, 0, 0, 0), 1);
    b.knit();
    EXPECT_EQ(b.Faults, "");
    EXPECT_EQ(b.Passes, 24 * 8); // there, back, two pairs, there, back
    // There are 24 groups but the count stops at 19; the passes above are complete even so.
    EXPECT_EQ(Adapt.Seq_Last, 19);
}

TEST_F(PressOnPasses, YarningTakesTheLengthThatIsAsked) {
    struct {
        i32 needles, before, length, width;
        u8 right, left;
        i32 passes;
    } const cases[] = {{400, 100, 260, 40, 0, 1, 4},
                       {400, 100, 260, 40, 0, 0, 4},
                       {400, 100, 10, 200, 1, 1, 0},
                       {400, 0, 1000, 2, 0, 1, 200},
                       {400, 0, 260, 0, 0, 1, 0}};
    for (const auto& t : cases) {
        Mc.NbNeedles = t.needles;
        PressOn.YG_Yarning_Length = t.length;
        Sample.Data[0].Sel.FirstRow_Offset = static_cast<u16>(t.before);
        Sample.Data[0].Sel.FirstRow_Length = static_cast<u16>(t.width);
        // A width of 0 gives no passes. 1000 over 2 needles gives 200, though the plain quotient
        // would be 500.
        EXPECT_EQ(calc_nb_pass_Yarning(t.right, t.left), t.passes) << t.length << " " << t.width;
    }
}
