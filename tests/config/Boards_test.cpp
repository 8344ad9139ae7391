// Slave boards, components and ramps, and the bus tables made from them.
#include "Fixture.h"
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "config/Ramps.h"
#include "config/Slaves.h"
#include "records/Work.h"
#include "start/BusTables.h"

namespace {
// The caller gives the attributes, so a test can leave one out to make a faulty entry.
std::string def(const char* attributes) { return std::string("  <Def ") + attributes + "/>\n"; }

std::string slaves(const std::string& defs) { return "<Slaves>\n" + defs + "</Slaves>\n"; }

// The order matters: the broadcasts group the boards read before them, and the components refer to
// those boards. A failed ASSERT leaves only this helper, so the calling test goes on after it.
void load_Machine() {
    ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
    ASSERT_EQ(init_Variables_Master(), 0);
    ASSERT_EQ(init_Variables_Slaves(), 0);
    init_Variables_Broadcasts();
    ASSERT_EQ(init_Variables_Components(), 0);
}

// Compares blanks and newlines too, so the tests also fix the layout of what is written to the
// file.
bool holds(const std::string& text) { return get_Text(Config).find(text) != std::string::npos; }
}

// The boards are given in the order 5, 9, 8, 3, 7 to show that the table is sorted by Index. Board
// 9 has State 1 and is left out.
TEST(BusTables, OrderTheBoardsAndGroupThemByType) {
    const char* board = " State=\"3\" Device=\"cana\" CommentNum=\"1\" ";
    set_Config("<Master>\n <Interface Device=\"cana\" AdFn=\"3\" AdFnBN=\"2\"/>\n</Master>\n" +
               slaves(def((std::string("Index=\"5\" AdFn=\"2\" AdFnBN=\"1\"") + board).c_str()) +
                      def("Index=\"9\" State=\"1\" Device=\"cana\" AdFn=\"2\"") +
                      def("Index=\"8\" State=\"3\" Device=\"internal_lcd\" AdFn=\"6\" CommentNum=\"2\"") +
                      def((std::string("Index=\"3\" AdFn=\"2\"") + board).c_str()) +
                      def((std::string("Index=\"7\" AdFn=\"4\"") + board).c_str())));
    EXPECT_EQ(init_Variables_Master(), 0);
    // The type 3 is shifted by 4 and the number 2 by 9, which gives 48 + 1024 = 1072. The second
    // word holds the same fields 10 bits higher.
    EXPECT_EQ(Master[0], (2u << 9) + (3u << 4));
    EXPECT_EQ(Master[1], (2u << 19) + (3u << 14));
    ASSERT_EQ(init_Variables_Slaves(), 0);
    ASSERT_EQ(NbSlaves, 4);
    const i32 order[] = {3, 5, 7, 8};
    for (i32 i = 0; i < 4; ++i) {
        EXPECT_EQ(Slave[i].Index, order[i]);
        // The bit follows the place in the sorted table, not the Index: board 7 stands at place 2
        // and has the mask 4.
        EXPECT_EQ(Slave[i].Mask, u64{1} << i);
    }
    // Board 3 has no AdFnBN attribute, which counts as 0.
    EXPECT_EQ(Slave[0].AdFnBN, 0);
    EXPECT_EQ(Slave[1].AdFnBN, 1);
    EXPECT_EQ(Device[CAN_A].FirstSlave, 0);
    // Board 8 at place 3 is on another device, so the range of this one ends at 2.
    EXPECT_EQ(Device[CAN_A].LastSlave, 2);

    init_Variables_Broadcasts();
    // One entry for each interface, then one for each type in use, here 2, 4 and 6, which get the
    // numbers 8, 9 and 10.
    ASSERT_EQ(NbBroadcasts, NB_INTERFACES + 3);
    // All four boards make 1 + 2 + 4 + 8 = 15. The three on the CAN bus make 7.
    EXPECT_EQ(Broadcast[0].Mask, 15u);
    EXPECT_EQ(Broadcast[CAN_A].Mask, 7u);
    EXPECT_EQ(Broadcast[8].Mask, 3u); // the two boards of type 2
    EXPECT_EQ(Broadcast[9].Mask, 4u);
    EXPECT_EQ(Slave[1].Broadcast, 8);
    EXPECT_EQ(Slave[3].Broadcast, 10);
    // The file of a device has to reach its boards and the broadcasts of their types. Only this
    // device gets one, so the board on the other device ends with -10.
    Device[CAN_A].File = 7;
    update_DeviceFile();
    EXPECT_EQ(Slave[2].File, 7);
    EXPECT_EQ(Broadcast[9].File, 7);
    EXPECT_EQ(Slave[3].File, -10);
}

