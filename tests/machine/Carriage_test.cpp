// The simulated machine itself: commands over the bus, and what its boards, carriage and sensors do.
#include "Bus.h"
#include "Machine.h"
#include "Process.h"
#include "config/Vocabulary.h"
#include "records/McState.h"
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

// Opened by the first command() and shared with answer(), so a test has to send a command before
// it waits for an answer.
static i32 fd = -1;

// A command to board 1 (AdFn 2): message type, function, then the data with the command index.
static void command(u8 mt, u8 function, std::initializer_list<u8> data, u32 AdFn = 2) {
    if (fd < 0) fd = can_Open("cana");
    BusMessage message;
    // For AdFn 2 this gives 0x8010.
    message.address = AdFn << 14 | 0x10;
    message.mt = mt;
    message.function = function;
    for (const u8 byte : data) message.put_Byte(byte);
    for (MSG_CAN frame : bus_Frames(message)) EXPECT_EQ(CAN_OK, can_Send(fd, &frame));
}
// Values travel as two bytes, high byte first: 2000 is 0x07D0 and goes out as 07 D0, -390 as FE
// 7A.
static constexpr u8 high(i32 v) { return static_cast<u8>(v >> 8); }
static constexpr u8 low(i32 v) { return static_cast<u8>(v); }

// Function byte and index of the next message, 0 after ms of silence.
static i32 answer(i64 ms) {
    MSG_CAN frame{};
    if (!sim_Wait([&] { return can_ReceiveNoBlock(fd, &frame) == CAN_OK; }, ms)) return 0;
    // This bit of the identifier marks a message of several frames. Without it the command index
    // is in the third byte.
    if (!(frame.id & 8)) return frame.data[0] << 8 | frame.data[2];
    // A message of several frames has its index one byte later. It is saved before the loop
    // overwrites the frame; the loop then reads on until the second byte is 0, so that the next
    // call starts with a new message.
    const i32 head = frame.data[0] << 8 | frame.data[3];
    while (frame.data[1] != 0) sim_Wait([&] { return can_ReceiveNoBlock(fd, &frame) == CAN_OK; }, 10);
    return head;
}

// The first commands are given while the carriage stands and wait for their place. In the answers,
// 0x46 comes back as 0x86, that is, with 0x40 added, and the low byte is the index of the command.
TEST(Carriage, commands_wait_for_their_place_and_direction) {
    const i32 start = sim_Carriage();
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    command(2, 0x46, {0, 1, 0, 0, high(2000), low(2000)});    // when the carriage passes 2000 to the left
    command(2, 0x46, {0x80, 2, 0, 0, high(1900), low(1900)}); // on the way back
    // Functions 0 and 15 are sent here without 0x40 and bring no answer, so the indices 3 and 5 do
    // not turn up below.
    command(3, 0, {0, 3, 0, CLEAN, high(1500), low(1500), 1, 0});
    command(0, 3, {0, 4, 0, CAR_INIT, 0x80, 0, 0, 0});         // report when it leaves the sensor
    // Sent last, when the other commands are already waiting. In place of a count, 0x80, 0 means
    // at once.
    command(3, 15, {0, 5, 0, CAR_MOT, 0x80, 0, 0, 0, 100, 0}); // 100 cm/s to the left
    EXPECT_EQ(0x0404, answer(500));
    EXPECT_EQ(0x8601, answer(3000));
    EXPECT_GE(sim_Carriage(), 2000);
    EXPECT_EQ(1, sim_Output(CLEAN));
    EXPECT_NEAR(1500, sim_Passes().back().outputs.back().position, 1);
    EXPECT_EQ(100, sim_Carriage_Speed());

    command(3, 0x4E, {0, 6, 0, CAR_MOT, 0x80, 0, 0}); // answers once it stands
    EXPECT_EQ(0x8E06, answer(1000));
    EXPECT_EQ(0, sim_Carriage_Speed());
    // The count grows to the left and falls on the way back, so "50 counts after the reversal" is
    // turn - 50 or less.
    const i32 turn = sim_Carriage();
    command(4, 0x40, {0, 7, 0, 0, 0x80, 0, 1});
    EXPECT_EQ(0x8007, answer(500));
    command(2, 0x46, {0x80, 8, 0, 0, 0x40, 50}); // 50 counts after the reversal
    command(3, 0x49, {0x80, 9, 0, CAR_MOT, 0x80, 0, 1});
    EXPECT_EQ(0x8608, answer(1000));
    EXPECT_LE(sim_Carriage(), turn - 50);
    // Command 2 was given before the start. It was for the way back, so passing 1900 to the left
    // did not trigger it, and it has outlasted the stop and the reversal.
    EXPECT_EQ(0x8602, answer(5000));
    EXPECT_EQ(0x8909, answer(30000));
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    EXPECT_NEAR(start, sim_Carriage(), 30);
}

