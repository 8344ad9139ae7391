// Comparison of the boards' software with a reference version.
#include "config/ConfigFile.h"
#include "hmi/Fixture.h"
#include "hmi/SlaveSoftware.h"

TEST(Version, each_number_counts_for_itself) {
    const struct {
        const char *reference, *board;
        i32 order;
    } cases[] = {
        {"QDRT_03.1.9.3", "QDRT_03.1.9.3", 0}, {"QDRT_03.1.9.3", "QDRT_04.1.9.3", 1},
        {"QDRT_03.1.9.3", "QDRT_03.1.8.5", 1}, {"QDRT_03.1.9.3", "QDRT_03.1.9.2", -1},
        {"QDRT_03.1.9.3", "QDRT_03.0.9.4", 1}, {"QDRT_03.1.9.3", "QDRT_03.1.10.3", 1},
        {"QDRT_03.1.9.3", "PZE_03.1.9.3", 0},  {"QDRT_03.1.9.3", "QDRT", -1},
    };
    for (const auto& c : cases) EXPECT_EQ(c.order, cmp_software_version(c.reference, c.board)) << c.board;
}

// Two boards of type 3 with 1.9.3, eight of type 2 with HKTWB_01.1.4.1, none of type 9.
TEST_F(Hmi, too_old_software_of_a_board_is_refused) {
    ASSERT_EQ(0, open_ConfigFile(&Config, CONFIG_FILE));
    const struct {
        u8 type;
        const char* reference;
        i32 mode, result;
    } cases[] = {
        {3, "QDRT_03.1.9.3", 1, 0},  {3, "QDRT_03.1.9.3", 0, 0},   {3, "QDRT_03.1.9.3", -1, 0},
        {3, "QDRT_04.1.9.4", 1, -1}, {3, "QDRT_03.1.9.2", -1, -1}, {3, "QDRT_03.1.9.2", 0, -1},
        {3, "QDRT_04.1.9.4", 2, 0},  {9, "QDRT_04.1.9.4", 1, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.result, check_Slave_Software(c.type, c.reference, c.mode, 0)) << c.reference << c.mode;
    // The feeders' boards have MJRNO_01.1.6.12: the version required of another family does not matter to them.
    EXPECT_TRUE(has_Software(6, {"MJRNO_01.1.6.12", "MJRNO_02.1.0.1"}));
    EXPECT_FALSE(has_Software(6, {"MJRNO_01.1.7.13", "MJRNO_02.1.0.1"}));
    EXPECT_TRUE(has_Software(6, {"MJRNO_00.9.9.99"}));
    type_Keys({KEY_OK});
    EXPECT_EQ(-1, check_Slave_Software(3, "QDRT_04.1.9.4", 1, 1));
    EXPECT_STREQ("Carriage front: the software must be QDRT_04.1.9.4 or newer", Screen.Comment.Text);
}
