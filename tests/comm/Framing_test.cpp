// Messages are cut into frames and put together again, also on a disturbed bus.
#include "Bus.h"
#include "Clock.h"
#include "Log.h"
#include "comm/BusLog.h"
#include "comm/CanFraming.h"
#include "comm/CanLink.h"
#include "comm/CmdBuffers.h"
#include "comm/CmdLock.h"
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "records/Bus.h"
#include "records/Machine.h"
#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <numeric>
#include <string>
#include <vector>

// Four boards: two of type 2, one each of types 1 and 3.
class Framing : public testing::Test {
  protected:
    // Lays out a small bus by hand, without a configuration file. The tables are static because
    // Slave and Broadcast go on pointing at them after this method has returned.
    void SetUp() override {
        ErrorInit("/var/log/errors.log");
        init_MsgBuffers();
        init_CmdBuffers();
        static T_Slave boards[4];
        static T_Broadcast groups[11];
        // Type and number within the type, side by side: the boards 1.1, 2.1, 2.2 and 3.1, with
        // the masks 1, 2, 4 and 8.
        const u8 AdFn[] = {1, 2, 2, 3}, BN[] = {1, 1, 2, 1};
        for (i32 i = 0; i < 4; ++i) {
            boards[i].Mask = 1u << i;
            boards[i].Device = CAN_A;
            boards[i].AdFn = AdFn[i];
            boards[i].AdFnBN = BN[i];
        }
        // The first eight groups stand for all boards of one interface; the last three are the
        // types 1, 2 and 3 on CAN_A, so type 2 has the mask 2 + 4 = 6.
        const u64 masks[] = {0xF, 0, 0, 0, 0, 0xF, 0, 0, 1, 6, 8};
        for (i32 i = 0; i < 11; ++i) {
            groups[i].Mask = masks[i];
            groups[i].Device = static_cast<u8>(i < 8 ? i : CAN_A);
            groups[i].AdFn = static_cast<u8>(i < 8 ? 0 : i - 7);
        }
        Slave = boards;
        NbSlaves = 4;
        Broadcast = groups;
        NbBroadcasts = 11;
        Master[0] = make_CanA_IdMask(0, 0, 1, 1);
        Device[CAN_A].File = can_Open("cana");
    }

    std::vector<std::string> sent() { return log.sent(); }
    BusLog log;
};

// The data bytes count up from 0 and begin again after 255. They are static because the record
// only points at them.
static T_MsgRecord message(u64 Slaves, i32 Length) {
    static u8 Data[768];
    std::iota(Data, Data + 768, u8{0});
    return {Slaves, 3, 0x42, static_cast<i16>(Length), Data};
}

TEST_F(Framing, a_message_goes_to_as_few_addresses_as_name_its_boards) {
    // An identifier holds the message type from bit 24, the board number from bit 19 and the board
    // type from bit 14; 210 at the end is the sender 1.1. So 03108210 is board 2 of type 2, and
    // number 0, as in 03008210, means the whole type. In the mixed case whole types are served
    // first and the rest by single board.
    const struct {
        u64 Slaves;
        std::vector<std::string> Ids;
    } cases[] = {
        {0xF, {"03000210"}}, // all
        {6, {"03008210"}},   // both of type 2
        {1, {"03004210"}},   // the only one of its type
        {4, {"03108210"}},   // one of two
        {9 | 2, {"03004210", "0300C210", "03088210"}},
        {0, {}},
        {0x100, {}}, // on no interface
    };
    for (const auto& c : cases) {
        T_MsgRecord msg = message(c.Slaves, 0);
        EXPECT_EQ(0, send_Msg(&msg));
        std::vector<std::string> ids;
        // Each call of sent() goes on where the last one stopped, so a case sees only its own
        // frames.
        for (const std::string& frame : sent()) ids.push_back(frame.substr(0, frame.find(' ')));
        EXPECT_EQ(c.Ids, ids) << c.Slaves;
    }
}

