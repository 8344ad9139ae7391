#include "exec/sequences/Courses.h"
#include "records/Racking.h"
#include <gtest/gtest.h>

// The needle bed racks back by one needle every eight feeds; the rest of the racking widens the courses on one side.
TEST(Courses, BringTheRackingBack) {
    System.Nb = 3;
    YG_All.Nb = 8;
    struct {
        i32 from, current, first, last, invert;
    } const starts[] = {{108, 108, -4, 0, 0},     {105, 104, -2, 0, 0}, {102, 102, -1, 0, 1},
                        {101, 100, 0, 0, 0},      {97, 98, 0, 1, 0},    {96, 96, 0, 2, 1},
                        {INT32_MIN, 100, 0, 0, 0}};
    for (const auto& t : starts) {
        Racking.Pos = t.from;
        const T_RackStep state = start_Racking(true);
        EXPECT_EQ(state.Current, t.current) << t.from;
        EXPECT_EQ(state.Offset_First, t.first) << t.from;
        EXPECT_EQ(state.Offset_Last, t.last) << t.from;
        EXPECT_EQ(invert_sel(state), t.invert) << t.from;
    }
    PassType pass;
    for (i32 s = 1; s <= 2; s++) pass.S[s].YG[s] = 1;
    Racking.Pos = 104;
    T_RackStep state = start_Racking(true);
    i32 passes = 0;
    for (; state.Active; passes++) update_Pos_Rack(pass, &state);
    EXPECT_EQ(passes, 9); // four for each needle, and one that finds it there
    EXPECT_EQ(state.Current, 100);
}
