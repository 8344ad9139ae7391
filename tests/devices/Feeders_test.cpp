/*
 * Plays passes of the machine against one yarn feeder and checks which commands it would be sent.
 * The fixture ties guide 2 to feeder 1 and gives the feeder known tensions; pass() then runs
 * calc_YarnFeeder on an empty chain and decodes the messages. The feeder's state lives on between
 * calls, so the order of the calls within a test matters and an empty result means that nothing
 * had to change. The last two tests check the reading of lists and settings and the conversion of
 * yarn lengths.
 */
#include "Pass.h"
#include "config/Settings.h"
#include "devices/yarn/YarnFeeder.h"
#include "program/Guides.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "records/YarnGuides.h"
#include <cstring>
#include <gtest/gtest.h>

// Guide 2 with feeder 1; the feeder has been told what every run begins with.
struct Feeders : testing::Test {
    T_TestPass Test;
    void SetUp() override {
        YG_All.Nb = 3;
        YG_All.With_Motor = 1;
        // Guides are numbered from 1, so three of them need four elements.
        YG = new T_YG[4];
        for (T_SampleData& data : Sample.Data) data.YG = new T_SampleYG[4];
        YF_All = {};
        YF_All.Nb = 2;
        std::strcpy(YG[2].YarnFeeder, "1");
        calc_Variables_YarnFeeder();
        for (i32 slot : {YF_STANDBY, YF_WORK, YF_BACK})
            set_YF_Tension_State(1, slot, slot == YF_WORK ? 60 : 20, 0);
        YF[1].BackTension = YF[1].WorkTension = 0;
        // Starting in this mode is why a knitting guide without program data changes the tension
        // of the back slot and sends no mode.
        YF[1].State.Mode = YF_BACK;
        Sample.Data[Sample.Current].YG[2].Used = 1;
        // Any end of knitting but 0 makes the guide work in this pass; the tests write 0 to let it
        // rest.
        Test.Pass.YG_Pos_EndOfKnit[2] = 5000;
    }
    // What a pass sends: slot and tension, or -1 and the mode.
    using Sent = std::vector<std::pair<i32, i32>>;
    Sent pass(i32 row = 1) {
        T_CmdEntry head;
        T_CmdEntry* tail = &head;
        Work.Row_Count = static_cast<u16>(row);
        calc_YarnFeeder(&tail);
        Sent sent;
        for (const T_CmdEntry* command = head.pCmd_Next; command; command = command->pCmd_Next) {
            const u8* data = msg_of(command->Msg_Cmd)->pP;
            // The low six bits tell a tension message from a mode message. A tension has its high
            // byte first: 300 arrives as 1 and 44, and 1 * 256 + 44 gives 300 again.
            if ((msg_of(command->Msg_Cmd)->Function & 0x3F) == 3)
                sent.push_back({data[8], data[6] << 8 | data[7]});
            else
                sent.push_back({-1, data[6]});
        }
        // What the program says counts for one pass; left in place, it would be applied again by
        // the next call.
        Test.Pass.YF[1].Nb = 0;
        return sent;
    }
};

TEST_F(Feeders, follow_their_guide) {
    EXPECT_EQ(pass(), (Sent{{YF_BACK, 60}})); // the guide knits: its feeder leaves standby
    EXPECT_EQ(pass(), Sent{});
    Test.Pass.YG_Pos_EndOfKnit[2] = 0; // the guide rests
    EXPECT_EQ(pass(), (Sent{{YF_BACK, 20}}));
    Test.Pass.YG_Pos_EndOfKnit[2] = 5000;
    YG_All.With_Motor = 0; // a solenoid guide: its state tells whether it is in its trap
    EXPECT_EQ(pass(), Sent{});
    YG[2].State = YG_STOP_L;
    EXPECT_EQ(pass(), (Sent{{YF_BACK, 60}}));
    // The back slot holds the knitting tension of 60 at this moment, so it goes to 65, while
    // standby goes from 20 to 25.
    YF[1].OffsetTension = 5;
    EXPECT_EQ(pass(),
              (Sent{{YF_WORK, 65}, {YF_STANDBY, 25}, {YF_BACK, 65}})); // changed settings reach all slots
}

