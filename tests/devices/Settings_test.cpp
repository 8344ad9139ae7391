// What the devices write into "config.txt" when they are configured.
#include "Pass.h"
#include "common/Fixture.h"
#include "config/Settings.h"
#include "devices/Buzzer.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/SystCams.h"
#include "records/Knitting.h"
#include <gtest/gtest.h>

// "group number" of a component's entry, "" without one.
static std::string place_of(const char* component) {
    char group[80] = "";
    u8 number = 0;
    const T_Setting place[] = {{"ID_SubGroup", &group, ""}, {"ID_Si", SET_BYTE, &number}};
    if (read_Settings({"Components", component}, place) != 0) return "";
    return std::string(group) + " " + std::to_string(number);
}

TEST(Settings, outputs_of_the_cams_follow_their_kind) {
    T_TestPass pass(0, MODEL_MIRSA, 2);
    init_Variables_SystCams();
    SystCams.Kind = 1;
    EXPECT_EQ(-1, update_Variables_SystCams()); // the boards learn it at the next start
    EXPECT_EQ("OUT 20", place_of("TRANSF_CMD_S1_F"));
    EXPECT_EQ("OUT 18", place_of("TRANSF_CMD_S2_F"));
    EXPECT_EQ("OUT 16", place_of("TRANSF_CMD_S1_B"));
    EXPECT_EQ("OUT 18", place_of("TRANSF_CMD_S2_B"));
    EXPECT_EQ(0, update_Variables_SystCams());
    SystCams.Kind = 0;
    EXPECT_EQ(-1, update_Variables_SystCams());
    EXPECT_EQ("OUT_BISTABLE 14", place_of("TRANSF_CMD_S1_F"));
}

// Takes the components whose names begin so out of the machine.
static void remove_Components(const std::string& name) {
    const char path[] = "/home/user/save/config/config.txt";
    std::string text = read_File(path);
    for (size_t begin; (begin = text.find("  <" + name)) != std::string::npos;)
        text.erase(begin, text.find('\n', text.find("</" + name, begin)) + 1 - begin);
    write_File(path, text);
}

TEST(Settings, a_buzzer_is_declared_when_it_is_missing) {
    remove_Components("STATE_BUZZER");
    T_TestPass pass;
    EXPECT_EQ(-1, update_Variables_Buzzer());
    EXPECT_EQ("OUT 16", place_of("STATE_BUZZER"));
    EXPECT_EQ(0, update_Variables_Buzzer());
}

// Sinkers fitted to a machine that had none: their outputs and their control inputs are declared at once.
TEST(Settings, sinkers_are_declared_when_they_are_switched_on) {
    remove_Components("SINKER_");

    T_TestPass pass(0, MODEL_PELV_2, 2); // one output a bed
    YG_All.With_Motor = 1;
    Sinker.Nb = 0;
    activate_sinker(1);
    activate_sinker_sec(1);
    EXPECT_EQ(-1, update_Variables_Sinker());
    const std::pair<const char*, const char*> places[] = {
        {"SINKER_CMD_S1_F_RL", "OUT 20"}, {"SINKER_CMD_S1_F_LR", ""},       {"SINKER_CMD_S1_B_RL", ""},
        {"SINKER_CMD_S1_B_LR", "OUT 16"}, {"SINKER_CTRL_S1_F", "IN 27"},    {"SINKER_CTRL_S1_B", "IN 11"},
        {"SINKER_CMD_S2_F_RL", "OUT 16"}, {"SINKER_CMD_S2_B_LR", "OUT 20"}, {"SINKER_CTRL_S2_F", "IN 11"},
        {"SINKER_CTRL_S2_B", "IN 27"},    {"SINKER_CMD_S3_F_RL", ""}};
    for (const auto& [component, place] : places) EXPECT_EQ(place, place_of(component)) << component;
    Sinker.Nb = 4;
    EXPECT_EQ(0, update_Variables_Sinker());

    // Machines with solenoid guides declare none, but need the restart as well.
    YG_All.With_Motor = 0;
    Sinker.Nb = 0;
    EXPECT_EQ(-1, update_Variables_Sinker());
    init_Variables_Sinker();
    EXPECT_EQ(0, update_Variables_Sinker());
}