TEST(BusTables, RefusesFaultyConfigurations) {
    struct Case {
        std::string text;
        i32 master, boards;
    };
    // A valid master, so that in the cases using it only the boards can be the reason for the
    // refusal.
    const std::string master = "<Master>\n <Interface Device=\"cana\" AdFn=\"1\" AdFnBN=\"0\"/>\n</Master>\n";
    std::string many;
    // With 256 entries the configuration is refused, while the next test shows that 100 are
    // accepted.
    for (i32 i = 0; i < 256; ++i)
        many += "<Def Index=\"" + std::to_string(i) +
                "\" State=\"3\" Device=\"cana\" AdFn=\"1\" CommentNum=\"1\"/>\n";
    // A missing section or attribute gives -499, and so does a list without an active board. An
    // unknown device name gives -898, for the master as well as for a board.
    for (const Case& c :
         {Case{"", -499, -499}, Case{"<Master/>\n<Slaves/>\n", -499, -499},
          Case{"<Master>\n <Interface Device=\"ttyS0\"/>\n</Master>\n" + slaves(def("State=\"1\"")), -898,
               -499},
          Case{master + slaves(def("State=\"3\" Index=\"1\" Device=\"modem\"")), 0, -898},
          Case{master + slaves(def("State=\"3\" Index=\"1\" Device=\"cana\" AdFn=\"1\"")), 0, -499},
          Case{master + slaves(many), 0, -499}}) {
        set_Config(c.text);
        EXPECT_EQ(init_Variables_Master(), c.master) << c.text.substr(0, 200);
        EXPECT_EQ(init_Variables_Slaves(), c.boards) << c.text.substr(0, 200);
        // A refusal must not release the text of the configuration.
        EXPECT_NE(Config.Data, nullptr);
        // A case may have allocated the table before it failed. It is released and set to null, so
        // that the next case starts without it.
        delete[] Slave;
        Slave = nullptr;
    }
}

TEST(BusTables, BoardsBeyondTheMaskAreNotAddressed) {
    std::string many;
    for (i32 i = 0; i < 100; ++i)
        many += "<Def Index=\"" + std::to_string(i) +
                "\" State=\"3\" Device=\"cana\" AdFn=\"1\" CommentNum=\"1\"/>\n";
    set_Config(slaves(many));
    ASSERT_EQ(init_Variables_Slaves(), 0);
    init_Variables_Broadcasts();
    // The mask has 64 bits, so place 63 takes the highest one. From place 64 on the mask is 0, as
    // a shift by 64 is undefined in C++ and might hit the bit of another board.
    EXPECT_EQ(Slave[63].Mask, u64{1} << 63);
    EXPECT_EQ(Slave[64].Mask, 0u);
    // The bits of the first 64 boards fill the mask, and the other 36 add nothing.
    EXPECT_EQ(Broadcast[CAN_A].Mask, ~u64{0});
}

