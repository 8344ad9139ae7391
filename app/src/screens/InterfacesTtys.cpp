/*
 * Drives a text terminal on a serial port, as keyboard and as screen. A reader thread assembles
 * bytes and escape sequences into key codes and puts them into the ring KeyCode_Transf, from which
 * get_Keycode_Buffer takes them after serving the poll and the alarms. In the other direction
 * send_Msg2Screen, installed as the port's send function, turns display messages into escape
 * sequences. Keyboard and screen may share one port: then the screen must be initialised first,
 * because only the keyboard's init accepts a device that is already open, and closing the keyboard
 * leaves the port to the screen.
 */
#include "screens/InterfacesTtys.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CanLink.h"
#include "comm/MsgPools.h"
#include "network/Network.h"
#include "records/Bus.h"
#include "records/KeyCodes.h"
#include "records/Screen.h"
#include "screens/InterfacesInternal.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <string>
#include <termios.h>
#include <unistd.h>

// ---- Port

static termios OriginalTermios; // of the port, before we took it

// Leaves the descriptor in Device[].File; the caller copies it into its slave's File. Returns 0, a
// negative code of its own, or -1 when the last flush fails.
static i32 open_HMI_ttyS(i32 slave_index) {
    const u8 device = Slave[slave_index].Device;
    if (device != TTYS0 && device != TTYS1) {
        LOG_ERROR("Error : Device inconnu =  %i", device);
        return -891;
    }
    const char* path = device == TTYS0 ? "/dev/ttyS0" : "/dev/ttyS1";
    const i32 fd = open(path, O_RDWR | O_NOCTTY | O_CLOEXEC);
    if (fd < 0) {
        LOG_ERROR("Error : open(%s) - Status =  %i", path, fd);
        return -891;
    }
    if (tcgetattr(fd, &OriginalTermios) != 0) {
        close(fd);
        Device[device].File = NOT_OPEN;
        return -887;
    }
    // The zeroed structure also sets VMIN and VTIME to 0, which is why a read without data returns
    // 0 bytes instead of blocking; read_Byte relies on it.
    termios settings{}; // 9600 baud, 8 data bits; no line editing, no echo; reads return at once
    // CR arrives as LF. Bytes are not stripped to 7 bits, so the key bytes above 127 get through.
    settings.c_iflag = ICRNL | IXON;
    settings.c_oflag = OPOST | ONLCR;
    settings.c_cflag = CS8 | CREAD | HUPCL | CLOCAL;
    settings.c_lflag = ISIG | TOSTOP;
    cfsetispeed(&settings, B9600);
    cfsetospeed(&settings, B9600);
    tcsetattr(fd, TCSANOW, &settings);
    Device[device].File = fd;
    // Input and output still queued around the change of settings are thrown away, so that they do
    // not count as keys.
    sleep_ms(100);
    return tcflush(fd, TCIOFLUSH);
}

// Only the result of close counts; failures of the steps before it are ignored. The caller must
// mark the device and slave as NOT_OPEN.
static i32 close_Port(i32 fd, i64 wait_ms) {
    tcsetattr(fd, TCSANOW, &OriginalTermios);
    sleep_ms(wait_ms);
    fsync(fd);
    return close(fd);
}

// ---- Keyboard: what a terminal sends

struct T_EscSeq {
    u16 Code;
    const char* Chars; // what follows ESC; no sequence is the beginning of another
};
struct T_AsciiTransf {
    u16 Code;
    u8 Byte;
};

// A new entry must end where is_Complete ends a sequence, otherwise it is never found.
static const T_EscSeq UNIX_SEQUENCES[] = {
    {KEY_UP, "[A"},   {KEY_DOWN, "[B"}, {KEY_RIGHT, "[C"},       {KEY_LEFT, "[D"},
    {KEY_F2, "[M"},   {KEY_F3, "[N"},   {KEY_F4, "[O"},          {KEY_F5, "[P"},
    {KEY_F6, "[Q"},   {KEY_F7, "[R"},   {KEY_F8, "[S"},          {KEY_F9, "[T"},
    {KEY_ROOT, "[H"}, {KEY_END, "[G"},  {KEY_PAGE_DOWN, "[29~"}, {KEY_PAGE_UP, "[28~"}};
