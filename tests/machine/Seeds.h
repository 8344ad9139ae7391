#pragma once
// For tests whose random events follow from a seed: each seed runs in a process of its own.
#include "common/Fixture.h"
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <string>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

// Replaces this process by one test of this program, in the same room: like a power cut and a new start.
[[noreturn]] inline void begin_Again(const char* test) {
    std::fflush(stdout);
    execl("/proc/self/exe", testing::internal::GetArgvs()[0].c_str(),
          (std::string("--gtest_filter=") + test).c_str(), nullptr);
    _exit(127);
}

// Runs one test of this program with VARIABLE=seed, in the same room. Limited to five minutes of processor time.
inline void play_Seed(const char* variable, i32 seed, const char* test) {
    const std::string output = "/tmp/played";
    std::printf("%s=%i\n", variable, seed); // printed first, so that it is known when the test hangs
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        const rlimit computing{300, 310};
        setrlimit(RLIMIT_CPU, &computing);
        setenv(variable, std::to_string(seed).c_str(), 1);
        const int file = open(output.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
        dup2(file, 1);
        dup2(file, 2);
        begin_Again(test);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (status == 0) return;
    const bool hangs = WIFSIGNALED(status) && WTERMSIG(status) == SIGXCPU;
    const std::string text = read_File(output);
    ADD_FAILURE() << variable << "=" << seed << (hangs ? " hangs\n" : "\n") << text.substr(0, 1500)
                  << "\n...\n"
                  << text.substr(std::max<size_t>(text.size(), 2500) - 2500);
}
