#include "Process.h"
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

extern char** environ;

i32 run_Program(const std::vector<std::string>& args, const char* directory, std::string* output) {
    // A shell changes the folder and becomes the program: it also runs scripts without "#!", which some boards have.
    std::vector<char*> argv;
    for (const char* word : {"sh", "-c", "cd \"$0\" || exit 127; exec \"$@\"", directory ? directory : "."})
        argv.push_back(const_cast<char*>(word));
    for (const std::string& arg : args) argv.push_back(const_cast<char*>(arg.c_str()));
    argv.push_back(nullptr);

    int ends[2] = {-1, -1};
    if (output && pipe2(ends, O_CLOEXEC) != 0) return 127;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
    if (output) posix_spawn_file_actions_adddup2(&actions, ends[1], 1);
    pid_t pid = 0;
    const int error = posix_spawnp(&pid, argv[0], &actions, nullptr, argv.data(), environ);
    posix_spawn_file_actions_destroy(&actions);

    constexpr size_t OUTPUT_MAX = 16 << 20; // an archive from outside may hold more than the memory
    if (output) {
        close(ends[1]);
        output->clear();
        char block[512];
        for (ssize_t n; output->size() < OUTPUT_MAX && (n = read(ends[0], block, sizeof block)) != 0;) {
            if (n > 0)
                output->append(block, static_cast<size_t>(n));
            else if (errno != EINTR)
                break;
        }
        close(ends[0]);
    }
    if (error != 0) return 127;
    int status = 0;
    while (waitpid(pid, &status, 0) < 0 && errno == EINTR) {
    }
    if (output && output->size() >= OUTPUT_MAX)
        return 128 + SIGPIPE; // the program itself may have ended well: its last bytes fitted into the pipe
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

std::string safe_Argument(const std::string& path) {
    return !path.empty() && path[0] == '-' ? "./" + path : path;
}

void end_Process(i32 code) {
    std::fflush(stdout);
    _exit(static_cast<u8>(code));
}