// No stop is sent, so it is the buffer that brings the speed to 0. The overrun input stays off
// even then and is set from the panel.
TEST(Carriage, runs_into_its_buffers_when_not_stopped) {
    command(3, 15, {0, 5, 0, CAR_MOT, 0x80, 0, 0, 0, 130, 0});
    EXPECT_TRUE(sim_Wait([] { return sim_Input(CAR_END) == 1; }, 10000));
    EXPECT_TRUE(sim_Wait([] { return sim_Carriage_Speed() == 0; }, 1000));
    EXPECT_EQ(0, sim_Input(CAR_OVER_RUN));
    EXPECT_EQ("", sim_Panel("overtravel on"));
    EXPECT_EQ(1, sim_Input(CAR_OVER_RUN));
}

TEST(Inputs, are_reported_once_and_at_once_if_already_set) {
    // The button is already at the level asked for, so the report 0x04 follows the acknowledgement
    // 0x83 at once.
    command(0, 0x43, {0, 1, 0, MAN_BUTTON, 0x80, 0, 0, 0});
    EXPECT_EQ(0x8301, answer(500));
    EXPECT_EQ(0x0401, answer(500));
    command(0, 3, {0, 2, 0, MAN_BUTTON, 0x80, 0, 1, 0});
    EXPECT_EQ(0, answer(50));
    sim_Panel("press MAN");
    EXPECT_EQ(0x0402, answer(500));
    sim_Panel("release MAN");
    // A second press without a new command: one command is good for one report.
    sim_Panel("press MAN");
    EXPECT_EQ(0, answer(50));
}

TEST(Faults, are_set_by_the_panel) {
    command(3, 0x40, {0, 1, 0, CLEAN, 0x80, 0, 1, 0});
    EXPECT_EQ(0x8001, answer(500));
    sim_Panel("fail CLEAN 12 1");
    command(3, 0x40, {0, 2, 0, CLEAN, 0x80, 0, 1, 0});
    // A failed command is answered with 0x80 added to its function instead of 0x40: 0xC0 for 0x40.
    EXPECT_EQ(0xC002, answer(500));
    sim_Panel("silent all");
    command(3, 0x40, {0, 3, 0, CLEAN, 0x80, 0, 1, 0});
    EXPECT_EQ(0, answer(50));
    sim_Panel("mend");
    sim_Panel("overrun");
    command(1, 0x40, {0, 4, 0, CLEAN, 0x80, 0});
    MSG_CAN frame{};
    can_WaitRx(fd, 10);
    // The overrun is returned together with a valid frame: the answer 0x80 is in it and can still
    // be used.
    EXPECT_EQ(CAN_ERR_OVERRUN, can_ReceiveNoBlock(fd, &frame));
    EXPECT_EQ(0x80, frame.data[0]);
    sim_Panel("refuse 1");
    EXPECT_EQ(CAN_ERR_BUSY, can_SendNoBlock(fd, &frame));
    EXPECT_EQ('?', sim_Panel("nonsense").at(0));
}

