#include "hmi/HMI_Texts.h"
#include "Files.h"
#include "Log.h"
#include "Process.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/HMI_Busy.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

constexpr char TEXT_FILE[] = "/home/user/kelvarn/config/texts.csv";
constexpr char TEXT_CACHE[] = "/home/user/kelvarn/config/.struct-texts";
constexpr char TEXT_KEPT_DIR[] = "/home/user/save/config";
constexpr char TEXT_USB[] = "/mnt/removable/texts.csv.gz";

constexpr i32 TEXT_SIGNATURE = 4699;
constexpr i32 TEXT_NUMBER_MAX = 9999;     // above: a typing error
constexpr i32 TEXT_LINE_CHARS = 240;      // number, language and line feed included
constexpr i64 TEXT_FILE_BYTES = 16 << 20; // a larger file is refused: it would be read into memory
constexpr i32 TEXT_COUNTS_BYTES = 20;     // completion word of the cache, written last

// All threads share the file and its position. Don't draw while holding this lock: mutex_Display must be taken first.
static std::recursive_mutex mutex_Text;
using TextLock = std::lock_guard<std::recursive_mutex>;

static T_TextSection* const SECTIONS[] = {&Text.Menu, &Text.Function, &Text.Comment, &Text.Alarm,
                                          &Text.Buttons};
static const char* const SECTION_NAMES[] = {"[Menu]", "[Function]", "[Comment]", "[Alarm]", "[Buttons]"};

// ---- Index

void close_TextFile() {
    TextLock lock(mutex_Text);
    if (Text.File) std::fclose(Text.File);
    Text.File = nullptr;
    for (T_TextSection* section : SECTIONS) section->clear();
}

static std::string read_WholeFile(FILE* file) {
    std::string content;
    char part[16384];
    std::rewind(file);
    for (size_t n; (n = std::fread(part, 1, sizeof part, file)) > 0;) content.append(part, n);
    return content;
}

static bool is_Utf8(std::string_view text) {
    while (!text.empty()) {
        const size_t n = static_cast<size_t>(utf8_char_size(text.data()));
        if (n == 0 || n > text.size()) return false;
        for (size_t i = 1; i < n; i++)
            if ((text[i] & 0xC0) != 0x80) return false;
        text.remove_prefix(n);
    }
    return true;
}

// Enters a line such as "12 de Text" into the index; offset: of the line in the file. English texts are entered where
// the selected language has none so far.
static void index_Line(T_TextSection* section, std::string_view line, size_t offset) {
    const std::string head(line.substr(0, 63));
    i32 number = 0;
    char language[3];
    if (std::sscanf(head.c_str(), "%i %2s", &number, language) != 2) return;
    if (number < 0 || number > TEXT_NUMBER_MAX) return;
    if (static_cast<size_t>(number) >= section->size()) section->resize(static_cast<size_t>(number) + 1);
    T_TextEntry& entry = (*section)[static_cast<size_t>(number)];
    const bool fills_Gap = entry.Offset < 1 && std::strcmp(language, "en") == 0;
    if (std::strcmp(language, Text.Language) != 0 && !fills_Gap) return;

    constexpr char BLANKS[] = " \t";
    size_t start = line.find_first_not_of(BLANKS);
    for (i32 field = 0; field < 2; field++)
        start = line.find_first_not_of(BLANKS, line.find_first_of(BLANKS, start));
    size_t end = 0; // the line counts up to here
    for (i32 nb = 1; nb < TEXT_LINE_CHARS && end < line.size(); nb++)
        end += static_cast<size_t>(std::max(1, utf8_char_size(&line[end])));
    if (start >= end || line[start] == '\r') return; // no text
    const std::string text(line.substr(start, end - start));
    entry.Offset = static_cast<i32>(offset + start);
    entry.NbChar = static_cast<u32>(utf8_strlen(text.c_str()));
    entry.NbByte = static_cast<u32>(text.size());
}

// name: of the section, "[Menu]". 0 or -499.
static i32 init_TextTable(T_TextSection* section, const char* name) {
    TextLock lock(mutex_Text);
    section->clear();
    if (!Text.File) return -499;

    const std::string content = read_WholeFile(Text.File);
    const std::string_view all = content, title = name + 1; // the first character of a title does not count
    bool inside = false;
    for (size_t begin = all.find('\n') + 1; begin != 0 && begin < all.size();) {
        const std::string_view line = all.substr(begin, all.find('\n', begin) - begin);
        const bool valid = is_Utf8(line);
        if (inside) {
            if (all[begin] == '[') break;
            if (valid) index_Line(section, line, begin);
        } else {
            if (!valid) return -499;
            inside = !line.empty() && line.substr(1, title.size()) == title;
        }
        begin += line.size() + 1;
    }
    return inside ? 0 : -499;
}

// ---- Cache of the index: signature, completion word, five counts, five tables

