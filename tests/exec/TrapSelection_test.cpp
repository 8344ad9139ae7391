// Which traps are worked in a pass, and by which system: 12 traps on each side, 3 systems.
#include "comm/Messages.h"
#include "devices/Guides.h"
#include "devices/Pass.h"
#include "exec/TrapSelection.h"
#include "records/YarnDevices.h"
#include <gtest/gtest.h>
#include <map>

constexpr u16 CUT = REQUEST_CUT, OPEN = REQUEST_OPEN;

struct TrapSelection : testing::Test {
    T_Model model = MODEL_ROTKAI_TRAPS;
    // Asks the traps, counted outward; then "system:trap" in the order in which they are worked, pass after pass.
    std::string work(i32 side, const std::map<i32, u16>& requests) {
        std::string worked;
        for (i32 round = 0; round < 3; round++) {
            T_TestPass pass(side == RIGHT ? 0x80 : 0, model, 3);
            for (u8 i = 0; i < 24; i++) Selector[i].Code = i;
            if (round == 0) {
                make_Guides(MOTORS, 24, 12);
                for (const auto& [trap, request] : requests)
                    find_TrapMot(side == RIGHT ? trap : 128 + trap)->Request = request;
            }
            Component[TRAP_MOT_R_MVT].Mask = Component[TRAP_MOT_L_MVT].Mask = 0;
            System.Nb = 3;
            (side == RIGHT ? pass.Pass.CarPos_L : pass.Pass.CarPos_R) = end_Of(side).at(5000);
            calc_YG_Trap_Sel(&pass.Tail);
            const std::vector<T_TestPass::T_Sent> sent = pass.sent(MT_CARRIAGE, 2);
            for (size_t i = 0; i + 1 < sent.size(); i += 2) { // on and off
                EXPECT_EQ(sent[i].Component, sent[i + 1].Component);
                EXPECT_GT(side * sent[i + 1].Position, side * sent[i].Position);
                const i32 begin = side == RIGHT ? calc_Pass().CarPos_L : calc_Pass().CarPos_R;
                EXPECT_LT(side * begin, side * sent[i].Position); // however narrow the fabric is
                i32 trap = 1;
                while (trap < 12 && trap_At(side, trap) != sent[i].Position) trap++;
                worked += std::to_string(sent[i].Component / 8 + 1) + ":" + std::to_string(trap) + " ";
            }
            worked += "| ";
        }
        return worked;
    }
    static u16 trap_At(i32 side, i32 k) {
        const T_TrapMot& trap = *find_TrapMot(side == RIGHT ? k : 128 + k);
        return static_cast<u16>(end_Of(side).at(trap.Sel_Start_Cnt) + Cnt.Per_Needle);
    }
};

TEST_F(TrapSelection, cuts_come_first_and_far_openings_are_shared) {
    EXPECT_EQ("3:1 3:12 | 2:2 3:9 | | ", work(RIGHT, {{1, CUT}, {12, CUT}, {2, OPEN}, {9, OPEN}}));
    EXPECT_EQ("2:2 2:8 3:9 | | | ", work(RIGHT, {{2, OPEN}, {8, OPEN}, {9, OPEN}}));
    EXPECT_EQ("2:2 1:9 | | | ", work(LEFT, {{2, OPEN}, {9, OPEN}}));
    EXPECT_EQ("3:4 3:9 | | | ", work(RIGHT, {{4, OPEN}, {9, OPEN}})); // near each other
    model = MODEL_VELKOR;
    EXPECT_EQ("3:2 3:9 | | | ", work(RIGHT, {{2, OPEN}, {9, OPEN}}));
}

// The system that works the traps gets the stitch size for traps. On a machine with few guides one system works them
// all.
TEST_F(TrapSelection, sets_the_stitch_of_the_working_system) {
    for (const i32 farther : {5, 7}) {
        T_TestPass pass(0x80, MODEL_ROTKAI_TRAPS, 2);
        make_Guides(MOTORS, 16, 8);
        YarnTrap.Stitch_Cut = 77;
        for (const i32 trap : {1, farther}) find_TrapMot(trap)->Request = OPEN;
        calc_YG_Trap_Sel(&pass.Tail);
        EXPECT_EQ(1, pass.Pass.S[1].Stitch_F.Set) << farther;
        EXPECT_EQ(77, pass.Pass.S[1].Stitch_F.Value) << farther;
    }
}
