/*
 * Writes passes into the adaptation program by hand and lets a simulated bed knit them, to see
 * that the loops, the guide's place and the reported faults come out as the calls say. The program
 * keeps growing through the test, while each new bed starts without loops and knits it from the
 * first pass.
 */
#include "NeedleBed.h"
#include "program/Fixture.h"

// Interlock over 101..110, two courses more in a cycle, all loops to the front, and the last two needles off.
TEST_F(Program, IsKnittedOnABedOfNeedles) {
    YG_All.With_Motor = 1;
    init_Adaptation_Struct();
    const i32 odd = new_Sel(101, 110, 1), even = new_Sel(101, 110, 2), all = new_Sel(101, 110);
    PassType pass;
    i32 parity = 0;
    const auto pair = [&](i32 sequence) {
        for (i32 direction : {0, 1}) {
            begin_Pass(&pass, direction, 100);
            interlock(&pass, 1, 1, odd, even, parity++ & 1);
            knit_pass(&pass, 1, 1, 101, 110, 91, 120, nullptr);
            end_Pass(&pass, 3, sequence);
        }
    };
    pair(1);
    CodeCycle(3, 2, 1);
    pair(2);
    Needle_Bed bed;
    bed.put(105, 106);
    bed.Place[1] = 80;
    bed.knit();
    EXPECT_EQ(bed.loops(), "front 101..110 back 101..110");
    // pair(1) is knitted once and pair(2) three times: 2 + 3 * 2 = 8 passes.
    EXPECT_EQ(bed.Passes, 8);
    EXPECT_EQ(bed.Place[1], 91);

    begin_Pass(&pass, 0, 99);
    transfer(&pass, 1, true, all);
    yarn(&pass, 2, 0, new_Sel(109, 110), PASS_UNSET, 30003, 0);
    end_Pass(&pass, 0, 1);
    begin_Pass(&pass, 0, 100); // the wrong way, and the guide stands at the wrong end
    SetDir(&pass, DIR_MOVE, 1, 0, 130, 0);
    jersey(&pass, 1, 1, true, all);
    knit_pass(&pass, 1, 1, 101, 108, 91, 118, nullptr);
    // Pass 10 is begun but not ended yet, so this bed knits nine passes and finds no fault.
    Needle_Bed again;
    again.knit();
    EXPECT_EQ(again.loops(), "front 101..108 back");
    EXPECT_EQ(again.Faults, "");
    end_Pass(&pass, 0, 1);
    Needle_Bed wrong;
    wrong.knit();
    EXPECT_EQ(wrong.Faults, "pass 10: a second time to the left\n"
                            "pass 10: guide 1 at 130 is to knit 101..108 to the left\n");
    EXPECT_NE(program_Text().find("3 times\n  < "), std::string::npos) << program_Text();
    free_Adaptation();
}