static void write_StructTextsFile() {
    TextLock lock(mutex_Text);
    const i32 fd = open(TEXT_CACHE, O_WRONLY | O_CREAT | O_TRUNC | O_SYNC, 0777);
    if (fd < 0) return;
    const auto put = [fd](const void* data, size_t size) {
        return write(fd, data, size) == static_cast<ssize_t>(size);
    };
    bool good = put(&TEXT_SIGNATURE, 4) && put(&TEXT_SIGNATURE, 4);
    for (const T_TextSection* section : SECTIONS) {
        const i32 nb = static_cast<i32>(section->size());
        good = good && put(&nb, 4);
    }
    for (const T_TextSection* section : SECTIONS)
        good = good && put(section->data(), section->size() * sizeof(T_TextEntry));
    if (lseek(fd, 4, SEEK_SET) != 4) {
        perror("lseek");
        good = false;
    }
    good = good && put(&TEXT_COUNTS_BYTES, 4) && fsync(fd) == 0;
    if (close(fd) != 0) {
        perror("close");
        good = false;
    }
    if (!good) unlink(TEXT_CACHE);
}

i32 init_TextTable_All() {
    {
        DisplayLock display(mutex_Display);
        Screen.Alarm.MaxLen = 0; // the alarm line's format holds alarm text 0
    }
    TextLock lock(mutex_Text);
    for (i32 i = 0; i < 5; i++) {
        const i32 status = init_TextTable(SECTIONS[i], SECTION_NAMES[i]);
        if (status != 0 && i < 4) return status; // older files have no buttons
    }
    write_StructTextsFile();
    return 0;
}

static bool read_Sections(FILE* file) {
    const auto get = [file](void* data, size_t size) { return std::fread(data, 1, size, file) == size; };
    struct stat status;
    i32 signature = 0, completion = 0;
    if (fstat(fileno(file), &status) != 0 || !get(&signature, 4) || signature != TEXT_SIGNATURE ||
        !get(&completion, 4))
        return false;
    i32 counts[5];
    if (!get(counts, sizeof counts)) return false;
    i64 size = 8 + TEXT_COUNTS_BYTES;
    for (i32 nb : counts) {
        if (nb < 0 || nb > TEXT_NUMBER_MAX + 1) return false;
        size += static_cast<i64>(nb) * static_cast<i64>(sizeof(T_TextEntry));
    }
    if (size > status.st_size) return false;
    for (i32 i = 0; i < 5; i++) {
        SECTIONS[i]->resize(static_cast<size_t>(counts[i]));
        if (!get(SECTIONS[i]->data(), SECTIONS[i]->size() * sizeof(T_TextEntry))) return false;
    }
    return true;
}

// 0, or -1 when the file must be read anew.
static i32 read_StructTextsFile() {
    TextLock lock(mutex_Text);
    FILE* file = std::fopen(TEXT_CACHE, "rb");
    if (!file) return -1;
    bool good = read_Sections(file);
    if (std::fclose(file) != 0) good = false;
    if (good) return 0;
    unlink(TEXT_CACHE);
    for (T_TextSection* section : SECTIONS) section->clear();
    return -1;
}

// ---- Opening

static bool read_Header() {
    struct stat status;
    if (fstat(fileno(Text.File), &status) != 0 || status.st_size > TEXT_FILE_BYTES) return false;
    if (std::fgetc(Text.File) == 0xEF)
        std::fseek(Text.File, 3, SEEK_SET);
    else
        std::rewind(Text.File);
    char line[TEXT_SIZE * 4];
    unsigned long header1 = 0;
    i32 signature = 0;
    if (!utf8_fgets(line, TEXT_LINE_CHARS, Text.File) ||
        std::sscanf(line, "%i %lu %i", &signature, &header1, &Text.Header2) != 3 ||
        signature != TEXT_SIGNATURE)
        return false;
    Text.Header1 = static_cast<u32>(header1);
    return true;
}

// Asks for a key with the texts until a copy has been taken over. 0, or -894 when the operator gives up.
static i32 request_TextFile() {
    constexpr i32 FIRST_LINE = 5;
    i32 line = FIRST_LINE;
    const auto clear = [] {
        DisplayLock lock(mutex_Display);
        SGR_Clear();
    };
    const auto show = [&line](i32 step, const char* text) {
        DisplayLock lock(mutex_Display);
        line = std::min(line + step, Screen.Menu.Lines - 1);
        SGR_PutStr(120, static_cast<u16>(Screen.Menu.Pos[line].Y + 1), text, 1);
    };
    clear();
    show(0, "TEXT FILE missing");
    for (;;) {
        if (line + 7 >= Screen.Menu.Lines) { // another request would leave the zone
            clear();
            line = FIRST_LINE;
        }
        show(2, "Please insert USB key containing TEXT FILE");
        show(2, "When USB key is inserted press OK");
        show(1, "To abort process and STOP machine, press ESC");
        u16 key = KEY_NONE;
        while (key != KEY_ESC && key != KEY_OK && McState.Run) key = get_Keycode();
        if (!McState.Run) return -894;
        if (key == KEY_ESC) {
            show(2, "ABORT requested by user");
            return -894;
        }
        if (ctrl_FilePresence(TEXT_USB) != 1) continue;
        show(2, "Loading file, please wait");
        if (copy_File(TEXT_USB, TEXT_KEPT_DIR) == 0) {
            clear();
            return 0;
        }
    }
}

