/*
 * Generates knitting programs for two separate pieces hanging side by side and tries them on a
 * simulated needle bed. A case drops the previous program, sets where the guides stand, builds a
 * bed with any old fabric, calls one generator, then lets the bed knit the result. Loops, faults,
 * pass counts and final guide places are compared with a table. The guide table, Positions and
 * Sample are shared state, so a case has to set whatever an earlier one may have changed.
 */
#include "Generators.h"

struct Articles : Generators {
    // The base fixture is set up first and torn down last, so the changes to Sample are made and
    // undone while it stands. Without the reset, the two-article flag would still be set after
    // these tests.
    void SetUp() override {
        Generators::SetUp();
        Sample.Data[0].MultiArticle = 1;
        std::strcpy(Sample.Name, "two.dez");
    }
    void TearDown() override {
        Sample.Name[0] = 0;
        Sample.Data[0].MultiArticle = 0;
        Generators::TearDown();
    }
};

// Guides keep a pointer to this table, so it has to outlive couple_Weavers.
static T_Weaving weaving_Places = {{-62, -29, -116}, {},         {55, 26, 104}, {40, 19, 76},
                                   {-40, -19, -76},  {10, 5, 20}};
// The last two of each side are a weaving guide and its cam guide.
static void couple_Weavers() {
    // Five on each side leaves out guides 6 and 12, which become the cam guides of 5 and 11. Both
    // guides of a pair name each other in Linked and share one table of places.
    YG_All.Nb_Motor_R = YG_All.Nb_Motor_L = 5;
    for (i32 g : {5, 11}) {
        YG[g].Type = GUIDE_WEAVING;
        YG[g + 1].Type = GUIDE_WEAVING_CAM_OLD;
        YG[g].Linked = g + 1;
        YG[g + 1].Linked = g;
        std::snprintf(YG[g + 1].Name, sizeof YG[g].Name, "C5%c", g == 5 ? 'R' : 'L');
        YG[g].Mot.Weaving = YG[g + 1].Mot.Weaving = &weaving_Places;
    }
}

// Loops on both beds, with needles 201..300 between the articles left empty.
static const char* const BOTH = "front 101..200 301..400 back 101..200 301..400";

// Two press-on guides, both with their partners: they come in, knit, and all that the program doesn't use leave.
TEST_F(Articles, AreCastOnTogether) {
    // Passes are written as sums of stages. The 40 fits a cycle repeated 20 times at two passes
    // each; the terms around it vary with where the guides start and which ones the program uses.
    struct {
        std::vector<i32> used; // by the program
        std::vector<std::pair<i32, i32>> stand;
        i32 passes;
        const char* away; // of the press-on guides and their partners
    } const cases[] = {
        {{2, 3, 8, 9}, {}, 4 + 2 + 40, ""},
        {{2, 8}, {}, 4 + 2 + 40 + 2, "3 9 "},
        {{}, {}, 4 + 2 + 40 + 2, "2 3 8 9 "},
        {{2, 4, 8, 10}, {}, 4 + 2 + 40 + 2 + 2 + 2, "3 9 "},                    // 4 comes in afterwards
        {{2, 3, 8, 9}, {{2, 80}, {3, 86}, {8, 280}, {9, 286}}, 2 + 2 + 40, ""}, // no guide at the traps
        {{2, 3, 8, 9}, {{2, 80}, {3, 86}, {8, 280}}, 2 + 2 + 2 + 40, ""},       // one partner
        {{2, 3, 8, 9}, {{8, 280}, {9, 286}}, 4 + 2 + 40, ""},
        {{2, 3}, {}, 4 + 2 + 40 + 2, "8 9 "}, // the second article has a right guide
        {{8, 9}, {}, 4 + 2 + 40 + 2 + 2 * 2 + 2 + 2, "2 3 "},
    };
    for (const auto& t : cases) {
        // knit() works off whatever has been generated, so sequences of the previous case must go
        // first.
        free_Adaptation();
        init_Adaptation_Struct();
        for (i32 g = 1; g <= YG_All.Nb; g++) {
            Positions[g] = YG[g].Mot.Pos;
            Sample.Data[0].YG[g].Used = 0;
        }
        for (i32 g : t.used) Sample.Data[0].YG[g].Used = 1;
        // Overrides the default from the loop above, so it has to come after it.
        for (const auto& stand : t.stand) Positions[stand.first] = needle_Pos(stand.second);
        Needle_Bed b = bed();
        Interlock_InsYG_MultiArticle(PressOn, Positions, {101, 200, 301, 400});
        b.knit();
        EXPECT_EQ(b.loops(), BOTH);
        EXPECT_EQ(b.Faults, "") << program_Text();
        EXPECT_EQ(b.Passes, t.passes) << program_Text();
        std::string away;
        // A guide counts as gone only at -1000 or 3000, far beyond the needles; one parked beside
        // the fabric does not. Numbers are gathered in ascending order, each with a space after
        // it, and the table must be written likewise.
        for (i32 g : {2, 3, 8, 9})
            if (b.Place[size_t(g)] == -1000 || b.Place[size_t(g)] == 3000) away += std::to_string(g) + " ";
        EXPECT_EQ(away, t.away);
    }
    // The interlock alternates on every needle; system 2 feeds a guide of either article.
    const std::string text = program_Text();
    const size_t cycle = text.find("20 times");
    ASSERT_NE(cycle, std::string::npos);
    // Equal offsets mean that the first 57: entry after the start of the cycle, where there is
    // one, reads 258; a match further on would not do.
    EXPECT_EQ(text.find("57:258", cycle), text.find("57:", cycle));
}

