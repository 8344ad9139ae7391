// Yarn guides in whole runs: each needle gets its yarn from the guide that the program names.
#include "machine/Machine_Fixture.h"

class GuideRuns : public Machine {
  protected:
    static i32 place(i32 guide) { return sim_Motor(YG[guide].Mot.ID_St); }

    // When the carriage sets off, each guide stands where the pass was calculated from.
    void check_Start(const T_CmdStruct& pass) {
        starts++;
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            if (!pass.YG_Copy[i].Pos_StartOfPass) continue;
            EXPECT_NEAR(pass.YG_Copy[i].Pos_StartOfPass, place(i), 2)
                << "guide " << YG[i].Name << " before pass " << pass.PassNum;
        }
    }
    // While a system knits, its guide goes along behind it.
    void check_Feeding(const T_CmdStruct& pass) {
        const i32 count = sim_Carriage();
        for (i32 s = 0; s < System.Nb; s++) {
            for (i32 k = 0; k < pass.S[s].YG_Nb; k++) {
                const i32 guide = pass.S[s].YG_List[k].YG;
                const T_YG& yg = pass.YG_Copy[guide];
                const i32 there = count - pos_synch_YG_Mot(yg, s, pass.Dir);
                if (there <= yg.Pos_Sync_First || there >= yg.Pos_Sync_Last) continue;
                fed[guide]++;
                EXPECT_NEAR(there, place(guide), 2)
                    << "guide " << YG[guide].Name << " in pass " << pass.PassNum;
            }
        }
    }
    // Looks every millisecond of machine time.
    bool watch(const std::function<bool()>& isSo, i64 seconds) {
        i32 before = McState.CarMvt;
        for (const i64 end = clock_ms() + seconds * 1000; !isSo() && !HasFailure();) {
            if (clock_ms() > end) return false;
            serve_Questions();
            sleep_ms(1);
            const i32 now = McState.CarMvt;
            if (now == CAR_MVT_MOVING && CmdManage.READ_CurrentIndex >= 0) {
                const T_CmdStruct& pass = running_Pass();
                if (before != now && pass.PassNum) check_Start(pass);
                check_Feeding(pass);
            }
            before = now;
        }
        return !HasFailure();
    }
    i32 starts = 0, fed[YG_MAX] = {};
};

TEST_F(GuideRuns, knit_where_the_program_says) {
    knit("intarsia");
    EXPECT_TRUE(watch(is_Idle, 600));
    EXPECT_GT(starts, 290);
    for (i32 i = 1; i <= YG_All.Nb; i++)
        EXPECT_EQ(i == 2 || i == 3 || i == 12 || i == 13, fed[i] > 1000) << i;
}

TEST_F(GuideRuns, come_out_of_their_traps_while_the_carriage_stands) {
    knit("jersey");
    ASSERT_TRUE(watch([] { return Work.Nb_Pass > 6; }, 60));
    const struct {
        i32 Guide, Needle;
    } asked[] = {{6, 12}, {7, 8}, {8, 4}, {16, Mc.NbNeedles - 5}}; // three of the right side, one of the left
    for (const auto& a : asked) {
        T_YG& yg = YG[a.Guide];
        ASSERT_EQ(yg.Mot.Pos, yg.Pos_EndOfPass) << a.Guide; // it rests in its trap
        yg.FromTrap_Needle = static_cast<i16>(a.Needle);
        yg.FromTrap_Target = needle_Pos(a.Needle);
        yg.FromTrap_Vel = YG_All.Mot.Speed_2;
        yg.FromTrap_Request = 1;
    }
    EXPECT_TRUE(watch(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    for (const auto& a : asked) EXPECT_NEAR(needle_Pos(a.Needle), place(a.Guide), 2) << a.Guide;
}