TEST(Components, FillTheTableOfTheMachine) {
    load_Machine();
    EXPECT_GT(NbComponents, YG16_MOT);
    EXPECT_NE(boards_of(static_cast<u16>(NbComponents - 1)), 0u) << "it ends with the last one";
    EXPECT_EQ(boards_of(COVER_SEC), boards_of(CAR_MOT));
    EXPECT_NE(boards_of(COVER_SEC), 0u);
    // Front and back stitch motors are on different boards, so their masks must not be mixed up.
    EXPECT_NE(boards_of(STITCH_RL_MOT_S1_F), boards_of(STITCH_RL_MOT_S1_B));
    // A component that the machine does not have gives no board instead of an error.
    EXPECT_EQ(boards_of(YG64_MOT), 0u);
    EXPECT_EQ(get_Component_ID("CAR_MOT"), 22);
    EXPECT_EQ(get_Component_ID("car_mot"), -1);
    EXPECT_EQ(Config.Modified, 0); // nothing had to be added

    u8 sub_group = 0;
    // The search starts at the given number and goes in the direction of the third argument. The
    // subgroup of the hit is stored through the pointer, which may be null as in the next search.
    EXPECT_EQ(get_ID_St_in_Group(0, 3, 1, &sub_group), GENERAL_ON);
    EXPECT_EQ(sub_group, SUBGROUP::IN);
    EXPECT_EQ(get_ID_St_in_Group(GENERAL_ON + 1, 4, 1, nullptr), TEMP_IO);
    // The search from 0 found GENERAL_ON first, so nothing of group 3 lies below it. The result is
    // then NbComponents + 1, while group 4 below TEMP_IO gives -1, so a caller must not test for
    // just one of them.
    EXPECT_EQ(get_ID_St_in_Group(GENERAL_ON - 1, 3, -1, nullptr), NbComponents + 1);
    EXPECT_EQ(get_ID_St_in_Group(TEMP_IO - 1, 4, -1, nullptr), -1);
    EXPECT_EQ(get_ID_St_in_Group(NbComponents, 3, -1, nullptr), NbComponents + 1);
}

// The numbers are written out because the boards know nothing else: an entry put in the middle of
// a list would move those behind it, and these checks would fail.
TEST(Components, HaveTheNumbersOfTheBusProtocol) {
    u32 parameter = 99;
    EXPECT_EQ(get_CompSubGroup_Param(&parameter, SUBGROUP::MOT, 15), 16);
    EXPECT_EQ(parameter, IDP::MaxErrSync);
    EXPECT_EQ(get_CompSubGroup_Param(&parameter, SUBGROUP::YF, 0), 2);
    EXPECT_EQ(parameter, IDP::Type);
    EXPECT_EQ(get_CompGroup_ID("OUT_PWM"), 1);
    EXPECT_EQ(get_CompGroup_ID("COUNTER"), 4);
    EXPECT_EQ(get_CompGroup_ID(""), -1);
    EXPECT_EQ(get_Mot_Ramp_ID("YG_MOT_RAMP"), 13);
    EXPECT_EQ(MOT_List[6], STITCH_RL_MOT_S1_F);
    EXPECT_EQ(MOT_List[81], YG64_MOT);
}

TEST(Components, KeepTheirParametersInTheFile) {
    load_Machine();
    u16 velocity = 7;
    EXPECT_EQ(read_Components_ConfigFile(RACK_MOT, "Conf", IDP::Vel_Init, &velocity), 0);
    EXPECT_EQ(velocity, 1000);
    // The motor has no such attribute in the file. The variable keeps the 1000 read before, so a
    // caller can set a default first.
    EXPECT_EQ(read_Components_ConfigFile(RACK_MOT, "Conf", IDP::MaxErrSync, &velocity),
              XML_RET_ATTR_NOT_FOUND);
    EXPECT_EQ(velocity, 1000);
    u8 ramp = 0;
    // The file holds the name of a ramp, which is turned into its number. That number is both
    // stored and returned, where the velocity above returned 0.
    EXPECT_EQ(read_Components_ConfigFile(YG1_MOT, "Conf", IDP::Ramp, &ramp), YG_MOT_RAMP);
    EXPECT_EQ(ramp, YG_MOT_RAMP);
    // A negative value has to survive the way into the text and back, also into an Atomic.
    i16 offset = -5;
    update_Components_ConfigFile(RACK_MOT, "Const", IDP::Offset, &offset);
    Atomic<i16> back;
    read_Components_ConfigFile(RACK_MOT, "Const", IDP::Offset, &back);
    EXPECT_EQ(back, -5);
    const u16 before = velocity;
    EXPECT_LT(read_Components_ConfigFile(YG64_MOT, "Conf", IDP::Vel, &velocity), 0); // not in the file
    EXPECT_EQ(velocity, before);
}