static const T_EscSeq KELVARN_SEQUENCES[] = {
    {KEY_UP, "OA"}, {KEY_DOWN, "OB"}, {KEY_RIGHT, "OC"}, {KEY_LEFT, "OD"}, {KEY_F2, "KP"}, {KEY_F3, "KQ"},
    {KEY_F4, "KR"}, {KEY_F5, "KS"},   {KEY_F6, "KT"},    {KEY_F7, "KU"},   {KEY_F8, "KV"}, {KEY_OK, "KW"}};
// Searched only after control characters, digits and letters have been dealt with, so an entry for
// one of those would have no effect.
static const T_AsciiTransf KELVARN_BYTES[] = {
    {KEY_ROOT, 199}, {KEY_END, 207}, {KEY_PAGE_DOWN, 209}, {KEY_PAGE_UP, 201}, {KEY_F1, '='},
    {KEY_F9, 194},   {KEY_F10, 195}, {KEY_F11, 196},       {KEY_F12, '/'},     {KEY_F13, ';'},
    {KEY_F14, '['},  {KEY_F15, ']'}, {'+', '+'},           {'-', '-'},         {'.', '.'}};

// Set before the reader thread starts, which then only reads it.
static bool unix_Terminal = false;

// Control characters, space, digits and capitals are their own key codes; small letters become
// capitals, 'a' (97) giving 'A' (65).
static u16 translate_Byte(u8 byte) {
    if (byte <= 32 || byte == 127 || (byte >= '0' && byte <= '9') || (byte >= 'A' && byte <= 'Z'))
        return byte;
    if (byte >= 'a' && byte <= 'z') return static_cast<u16>(byte - 32);
    if (!unix_Terminal)
        for (const T_AsciiTransf& entry : KELVARN_BYTES)
            if (entry.Byte == byte) return entry.Code;
    return KEY_UNKNOWN;
}

// Compares the whole sequence, without the ESC. One that is complete but not listed gives
// KEY_UNKNOWN and so vanishes in deliver.
static u16 find_Sequence(const std::string& chars) {
    const T_EscSeq* table = unix_Terminal ? UNIX_SEQUENCES : KELVARN_SEQUENCES;
    const size_t nb = unix_Terminal ? std::size(UNIX_SEQUENCES) : std::size(KELVARN_SEQUENCES);
    const T_EscSeq* found =
        std::find_if(table, table + nb, [&](const T_EscSeq& entry) { return chars == entry.Chars; });
    return found == table + nb ? u16{KEY_UNKNOWN} : found->Code;
}

// Terminals send unknown keys too. Their sequences must be read to the end, or the rest would count as typed.
// "[" and digits go on to the first letter or "~", "O", "K" and "[[" to the next character.
static bool is_Complete(const std::string& chars) {
    // The caller has appended a character before, so chars is never empty here.
    const char first = chars[0], last = chars.back();
    if (chars.size() == 1) return first != '[' && first != 'O' && first != 'K';
    // "[28~" goes on after "[2" and "[28", since digits lie below '@', and ends at "~". The second
    // "[" of "[[" lies in the final range itself and needs the exception; "[[A" then ends at its
    // third character. "OA" ends at once.
    return first != '[' || (last >= '@' && last <= '~' && !(chars.size() == 2 && last == '['));
}

// ---- Keyboard: reader thread

// 1 a byte, 0 none in time, -1 the terminal has hung up.
static i32 read_Byte(i32 fd, i64 timeout_us, u8* byte) {
    // ppoll instead of poll, because the 100 us window of an ESC is finer than milliseconds.
    // 500000 us become 0 s and 500000000 ns.
    pollfd wait{fd, POLLIN, 0};
    const timespec time{static_cast<time_t>(timeout_us / 1000000),
                        static_cast<long>(timeout_us % 1000000 * 1000)};
    const i32 ready = ppoll(&wait, 1, &time, nullptr);
    if (ready < 0 && errno == EINTR) return 0;
    if (ready < 0) {
        perror("select");
        my_assert_Text(false, "select");
    }
    if (ready == 0) return 0;
    const ssize_t n = read(fd, byte, 1);
    if (n == 1) return 1;
    // With VMIN 0, reading 0 bytes means only that nothing is there; it is a hang-up only together
    // with POLLHUP.
    if (n == 0 && !(wait.revents & POLLHUP)) return 0;
    if (n == 0 || errno == EIO) return -1;
    if (errno == EINTR || errno == EAGAIN) return 0;
    perror("read");
    my_assert_Text(false, "read");
    return -1;
}

