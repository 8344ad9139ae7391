#include "gui/Operator.h"
#include "Process.h"
#include "gui/DFB_Buttons.h"
#include "hmi/HMI_Texts.h"
#include "hmi/HMI_v0.h"
#include "records/McState.h"
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <directfb.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

static Operator* at_work = nullptr;
static pid_t server = 0;

static i64 now_ms() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

// Takes the first free display number and tells it once the server listens.
static void start_Server() {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    server = fork();
    if (server == 0) {
        const std::string fd = std::to_string(ends[1]);
        if (freopen("/dev/null", "w", stderr) == nullptr) _exit(127);
        execlp("Xvfb", "Xvfb", "-displayfd", fd.c_str(), "-screen", "0", "800x600x24", "-extension", "GLX",
               "-nolisten", "unix", nullptr);
        _exit(127);
    }
    close(ends[1]);
    char number[16] = "";
    for (std::size_t n = 0; n + 1 < sizeof number && read(ends[0], number + n, 1) == 1 && number[n] != '\n';)
        n++;
    close(ends[0]);
    ASSERT_GE(number[0], '0') << "Xvfb does not start";
    number[strcspn(number, "\n")] = 0;
    setenv("DISPLAY", (std::string(":") + number).c_str(), 1);
}

u16 poll_Operator() {
    const u16 key = get_Keycode_DFB(0);
    if (key != KEY_NONE || at_work == nullptr) {
        if (at_work) at_work->idle_since = now_ms();
        return key;
    }
    if (now_ms() - at_work->idle_since < 30) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    } else if (at_work->next < at_work->steps.size()) {
        const Operator::Step step = at_work->steps[at_work->next++];
        step();
        at_work->idle_since = now_ms();
    } else if (now_ms() - at_work->idle_since > 3000) {
        ADD_FAILURE() << "A dialog still waits although the operator is done";
        McState.Run = 0;
    }
    return KEY_NONE;
}

Operator::Operator() {
    start_Server();
    setenv("DFBARGS", "system=x11,mode=800x600,no-sighandler", 1);
    get_Keycode = poll_Operator;
    EXPECT_EQ(init_Screen_DFB(), 0);
    run_Program({"mkdir", "-p", "/home/user/kelvarn/config"});
    run_Program({"cp", "/home/user/save/config/texts.csv.gz", "/home/user/kelvarn/config/"});
    EXPECT_EQ(open_TextFile(1), 0);
    EXPECT_EQ(init_HMI_v0(), 0);
    init_HMI_From_Theme("/home/user/save/config/theme2_V2.txt");
    Theme.PromptPath = Theme.ScreenFrame = 0;
    Theme.IconMode = 1;
    SGR_Clear();
    at_work = this;
    idle_since = now_ms();
}

Operator::~Operator() {
    at_work = nullptr;
    close_Screen_DFB();
    Release_DFB();
    if (server) kill(server, SIGTERM);
    waitpid(server, nullptr, 0);
}

static void xdotool(std::vector<std::string> args) {
    args.insert(args.begin(), "xdotool");
    EXPECT_EQ(run_Program(args), 0);
}

Operator& Operator::then(Step step) {
    steps.push_back(std::move(step));
    return *this;
}
Operator& Operator::press(i32 x, i32 y) {
    return then([=] { xdotool({"mousemove", std::to_string(x), std::to_string(y), "mousedown", "1"}); });
}
Operator& Operator::release() {
    return then([] { xdotool({"mouseup", "1"}); });
}
Operator& Operator::touch(i32 x, i32 y) { return press(x, y).release(); }
Operator& Operator::key(const char* name) {
    return then([=] { xdotool({"key", name}); });
}
Operator& Operator::type(const char* digits) {
    for (; *digits; digits++) {
        const std::string name(1, *digits);
        then([=] { xdotool({"key", name}); });
    }
    return *this;
}
Operator& Operator::look(const char* name) {
    return then([=] {
        if (const char* folder = std::getenv("GALLERY"))
            run_Program({"import", "-window", "root", std::string(folder) + "/" + name + ".png"});
    });
}

u16 Operator::wait() {
    for (;;) {
        const u16 key = poll_Operator();
        if (key != KEY_NONE) return key;
        if (next == steps.size() && now_ms() - idle_since > 100) return KEY_NONE;
    }
}

u32 pixel(i32 x, i32 y) {
    void* data;
    int pitch;
    if (primary->Lock(primary, DSLF_READ, &data, &pitch) != DFB_OK) return 0xFFFFFFFF;
    const u32 color = reinterpret_cast<u32*>(static_cast<char*>(data) + y * pitch)[x] & 0xFFFFFF;
    primary->Unlock(primary);
    return color;
}