TEST(Motors, take_their_time_and_arrive) {
    command(3, 0x4C, {0, 1, 0, RACK_MOT, 0x80, 0, high(400), low(400), 0, 100, 0, 0});
    // Nothing yet, because the answer comes on arrival and not on receipt. The next two checks see
    // the motor under way and then at 400.
    EXPECT_EQ(0, answer(20));
    EXPECT_TRUE(sim_Wait([] { return sim_Motor(RACK_MOT) > 0; }, 100));
    EXPECT_EQ(0x8C01, answer(1000));
    EXPECT_EQ(400, sim_Motor(RACK_MOT));
    sim_Panel("lose RACK_MOT 7");
    command(3, 0x49, {0, 2, 0, RACK_MOT, 0x80, 0, 0});
    // The frame is read here directly because answer() returns only function and index, and the
    // lost steps are in the fifth byte.
    MSG_CAN frame{};
    ASSERT_TRUE(sim_Wait([&] { return can_ReceiveNoBlock(fd, &frame) == CAN_OK; }, 2000));
    EXPECT_EQ(7, frame.data[4]);
    EXPECT_EQ(0, sim_Motor(RACK_MOT));
}

// Guide 3R is sent behind system 1 and ends at needle 100. Needle n lies at count 1200 + 4 n, and the guide a
// needle to the left every 24.4 steps.
static constexpr i32 drag = 151 * 2 + 44 * 2; // centre of the system, and 44 half needles behind it
// Brings the guide to a known place, gives it the parameters for following, and starts the
// carriage last, so that the command to follow is waiting before its count is reached.
static i32 follow_to_100() {                  // carriage count where it begins
    for (const i32 function : {0x52, 0x4D}) {
        command(3, static_cast<u8>(function),
                {0, 1, YG3_MOT >> 8, low(YG3_MOT), 0x80, 0, 1, high(400), low(400)});
        EXPECT_EQ((function + 0x40) << 8 | 1, answer(2000));
    }
    // Needle 1 lies at step 500, so step 400 is 100 / 24.4, or about 4 needles, before it: needle
    // -3.
    EXPECT_NEAR(-3, std::stod(sim_Panel("guide 3R")), 0.2);
    // Entry 0 is a filler, so that the loop index is also the number of the parameter.
    const i32 parameters[] = {0, 780, 5, -1121}; // Num, Den, Offset
    for (u8 i = 1; i < 4; ++i) {
        command(23, 0x47, {0, i, YG3_MOT >> 8, low(YG3_MOT), 0, i, high(parameters[i]), low(parameters[i])});
        EXPECT_EQ(0x8700 | i, answer(500));
    }
    // The carriage is 390 counts (drag) ahead of the guide. Needle -3 lies at 1188, so from is
    // 1578; release, for needle 98, is 1982. The end is in motor steps: multiplying before
    // dividing gives 500 + 2414 = 2914, where a rounded 24 steps per needle would fall 38 short.
    const i32 from = 1200 + 4 * -3 + drag, check = from + 100, release = 1200 + 4 * 98 + drag,
              end = 500 + 99 * 15000 / 615;
    command(3, 19,
            {0, 5, YG3_MOT >> 8, low(YG3_MOT), high(from), low(from), high(check), low(check), high(release),
             low(release), high(end), low(end), high(-drag), low(-drag), 13, 1});
    command(3, 15, {0, 6, 0, CAR_MOT, 0x80, 0, 0, 0, 100, 0});
    return from;
}

