/*
 * Checks the dialogs with the operator: questions from other threads, yes or no, choices,
 * confirmations and the splitting of long texts. ask_Operator holds a worker thread until the main
 * thread runs its question in serve_Questions, or until McState.Run is 0, when the worker gets its
 * default answer. The other dialogs run on the main thread with typed keys.
 */
#include "Clock.h"
#include "Fixture.h"
#include "records/Alarms.h"
#include <atomic>
#include <cstring>
#include <thread>

TEST_F(Hmi, QuestionsOfOtherThreadsAreAskedByTheMainThread) {
    McState.Run = 1;
    const std::thread::id main_thread = std::this_thread::get_id();
    std::atomic<i32> answered = 0, sum = 0;
    const auto ask = [&](i32 n) {
        sum += ask_Operator([&, n] {
            EXPECT_EQ(std::this_thread::get_id(), main_thread);
            serve_Questions(); // its own dialog polls keys too
            return n;
        });
        answered++;
    };
    std::thread first(ask, 1), second(ask, 10);
    // The main thread has to serve before it joins: the workers wait for it, and joining first
    // would block all three.
    while (answered < 2) {
        serve_Questions();
        sleep_ms(1);
    }
    first.join();
    second.join();
    EXPECT_EQ(sum, 11);
    EXPECT_EQ(ask_Operator([] { return 5; }), 5); // on the main thread it is asked at once

    // The main thread no longer serves it.
    std::thread late([&] { sum = ask_Operator([] { return 1; }, -7); });
    // Gives the thread time to post its question, so that switching off meets a waiting one and
    // the default -7 comes back.
    sleep_ms(50);
    McState.Run = 0;
    late.join();
    EXPECT_EQ(sum, -7);
    serve_Questions(); // withdrawn
}

TEST_F(Hmi, EscMeansNoAndOkYes) {
    // The return value tells whether the answer differs from before; Enter keeps what is there.
    const struct {
        u8 Before;
        std::initializer_list<u16> Keys;
        i32 Changed;
        u8 After;
    } cases[] = {{1, {KEY_ESC}, 1, 0},
                 {0, {KEY_OK}, 1, 1},
                 {1, {KEY_ENTER}, 0, 1},
                 {1, {}, 0, 1}}; // last: switched off
    for (const auto& c : cases) {
        type_Keys(c.Keys);
        u8 value = c.Before;
        EXPECT_EQ(get_YesNo_Value_FromHMI(309, &value), c.Changed);
        EXPECT_EQ(value, c.After);
    }
}

TEST_F(Hmi, ChoiceSkipsEmptyEntries) {
    // Entries of 0 get no line, so the digit 2 is the second shown text, 45, at index 3.
    const i32 texts[] = {0, 1012, 0, 45};
    i32 index = 1;
    type_Keys({'2'});
    EXPECT_EQ(get_Choice_Value_FromHMI(328, &index, texts, 4), 1);
    EXPECT_EQ(index, 3);
    type_Keys({KEY_ESC});
    EXPECT_EQ(get_Choice_Value_FromHMI(328, &index, texts, 4), 0);
    EXPECT_EQ(index, 3);
}

TEST_F(Hmi, ConfirmationCallbackEndsTheWait) {
    // The wait goes on while the callback returns 0: A is passed over, X ends it before ESC is
    // read. The callback is removed afterwards.
    ErrState.Confirm_Fn = [](u16* key, void*) -> i32 { return *key == 'X'; };
    type_Keys({'A', 'X', KEY_ESC});
    EXPECT_EQ(get_UserConfirmation(21), 1);
    EXPECT_EQ(ErrState.Confirm_Fn, nullptr);
    type_Keys({KEY_ESC});
    EXPECT_EQ(get_UserCancel(21), 1);
}

TEST(Questions, LongTextIsSplitAtABlank) {
    char text[200], rest[200];
    std::memset(text, 'a', 100);
    text[100] = 0;
    EXPECT_EQ(split_txt_if_necessary(text, rest, 80), nullptr);
    // The blank itself is dropped: 70 characters before it and 100 - 71 = 29 behind.
    text[70] = ' ';
    EXPECT_EQ(split_txt_if_necessary(text, rest, 80), rest);
    EXPECT_EQ(std::strlen(text), 70u);
    EXPECT_EQ(std::strlen(rest), 29u);
    EXPECT_EQ(split_txt_if_necessary(text, rest, 80), nullptr);
}