TEST_F(Framing, long_messages_are_cut_into_chains) {
    // A single frame has room for 7 data bytes. Beyond that the identifier gets the chain bit (10
    // becomes 18) and each frame gives up one byte to a countdown, which leaves 6. The first frame
    // has 0x80 plus the number still to come: 13 bytes need three frames, marked 82, 01 and 00.
    // 768 bytes need 128, so the first has 0x80 + 127 = FF, the largest possible mark.
    const struct {
        i32 Length;
        size_t Frames;
        std::string First, Last;
    } cases[] = {
        {0, 1, "03004210 42", "03004210 42"},
        {7, 1, "03004210 42 00 01 02 03 04 05 06", "03004210 42 00 01 02 03 04 05 06"},
        {8, 2, "03004218 42 81 00 01 02 03 04 05", "03004218 42 00 06 07"},
        {12, 2, "03004218 42 81 00 01 02 03 04 05", "03004218 42 00 06 07 08 09 0A 0B"},
        {13, 3, "03004218 42 82 00 01 02 03 04 05", "03004218 42 00 0C"},
        {768, 128, "03004218 42 FF 00 01 02 03 04 05", "03004218 42 00 FA FB FC FD FE FF"},
    };
    for (const auto& c : cases) {
        const T_MsgRecord msg = message(1, c.Length);
        EXPECT_EQ(0, send_Msg(&msg));
        const auto frames = sent();
        ASSERT_EQ(c.Frames, frames.size());
        EXPECT_EQ(c.First, frames.front());
        EXPECT_EQ(c.Last, frames.back());
    }
}

// A frame as the board 2.1 sends it.
static MSG_CAN frame(bool Chained, std::vector<u8> Data) {
    MSG_CAN f{};
    f.id = 3u << 24 | 1u << 9 | 2u << 4 | (Chained ? CAN_ID_CHAINED : 0) | 5; // the driver counts in bits 0-2
    f.len = static_cast<u8>(Data.size());
    std::copy(Data.begin(), Data.end(), f.data);
    return f;
}
// Returns 1 when the frame completes a message, which pRef then names, and 0 when there is nothing
// to fetch yet or the frame was dropped.
static i32 take(T_MsgRef* pRef, const MSG_CAN& f) { return manage_MsgCan(pRef, Id2Mask(CAN_A, f.id), &f); }
// Copies the data and then gives the buffer back. Every completed message has to pass through
// here, or its buffer stays taken.
static std::vector<u8> content(T_MsgRef Ref) {
    const T_MsgRecord* pMsg = msg_of(Ref);
    std::vector<u8> Data(pMsg->pP, pMsg->pP + pMsg->NbP);
    free_MsgIndex_READ(&Ref);
    return Data;
}

TEST_F(Framing, received_frames_are_put_together) {
    T_MsgRef ref;
    EXPECT_EQ(1, take(&ref, frame(false, {0x82, 1, 2, 3})));
    EXPECT_EQ(2u, msg_of(ref)->Slaves);
    EXPECT_EQ(0x82, msg_of(ref)->Function);
    EXPECT_EQ((std::vector<u8>{1, 2, 3}), content(ref));
    // Two chains and a single frame at the same time.
    EXPECT_EQ(0, take(&ref, frame(true, {0x82, 0x82, 1, 2, 3, 4, 5, 6})));
    // The same board may have several chains open, kept apart by their function: 0x82 and 0x83
    // here.
    EXPECT_EQ(0, take(&ref, frame(true, {0x83, 0x81, 9, 9, 9, 9, 9, 9})));
    EXPECT_EQ(0, take(&ref, frame(true, {0x82, 1, 7, 8, 9, 10, 11, 12})));
    // A single frame is a message of its own even if a chain with the same function is open, and
    // it leaves that chain as it was.
    EXPECT_EQ(1, take(&ref, frame(false, {0x82, 5})));
    EXPECT_EQ((std::vector<u8>{5}), content(ref));
    EXPECT_EQ(1, take(&ref, frame(true, {0x83, 0, 9})));
    EXPECT_EQ(7u, content(ref).size());
    EXPECT_EQ(1, take(&ref, frame(true, {0x82, 0, 13})));
    EXPECT_EQ((std::vector<u8>{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}), content(ref));
    // A short message finds nothing left of the one before.
    EXPECT_EQ(1, take(&ref, frame(false, {0x82})));
    // Buffers are used again, so the bytes past a short message must have been cleared.
    EXPECT_TRUE(std::all_of(msg_of(ref)->pP, msg_of(ref)->pP + 12, [](u8 b) { return b == 0; }));
    content(ref);
}

