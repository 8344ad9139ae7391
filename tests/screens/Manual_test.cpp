// The pages that drive devices by hand, operated by a list of keys.
#include "machine/Machine_Fixture.h"

#include "config/Vocabulary.h"
#include "devices/hmi_Manual.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"

class Manual : public OnTheBus {
  protected:
    void SetUp() override {
        OnTheBus::SetUp();
        get_Keycode = press_Next;
        clear_Menu = clear_AllFunctions = clear_Comment = [] {};
    }
};

TEST_F(Manual, yarn_picks_are_moved_and_go_home_on_leaving) {
    YarnPick.Pos_1 = 300;
    YarnPick.Pos_2 = 100;
    // Left pick to its first position, right pick home; on leaving only the left one returns.
    keys_Pressed = {KEY_F3, KEY_F4};
    EXPECT_EQ(KEY_ESC, hmi_Control_YarnPick());
    EXPECT_EQ(100, sim_Motor(YPICK_MOT_L_H1));
    EXPECT_EQ(0, sim_Motor(YPICK_MOT_R_H1));
    keys_Pressed = {10001}; // an icon leaves the page
    EXPECT_EQ(10001, hmi_Control_YarnPick());
}

// While the carriage moves, keys have no effect, and a message tells why.
TEST_F(Manual, waits_for_the_carriage) {
    static i32 told;
    told = 0;
    disp_Comment = [](i32 comment) { told = comment; };
    YarnPick.Pos_1 = 300;
    McState.CarMode = CAR_MODE_AUTO;
    keys_Pressed = {KEY_F3};
    EXPECT_EQ(KEY_ESC, hmi_Control_YarnPick());
    EXPECT_EQ(177, told);
    EXPECT_NE(300, sim_Motor(YPICK_MOT_L_H1));
    McState.CarMode = CAR_MODE_STOP;
}

TEST_F(Manual, lines_name_the_guides_that_share_an_output) {
    static T_YG guides[9];
    YG = guides;
    YG_All.Nb = 8;
    for (char i = 1; i <= 8; ++i) {
        YG[i + 0].Name[0] = 'G';
        YG[i + 0].Name[1] = static_cast<char>('0' + i);
    }
    char line[TEXT_SIZE];
    const auto text = [&](i32 i, u8 marked) {
        hmi_Control_YG_Str(i, line, sizeof line, marked);
        return std::string(line);
    };
    EXPECT_EQ(" 7)  2  : G1 G7", text(6, 0)); // system 2, the output that guides 1 and 7 share
    EXPECT_EQ("12)  2  : G6 G8", text(11, 0));
    EXPECT_EQ(" 2)  1  : G2", text(1, 0));
    EXPECT_EQ((80 + 15 - 2) / 2, static_cast<i32>(text(1, 1).size())); // the mark begins in the free part
}
