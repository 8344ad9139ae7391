// A random operator. Controlled by a seed, it touches buttons, fields and
// lines of the real screen on any page, presses keys, types numbers and texts,
// starts and stops runs, presses the machine's buttons, pulls out the USB key
// and cuts the power. Afterwards:
//   - the application lives, and starts again with what it has stored
//   - no question stays for ever: the main menu can be reached
//   - no number was accepted outside the limits shown
//
// A seed repeats itself exactly:  HANDS=1234 ./test debug -R Hands;
// HANDS=301-400 plays many. HANDS_PICTURES=FOLDER keeps pictures of every page
// that was opened.
#include "Clock.h"
#include "Machine.h"
#include "gui/DFB_Buttons.h"
#include "gui/Draw.h"
#include "hmi/AccessCodes.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "machine/Machines.h"
#include "machine/Seeds.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "screens/HMI.h"
#include "start/Application.h"
#include <cstring>
#include <ctime>
#include <deque>
#include <directfb.h>
#include <fstream>
#include <map>
#include <random>

namespace {
using Key = DFBInputDeviceKeyIdentifier;

// The standard fixes the number sequence of this generator, so a seed gives the same hands with
// any library. One draw more or less anywhere shifts all that follow.
std::mt19937 dice;
// The argument must not be 0, since the remainder would divide by it. Callers with a list that may
// be empty check it first.
size_t draw(size_t below) { return dice() % below; } // the library's distributions differ
template <class T, size_t N> const T& any(const T (&list)[N]) { return list[draw(N)]; }

std::string where() {
    char path[PATH_SIZE];
    make_Path(path);
    return path;
}
void tell(const std::string& what) {
    std::printf("%8.1f s  %-9s %s\n", static_cast<double>(clock_ms()) / 1000, where().c_str(), what.c_str());
}

// ---- Events on their way to keyboard and touch panel

struct T_Event {
    i64 At;
    DFBInputEventType Type;
    Key Id;
    int Modifiers, X, Y;
};
// One queue serves both devices, in order of time. A key at the front holds back the touches
// behind it, and the other way round.
std::deque<T_Event> events;
T_Event last_Touch;
i64 busy_Until; // until then the hands rest

// Nothing reaches the application here: the event is queued for the time busy_Until, which then
// moves on, so that a series of calls becomes a series in time.
void press(i32 key, int modifiers = 0) {
    events.push_back({busy_Until, DIET_KEYPRESS, static_cast<Key>(key), modifiers, 0, 0});
    busy_Until += 50;
}
void touch(i32 x, i32 y) {
    events.push_back({busy_Until, DIET_BUTTONPRESS, {}, 0, x, y});
    // The finger lifts after 80 ms, and the next event can follow 70 ms later.
    events.push_back({busy_Until + 80, DIET_BUTTONRELEASE, {}, 0, x, y});
    busy_Until += 150;
}
void touch(const T_Button& b) {
    // Button places count from the origin of their context, while the touch panel reports places
    // on the screen.
    touch(b.Ctx->Origin.X + b.X + b.Width / 2, b.Ctx->Origin.Y + b.Y + b.Height / 2);
}

// ---- Typing

enum { NOTHING, TEXT, NUMBER, CODE } asked;
// These hold the limits of the open question and mean something only while asked is NUMBER.
i32 smallest, largest;

// The date as a number of eight digits is multiplied, shifted and cut to its last seven digits.
// Leading zeros are not typed.
std::string code_OfToday() {
    const std::time_t now = clock_Time();
    char date[9];
    std::strftime(date, sizeof date, "%Y%m%d", std::localtime(&now));
    return std::to_string((std::stoull(date) * Conf_Code_Factor + Conf_Code_Offset) % 10000000);
}
std::string some_Text() {
    static const char* const TEXTS[] = {"",
                                        "0",
                                        "-1",
                                        "99999999999999999999",
                                        "-99999",
                                        "65536",
                                        "1.5",
                                        "31.12.2027",
                                        "23.59",
                                        "..",
                                        "../../ETC",
                                        "*",
                                        "\\",
                                        "JERSEY",
                                        "A B",
                                        "-RF",
                                        "20 40",
                                        "100",
                                        "ABCDEFGHIJKLMNOPQRSTUVWXYZABCDEFGHIJKLMNOPQRSTUVWXYZ"};
    if (asked == CODE && draw(4)) return code_OfToday();
    if (asked != NUMBER || !draw(3)) return any(TEXTS);
    // Counted in 64 bits, since a question may allow the whole 32-bit range. Limits of -100 and
    // 100 give 201 values.
    const i64 room = i64{largest} - smallest + 1;
    // A third of these answers is the upper limit itself, the rest lie anywhere between both
    // limits. The maximum with 1 keeps the remainder from dividing by 0.
    return std::to_string(draw(3) ? smallest + static_cast<i64>(dice()) % std::max<i64>(room, 1) : largest);
}
void type(const std::string& text) {
    tell("type " + text);
    for (const char c : text) {
        if (c >= '0' && c <= '9') press(DIKI_0 + c - '0');
        if (c >= 'A' && c <= 'Z') press(DIKI_A + c - 'A');
        // Signs other than letters and digits are touched on the keyboard shown. One that it does
        // not have is left out.
        for (i32 i = 0; i < KbdModal.Nb_Keys; i++)
            if (!std::isalnum(c) && KbdModal.Keys[i].Key == c) touch(KbdModal.Keys[i]);
    }
    press(draw(8) ? DIKI_ENTER : DIKI_ESCAPE);
}

// Wraps the real question. The hands act while it waits, and some_Text then learns from these
// variables what fits. A result of 0 means that no number was accepted, so only other results are
// checked against the limits.
i32 ask_Number(i32 comment, i32* value, i32 min, i32 max) {
    asked = NUMBER;
    smallest = min;
    largest = max;
    const i32 result = get_Int_Value_FromHMI_v1(comment, value, min, max);
    asked = NOTHING;
    EXPECT_TRUE(!result || (*value >= min && *value <= max)) << comment << ": " << *value;
    return result;
}
i32 ask_Text(i32 comment, char* text, i32 size, u8 shown, u8 option) {
    // A text that is not shown while typing is taken for an access code.
    asked = shown ? TEXT : CODE;
    const i32 result = get_String_Value_FromHMI_v1(comment, text, size, shown, option);
    asked = NOTHING;
    return result;
}

// ---- Everything else

std::vector<const T_Button*> buttons_Shown() {
    std::vector<const T_Button*> all;
    const auto add = [&](const T_Button* b, i32 nb) {
        for (i32 i = 0; i < nb; i++)
            if (b[i].Show && b[i].Enable && b[i].Ctx) all.push_back(&b[i]);
    };
    add(KbdModal.Keys, KbdModal.Nb_Keys);
    add(ilist, DFB_Nb_ilist);
    // From the seventh on, these can be touched even while a question is open. With fewer than six
    // the count is negative and the loop adds nothing.
    add(but + 6, DFB_Nb_Buttons - 6);
    if (!Stop_Allowed) return all; // a question lies over the rest
    add(but, std::min(DFB_Nb_Buttons, 6));
    add(ifn, DFB_Nb_ifn);
    if (!draw(4)) add(imenu, DFB_Nb_imenu); // seldom, or no page would stay open for long
    if (!draw(3)) add(isub, DFB_Nb_isub);
    return all;
}

void load_Program() {
    tell("load");
    press(DIKI_1, DIMM_CONTROL);
    press(DIKI_1, DIMM_ALT);
    for (const i32 key : {DIKI_F2, DIKI_1}) {
        // Each page gets time to open before the key meant for it arrives.
        busy_Until += 300;
        press(key);
    }
    busy_Until += 300;
    for (size_t n = draw(14); n > 0; n--) press(DIKI_DOWN);
    press(DIKI_ENTER);
    busy_Until += 1000;
    press(DIKI_INSERT);
}
void start_Run() {
    tell("start");
    sim_Panel("operator on");
    press(DIKI_1, DIMM_CONTROL);
    // Half the time the inner draw gives 1, and draw(1) is 0, which means key 1. Otherwise it is
    // one of the keys 1 to 7, so key 1 comes in 8 of 14 cases.
    press(DIKI_1 + static_cast<i32>(draw(draw(2) ? 7 : 1)), DIMM_ALT);
    press(DIKI_9, DIMM_ALT);
    for (i32 i = 0; i < 5; i++) {
        busy_Until += 500;
        press(DIKI_INSERT);
    }
}
// Takes back what the commands in act may have left behind, such as a pressed STOP or an open
// cover. Without this a seed could stay blocked until its end.
void put_Right() {
    for (const char* command : {"release STOP", "cover closed", "air on", "release MAN", "release AUTO",
                                "release CLOSE", "release OPEN", "release ACK", "operator on"})
        sim_Panel(command);
}

void act() {
    // Keys listed twice come twice as often.
    static constexpr i32 KEYS[] = {DIKI_ESCAPE,  DIKI_ENTER,     DIKI_ENTER,     DIKI_INSERT, DIKI_UP,
                                   DIKI_DOWN,    DIKI_DOWN,      DIKI_LEFT,      DIKI_RIGHT,  DIKI_1,
                                   DIKI_PAGE_UP, DIKI_PAGE_DOWN, DIKI_BACKSPACE, DIKI_F1,     DIKI_F1,
                                   DIKI_F2,      DIKI_F3,        DIKI_F4,        DIKI_F5,     DIKI_F7,
                                   DIKI_F8,      DIKI_F9,        DIKI_F12,       DIKI_A};
    static const char* const HANDS[] = {"press STOP",        "cover open", "press CLOSE",  "press OPEN",
                                        "press ACK",         "air off",    "usb in",       "usb out",
                                        "hold 1.5 MAN AUTO", "hold 3 MAN", "operator off", "usb in"};
    if (!draw(12)) put_Right();
    if (KbdModal.Shown && draw(8)) return type(some_Text());
    if (Stop_Allowed && !is_Machine_Running() && !draw(12)) return draw(2) ? load_Program() : start_Run();
    // Of 100 cases, 50 touch a button, 30 the screen, 12 press a key, 5 use the panel, and 3 wait
    // or cut the power. Without buttons the first 50 touch a line of the list.
    const size_t what = draw(100);
    const auto buttons = buttons_Shown();
    if (what < 50 && !buttons.empty()) {
        const T_Button& b = *buttons[draw(buttons.size())];
        // "Switch off" of the work menu: seldom
        if (b.Key == KEY_F6 && hmi_loop_str.Level[0] == 1 && draw(15)) return;
        tell("touch " + std::to_string(b.Key) + " " + (b.Text ? b.Text : ""));
        touch(b);
        if (!draw(6)) touch(b); // a double tap
    } else if (what < 80) {
        // With no lines the first place is used, since draw cannot take 0.
        const T_ZonePos& line = Screen.Menu.Pos[draw(std::max<size_t>(Screen.Menu.Lines, 1))];
        const bool list = what < 66;
        const i32 x = list ? line.X + 60 : static_cast<i32>(draw(800)),
                  y = list ? line.Y + line.Height / 2 : static_cast<i32>(draw(600));
        tell("touch at " + std::to_string(x) + " " + std::to_string(y));
        touch(x, y);
    } else if (what < 92) {
        const i32 key = any(KEYS);
        tell("key " + std::to_string(key));
        press(key);
    } else if (what < 97) {
        const char* command = any(HANDS);
        tell(command);
        sim_Panel(command);
    } else if (draw(10)) {
        busy_Until += static_cast<i64>(draw(30000));
    } else {
        tell("the power is cut");
        // _exit writes out no buffers, so the last lines would be lost.
        std::fflush(stdout);
        _exit(0); // the next session starts with the stored data
    }
    busy_Until += static_cast<i64>(draw(4) ? 30 + draw(400) : draw(5000));
}

// Goes back to the main menu and switches the machine off.
void leave() {
    // Set at the first call only. Each call does one step towards the main menu, and the limit of
    // 20 minutes counts from here.
    static const i64 since = clock_ms();
    if (since == clock_ms()) put_Right();
    if (Stop_Allowed && hmi_loop_str.Level[0] == 1 && !is_Machine_Running()) {
        // Ends the application's own loop, so it shuts down in the regular way. HasEvent also
        // stops acting.
        McState.Run = 0;
    } else if (clock_ms() - since > 1200000) {
        ADD_FAILURE() << "it does not find home";
        std::fflush(stdout);
        // The process ends before the test framework can report, so the exit status has to carry
        // the failure.
        _exit(1);
    } else if (!Stop_Allowed) {
        press(draw(4) ? DIKI_ESCAPE : DIKI_INSERT);
    } else if (is_Machine_Running()) {
        ctrl_Run_Stop();
        busy_Until += 2000;
    } else {
        press(DIKI_1, DIMM_CONTROL);
    }
    busy_Until += 500;
}

// ---- Pictures of the pages, fewer and fewer of the same one

void keep_Picture() {
    static std::map<std::string, u32> seen;
    const char* folder = std::getenv("HANDS_PICTURES");
    const std::string name = where() + (Stop_Allowed ? "." : "_question.");
    const u32 number = ++seen[name];
    IDirectFBSurface* screen;
    // Only powers of two have no bit in common with the number below: 4 & 3 is 0 and is kept, 6 &
    // 5 is 4 and is not. So pictures 1, 2, 4, 8 and so on remain.
    if (!folder || (number & (number - 1)) != 0) return;
    dlayer->SetCooperativeLevel(dlayer,
                                // The level it had: the library needs it to be set again.
                                DLSCL_ADMINISTRATIVE);
    if (dlayer->GetSurface(dlayer, &screen) != DFB_OK) return;
    void* data;
    int pitch;
    if (screen->Lock(screen, DSLF_READ, &data, &pitch) == DFB_OK) {
        std::ofstream file(folder + ("/" + name) + std::to_string(number) + ".ppm");
        file << "P6\n800 600\n255\n";
        for (i32 y = 0; y < SCREEN_H; y++)
            for (i32 x = 0; x < SCREEN_W; x++) {
                // The pitch is the length of a row in bytes and may exceed the visible width, so
                // the row is found by bytes and the pixel by words.
                const u32 c = reinterpret_cast<u32*>(static_cast<char*>(data) + y * pitch)[x];
                // Each cast keeps the low eight bits: 0xFF8040 gives FF, 80 and 40, in the order
                // red, green, blue that the format wants.
                file << static_cast<char>(c >> 16) << static_cast<char>(c >> 8) << static_cast<char>(c);
            }
        screen->Unlock(screen);
    }
    screen->Release(screen);
}

// ---- The devices that the application reads

i32 steps = 150;

// Looks at the front event only. Each buffer sees just its own kind, and not before its time.
template <bool KEYS> bool is_Due() {
    return !events.empty() && (events.front().Type == DIET_KEYPRESS) == KEYS &&
           clock_ms() >= events.front().At;
}
// The functions have no captures, as the library's interface takes plain function pointers. Each
// value of KEYS has its own static buffer, so Release has nothing to free.
template <bool KEYS> IDirectFBEventBuffer* make_Buffer() {
    static IDirectFBEventBuffer buffer = {};
    buffer.Release = [](IDirectFBEventBuffer*) { return DR_OK; };
    // Drops only what is already due; events planned for later still arrive.
    buffer.Reset = [](IDirectFBEventBuffer*) {
        while (is_Due<KEYS>()) events.pop_front();
        return DFB_OK;
    };
    buffer.HasEvent = [](IDirectFBEventBuffer*) {
        // This drives the whole test: when the application polls its keyboard, all events are
        // delivered and the rest is over, the next action is chosen. It happens inside that poll,
        // also within an open question.
        if (KEYS && events.empty() && clock_ms() >= busy_Until && McState.Run) {
            // The clock may be far past the end of the rest. Without this, new events would be
            // stamped in the past and arrive all at once.
            busy_Until = clock_ms();
            keep_Picture();
            steps-- > 0 ? act() : leave();
        }
        return is_Due<KEYS>() ? DFB_OK : DFB_BUFFEREMPTY;
    };
    // Takes the front event unchecked, so HasEvent must have said yes before.
    buffer.GetEvent = [](IDirectFBEventBuffer*, DFBEvent* event) {
        const T_Event e = events.front();
        events.pop_front();
        // The event passed on has no coordinates. The application asks for the cursor position,
        // which is answered from here.
        if (!KEYS) last_Touch = e;
        *event = {};
        event->clazz = DFEC_INPUT;
        event->input.type = e.Type;
        event->input.key_id = e.Id;
        event->input.modifiers = static_cast<DFBInputDeviceModifierMask>(e.Modifiers);
        return DFB_OK;
    };
    return &buffer;
}
void lay_Hands() { // called when the touch layout draws its first header
    // Must come first, or the call at the end would run into this function again.
    disp_Header = disp_Header_v0;
    kb_buffer = make_Buffer<true>();
    ms_buffer = make_Buffer<false>();
    dlayer->GetCursorPosition = [](IDirectFBDisplayLayer*, int* x, int* y) {
        *x = last_Touch.X;
        *y = last_Touch.Y;
        return DFB_OK;
    };
    disp_Header();
}
} // namespace