// Opens the working copy; false when it is not there.
static bool open_WorkingCopy() {
    TextLock lock(mutex_Text);
    if (Text.File) std::fclose(Text.File);
    Text.File = std::fopen(TEXT_FILE, "rb");
    return Text.File != nullptr;
}

// Makes the working copy from the kept one, and opens it.
static i32 unpack_TextFile() {
    const storage::Mounted kept(TEXT_KEPT);
    std::string text;
    if (run_Program({"gunzip", "-c", TEXT_KEPT}, nullptr, &text) != 0) {
        LOG_ERROR("Erreur : gunzip %s", TEXT_KEPT);
        return -888;
    }
    unlink(TEXT_CACHE);
    const i32 status =
        replace_File(TEXT_FILE, reinterpret_cast<const u8*>(text.data()), static_cast<i32>(text.size()));
    if (status != 0 || open_WorkingCopy()) return status;
    LOG_ERROR("Error : fopen(%s", TEXT_FILE);
    return -500;
}

static i32 read_TextFile() {
    {
        TextLock lock(mutex_Text);
        if (!read_Header()) return -499;
        for (T_TextSection* section : SECTIONS) section->clear();
    }
    // The cache may be missing or incomplete: a power failure while it was written.
    return FileExists(TEXT_CACHE) && read_StructTextsFile() == 0 ? 0 : init_TextTable_All();
}

// Takes mutex_Text only for its single steps: it also draws, and other threads hold mutex_Display while they read
// texts.
i32 open_TextFile(u8 quiet) {
    const bool from_Kept = !open_WorkingCopy(), busy = from_Kept && !quiet;
    if (from_Kept && ctrl_FilePresence(TEXT_KEPT) != 1 && rename(TEXT_BEFORE, TEXT_KEPT) != 0)
        if (const i32 refused = request_TextFile()) return refused;
    if (busy) disp_ProcessRunning();
    i32 status = from_Kept ? unpack_TextFile() : 0;
    if (status == 0) status = read_TextFile();
    if (busy) {
        end_init();
        clear_Menu();
    }
    if (status == 0) return 0;

    close_TextFile();
    unlink(TEXT_CACHE);
    unlink(TEXT_FILE);
    if (!from_Kept) return status;
    if (rename(TEXT_BEFORE, TEXT_KEPT) == 0) return open_TextFile(quiet);
    // The packed file is damaged: without it the next start asks for a USB key. Status -500 may be a full disk: then
    // keep the only texts.
    if (status != -500) unlink(TEXT_KEPT);
    return status;
}

// ---- Reading

// Reads a text into the buffer. text_0: a number that doesn't exist gives text 0.
static i32 read_Text(const T_TextSection& section, i32 n, bool text_0, char* buffer, size_t size) {
    if (size == 0) return 0;
    buffer[0] = 0;
    TextLock lock(mutex_Text);
    const i32 nb = static_cast<i32>(section.size());
    if (text_0 && (n < 0 || n >= nb)) n = 0;
    if (!Text.File || n < 0 || n >= nb) return 0;
    const T_TextEntry& entry = section[static_cast<size_t>(n)];
    if (entry.Offset < 1) return 0;
    char text[TEXT_LINE_CHARS * 4 + 1];
    const size_t length = std::min<size_t>(entry.NbByte, sizeof text - 1);
    if (std::fseek(Text.File, entry.Offset, SEEK_SET) != 0) return 0;
    text[std::fread(text, 1, length, Text.File)] = 0;
    return utf8_copy(buffer, text, std::min<size_t>(size, TEXT_SIZE));
}

i32 get_TextComment(i32 n, char* buffer, size_t size) {
    return read_Text(Text.Comment, n, false, buffer, size);
}
i32 get_TextFunction(i32 n, char* buffer, size_t size) {
    return read_Text(Text.Function, n, true, buffer, size);
}
i32 get_TextAlarm(i32 n, char* buffer, size_t size) { return read_Text(Text.Alarm, n, false, buffer, size); }
i32 get_TextButton(i32 n, char* buffer, size_t size) {
    return read_Text(Text.Buttons, n, false, buffer, size);
}

i32 get_TextMenu(i32 n, char* buffer, size_t size) {
    if (n < 0 || n >= static_cast<i32>(Text.Menu.size())) disp_Comment(TXT_MENU_TEXT_MISSING);
    read_Text(Text.Menu, n, true, buffer, size);
    string_Trunc(buffer, Screen_Menu_Width());
    return static_cast<i32>(std::strlen(buffer));
}

std::string title_Text(i32 n) {
    std::string title = comment_Text(n);
    const size_t directive = title.find('%');
    if (directive != std::string::npos) title.replace(directive, 2, Title_Param);
    return title;
}