TEST_F(Feeders, take_what_the_program_says_and_keep_it) {
    T_YF_Pass& own = Test.Pass.YF[1];
    own.Nb = 2;
    own.Set[0] = {YF_WORK, 300, -1, -1, -1, -1, -1, 0};
    // -1 leaves a tension as it is, and YF_MODE_NONE leaves the mode: this entry changes standby
    // alone.
    own.Set[1] = {YF_MODE_NONE, -1, 25, -1, -1, -1, -1, 1234};
    EXPECT_EQ(pass(), (Sent{{YF_WORK, 300}, {-1, YF_WORK}, {YF_STANDBY, 25}}));
    EXPECT_EQ(pass(), Sent{});
    // The common offset and the feeder's own add up to -30: 300 becomes 270, while 25 and 20 would
    // fall below zero and stop there.
    YF_All.OffsetTension = YF[1].OffsetTension = -15; // no tension gets below 0
    EXPECT_EQ(pass(), (Sent{{YF_WORK, 270}, {YF_STANDBY, 0}, {YF_BACK, 0}}));
}

TEST_F(Feeders, ramp_up_row_by_row) {
    pass();
    YF[1].Evol = {1, 0, 5, 20, 40, 40};
    YF[1].Prog_Set = 1;
    std::vector<i32> tensions;
    // Row 10 sends nothing yet. Rows 11 to 15 add (40 - 20) / 5 = 4 each, and row 16 finds the
    // ramp finished.
    for (i32 row = 10; row < 17; row++)
        for (const auto& sent : pass(row)) tensions.push_back(sent.second);
    EXPECT_EQ(tensions, (std::vector<i32>{24, 28, 32, 36, 40}));
    EXPECT_FALSE(YF[1].Evol.Active);
}

TEST_F(Feeders, have_the_tension_of_the_program_when_their_guide_comes_back) {
    Test.Pass.YF[1].Nb = 1;
    Test.Pass.YF[1].Set[0] = {YF_WORK, 70, -1, -1, -1, -1, -1, 0};
    EXPECT_EQ(pass(), (Sent{{YF_WORK, 70}, {-1, YF_WORK}}));
    u8& used = Sample.Data[Sample.Current].YG[2].Used;
    used = 0;
    // The back slot still has its 20 from the start, so the mode is enough.
    EXPECT_EQ(pass(), (Sent{{-1, YF_BACK}}));
    used = 1;
    // The 70 comes from the feeder's memory, since the pass no longer has program data; it goes to
    // the back slot because the mode stays.
    EXPECT_EQ(pass(), (Sent{{YF_BACK, 70}}));
}

TEST_F(Feeders, hold_the_yarn_loosely_after_a_trap_unit_has_taken_their_guide_in) {
    Test.Pass.YF[1].Nb = 1;
    Test.Pass.YF[1].Set[0] = {YF_WORK, 70, -1, -1, -1, -1, -1, 0};
    pass();
    T_CmdEntry* tension;
    EXPECT_EQ(1, set_YarnFeeder_tension(&tension, 2, 1)); // for the way to the trap, after the last row
    EXPECT_EQ(pass(), Sent{});
    Sample.Data[Sample.Current].YG[2].Used = 0;
    // Here the back slot no longer holds its 20 after the call for the trap, so the tension has to
    // be sent along with the mode.
    EXPECT_EQ(pass(), (Sent{{YF_BACK, 20}, {-1, YF_BACK}}));
}

TEST_F(Feeders, keep_the_tension_that_the_program_gives_a_resting_guide) {
    u8& used = Sample.Data[Sample.Current].YG[2].Used;
    used = 0;
    Test.Pass.YF[1].Nb = 1;
    Test.Pass.YF[1].Set[0] = {YF_WORK, 70, -1, -1, -1, -1, -1, 0};
    // The program's 70 is stored without a command, and shows up once the guide knits.
    EXPECT_EQ(pass(), Sent{});
    used = 1;
    EXPECT_EQ(pass(), (Sent{{YF_BACK, 70}}));
}

