// Yarn guides are taken out of service on a settings page.
#include "Fixture.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/Modal.h"
#include "records/YarnGuides.h"
#include "screens/service/Service.h"

static i32 chosen;
static u16 choose_Guide() {
    const bool open = DFB_Nb_ilist == YG_All.Nb; // the window with a button for each guide
    if (open) dfb_button_set_state(&ilist[chosen - 1], 1);
    return type_Patiently();
}

// The guide counts as parked from then on.
TEST_F(Screens, The_operator_is_told_to_park_a_guide_that_is_taken_out_of_service_beside_the_fabric) {
    get_Keycode = choose_Guide;
    keys_Typed = {'6'};
    ctrl_Const_YarnGuides_General(); // places the cursor
    for (const bool parked : {true, false}) {
        chosen = get_YG_Index(parked ? "3L" : "4L");
        T_YG& guide = YG[chosen];
        guide.Pos_EndOfWork = parked ? guide.Mot.Pos.load() : needle_Pos(200);
        keys_Typed = {KEY_F1, KEY_OK, KEY_OK};
        ctrl_Const_YarnGuides_General();
        EXPECT_EQ(0, guide.Enabled);
        EXPECT_EQ(parked, !keys_Typed.empty()) << "the second OK is for the message";
    }
}

TEST_F(Screens, The_operator_is_told_only_once_that_a_guide_of_the_transitions_is_out_of_service) {
    get_Keycode = choose_Guide;
    keys_Typed = {'6'};
    ctrl_Const_YarnGuides_General(); // places the cursor
    for (const char* name : {"1R", "8R"}) {
        chosen = get_YG_Index(name);
        YG[chosen].Pos_EndOfWork = YG[chosen].Mot.Pos.load();
        keys_Typed = {KEY_F1, KEY_OK, KEY_OK};
        ctrl_Const_YarnGuides_General();
        EXPECT_EQ(0, YG[chosen].Enabled);
        EXPECT_EQ(chosen == 1, keys_Typed.empty()) << "the second OK is for the message";
    }
}