TEST(Guides, follow_the_carriage) {
    const i32 from = follow_to_100();
    ASSERT_TRUE(sim_Wait([=] { return sim_Carriage() > from + 200; }, 3000));
    // The count turned back into a needle: less the drag and the 1200 of needle 0, at 4 counts a
    // needle.
    EXPECT_NEAR((sim_Carriage() - drag - 1200) / 4.0, std::stod(sim_Panel("guide 3R")), 6);
    ASSERT_TRUE(sim_Wait([] { return !sim_Passes().back().feeds.empty(); }, 3000));
    const Sim_Feed feed = sim_Passes().back().feeds[0];
    EXPECT_EQ("3R", feed.name);
    EXPECT_EQ(1, feed.system);
    EXPECT_NEAR(-3, feed.first, 1);
    EXPECT_NEAR(100, feed.last, 1);
    EXPECT_EQ(0, answer(100)); // no error report: the guide was in time

    sim_Panel("lose YG3_MOT 700"); // the guide is now 29 needles beside its place
    // The same command, but to be carried out at once, with the guide out of place.
    command(3, 19,
            {0, 7, YG3_MOT >> 8, low(YG3_MOT), 0x80, 0, 0, 0, high(9000), low(9000), 0, 0, high(-drag),
             low(-drag), 13, 1});
    // The error report comes by itself with index 0, not with the 7 of the command.
    EXPECT_EQ(0x0900, answer(1000));
}

TEST(Carriage, leaves_the_loops_of_a_given_up_pass_on_its_way_home) {
    // Needles 50 to 57, sent as 105 to 112.
    command(6, 0x10, {0, 1, 0, 55 + 50, 0, 55 + 57, 0xFF}); // system 1, whose selector is 55 needles ahead
    follow_to_100();
    ASSERT_TRUE(sim_Wait([] { return !sim_Passes().back().feeds.empty(); }, 3000));
    command(3, 0x4E, {0, 7, 0, CAR_MOT, 0x80, 0, 0});
    EXPECT_EQ(0x8E07, answer(1000));
    // Sent before the way home begins, so that nothing left over from the given-up pass is carried
    // out on it.
    command(4, 2, {0, 8, 0, 0, 0x80, 0, 0}); // cancels the commands of this direction
    command(3, 0x49, {0, 9, 0, CAR_MOT, 0x80, 0, 1});
    EXPECT_EQ(0x8909, answer(30000));
    EXPECT_EQ("50..57", sim_Fabric());
}

// A guide driven past the sensor at the right end covers it for a while.
TEST(Guides, are_seen_at_the_ends_of_the_bed) {
    command(3, 0x4D, {0, 1, YG3_MOT >> 8, low(YG3_MOT), 0x80, 0, 1, high(300), low(300)});
    EXPECT_EQ(0x8D01, answer(2000));
    EXPECT_EQ(1, sim_Input(YGS_ADJUSTEMENT_SENSOR_FIRST));
    // Slow, and with a function that sends no answer: the reports of the sensor are the only
    // messages, and the motor hardly moves on before its place is read.
    command(3, 12, {0, 2, YG3_MOT >> 8, low(YG3_MOT), 0x80, 0, high(2000), low(2000), 0, 10, 0, 1});
    i32 edges[2];
    for (const u8 level : {0, 1}) {
        command(2, 0, {0, 3, 0, YGS_ADJUSTEMENT_SENSOR_FIRST, 0x80, 0, 0, level, level});
        EXPECT_EQ(0x0100 | level, answer(3000));
        edges[level] = sim_Motor(YG3_MOT);
    }
    // The middle between covering and uncovering is the place of the sensor, whatever the width of
    // the guide. It is step 500, where needle 1 lies.
    EXPECT_NEAR(500, (edges[0] + edges[1]) / 2, 20);
}