// After a power failure the saved panel goes on in the middle of a ramp; the boards have the settings of a new run.
TEST_F(Feeders, go_on_with_what_the_program_had_set) {
    pass();
    YF[1].Evol = {1, 0, 5, 20, 40, 40};
    YF[1].Prog_Set = 1;
    pass(10);
    EXPECT_EQ(pass(11), (Sent{{YF_BACK, 24}}));
    // Indexed by feeder number, 1 to 12, with element 0 unused.
    const T_YF_Run saved[13] = {{}, YF[1]};
    // The cast overwrites just the running state; what belongs to the feeder's settings stays.
    static_cast<T_YF_Run&>(YF[1]) = {{YF_BACK, 60, 20, 20, 60, 20, 20}};
    go_On_YarnFeeders(saved);
    // First come the restored slots and the mode, with the ramp at the 24 of row 11, then the step
    // of row 12 to 28.
    EXPECT_EQ(pass(12), (Sent{{YF_WORK, 60}, {YF_STANDBY, 20}, {YF_BACK, 24}, {-1, YF_BACK}, {YF_BACK, 28}}));
    EXPECT_EQ(NO_REFERENCE, YF[1].LFA); // no stitch is adjusted by the yarn of a part of the rows
}

TEST_F(Feeders, rest_while_their_guide_is_out_of_service) {
    YG[2].Enabled = 0;
    EXPECT_EQ(pass(), Sent{});
    YG[2].Enabled = 1;
    EXPECT_EQ(pass(), (Sent{{YF_BACK, 60}}));
}

TEST_F(Feeders, reads_lists_of_feeders_and_turns_yarn_lengths_into_stitches) {
    i32 feeders[12];
    YF_All.Nb = 12;
    // 13 is above the number of feeders, 0 below the first, and x no number, which leaves 2 and 5.
    // Repeated numbers are kept, so the next list is cut at 12, the size of the array.
    ASSERT_EQ(get_YF_from_Str("2 13 0 x 5 ", feeders), 2);
    EXPECT_EQ(feeders[1], 5);
    EXPECT_EQ(get_YF_from_Str("1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1", feeders), 12);
    EXPECT_EQ(feeder_Label(7), "1-B");

    // Too much yarn gives a smaller stitch, so the signs are opposite. The last case is a
    // deviation of 1 % in large numbers: multiplied by more than about 2147, its deviation would
    // no longer fit into 32 bits.
    const struct {
        i32 Gauge, Deviation, Expected, Correction;
    } cases[] = {{12, 100, 1000, -33}, {12, 3, 100, -10}, {5, -20, 100, 150}, {7, 1000000, 100000000, -6}};
    for (const auto& c : cases) {
        Mc.Gauge = static_cast<u16>(c.Gauge);
        EXPECT_EQ(calc_DStitch_from_DLFA(c.Deviation, c.Expected), c.Correction) << c.Gauge;
    }
}

TEST_F(Feeders, settings_of_older_files_move_to_a_section_of_their_own) {
    i32 nb = 4, standby = 33, back = 44, offset = 7, yarn = 2, wild = 99;
    const T_Setting conf[] = {{"YarnFeeder", &nb}};
    const T_Setting constants[] = {{"StByTension", &standby},
                                   {"BackTension_YF2", &back},
                                   {"OffsetTension_YF3", &offset},
                                   {"YarnNum_YF3", &yarn}};
    write_Settings({"YarnGuides", "Conf"}, conf);
    write_Settings({"YarnGuides", "Const"}, constants);
    init_Variables_YarnFeeders();
    for (i32 round = 0; round < 2; round++) { // the second time from the new section
        EXPECT_EQ(YF_All.Nb, 4);
        EXPECT_EQ(YF_All.StByTension, 33);
        EXPECT_EQ(YF[2].BackTension, 44);
        // The older files have no work tension here; it takes over the back tension.
        EXPECT_EQ(YF[2].WorkTension, 44);
        EXPECT_EQ(YF[3].OffsetTension, 7);
        EXPECT_EQ(YF[3].YarnNum, 2);
        init_Variables_YarnFeeders();
    }
    // 99 is too high for both settings, and each is brought down to its own highest value.
    const T_Setting broken[] = {{"Nb", &wild}, {"Type", &wild}};
    write_Settings({"YarnFeeders", "Conf"}, broken);
    init_Variables_YarnFeeders();
    EXPECT_EQ(YF_All.Nb, 12);
    EXPECT_EQ(YF_All.Type, 2);
}