TEST_F(Articles, RefuseWhatTheyCannotKnit) {
    T_PressOnParam param = PressOn;
    // Neither no guide nor three are accepted. The sequences are counted once at the end, so a
    // single call that generated something would show.
    for (i32 nb : {0, 3}) {
        param.YG_Nb = nb;
        Interlock_InsYG_MultiArticle(param, Positions, {101, 200, 301, 400});
    }
    Sample.Data[0].MultiArticle = 0;
    Interlock_InsYG_MultiArticle(PressOn, Positions, {101, 200, 301, 400});
    EXPECT_EQ(NbDEZSequences(), 0);
}

// Old articles are knitted off up to the new ones, whatever hung there.
TEST_F(Articles, ReplaceOldWork) {
    // The expected fabric is the overlap of old and coming needles, since nothing new is cast on
    // here: old 301..430 and coming 301..360 leave 301..360.
    struct {
        T_Articles old, coming;
        const char* fabric;
        bool guides;
    } const cases[] = {
        {{101, 200, 301, 400}, {121, 200, 321, 400}, "121..200 321..400", true},
        {{101, 200, 301, 400}, {121, 180, 321, 380}, "121..180 321..380", true},
        {{101, 200, 301, 400}, {101, 200, 301, 400}, "101..200 301..400", true},
        {{101, 200, 301, 400}, {121, 200, 321, 400}, "121..200 321..400", false},
        {{101, 200, 301, 430}, {121, 200, 301, 360}, "121..200 301..360", true},
        {{1, 400}, {101, 200, 301, 400}, "101..200 301..400", false},
        {{101, 200, 301, 400}, {150, 350}, "150..200 301..350", false},
    };
    Sample.Data[0].YG[2].Used = 1;
    for (const auto& t : cases) {
        free_Adaptation();
        const T_Articles& old = t.old;
        Needle_Bed b = bed(old.First, old.Last);
        // A single article such as {1, 400} has no second range, which First_2 = 0 tells.
        if (old.First_2) b.put(old.First_2, old.Last_2);
        b.Place[2] = 80;
        b.Place[8] = 280;
        T_PressOnParam param = PressOn;
        param.YG_Nb = t.guides ? 2 : 0;
        AutoStart_PressOff_MultiArticle(param, nullptr, old, t.coming, 0);
        b.knit();
        EXPECT_EQ(b.ranges(), t.fabric);
        EXPECT_EQ(b.Faults, "");
    }
}

// The whole change from two articles to two others: interlock over old and new needles, press-off of the old ones, the
// program's guides brought in.
TEST_F(Articles, ReplaceArticles) {
    // The plain round runs first, because couple_Weavers changes the shared guide table and the
    // loop has no counterpart that restores it.
    for (const bool weaving : {false, true}) {
        free_Adaptation();
        init_Adaptation_Struct();
        if (weaving) couple_Weavers();
        Sample.Data[0].YG[2].Used = Sample.Data[0].YG[4].Used = 1;
        Sample.Data[0].YG[5].Used = Sample.Data[0].YG[11].Used = weaving;
        for (i32 g = 1; g <= YG_All.Nb; g++) Positions[g] = YG[g].Mot.Pos;
        Needle_Bed b = bed(101, 200);
        b.put(301, 400);
        // The first ranges span old and new needles together, the second are the new articles.
        // Needles 101..120 are thus pressed off and 201..220 gain loops, which gives 121..220.
        Interlock_PressOff_InsYG_MultiArticle(PressOn, Positions, {101, 220, 301, 420}, {121, 220, 321, 420});
        b.knit();
        EXPECT_EQ(b.ranges(), "121..220 321..420");
        EXPECT_EQ(b.Faults, "") << program_Text();
    }
}