TEST(Hands, one) {
    const char* seed = std::getenv("HANDS");
    // A range such as 301-400 belongs to the other test.
    if (!seed || std::strchr(seed, '-')) GTEST_SKIP() << "HANDS=1234 plays one";
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    setenv("DFBARGS", "system=dummy,mode=800x600,no-debug,quiet,no-sighandler", 1);
    dice.seed(static_cast<u32>(std::atoi(seed)));
    if (draw(4)) busy_Until = 30000; // time for the carriage to find its place
    disp_Header = lay_Hands;
    get_Int_Value_FromHMI = ask_Number;
    get_String_Value_FromHMI = ask_Text;
    sim_Panel("operator on");
    char name[] = "brolta";
    char* arguments[] = {name, nullptr};
    // A power cut in act ends the process before this check.
    EXPECT_LT(run_Application(1, arguments), 5);
}

class ManyHands : public testing::TestWithParam<i32> {};
// Six instances share the seeds in steps of six: of 301-400, parameter 2 plays 303, 309 and so on
// to 399.
TEST_P(ManyHands, of_many_seeds) {
    i32 first = 1, last = 6;
    if (const char* seeds = std::getenv("HANDS"))
        if (std::sscanf(seeds, "%i-%i", &first, &last) != 2) GTEST_SKIP() << "one alone is played";
    ASSERT_EQ(0, chdir("/"));
    // Keeps the untouched state for later seeds. mkdir fails if the folder exists, so each
    // instance needs a file tree of its own.
    ASSERT_EQ(0, std::system("mkdir /new && cp -a /home /var /new"));
    for (i32 seed = first + GetParam(); seed <= last; seed += 6) {
        const std::string furnish = std::string("rm -rf /home /var /media; cp -a /new/. /; MACHINE=") +
                                    ALL_MACHINES[seed % std::size(ALL_MACHINES)] +
                                    " /project/simulator/furnish / && sed -i 's/Language=\"en\"/Language=\"" +
                                    LANGUAGES[seed % std::size(LANGUAGES)].Code +
                                    "\"/' /home/user/save/config/config.txt";
        ASSERT_EQ(0, std::system(furnish.c_str()));
        // The furnishing stays outside this loop, so later sessions start with what the earlier
        // ones stored. Seed 303 is followed by 1000303 and 2000303.
        for (i32 session = 0; session < 3; session++)
            play_Seed("HANDS", seed + 1000000 * session, "Hands.one");
    }
}
// The range must match the step of the seed loop, or seeds would be left out or played twice.
INSTANTIATE_TEST_SUITE_P(All, ManyHands, testing::Range(0, 6));