// The only writer of the ring: it moves Write, read_Ring moves Read, so neither needs a lock.
// Equal indexes mean empty, hence one slot stays unused. Mask must be a power of two less one:
// with 7, for example, index 7 is followed by 8 & 7 = 0.
static void transf_Keycode(u16 code) {
    T_KeyCode_Transf& ring = KeyCode_Transf;
    const i16 write = ring.Write, next = static_cast<i16>((write + 1) & ring.Mask);
    // Full: wait for a free slot rather than lose the key. Without the check inside, the thread
    // could never end once nobody empties the ring.
    while (next == ring.Read) {
        if (!Keyboard_Continue) return; // the main thread reads no more keys
        sleep_us(1);
    }
    // The code must be in its slot before Write moves, or the main thread could fetch the slot's
    // old content.
    ring.Code[write] = code;
    ring.Write = next;
}

static void deliver(u16 code) {
    if (code != KEY_UNKNOWN) transf_Keycode(code);
}

// What follows an ESC. The bytes of a sequence arrive together: nothing after 100 us = the key itself.
// 1 when another ESC came, which begins the next sequence.
static i32 read_Sequence(i32 fd) {
    constexpr i64 WINDOW = 100;
    // One window for the whole sequence, counted from the ESC, not one for each byte.
    const i64 end = clock_us() + WINDOW;
    std::string chars;
    do {
        u8 byte;
        // Once the window has passed, the wait is 0, which still picks up a byte that has already
        // arrived; a negative time would make ppoll fail.
        const i32 status = read_Byte(fd, std::clamp<i64>(end - clock_us(), 0, WINDOW), &byte);
        if (status < 0) return -1;
        // With nothing collected, the first ESC was the key itself; a sequence cut short is
        // dropped. ESC ESC [ A thus delivers KEY_ESC and returns 1, and the next call delivers
        // KEY_UP.
        if (status == 0 || byte == KEY_ESC) {
            if (chars.empty()) deliver(KEY_ESC);
            return status;
        }
        chars += static_cast<char>(byte);
    } while (!is_Complete(chars));
    deliver(find_Sequence(chars));
    return 0;
}

static void read_Keyboard_ttyS() {
    const i32 fd = Slave[Keyboard_SlaveIndex].File;
    while (Keyboard_Continue) {
        u8 byte;
        // The limit of half a second lets the thread notice a cleared Keyboard_Continue even when
        // nobody types.
        const i32 status = read_Byte(fd, 500000, &byte);
        if (status < 0) return;
        if (status == 0) continue;
        if (byte != KEY_ESC) {
            deliver(translate_Byte(byte));
            continue;
        }
        i32 again = 1;
        while (again == 1) again = read_Sequence(fd);
        if (again < 0) return;
    }
}

// Never waits: an empty ring gives KEY_NONE. The slot is released only after its code has been
// copied.
u16 read_Ring() {
    T_KeyCode_Transf& ring = KeyCode_Transf;
    const i16 read = ring.Read;
    if (read == ring.Write) return KEY_NONE;
    const u16 code = ring.Code[read];
    ring.Read = static_cast<i16>((read + 1) & ring.Mask);
    return code;
}

u16 get_Keycode_Buffer() {
    manage_Poll();
    const u16 key = acknowledge_Alarm(read_Ring());
    if (key == KEY_NONE) sleep_ms(1);
    // A displayed stop code turns whatever was read, even no key, into ESC, so that the open
    // screen is left.
    return NC_Display_StopCode() ? u16{KEY_ESC} : key;
}