TEST(Components, AreInsertedAndRemovedOutsideRunsOnly) {
    const std::string sections =
        "<Components>\n  <COVER_SEC BoardMnemo=\"IO\">\n  </COVER_SEC>\n  <YF_2_ENC ID_Si=\"0\"/>\n"
        "  <CLEAN>\n    <Conf Invert=\"0\"/>\n  </CLEAN>\n</Components>\n";
    set_Config(sections);
    // Kept to show that an insertion followed by a removal restores the text to the letter.
    const std::string whole = get_Text(Config);
    EXPECT_EQ(insert_Component(AIR_SEC, CAR_MOT, "IO", "IN", 29), 0); // nothing to stand in front of
    EXPECT_EQ(Config.Modified, 1);
    // The return value tells what happened: -1 for inserted, 1 for present already, 0 when the
    // component to stand in front of is missing.
    EXPECT_EQ(insert_Component(AIR_SEC, COVER_SEC, "IO", "IN", 29), -1);
    EXPECT_TRUE(holds(
        "\n  <AIR_SEC BoardMnemo=\"IO\" ID_SubGroup=\"IN\" ID_Si=\"29\">\n  </AIR_SEC>\n  <COVER_SEC Board"));
    EXPECT_EQ(insert_Component(AIR_SEC, COVER_SEC, "IO", "IN", 29), 1);
    EXPECT_EQ(remove_Component(AIR_SEC), 0);
    // A blank or newline left behind would make the file grow with each such pair of calls.
    EXPECT_EQ(get_Difference(whole, get_Text(Config)), "");
    EXPECT_EQ(remove_Component(AIR_SEC), 0);

    // Of the numbers, 3 and 4 become Num and Den, and 2 becomes ID_Si.
    EXPECT_EQ(insert_Component_2(AIR_SEC, CLEAN, "DAC", 3, 4, 1, 1, 2, 0), -1);
    EXPECT_TRUE(holds(
        "  <AIR_SEC BoardMnemo=\"IO\" ID_SubGroup=\"DAC\" ID_Si=\"2\">\n    <Conf Invert=\"0\" Num=\"3\" "
        "Den=\"4\" />\n    <Const Offset=\"0\" />\n  </AIR_SEC>\n  <CLEAN>"));
    remove_Component(AIR_SEC);
    // CLEAN is in the file already, so the first call can add only AIR_SEC. The second call finds
    // both and returns false.
    static constexpr T_IO_Component INPUTS[] = {{AIR_SEC, "IN", 7, 1}, {CLEAN, "OUT", 8, 1}};
    EXPECT_TRUE(insert_Components(CLEAN, INPUTS));
    EXPECT_TRUE(holds("ID_SubGroup=\"IN\" ID_Si=\"7\">\n    <Conf Invert=\"1\" />"));
    EXPECT_FALSE(insert_Components(CLEAN, INPUTS));
    remove_Component(AIR_SEC);
    EXPECT_EQ(remove_Component(YF_2_ENC), 0); // without children: its neighbours stay
    EXPECT_TRUE(holds("  </COVER_SEC>\n  <CLEAN>\n    <Conf"));

    // During a run both calls must leave the file alone. Their 0 is also returned in other cases,
    // so the text is checked as well.
    Work.RunCalc = 1;
    EXPECT_EQ(insert_Component(AIR_SEC, COVER_SEC, "IO", "IN", 29), 0);
    EXPECT_EQ(remove_Component(COVER_SEC), 0);
    EXPECT_TRUE(holds("<COVER_SEC"));
}

TEST(Components, OlderFilesGetTheirTemperatures) {
    // The file has one of the temperatures, without attributes, and lacks others such as TEMP_IO
    // and TEMP_CAR_B.
    set_Config(slaves(def("Index=\"1\" State=\"3\" BoardMnemo=\"IO\" HwPcbNum=\"812\"")) +
               "<Components>\n  <TEMP_CAR_F/>\n  <CAR_MOT>\n  </CAR_MOT>\n</Components>\n");
    create_Components_Temp();
    EXPECT_TRUE(holds("  <TEMP_IO BoardMnemo=\"IO\" ID_SubGroup=\"ADC\" ID_Si=\"1\">\n   <Conf "
                      "Invert=\"0\"\n         Num=\"1\"\n"
                      "         Den=\"0\"/>\n   <Const Offset=\"0\"/>\n  </TEMP_IO>\n"))
        << get_Text(Config);
    // An entry that exists is left as it is, even when it is empty.
    EXPECT_TRUE(holds("<TEMP_CAR_F/>"));
    EXPECT_TRUE(holds("<TEMP_CAR_B BoardMnemo=\"CAR_Back\""));
}