TEST(Guides, with_solenoids_are_taken_along) {
    // The other kind of machine has to be set up before the first command goes out.
    ASSERT_EQ(0, std::system("MACHINE=solenoid_guides /project/simulator/furnish /"));
    sim_Panel("guide 3R -10");
    // The guide waits at needle -10, count 1160. At 1374 the centre of the system is still 88
    // counts short of it, so the output is on in time; at 1790 the guide, 88 behind the centre,
    // has reached needle 50.
    const i32 centre = 151 * 2, behind = 44 * 2, on = 1200 - 40 + centre - behind,
              off = 1200 + 4 * 50 + centre + behind;
    command(3, 0, {0, 1, 0, YG3_CMD_S1, high(on), low(on), 1, 0});
    command(3, 0, {0, 1, 0, YG3_CMD_S1, high(off), low(off), 0, 0});
    command(3, 15, {0, 2, 0, CAR_MOT, 0x80, 0, 0, 0, 100, 0});
    ASSERT_TRUE(sim_Wait([=] { return sim_Carriage() > off; }, 3000));
    EXPECT_NEAR(50, std::stod(sim_Panel("guide 3R")), 1);
    EXPECT_EQ(1u, sim_Passes().back().feeds.size());
}

static std::string noticed() {
    // One string with a line for each notice, so that comparing it also checks their order and
    // that there are no others.
    std::string text;
    for (const std::string& line : sim_Noticed()) text += line + "\n";
    return text;
}