// Returns 0, the status of the failed opening, or 2 when the thread cannot be started. No earlier
// reader may still run, since the ring is reset here.
i32 init_Keyboard_ttyS(i32 kind) {
    KeyCode_Transf.Read = KeyCode_Transf.Write = 0;
    std::fill(std::begin(KeyCode_Transf.Code), std::end(KeyCode_Transf.Code), u16{KEY_UNKNOWN});
    T_Slave& slave = Slave[Keyboard_SlaveIndex];
    T_Device& device = Device[slave.Device];
    if (device.File == NOT_OPEN) { // else the screen has opened it
        const i32 status = open_HMI_ttyS(Keyboard_SlaveIndex);
        if (status != 0) return status;
    }
    slave.File = device.File;
    unix_Terminal = kind == 2;
    // Must be set before the thread starts, or its loop would end at once.
    Keyboard_Continue = 1;
    const auto body = [](void*) -> void* {
        read_Keyboard_ttyS();
        return nullptr;
    };
    return pthread_create(&device.Thread, nullptr, body, nullptr) == 0 ? 0 : 2;
}

// Does not stop the reader: Keyboard_Continue must be cleared beforehand. The reader then leaves
// its 500 ms wait before the port closes after 1000 ms.
i32 close_Keyboard_ttyS() {
    T_Slave& slave = Slave[Keyboard_SlaveIndex];
    i32 status = 0;
    const bool shared = Screen_SlaveIndex >= 0 && Slave[Screen_SlaveIndex].Device == slave.Device;
    if (!shared && slave.File >= 0) {
        status = close_Port(slave.File, 1000);
        Device[slave.Device].File = NOT_OPEN;
    }
    slave.File = NOT_OPEN;
    return status;
}

// ---- Screen

static i32 write_Screen(const void* data, size_t size) {
    // write may take only part of the data, so the rest is sent in further rounds. A result of 0
    // counts as failure, which keeps the loop from running forever.
    const i32 fd = Slave[Screen_SlaveIndex].File;
    const char* bytes = static_cast<const char*>(data);
    for (size_t done = 0; done < size;) {
        const ssize_t n = write(fd, bytes + done, size - done);
        if (n < 0 && errno == EINTR) continue;
        if (n <= 0) return -1;
        done += static_cast<size_t>(n);
    }
    return static_cast<i32>(size);
}
static i32 write_Screen(const std::string& text) { return write_Screen(text.data(), text.size()); }

constexpr char HOME[] = "\x1b[1;1H", CLEAR_DOWN[] = "\x1b[J", CLEAR_LINE[] = "\x1b[K", NORMAL[] = "\x1b[0m";

static i32 move_Cursor(u8 line, u8 column) {
    my_assert(line < 100 && column < 100);
    char sequence[16];
    std::snprintf(sequence, sizeof sequence, "\x1b[%02i;%02iH", line, column);
    return write_Screen(sequence, 9); // 8 characters and the final 0, which terminals ignore
}

static void move_CursorLineDown(u8 count) {
    for (; count > 0; count--) write_Screen("\x1b[1B");
}

static void set_TextMode(u8 mode) {
    static constexpr struct {
        u8 Bit;
        char Parameter;
    } MODES[] = {{16, '5'}, {8, '7'}, {1, '1'}, {4, '4'}, {2, '3'}};
    if (mode == 0) {
        write_Screen(NORMAL);
        return;
    }
    if (mode & ~31) {
        if (!(mode & 2)) return;
        LOG_ERROR("Erreur _ CharMode inconnu : %i", mode);
        ErrorClose();
        _exit(255);
    }
    std::string sequence = "\x1b[";
    for (const auto& m : MODES) {
        if (!(mode & m.Bit)) continue;
        // Longer than "ESC[" means that a parameter is already there. Mode 9 (8 + 1) gives
        // ESC[7;1m, reverse and bold.
        if (sequence.size() > 2) sequence += ';';
        sequence += m.Parameter;
    }
    write_Screen(sequence + 'm');
}

// Fills a field of exactly length bytes: with 6, "Stop" gets two spaces, which wipe older text;
// with 2 it is cut to "St". The mode is reset afterwards so that it does not spill into later
// output.
static i32 write_Text(u8 mode, u8 length, const char* text) {
    set_TextMode(mode);
    std::string line(text);
    line.resize(length, ' ');
    write_Screen(line);
    return write_Screen(NORMAL);
}

