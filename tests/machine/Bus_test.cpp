/*
 * Sends two CAN frames that differ in their first data byte and checks that only the first is
 * answered, after at least 5 ms.
 */
#include "CanDevice.h"
#include "Clock.h"
#include <gtest/gtest.h>

TEST(Bus, boards_answer_what_asks_for_an_answer) {
    const i32 fd = can_Open("cana");
    MSG_CAN frame{0, 1, {}, 0, 0x17008010, 7, {0x43, 0, 5, 0, 0x16, 0, 0x16}, {}}, answer{};
    EXPECT_EQ(CAN_ERR_EMPTY, can_ReceiveNoBlock(fd, &answer));
    const i64 sent = clock_us();
    EXPECT_EQ(CAN_OK, can_SendNoBlock(fd, &frame));
    frame.data[0] = 3; // asks for none
    EXPECT_EQ(CAN_OK, can_SendNoBlock(fd, &frame));
    can_WaitRx(fd, 100);
    EXPECT_EQ(CAN_OK, can_ReceiveNoBlock(fd, &answer));
    EXPECT_GE(clock_us() - sent, 5000);
    EXPECT_EQ(0x17004020u, answer.id);
    EXPECT_EQ(0x83, answer.data[0]);
    EXPECT_EQ(5, answer.data[2]);
    // Both frames went out before the first wait, so a second answer would turn up here.
    can_WaitRx(fd, 3);
    EXPECT_EQ(CAN_ERR_EMPTY, can_ReceiveNoBlock(fd, &answer));
}