TEST(Noticed, are_needles_without_yarn_and_cams_that_change_over_needles) {
    const i32 shift = 55; // of the selector
    // Needles 81 to 120, sent as 136 to 175. The guide ends near needle 100, so the last of them
    // get no yarn.
    command(6, 0x10, {0, 9, 0, 81 + shift, 0, 120 + shift, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, 3);
    // 1862, where the centre of system 1 stands over needle 90, in the midst of the selected
    // needles.
    const i32 over = 1200 + 4 * 90 + 151 * 2;
    command(3, 0, {0, 9, 0, TRANSF_CMD_S1_F, high(over), low(over), 1, 0});
    follow_to_100();
    ASSERT_TRUE(sim_Wait([=] { return sim_Carriage() > 1200 + 4 * 220 + drag; }, 5000));
    // Only the cam so far. The needles without yarn are noticed after the command for the new
    // direction further down.
    EXPECT_EQ("pass 1: TRANSF_CMD_S1_F changes while system 1 stands over needle 90\n", noticed());
    command(8, 0x47, {0, 8, YARN_FEEDER_3 >> 8, low(YARN_FEEDER_3), 0x80, 0, 2});
    MSG_CAN yarn{};
    EXPECT_TRUE(sim_Wait([&] { return can_ReceiveNoBlock(fd, &yarn) == CAN_OK; }, 500));
    EXPECT_EQ(119, yarn.data[5] << 8 | yarn.data[6]); // 20 short loops, the stitch motor at 0
    command(4, 0, {0, 7, 0, 0, 0x80, 0, 1});
    EXPECT_NE(std::string::npos,
              noticed().find("system 1 forms stitches without yarn on needles 102 to 120"));
}

TEST(Noticed, are_cams_that_disobey_and_beds_racked_under_the_needles) {
    // The first rack test arrives at 400 steps; the 3440 of beyond are more than the bed can go.
    const i32 shift = 55, over = 1200 + 4 * 90 + 151 * 2, beyond = 43 * 400 / 5;
    McState.isWorking = 1;
    command(6, 0x10, {0, 9, 0, 81 + shift, 0, 120 + shift, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, 3);
    sim_Panel("fail TRANSF_CMD_S1_F 128 1");
    command(3, 0x40, {0, 1, 0, TRANSF_CMD_S1_F, 0x80, 0, 1, 0});
    EXPECT_EQ(0xC001, answer(500));
    EXPECT_EQ(0, answer(1000));
    // Waits for the carriage to reach the selected needles, so that the racking falls into the
    // work of the system.
    command(3, 0x4C, {0, 2, 0, RACK_MOT, high(over), low(over), high(beyond), low(beyond), 0, 100, 0, 0});
    command(3, 15, {0, 3, 0, CAR_MOT, 0x80, 0, 0, 0, 100, 0});
    EXPECT_EQ(0xCC02, answer(9000));
    EXPECT_EQ("pass 1: system 1 works, and TRANSF_CMD_S1_F stands otherwise than told\n"
              "pass 1: the bed is racked while system 1 works\n"
              "pass 1: RACK_MOT is driven against its stop\n",
              noticed());
}

TEST(Noticed, are_guides_that_meet_or_leave_their_rail) {
    const auto move = [](u8 index, u16 motor, i32 steps) {
        command(3, 0x4C, {0, index, high(motor), low(motor), 0x80, 0, high(steps), low(steps), 0, 75, 0, 2});
    };
    move(1, YG3_MOT, 17000); // 3L is in the way, at its trap
    // The command still succeeds, although the guides meet: notices do not change the answers.
    // Running against the stop below does, with 0xCC.
    EXPECT_EQ(0x8C01, answer(5000));
    EXPECT_EQ("pass 1: YG3_MOT moves unphased\npass 1: guides 3R and 3L meet\n", noticed());
    move(2, YG4_MOT, -9000);
    EXPECT_EQ(0xCC02, answer(5000));
    EXPECT_NE(std::string::npos, noticed().find("YG4_MOT is driven against its stop"));
}

TEST(Comb, rises_past_its_marks_and_falls_home) {
    EXPECT_EQ(1, sim_Input(COMB_INIT_H1));
    command(3, 0, {0, 1, 0, COMB_DIR_H1, 0x80, 0, 1, 0});
    command(3, 2, {0, 2, 0, COMB_MOT_H1, 0x80, 0, high(2000), low(2000)});
    // Two marks pass the sensor, each covering and uncovering it. Each change needs a command of
    // its own, since a report comes once.
    for (const u8 level : {1, 0, 1, 0}) {
        command(0, 3, {0, 4, 0, COMB_POS_H1, 0x80, 0, level, 0});
        EXPECT_EQ(0x0404, answer(2000));
    }
    EXPECT_EQ(0, sim_Input(COMB_INIT_H1));
    sim_Panel("carriage 300"); // as in a run: the comb hangs in the fabric until it is pulled home
    command(3, 0, {0, 3, 0, COMB_DIR_H1, 0x80, 0, 0, 0});
    // Reversing the direction is not enough within this time. The 4000 sent next, twice the way
    // up, pull the comb home.
    EXPECT_FALSE(sim_Wait([] { return sim_Input(COMB_INIT_H1) == 1; }, 2000));
    command(3, 2, {0, 2, 0, COMB_MOT_H1, 0x80, 0, high(4000), low(4000)});
    EXPECT_TRUE(sim_Wait([] { return sim_Input(COMB_INIT_H1) == 1; }, 2000));
}

TEST(Usb, key_goes_in_and_out) {
    const auto mount = [](const char* what) {
        return run_Program({"/bin/usbmount", "/mnt/removable", what});
    };
    EXPECT_NE(0, mount(""));
    sim_Panel("usb in");
    std::ofstream("/media/sda1/a.txt") << "there";
    EXPECT_EQ(0, mount(""));
    EXPECT_EQ(0, access("/mnt/removable/a.txt", F_OK));
    EXPECT_EQ(0, mount("umount"));
    sim_Panel("usb out");
    EXPECT_NE(0, mount(""));
    sim_Panel("usb in"); // the same key
    // The file was written before the key was taken out, so the key keeps its content between the
    // two insertions.
    EXPECT_EQ(0, access("/media/sda1/a.txt", F_OK));
}

TEST(Reports, are_repeated_until_acknowledged) {
    sim_Panel("acks on");
    command(0, 3, {0, 7, 0, COVER_SEC, 0x80, 0, 0, 0});
    // With acknowledgement switched on, the report has 0x40 set in its function: 0x44 instead of
    // 0x04. The next line receives the same report again.
    EXPECT_EQ(0x4407, answer(200));
    EXPECT_EQ(0x4407, answer(2000));
    // Acknowledges by index. The silence after it lasts as long as the time in which the repeat
    // came before.
    command(0, 0x84, {0, 7});
    EXPECT_EQ(0, answer(2000));
}