// Comb and lower take-down use the same connections of the board.
TEST(Settings, comb_and_lower_take_down_exclude_each_other) {
    T_TestPass pass;
    init_Variables_Comb();
    EXPECT_EQ(649, Comb.Torque.Max);
    EXPECT_EQ(324, Comb.Torque.Value);
    EXPECT_EQ(0, update_Variables_Comb());
    Comb.With = 0;
    TkDw_Low.With = 1;
    EXPECT_EQ(-1, update_Variables_TkDw_Low());
    EXPECT_EQ("DAC 1", place_of("TKDW_LOW_MOT"));
    EXPECT_EQ("OUT 8", place_of("TKDW_LOW_VAL"));
    EXPECT_EQ("", place_of("COMB_MOT_H1"));
    EXPECT_EQ(0, update_Variables_TkDw_Low());
    Comb.With = 1;
    EXPECT_EQ(-1, update_Variables_Comb());
    EXPECT_EQ("DAC 1", place_of("COMB_MOT_H1"));
    EXPECT_EQ("IN 4", place_of("COMB_SEC_H1"));
    EXPECT_EQ("", place_of("TKDW_LOW_MOT"));
    init_Variables_TkDw_Low(); // the file still says that it is fitted
    EXPECT_EQ(0, TkDw_Low.With + TkDw_Low.Enable);
}

// Changing between outputs and motors removes the components that are no longer fitted, and names the motors by place.
TEST(Settings, load_up_changes_its_kind) {
    T_TestPass pass;
    Component[LOAD_UP_MOT_CMD_0].Mask = Component[LOAD_UP_MOT_CMD_1].Mask = 0; // no board yet to tell
    init_Variables_LoadUp();
    EXPECT_EQ(12 * 16, LoadUp.Disable_Cnt); // needles
    EXPECT_EQ(6 * 16, LoadUp.Min_Cnt);
    EXPECT_EQ(0, update_Variables_LoadUp());

    LoadUp.With_Motor = 1;
    LoadUp.Vel_Init = 900;
    System.Centre[0] = 1000;
    System.Centre[1] = 3000;
    for (T_LoadUpMot& motor : LoadUp.Mot) motor.With = 1;
    LoadUp.Mot[0].Pos = 100;
    LoadUp.Mot[1].Pos = 400; // 3023 counts
    update_LoadUp_Enable_Flag();
    EXPECT_TRUE(!LoadUp.Enable && is_LoadUp_Disabled());
    LoadUp.Mot[0].Enable = 1;
    update_LoadUp_Enable_Flag();
    EXPECT_TRUE(LoadUp.Enable && is_LoadUp_Disabled()); // one of them is
    EXPECT_EQ(-1, update_Variables_LoadUp());
    EXPECT_EQ(0, update_Variables_LoadUp());
    EXPECT_EQ("MOT_STP 3", place_of("LOAD_UP_MOT_CMD_1"));
    EXPECT_EQ("IN 20", place_of("LOAD_UP_MOT_INIT_0"));
    EXPECT_EQ("", place_of("LOAD_UP_CMD_R"));

    LoadUp = {};
    init_Variables_LoadUp();
    EXPECT_EQ(12 * 12 * 16 * 5 / 127, LoadUp.Disable_Cnt); // mm
    EXPECT_EQ(900, LoadUp.Vel_Init);
    EXPECT_EQ(1000, LoadUp.Vel_StartStop);
    EXPECT_STREQ("L", LoadUp.Mot[0].Name);
    EXPECT_STREQ("R", LoadUp.Mot[1].Name);
    EXPECT_EQ(2, LoadUp.Mot[1].Type);
    LoadUp.With_Motor = 0;
    EXPECT_EQ(-1, update_Variables_LoadUp());
    EXPECT_EQ("OUT 0", place_of("LOAD_UP_CMD_R"));
    EXPECT_EQ("", place_of("LOAD_UP_MOT_CMD_1"));
}

TEST(Settings, a_comb_suits_only_programs_made_for_its_kind) {
    std::string suits;
    for (u8 type = 1; type <= 4; type++)
        for (u8 kind = 1; kind <= 3; kind++) suits += is_comb_type_compatible(type, kind) ? '1' : '0';
    EXPECT_EQ("100010001001", suits);
}