// One article with a weaving guide: each combination of sides for the weaving and the ground guide.
TEST_F(Articles, WeavingGuideIsBroughtIn) {
    couple_Weavers();
    struct {
        i32 ground, weaver, passes;
    } const cases[] = {{2, 5, 4}, {2, 11, 6}, {8, 5, 8}, {8, 11, 6}};
    // The expected passes are the same for two and three systems.
    for (i32 systems : {2, 3})
        for (const auto& t : cases) {
            System.Nb = systems;
            free_Adaptation();
            T_PressOnParam param = PressOn;
            param.YG_List[0] = t.ground;
            param.YG_List[1] = t.weaver;
            // Only the ground guide is counted; the weaving guide stands in the list behind the
            // counted entry.
            param.YG_Nb = 1;
            for (i32 g = 1; g <= YG_All.Nb; g++) Positions[g] = YG[g].Mot.Pos;
            // The ground guide waits just outside the fabric on its own side, left of 101 or right
            // of 200.
            Positions[t.ground] = needle_Pos(t.ground == 2 ? 80 : 220);
            Needle_Bed b = bed(101, 200);
            Ins_YG_Weaving(param, 101, 200, Positions);
            b.knit();
            EXPECT_EQ(b.ranges(), "101..200");
            EXPECT_EQ(b.Faults, "");
            EXPECT_EQ(b.Passes, t.passes);
            const i32 knitting = static_cast<i32>(b.Place[size_t(t.weaver)]);
            // The weaving guide ends four needles beyond its edge: 101 - 4 = 97 or 200 + 4 = 204.
            EXPECT_EQ(knitting, t.weaver == 5 ? 97 : 204);
            param.YG_Nb = 2;
            Ins_YG_Weaving(param, 101, 200, Positions);
            EXPECT_EQ(b.Passes, t.passes);
        }
}

// Guides stand over both articles, each with its partner. One pair covers the fabric, then all leave it.
TEST_F(Articles, GuidesLeaveTheFabric) {
    struct {
        std::vector<i32> over; // needles of guides 2, 3 ..
        u8 left_home;
        i32 passes;
    } const cases[] = {{{150, 95, 180}, 1, 6}, {{150, 95, 180}, 0, 2}, {{90, 84}, 0, 2}, {{90, 84}, 1, 2}};
    for (const auto& t : cases) {
        free_Adaptation();
        for (i32 g = 1; g <= YG_All.Nb; g++) Positions[g] = YG[g].Mot.Pos;
        for (size_t i = 0; i < t.over.size(); i++) {
            // With {150, 95, 180}, guides 2, 3 and 4 stand at 150, 95 and 180, and 8, 9 and 10 at
            // 350, 295 and 380. Guides 3 and 9 are therefore already beside their articles.
            Positions[i + 2] = needle_Pos(t.over[i]);
            Positions[i + 8] = needle_Pos(t.over[i] + 200);
        }
        Needle_Bed b = bed(101, 200);
        b.put(301, 400);
        EXPECT_EQ(AutoStart_GF_2_Edge_and_Cover_MultiArticle({101, 200, 301, 400}, 101, 200, &Parity, 0,
                                                             Positions, 2, 2, 1, t.left_home),
                  1);
        b.knit();
        EXPECT_EQ(b.ranges(), "101..200 301..400");
        EXPECT_EQ(b.Faults, "");
        EXPECT_EQ(b.Passes, t.passes) << program_Text();
        for (i32 g = 1; g <= YG_All.Nb; g++) {
            const i32 needle = b.Place[size_t(g)];
            // The generator writes the final places back to Positions, and these must agree with
            // where the bed saw the guides stop.
            EXPECT_EQ(needle, pos_Needle(Positions[g]));
            // Guides up to 6 must end left of the first article. The others go right of the
            // second, or may stay in the gap 201..300 if left_home is 0.
            EXPECT_TRUE(g <= 6 ? needle < 101
                               : needle > 400 || (!t.left_home && needle < 301 && needle > 200));
        }
    }
    free_Adaptation();
    // The gap is only needles 201..205. The call must answer -1 and leave no partial program
    // behind.
    Positions[2] = needle_Pos(150); // no room between the articles
    EXPECT_EQ(AutoStart_GF_2_Edge_and_Cover_MultiArticle({101, 200, 206, 305}, 101, 200, &Parity, 0,
                                                         Positions, 2, 2, 1, 1),
              -1);
    EXPECT_EQ(NbDEZSequences(), 0);
}