// The first byte is the type of ramp, and values take two bytes with the high one first: 258 is
// sent as 1, 2 and 1024 as 4, 0.
TEST(Ramps, AreSentAsTheBoardsTakeThem) {
    struct Case {
        const char* ramp;
        i32 length;
        std::vector<u8> bytes;
    };
    // A step ramp takes 3 bytes and 4 more for each step, so one step gives 7. An S shape needs
    // three values for each step: two steps give 3 + 6 * 2 = 15 bytes, and five values instead of
    // six are refused. A constant ramp without Delta_Time sends 0 for it, but a missing step or
    // type gives -9.
    for (const Case& c :
         {Case{"Ramp_Type=\"NO_RAMP\"", 1, {0}},
          Case{"Ramp_Type=\"CONST_ACCEL_RAMP\" Delta_Velocity=\"10\"", 5, {1, 0, 10, 0, 0}},
          Case{"Ramp_Type=\"STEP_RAMP_0\" NbSteps=\"1\" Delta_Velocity_0=\"258\" Delta_Time_0=\"3\"",
               7,
               {2, 1, 0, 1, 2, 0, 3}},
          Case{"Ramp_Type=\"STEP_RAMP_0\" NbSteps=\"2\" Delta_Velocity_0=\"1\" Delta_Time_0=\"3\"", -9, {}},
          Case{"Ramp_Type=\"STEP_RAMP_0\" NbSteps=\"255\"", -499, {}},
          Case{"Ramp_Type=\"S_SHAPE_RAMP_0\" NbSteps=\"2\" Ramp_Values=\"4 10 20 24 10 1024\"",
               15,
               {3, 2, 0, 0, 4, 0, 10, 0, 20, 0, 24, 0, 10, 4, 0}},
          Case{"Ramp_Type=\"S_SHAPE_RAMP_0\" NbSteps=\"2\" Ramp_Values=\"4 10 20 24 10\"", -499, {}},
          Case{"Ramp_Type=\"no_ramp\"", 0, {}}, Case{"NbSteps=\"1\"", -9, {}}}) {
        set_Text(&Config, std::string("<R ") + c.ramp + "/>\n");
        // Position 2 is the blank behind the tag name, where the attributes begin.
        Config.CurrentPos = 2;
        T_MotRampParams params = {};
        EXPECT_EQ(get_Mot_Ramp_Params(params), c.length) << c.ramp;
        for (size_t i = 0; i < c.bytes.size(); ++i)
            EXPECT_EQ(params[i], c.bytes[i]) << c.ramp << " byte " << i;
    }
    // Eleven steps would need 3 + 11 * 6 = 69 bytes. The failure is expected through EXPECT_BROKEN
    // here, not as a return code as in the table above.
    set_Text(&Config, "<R Ramp_Type=\"S_SHAPE_RAMP_0\" NbSteps=\"11\"/>\n");
    Config.CurrentPos = 2;
    T_MotRampParams params = {};
    EXPECT_BROKEN(get_Mot_Ramp_Params(params));
}

TEST(Ramps, AreInsertedOnce) {
    set_Config("<Ramps>\n  <CAR_MOT_RAMP_ERR/>\n</Ramps>\n");
    EXPECT_EQ(insert_shape_ramp(CAR_MOT_RAMP_AUTO_1, CAR_MOT_RAMP_ERR, 1, "4 10 20"), -1);
    EXPECT_EQ(insert_const_ramp(CAR_MOT_RAMP_AUTO_2, CAR_MOT_RAMP_ERR, 10, 4), -1);
    EXPECT_EQ(insert_const_ramp(CAR_MOT_RAMP_AUTO_2, CAR_MOT_RAMP_ERR, 10, 4), 1);
    // The ramp to stand in front of is not in this file, so nothing is inserted.
    EXPECT_EQ(insert_const_ramp(CAR_MOT_RAMP_AUTO_3, YG_MOT_RAMP, 10, 4), 0);
    // Each new ramp goes directly before CAR_MOT_RAMP_ERR, so the two stand in the order of the
    // calls.
    EXPECT_TRUE(holds("<Ramps>\n    <CAR_MOT_RAMP_AUTO_1 Ramp_Type=\"S_SHAPE_RAMP_0\" NbSteps=\"1\"\n"
                      "                      Ramp_Values=\"4 10 20\"/>\n"
                      "  <CAR_MOT_RAMP_AUTO_2 Ramp_Type=\"CONST_ACCEL_RAMP\" Delta_Velocity=\"10\"\n"
                      "                      Delta_Time=\"4\"/>\n<CAR_MOT_RAMP_ERR/>"))
        << get_Text(Config);
}

