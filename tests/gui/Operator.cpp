/*
 * Forks Xvfb and puts poll_Operator in place of the program's key poll, which reads real input
 * first and acts after a run of empty polls. The chained methods just queue a Step: an action,
 * mostly an xdotool call, and perhaps a condition. The condition holds back the next step until
 * mousepos or keys_seen shows that the program took the input. The poll finds its operator through
 * at_work, so one Operator may live at a time.
 */
#include "gui/Operator.h"
#include "Process.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <directfb.h>
#include <gtest/gtest.h>
#include <memory>
#include <sstream>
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
    // With the parent's copy of the write end closed, the read below ends if Xvfb dies without a
    // word; left open, it would block for good.
    close(ends[1]);
    std::string number = ":";
    for (char c; read(ends[0], &c, 1) == 1 && c != '\n';) number += c;
    close(ends[0]);
    ASSERT_GT(number.size(), 1u) << "Xvfb does not start";
    setenv("DISPLAY", number.c_str(), 1);
}

u16 poll_Operator() {
    Touch_Pause = {}; // this operator needs no time to read
    Operator* op = at_work;
    if (op == nullptr) return get_Keycode_DFB(0);
    const u16 key = op->read();
    if (key != KEY_NONE) op->keys_seen++;
    // Asked after the read, so that the condition judges the key and the touch state that this
    // very poll brought in.
    if (op->waits_for && op->waits_for()) op->waits_for = nullptr;
    if (key != KEY_NONE) {
        op->idle_polls = 0;
        return key;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const bool late = now_ms() - op->last_action > 20000;
    if (op->waits_for && !late) return key;
    // A condition is still set here only after more than 20 s. The failure is noted and the wait
    // given up, so the rest of the list still plays.
    EXPECT_FALSE(late && op->waits_for) << "The program did not see step " << op->next;
    op->waits_for = nullptr;
    // A dialog that opens drops earlier keys: wait until it has done so.
    if (++op->idle_polls < 5) return key;
    if (op->next < op->steps.size()) {
        const Operator::Step& step = op->steps[op->next++];
        op->idle_polls = 0;
        step.act();
        op->waits_for = step.seen;
        op->last_action = now_ms();
    } else if (late) {
        ADD_FAILURE() << "A dialog still waits although the operator is done";
        McState.Run = 0;
        // Starts the 20 s anew, so a dialog that stays open adds one failure per period and not
        // one per poll.
        op->last_action = now_ms();
    }
    return KEY_NONE;
}

Operator::Operator() {
    setenv("SIM_SPEED", "1", 1); // the screen has a time of its own
    start_Server();
    setenv("DFBARGS", "system=x11,mode=800x600,quiet,no-sighandler,no-mmx", 1);
    get_Keycode = poll_Operator;
    EXPECT_EQ(init_Screen_DFB(), 0);
    run_Program({"mkdir", "-p", "/home/user/kelvarn/config"});
    EXPECT_EQ(open_TextFile(1), 0);
    EXPECT_EQ(init_HMI_v0(), 0);
    init_HMI_From_Theme("/home/user/save/config/theme2_V2.txt");
    Theme.PromptPath = Theme.ScreenFrame = 0;
    Theme.IconMode = 1;
    SGR_Clear();
    // Set once the screen is up, so that a poll during the setup falls back to the plain keyboard
    // read.
    at_work = this;
    last_action = now_ms();
}

Operator::~Operator() {
    at_work = nullptr;
    close_Screen_DFB();
    Release_DFB();
    kill(server, SIGTERM);
    waitpid(server, nullptr, 0);
}

static void xdotool(std::vector<std::string> args) {
    args.insert(args.begin(), "xdotool");
    EXPECT_EQ(run_Program(args), 0);
}
static void point(const char* action, i32 x, i32 y) {
    xdotool({"mousemove", std::to_string(x), std::to_string(y), action, "1"});
}
static bool is_Pressed() { return mousepos.Pressed != 0; }
static bool is_Released() { return mousepos.Pressed == 0; }

Operator& Operator::then(std::function<void()> step) {
    steps.push_back({std::move(step), nullptr});
    return *this;
}
Operator& Operator::press(i32 x, i32 y) {
    steps.push_back({[=] { point("mousedown", x, y); }, is_Pressed});
    return *this;
}
Operator& Operator::release() {
    steps.push_back({[] { xdotool({"mouseup", "1"}); }, is_Released});
    return *this;
}
// True once the touch was polled: one poll takes the press, a later one the release.
static std::function<bool()> was_Touched() {
    // A released panel alone proves nothing, as it was released before the click too; the flag
    // remembers that the press came first.
    return [pressed = false]() mutable {
        pressed |= mousepos.Pressed != 0;
        return pressed && mousepos.Pressed == 0;
    };
}
static void touch_Button(const T_Button& b) {
    point("click", b.Ctx->Origin.X + b.X + b.Width / 2, b.Ctx->Origin.Y + b.Y + b.Height / 2);
}
Operator& Operator::touch(i32 x, i32 y) {
    steps.push_back({[=] { point("click", x, y); }, was_Touched()});
    return *this;
}
Operator& Operator::touch(const T_Button& button) {
    // Holds the button by reference, so its place is read when the step runs; the button must
    // outlive the list of steps.
    steps.push_back({[&button] { touch_Button(button); }, was_Touched()});
    return *this;
}
Operator& Operator::touch_Keyboard(const char* keys) {
    std::istringstream list(keys);
    for (std::string caption; list >> caption;)
        steps.push_back({[caption] {
                             for (i32 i = 0; i < KbdModal.Nb_Keys; i++)
                                 if (KbdModal.Keys[i].Text == caption) return touch_Button(KbdModal.Keys[i]);
                             // No click follows, so was_Touched stays false and the step also runs
                             // into the 20 s limit.
                             ADD_FAILURE() << "No key " << caption;
                         },
                         was_Touched()});
    return *this;
}

Operator& Operator::key(const std::string& names) {
    std::istringstream list(names);
    std::vector<std::string> args = {"key"};
    for (std::string name; list >> name;) args.push_back(name);
    // Shared, because the action sets the goal and the condition, a separate function object,
    // reads it. "1 2 ctrl+Down" makes four args with the leading "key"; with keys_seen at 5 the
    // goal is 5 + 4 - 1 = 8.
    auto wanted = std::make_shared<i32>();
    steps.push_back({[=] {
                         *wanted = keys_seen + static_cast<i32>(args.size()) - 1;
                         xdotool(args);
                     },
                     [=] { return keys_seen >= *wanted; }});
    return *this;
}
Operator& Operator::dead_Key(const char* name) {
    return then([=] { xdotool({"key", name}); });
}

Operator& Operator::look(const char* name) {
    if (const char* folder = std::getenv("GALLERY"))
        then([=] { run_Program({"import", "-window", "root", std::string(folder) + "/" + name + ".png"}); });
    return *this;
}

std::vector<u16> Operator::play() {
    std::vector<u16> keys;
    // done() needs five empty polls, and the count may still stand at 5 from the last play.
    // Without the reset, a play with no new steps would end before it collected the codes that
    // already wait in the program.
    idle_polls = 0;
    while (!done())
        if (const u16 key = poll_Operator(); key != KEY_NONE) keys.push_back(key);
    return keys;
}

std::vector<u32> pixels(i32 x, i32 y, i32 w, i32 h) {
    std::vector<u32> colors;
    void* data;
    int pitch;
    // The empty result makes pixel() throw at its at(0).
    if (primary->Lock(primary, DSLF_READ, &data, &pitch) != DFB_OK) return colors;
    // pitch is the length of a row in bytes, so the row is found on a char pointer and the column
    // on a u32 one: with w = 10, i = 23 is row 2, column 3. The mask drops the top byte.
    for (i32 i = 0; i < w * h; i++)
        colors.push_back(reinterpret_cast<u32*>(static_cast<char*>(data) + (y + i / w) * pitch)[x + i % w] &
                         0xFFFFFF);
    primary->Unlock(primary);
    return colors;
}
