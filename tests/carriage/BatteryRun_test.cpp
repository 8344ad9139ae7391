// The file of the saved panel: it is read back as written, and damaged files are refused.
#include "carriage/BatteryRun.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

static const char* const SAVED = "/home/user/save/log/savepanel.txt";

// Negative numbers, 16-bit limits and entries far into the arrays, so that a wrong width, sign or
// stride shows up. Fields not named here keep what Work held before.
static void make_Panel() {
    Work.SavedPanel_State = 1;
    std::strcpy(Work.SavedPanel_Name, "jersey");
    Work.Saved_YG_End[3] = {-1200, 1300};
    Work.Saved_YG[3].Pos_EndOfWork = -17;
    Work.Saved_YG[3].Type = GUIDE_WEAVING;
    std::strcpy(Work.Saved_YG[64].YarnFeeder, "3 4");
    // 35530 does not fit a signed 16-bit number; read back as one it would be -30006.
    Work.Saved_YF[12] = {{1, 35530, 20, 60}, {1, 7, 65535, 90, 35530, 120}, 1};
    Work.Saved_Racking = {104, -338};
    Work.Saved_Place = 72;
    Work.Saved_Moved = 0;
    Work.Saved_Trap[32] = {-2, 1};
    Work.Saved_Level[4].Repeat_Done = 77;
    Work.Saved_CurrentLevel = 2;
    Work.Saved_Course.Needle_L = -1;
    Work.Saved_Course.Needle_R = 500;
    Work.Saved_Course.PassNum = 12345;
    Work.Saved_LoadUp = {-5, 6, 1};
    Work.Saved_Row_Count = 65535;
    Work.Saved_Row_Index = -1;
}

TEST(SavedPanel, comes_back_as_it_was) {
    make_Panel();
    ASSERT_EQ(1, BatteryRun_Save_File());
    ASSERT_EQ(16872u, std::filesystem::file_size(SAVED));

    std::ifstream file(SAVED, std::ios::binary);
    std::vector<u8> image((std::istreambuf_iterator<char>(file)), {});
    // Low byte first, and without a sign: -1200 therefore appears as 65536 - 1200 = 64336.
    const auto word = [&](size_t at) { return static_cast<i32>(image[at] | image[at + 1] << 8); };
    EXPECT_EQ('j', image[4]);
    EXPECT_EQ(0x10000 - 1200, word(50 + 4 * 3));
    EXPECT_EQ(104, word(16172));
    // Level 4 of 72 bytes each, with its counter 60 bytes in. Five levels end at 16444 + 360 =
    // 16804, exactly where the current level follows.
    EXPECT_EQ(77, word(16444 + 4 * 72 + 60));
    EXPECT_EQ(2, word(16804));
    EXPECT_EQ(500, word(16816));
    EXPECT_EQ(12345, word(16816 + 36));
    EXPECT_EQ(65535, word(16866));

    // Emptied first, so that the values below can only come from the file.
    Work = T_Work();
    ASSERT_EQ(1, BatteryRun_Load_File());
    EXPECT_STREQ("jersey", Work.SavedPanel_Name);
    EXPECT_EQ(1300, Work.Saved_YG_End[3].Pos_Stop);
    EXPECT_EQ(-17, Work.Saved_YG[3].Pos_EndOfWork);
    EXPECT_EQ(2, Work.Saved_YG[3].Type);
    EXPECT_STREQ("3 4", Work.Saved_YG[64].YarnFeeder);
    // The neighbour must stay unset, which would reveal entries shifted by one.
    EXPECT_EQ(0, Work.Saved_YF[11].Prog_Set);
    EXPECT_EQ(1, Work.Saved_YF[12].Prog_Set);
    EXPECT_EQ(35530, Work.Saved_YF[12].State.Work);
    EXPECT_EQ(120, Work.Saved_YF[12].Evol.Target_Value);
    EXPECT_EQ(-338, Work.Saved_Racking.MotPos);
    EXPECT_EQ(72, Work.Saved_Place);
    EXPECT_EQ(0, Work.Saved_Moved);
    EXPECT_EQ(-2, Work.Saved_Trap[32].Request);
    EXPECT_EQ(77, Work.Saved_Level[4].Repeat_Done);
    EXPECT_EQ(-1, Work.Saved_Course.Needle_L);
    EXPECT_EQ(12345u, Work.Saved_Course.PassNum);
    EXPECT_EQ(6, Work.Saved_LoadUp.Last);
    EXPECT_EQ(-1, Work.Saved_Row_Index);

    cancel_Panel_Saved();
    EXPECT_EQ(0, is_File_BatteryRun_Exist());
    EXPECT_EQ(0, BatteryRun_Load_File());
}

// Guides and needle bed were moving at the power cut.
TEST(SavedPanel, marks_unknown_places) {
    make_Panel();
    Work.Saved_Moved = 1;
    ASSERT_EQ(1, BatteryRun_Save_File());
    Work = T_Work();
    ASSERT_EQ(1, BatteryRun_Load_File());
    EXPECT_EQ(1, Work.Saved_Moved);

    // The flag is 0 again in this panel, so the 1 found after loading is derived from the marked
    // position.
    make_Panel();
    YG_All.With_Motor = 1;
    Work.Saved_YG_End[1].Pos_Stop = -32768; // how earlier versions marked an unknown place
    ASSERT_EQ(1, BatteryRun_Save_File());
    ASSERT_EQ(1, BatteryRun_Load_File());
    EXPECT_EQ(1, Work.Saved_Moved);
}

TEST(SavedPanel, is_refused_when_damaged) {
    make_Panel();
    const auto refused = [](const char* what, size_t size, std::pair<size_t, u8> change) {
        SCOPED_TRACE(what);
        make_Panel();
        BatteryRun_Save_File();
        // The byte is changed before the length. The file has to be closed in between, or the byte
        // could still sit in the stream's buffer when the size is set.
        std::fstream file(SAVED, std::ios::binary | std::ios::in | std::ios::out);
        file.seekp(static_cast<std::streamoff>(change.first));
        file.put(static_cast<char>(change.second));
        file.close();
        std::filesystem::resize_file(SAVED, size);
        // The file holds 65535 here, so a load that copied first and checked later would be
        // noticed.
        Work.Saved_Row_Count = 3;
        EXPECT_EQ(0, BatteryRun_Load_File());
        EXPECT_EQ(3, Work.Saved_Row_Count); // nothing was taken over
    };
    // Byte 0 already holds 1, the saved state; writing 1 again leaves the length as the only
    // damage.
    refused("cut off", 16871, {0, 1});
    refused("too long", 16873, {0, 1});
    // The file has room for levels 0 to 4, so 5 is the first number out of range.
    refused("level beyond the cursor", 16872, {16804, 5});
    // 16807 is the top byte of the 32-bit level, and 0x80 sets its sign bit.
    refused("negative level", 16872, {16807, 0x80});
    // Filling the whole array leaves no terminating zero. Saving accepts that, and loading is what
    // refuses it.
    std::memset(Work.SavedPanel_Name, 'x', sizeof Work.SavedPanel_Name);
    ASSERT_EQ(1, BatteryRun_Save_File());
    EXPECT_EQ(0, BatteryRun_Load_File()); // name without an end
}