TEST(Slaves, KeepTheIdentityOfABoard) {
    load_Machine();
    EXPECT_EQ(read_HwPcbNum("IO"), 812);
    // The whole name must match; the beginning of IO is not enough.
    EXPECT_EQ(read_HwPcbNum("I"), -1);
    update_SlaveState_ConfigFile(2, 7);
    EXPECT_TRUE(holds("<Def Index=\"2\" State=\"7\" "));

    const std::string before = get_Text(Config);
    T_SlaveHwSwInfo info = {};
    info.HwPcbNum = 874;
    info.HwSerialNum = 70001;
    info.SwVersion = 2;
    update_SlaveInfo_ConfigFile(1, &info); // an empty SwMnemo keeps the old one
    // The zeros of the other fields are written, so only the empty text means that the old value
    // stays.
    EXPECT_TRUE(holds("HwPcbNum=\"874\" HwSerialNum=\"70001\" \n\t SwMnemo=\"QDRT_03\" SwVersion=\"2\" "
                      "SwSubVer=\"0\" SwComp=\"0\"/>"));
}

TEST(Slaves, ABoardIsInsertedOnce) {
    const T_NewBoard board = {"YF [1 , 6] on Can A",
                              "YF_9",
                              "586",
                              "cana",
                              "6",
                              "04",
                              "09",
                              "17",
                              "09",
                              968,
                              "8",
                              "MJRNO_01",
                              "1",
                              "5",
                              "3"};
    ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
    // The new board goes behind the other yarn feeder boards, not at the end, so the boards after
    // it have to be numbered again.
    EXPECT_EQ(find_or_insert_board(&Config, board, YF_1_ENC, YARN_FEEDER_SEC_1), -1);
    const std::string text = get_Text(Config);
    const size_t place = text.find(
        "\n\n  <!--  YF [1 , 6] on Can A --> \n  <Def Index=\"14\" State=\"3\" BoardMnemo=\"YF_9\"");
    ASSERT_NE(place, std::string::npos);
    EXPECT_LT(text.find("BoardMnemo=\"YF_2\""), place);
    // The new board takes the Index 14, and the two behind it now have 15 and 16.
    EXPECT_LT(place, text.find("<Def Index=\"15\" State=\"3\" CommentNum=\"735\""));
    EXPECT_TRUE(holds("<Def Index=\"16\" State=\"3\" CommentNum=\"736\""));
    // The screen and the keyboard name their board by its Index. Without the same change they
    // would point to the wrong board.
    EXPECT_TRUE(holds("<Screen SlaveIndex=\"15\""));
    EXPECT_TRUE(holds("<Keyboard SlaveIndex=\"16\""));
    EXPECT_TRUE(holds("<YF_9>\n  <Conf ActCnt_Ref=\"YF_9_ENC\"/>\n</YF_9>\n"));
    T_NewBoard other_Circuit = board;
    // Another circuit number under the same name is still the same board, so it must not be
    // inserted a second time.
    other_Circuit.HwPcbNum = 969;
    for (const T_NewBoard& again : {board, other_Circuit})
        EXPECT_EQ(find_or_insert_board(&Config, again, YF_1_ENC, YARN_FEEDER_SEC_1), 1);
    EXPECT_EQ(get_Text(Config), text);
    ASSERT_EQ(init_Variables_Slaves(), 0); // still a valid configuration
    // Counts the new board too, so the file can still be loaded with its new numbering.
    EXPECT_EQ(NbSlaves, 16);
}