// A text inside a message ends at the message's end at the latest.
static void write_MessageText(const T_MsgRecord* msg, i32 at) {
    // From at on: mode, field length, text. Without the first two bytes nothing is drawn; with no
    // text after them the field is blanked.
    if (msg->NbP < at + 2) return;
    const char* text = reinterpret_cast<const char*>(msg->pP + at + 2);
    write_Text(msg->pP[at], msg->pP[at + 1],
               std::string(text, strnlen(text, static_cast<size_t>(msg->NbP - at - 2))).c_str());
}

// Function chooses the group and, except for 2 and 4, the first data byte the action. Returns 0
// for a handled message even if writing fails, -898 for one it cannot carry out.
static i32 send_Msg2Screen(const T_MsgRecord* msg) {
    my_assert(msg->MT == 8);
    // Missing bytes read as 0, so a clear message without data clears the whole screen.
    const auto data = [msg](i32 i) { return i < msg->NbP ? msg->pP[i] : u8{0}; };
    const u8 sub = data(0);
    switch (msg->Function) {
    case 0: // clear
        if (sub == 0)
            write_Screen(std::string(HOME) + CLEAR_DOWN);
        else if (sub == 2)
            write_Screen(CLEAR_DOWN);
        else if (sub == 5)
            write_Screen(CLEAR_LINE);
        else
            break;
        return 0;
    case 1: // move the cursor
        if (sub == 0)
            move_Cursor(1, 1);
        else if (sub == 2)
            move_CursorLineDown(1);
        else if (sub == 6)
            move_CursorLineDown(data(1));
        else if (sub == 9)
            move_Cursor(data(1), data(2));
        else
            break;
        return 0;
    case 2: write_MessageText(msg, 0); return 0;
    case 3: // text at a place
        if (sub != 0) break;
        move_Cursor(data(1), data(2));
        write_MessageText(msg, 3);
        return 0;
    // The answer, such as ESC[5;12R, comes back as input; if the keyboard reader gets it, it drops
    // it as an unknown sequence.
    case 4: write_Screen("\x1b[6n"); return 0; // asks where the cursor is
    default: break;
    }
    // What other kinds of screens can do, by function.
    static const std::string EXISTS_ELSEWHERE[] = {{1, 3, 4}, {1, 3, 4, 5, 7, 8, 10}, {}, {1}};
    // The strings are sets of numbers, not text. The test of Function comes first because it
    // guards the index; the outcome changes only the logged words.
    const bool impossible = msg->Function < 4 &&
                            EXISTS_ELSEWHERE[msg->Function].find(static_cast<char>(sub)) != std::string::npos;
    LOG_ERROR(impossible ? "Erreur : Function impossible !" : "Erreur : Function inconnu !");
    return -898;
}

i32 init_Screen_ttyS(i32 kind) {
    std::printf("Debut init_Screen_ttyS : ScreenType = %i\n", kind);
    T_Slave& screen = Slave[Screen_SlaveIndex];
    if (screen.Device == STDOUT) {
        // Standard output is already open, so no port is opened or set up for it.
        screen.File = STDOUT_FILENO;
    } else {
        const i32 status = open_HMI_ttyS(Screen_SlaveIndex);
        if (status != 0) return status;
        screen.File = Device[screen.Device].File;
    }
    Screen.Lines = kind == 2 ? 25 : 24;
    Screen.Columns = 80;
    switch (screen.Device) {
    // Standard output has no send function of its own and takes the place of the first port.
    case STDOUT:
    case TTYS0: send_Msg2TtyS0 = send_Msg2Screen; break;
    case TTYS1: send_Msg2TtyS1 = send_Msg2Screen; break;
    default: LOG_ERROR("Error : Unknown serial device =  %i", screen.Device);
    }
    write_Screen(std::string(HOME) + CLEAR_DOWN);
    return 0;
}

i32 close_Screen_ttyS() {
    T_Slave& screen = Slave[Screen_SlaveIndex];
    // A second call does nothing. If the keyboard shares the port, its reader must have ended
    // before the descriptor is closed here.
    if (screen.File < 0) return 0;
    // Discards output not yet sent and input not yet read.
    tcflush(screen.File, TCIOFLUSH);
    const i32 status = close_Port(screen.File, 100);
    Device[screen.Device].File = NOT_OPEN;
    screen.File = NOT_OPEN;
    return status;
}