TEST_F(Framing, a_lost_frame_costs_one_message) {
    T_MsgRef ref;
    const MSG_CAN first = frame(true, {0x82, 0x82, 1, 2, 3, 4, 5, 6}), last = frame(true, {0x82, 0, 13});
    EXPECT_EQ(0, take(&ref, first));
    // The countdown jumps from 2 to 0 where 1 was due. The chain is given up as a whole, so the
    // repeated last frames find nothing to complete.
    EXPECT_EQ(0, take(&ref, last)); // the middle is missing
    EXPECT_EQ(0, take(&ref, last));
    EXPECT_EQ(0, take(&ref, last));
    EXPECT_EQ(0, take(&ref, first)); // the board sends it again
    EXPECT_EQ(0, take(&ref, frame(true, {0x82, 1, 7, 8, 9, 10, 11, 12})));
    EXPECT_EQ(1, take(&ref, last));
    EXPECT_EQ(13u, content(ref).size());
    // A message whose last frame was lost is not completed by the next one.
    EXPECT_EQ(0, take(&ref, frame(true, {0x82, 0x81, 0, 0, 0, 0, 0, 0})));
    // A new first frame replaces the half message: only its six bytes and the last one may appear
    // in the result.
    EXPECT_EQ(0, take(&ref, frame(true, {0x82, 0x81, 2, 2, 2, 2, 2, 2})));
    EXPECT_EQ(1, take(&ref, frame(true, {0x82, 0, 2})));
    EXPECT_EQ((std::vector<u8>(7, 2)), content(ref));
    // Nor by the rest of one whose first frame is refused, or lost as well.
    for (const bool lost : {false, true}) {
        // The half message left open here must not be finished by the last frame below. Either a
        // first frame that is too short to be full ends it, or two seconds without a frame do.
        EXPECT_EQ(0, take(&ref, frame(true, {0x82, 0x81, 0, 0, 0, 0, 0, 0})));
        if (lost)
            sleep_ms(2000);
        else
            EXPECT_EQ(0, take(&ref, frame(true, {0x82, 0x81, 2, 2})));
        EXPECT_EQ(0, take(&ref, frame(true, {0x82, 0, 2})));
    }
}

TEST_F(Framing, a_frame_that_comes_twice_counts_once) {
    T_MsgRef ref;
    for (i32 n = 0; n < 2; ++n) EXPECT_EQ(0, take(&ref, frame(true, {0x82, 0x82, 1, 1, 1, 1, 1, 1})));
    // The countdown tells a repeated frame from the next one, since the data are equal on purpose.
    // Had a copy been counted, the result would not have 13 bytes.
    for (i32 n = 0; n < 2; ++n) EXPECT_EQ(0, take(&ref, frame(true, {0x82, 1, 1, 1, 1, 1, 1, 1})));
    EXPECT_EQ(1, take(&ref, frame(true, {0x82, 0, 1})));
    EXPECT_EQ((std::vector<u8>(13, 1)), content(ref));
    // A copy of the last frame comes after the message is complete and must not begin another.
    EXPECT_EQ(0, take(&ref, frame(true, {0x82, 0, 1})));
}

TEST_F(Framing, random_frames_cost_no_buffer) {
    std::srand(7);
    i32 messages = 0;
    for (i32 n = 0; n < 200000; ++n) {
        MSG_CAN f{};
        f.id = static_cast<u32>(std::rand()) & 0x1FFFFFFF;
        // Lengths up to 15 go beyond the 8 bytes that a frame holds, so the length may not be
        // believed.
        f.len = static_cast<u8>(std::rand() % 16);
        for (u8& b : f.data) b = static_cast<u8>(std::rand());
        T_MsgRef ref;
        const u64 Slaves = Id2Mask(CAN_A, f.id);
        // A mask of 0 means that no known board has this address; such frames are not passed on.
        if (Slaves && manage_MsgCan(&ref, Slaves, &f)) {
            content(ref);
            ++messages;
        }
    }
    // Guards the test itself: enough messages must have been completed for the count of buffers to
    // mean something.
    EXPECT_GT(messages, 500);
    // Half messages still hold buffers and have to give them back before the pool is counted.
    init_MsgIncomplete();
    for (i32 i = 0; i < 2047; ++i) ASSERT_GE(get_MsgIndex_READ(MSG_SHORT), 0); // no buffer was lost
}

// The fatal page sends messages too, to stop the machine. They must not wait for a lock that the failed thread holds,
// nor fail again.
static i32 fatal_Page() {
    const T_MsgRecord msg = message(1, 12);
    CmdLock lock;
    // Leaves with 42 only if the bus lock is already held and sending gives up with a timeout
    // instead of failing again. _Exit runs no destructors, so nothing waits for the locks on the
    // way out.
    std::_Exit(holds_BusLock() && send_Msg(&msg) == CAN_ERR_TIMEOUT ? 42 : 1);
}
TEST_F(Framing, a_bus_that_takes_nothing_ends_in_the_fatal_page) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe"; // the simulated machine has a thread
    EXPECT_EXIT(
        {
            can_Open("cana");
            assert_alarm = fatal_Page;
            bus_faults.refuse = -1;
            const T_MsgRecord msg = message(1, 12);
            CmdLock lock_1;
            ExchangeLock lock_2;
            if (send_Msg(&msg) != CAN_ERR_TIMEOUT) std::_Exit(2);
        },
        testing::ExitedWithCode(42), "");
}
