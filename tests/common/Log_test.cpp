/*
 * Checks the log file and the assertion that writes to it before it ends the process. ErrorInit
 * opens the file with a banner, the log calls add one line each, and ErrorClose adds the line that
 * begins with Fin. Some tests read the file while it is still open, so each line must reach it at
 * once. EXPECT_EXIT runs its statement in a child process, so an alarm set there does not stay for
 * later tests.
 */
#include "Clock.h"
#include "Log.h"
#include "common/Fixture.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <regex.h>
#include <thread>
#include <vector>

static const char* const path = "/home/user/save/log/test.log";

TEST(Log, TailKeepsTheEnd) {
    // The sizes lie around the limit: of 50001 bytes just the first one goes. The E at the end
    // shows that the tail was kept, not the head.
    for (const size_t size : {0, 1, 50000, 50001, 60000}) {
        std::string text(size, 'x');
        if (size) text.back() = 'E';
        write_File(path, text);
        EXPECT_EQ(ErrorTail(path, 50000), 0);
        EXPECT_EQ(read_File(path), text.substr(size > 50000 ? size - 50000 : 0));
    }
    EXPECT_EQ(ErrorTail("/nowhere", 10), 0);
}

TEST(Log, LineHasPlaceDateAndMessage) {
    ASSERT_GT(ErrorInit(path), 0);
    // The folders are replaced by ../src/ and only the file name stays, as the pattern below
    // expects.
    write_ErrorLog("app/src/comm/CanLink.cpp", 57, "Connexion au %s", "cana");
    // The 300 letters are cut to 119, and the line must still end with its newline.
    write_ErrorLog("CanLink.cpp", 58, "%s", std::string(300, 'm').c_str());
    EXPECT_EQ(ErrorClose(), 0);
    // Nothing of this may appear: the pattern ends right after the Fin line.
    LOG_ERROR("after the end");
    const std::string log = read_File(path), date = "[A-Z][a-z]{2} [A-Z][a-z]{2} [ 0-9]{2} [0-9:]{8}";
    const std::string pattern = "^\n\nProjet : brolta\n" + date +
                                " [0-9]{4}\n\\.\\./src/CanLink\\.cpp 57 : " + date +
                                " Connexion au cana\n\\.\\./src/CanLink\\.cpp 58 : " + date +
                                " m{119}\nFin - " + date + " [0-9]{4}\n\n$";
    regex_t expected;
    ASSERT_EQ(regcomp(&expected, pattern.c_str(), REG_EXTENDED), 0);
    EXPECT_EQ(regexec(&expected, log.c_str(), 0, nullptr, 0), 0) << log;
    regfree(&expected);
}

TEST(Log, StaysSmallWhileTheMachineIsOn) {
    ErrorInit(path);
    // 30000 lines with 60 letters each make over 1.8 million bytes, so the file has to be
    // shortened during the loop, not just at the next start.
    for (i32 i = 0; i < 30000; i++) LOG_ERROR("%i %s", i, std::string(60, 'x').c_str());
    const std::string log = read_File(path);
    EXPECT_LT(log.size(), 1000000u);
    // The shortened file must begin with a whole line.
    EXPECT_EQ(log.substr(0, 7), "../src/");
    EXPECT_NE(log.find(" 29999 x"), std::string::npos);
    ErrorClose();
}

TEST(Log, LinesOfThreadsDoNotMix) {
    ErrorInit(path);
    // The banner does not end in 50 equal letters, so its length is kept to skip it below.
    const std::string banner = read_File(path);
    std::vector<std::thread> threads;
    for (char c = 'a'; c < 'e'; c++)
        threads.emplace_back([c] {
            for (int i = 0; i < 200; i++) LOG_ERROR("%s", std::string(50, c).c_str());
        });
    for (std::thread& thread : threads) thread.join();
    // Each thread writes its own letter, so a line whose last 50 characters differ was mixed with
    // another. Four threads with 200 lines make 800, so none may be lost either.
    std::istringstream lines(read_File(path).substr(banner.size()));
    int nb = 0;
    for (std::string line; std::getline(lines, line); nb++)
        EXPECT_EQ(std::count(line.end() - 50, line.end(), line.back()), 50) << line;
    EXPECT_EQ(nb, 800);
    ErrorClose();
}

// The fatal page may fail itself, and other threads may fail meanwhile: the process must end all the same.
TEST(Assertion, EndsTheProcessOnce) {
    ErrorInit(path);
    EXPECT_EXIT(my_assert(path == nullptr), testing::ExitedWithCode(156), "");
    // The child has written the condition and closed the log before it ended.
    EXPECT_NE(read_File(path).find("path == nullptr\nFin - "), std::string::npos);
    // The alarm fails an assertion itself, which must not start the alarm again without end.
    EXPECT_EXIT(
        {
            assert_alarm = []() -> i32 { assert_Failed("Page.cpp", 1, "again"); };
            my_assert(false);
        },
        testing::ExitedWithCode(156), "");
    EXPECT_EXIT(
        {
            assert_alarm = []() -> i32 {
                // This thread fails while the alarm of the first one is still running. The status
                // must be 156 whichever of them ends the process.
                std::thread other([] { my_assert(false); });
                other.detach();
                sleep_ms(200); // the other thread has failed and waits
                _assert_finished = 1;
                sleep_ms(5000);
                return 0;
            };
            my_assert(false);
        },
        testing::ExitedWithCode(156), "");
    // The failures happened in child processes, so assertions are still on in this one.
    EXPECT_EQ(_assert_enabled, 1);
}
