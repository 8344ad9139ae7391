/*
 * Runs the air and yarn pick calculations on a pass built by hand and compares the places they
 * give, in carriage counts. The first test reads the commands that calc_Intarsia_Blow chains onto
 * the pass, once per direction; the second reads the turning place that calc_CarPos_ForYarnPick
 * writes back into the pass. Both depend on global machine data, so guides and settings have to
 * stand before the calculation is called.
 */
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "devices/Guides.h"
#include "devices/Pass.h"
#include "devices/yarn/IntarsiaBlow.h"
#include "devices/yarn/YarnTraps.h"
#include "records/McState.h"
#include <gtest/gtest.h>

// Where the air goes on and off, in counts.
static std::vector<std::pair<i32, i32>> blown(T_TestPass& test) {
    // Emptying the chain first lets a test call this twice on one pass without meeting the earlier
    // commands again.
    test.Tail = &test.Head;
    test.Head.pCmd_Next = nullptr;
    calc_Intarsia_Blow(&test.Tail);
    std::vector<std::pair<i32, i32>> zones;
    for (const auto& out : test.sent(MT_GENERIC_OUT, 0))
        if (out.Component == INTARSIA_BLOW) zones.push_back({out.Value, i32{static_cast<i16>(out.Position)}});
    return zones;
}

TEST(Blow, goes_on_before_the_guides_and_off_behind_them) {
    using Zones = std::vector<std::pair<i32, i32>>;
    T_TestPass(); // its buffers
    make_Guides(MOTORS, 8, 4);
    for (const u8 direction : {u8{0}, u8{0x80}}) {
        T_TestPass test(direction);
        const i32 dir = direction ? -1 : 1, system = direction ? 1 : 0, inch = cnt_per_Inch();
        System.Centre[0] = 100;
        System.Centre[1] = 300;
        YG_All.Offset_Std = 0;
        test.Pass.Needle_R = 0;
        test.Pass.YG_Trap_Speed[3] = 1;
        test.Pass.S[system].YG_Nb = 1;
        test.Pass.S[system].YG_List[0] = {3, 0, 0};
        const i32 needle = direction ? 200 : 100;
        // 200 counts lie halfway between the two centres, so the end has the same form in both
        // directions.
        EXPECT_EQ((Zones{{1, needle_Pos(needle) + System.Centre[system] - dir * 2 * inch},
                         {0, needle_Pos(needle) + 200}}),
                  blown(test));

        // Zones of the program: one that overlaps the guide's zone, and one for cleaning, which has a lower priority.
        test.Pass.Elem_Nb = 2;
        test.Pass.Elem[0] = {10000, static_cast<i16>(needle), 0, 0, 1};
        test.Pass.Elem[1] = {1, 2, 0, 0, 2};
        const i32 begin = direction ? test.Pass.CarPos_L : test.Pass.CarPos_R;
        // The overlapping zones give one pair of commands: the start moves to half an inch inside
        // the pass, the end stays the guide's.
        EXPECT_EQ((Zones{{1, begin + dir * (inch / 2)}, {0, needle_Pos(needle) + 200}}), blown(test));
        EXPECT_EQ(0, test.Pass.Elem[1].Kind);
    }
}

TEST(Picker, the_carriage_turns_where_it_can_take_the_yarn) {
    T_TestPass(); // its buffers
    make_Guides(MOTORS, 8, 4);
    T_TestPass test(0x80, MODEL_ROTKAI_TRAPS);
    McState.CarMvt = 0;
    const i16 nearest = static_cast<i16>(Cnt.Pos_First);
    test.Pass.CarPos_R = NO_POS_R;
    YarnPick.Offset_R_Cnt = 90;
    YarnPick.CarPos_ToTrap_R = 1;
    calc_CarPos_ForYarnPick();
    EXPECT_EQ(nearest - 90 - cnt_of_mm(5), test.Pass.CarPos_R);
    EXPECT_EQ(0, YarnPick.CarPos_ToTrap_R);
    test.Pass.CarPos_R = static_cast<i16>(nearest - 2000); // already beyond
    // The call before has cleared the request, so it is set anew.
    YarnPick.CarPos_ToTrap_R = 1;
    calc_CarPos_ForYarnPick();
    EXPECT_EQ(nearest - 2000, test.Pass.CarPos_R);
}
