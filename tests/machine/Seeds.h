#pragma once
// Tests that draw what happens from a number, the seed: each number is played in a process of its own.
#include "common/Fixture.h"
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <string>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// This process begins anew as one test of this program, in the room as it is: whatever it was doing is cut off.
[[noreturn]] inline void begin_Again(const char* test) {
    std::fflush(stdout);
    execl("/proc/self/exe", testing::internal::GetArgvs()[0].c_str(),
          (std::string("--gtest_filter=") + test).c_str(), nullptr);
    _exit(127);
}

// Plays one test of this program with VARIABLE=seed, in the room as it is. It has five minutes: the PC may be busy.
inline void play_Seed(const char* variable, i32 seed, const char* test) {
    const std::string output = "/tmp/played";
    const pid_t child = fork();
    if (child == 0) {
        setenv(variable, std::to_string(seed).c_str(), 1);
        const int file = open(output.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
        dup2(file, 1);
        dup2(file, 2);
        begin_Again(test);
    }
    int status = 0;
    i32 tenths = 0;
    while (waitpid(child, &status, WNOHANG) == 0) {
        if (++tenths == 3000) kill(child, SIGABRT);
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    if (status == 0) return;
    const std::string text = read_File(output);
    ADD_FAILURE() << variable << "=" << seed << (tenths >= 3000 ? " hangs\n" : "\n") << text.substr(0, 1500)
                  << "\n...\n"
                  << text.substr(std::max<size_t>(text.size(), 2500) - 2500);
}
