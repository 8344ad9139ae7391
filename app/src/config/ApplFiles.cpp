/*
 * Writes the loader's input as text through one shared stream, A2lFile: open_File sets it and puts
 * the header in, the caller prints its lines, and close_A2l_File ends it and reports whether
 * writing succeeded. The board list comes from the configuration: SlaveDefs steps from entry to
 * entry, and read_Number fetches attributes of the entry at the cursor. The list of software to
 * install stays open between calls, so it must be closed before another file is begun.
 */
#include "config/ApplFiles.h"
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "config/Markup.h"
#include "config/Slaves.h"
#include "config/Version.h"
#include "records/Bus.h"
#include "records/Trouble.h"

// In each format the field width and the blanks add up to 18 characters, 6 + 12 in the first line
// and 3 + 15 in the last, which puts the # in column 19.
static i32 write_A2l_Header(const char* path) {
    my_assert_Text(A2lFile, "A2lFile != ((void *)0)");
    const std::time_t now = clock_Time();
    my_assert_Text(now != -1, "TimeSystem != (time_t) -1");
    std::tm local;
    char date[20] = "", version[24];
    std::strftime(date, sizeof date, "%d.%m.%Y %H:%M:%S", localtime_r(&now, &local));
    snprintf(version, sizeof version, "%i.%i.%i", APPL_VERSION_MAJOR, APPL_VERSION_MINOR, APPL_VERSION_SUB);
    fprintf(A2lFile, "%-6u            # File : %s\n", u32{EXCHANGE_SIGNATURE}, path);
    fprintf(A2lFile, "%-12lu      # Creation date of the file (time_t) : %s\n",
            static_cast<unsigned long>(now), date);
    fprintf(A2lFile, "%-12s      # Version of the Application\n", version);
    return fprintf(A2lFile, "%-3u               # File format\n", static_cast<u32>(A2l_L2a_Version));
}

static i32 open_File(const char* path, const char* mode) {
    my_assert_Text(!A2lFile, "A2lFile == ((void *)0)");
    A2lFile = fopen(path, mode);
    if (!A2lFile) return -1;
    write_A2l_Header(path);
    return 0;
}

// ferror() must be asked before fclose() ends the stream, and fclose() can itself fail while it
// writes out the buffer, so both count. The pointer is cleared even after a failure, or the next
// open_File would stop at its assertion.
i32 close_A2l_File() {
    my_assert_Text(A2lFile, "A2lFile != ((void *)0)");
    const bool written = !ferror(A2lFile);
    const i32 status = fclose(A2lFile);
    A2lFile = nullptr;
    return written && status == 0 ? 0 : -1;
}

// A number of the entry at the cursor. A missing attribute gives `absent`; with absent -1 it must exist.
static u32 read_Number(const char* name, u32 max, i64 absent) {
    u32 value = 0;
    const i32 status = read_AttributeContent_Dword(&Config, name, &value);
    // The substitute is not held against max: write_Board gets 65535 for a missing AdPhys that
    // way, which no address up to 255 can equal.
    if (status == XML_RET_ATTR_NOT_FOUND && absent >= 0) return static_cast<u32>(absent);
    my_assert(status == 0);
    my_assert(value <= max);
    return value;
}

static const char* get_DefaultMnemo(u32 HwPcbNum) {
    switch (HwPcbNum) {
    case 873: return "QDRT_03";
    case 876: return "HKTWB_01";
    case 812: return "PZE_01";
    default: return "none";
    }
}

constexpr u32 MAX_8 = 255, MAX_16 = 65535, MAX_32 = 0xFFFFFFFF;

// One line with the thirteen fields of a board; the loader reads them as words.
static void write_Board(i32* next_AdPhys) {
    char device[60], mnemo[60];
    fprintf(A2lFile, "%03u ", read_Number("State", MAX_8, -1));
    i32 status = read_AttributeContent_String(&Config, "Device", device);
    my_assert(status == 0);
    fprintf(A2lFile, "%-20s ", device[0] ? device : "cana");

    u32 AdPhys = read_Number("AdPhys", MAX_8, MAX_16);
    // Boards without an address get 128, 129 and so on, in the order of their entries.
    if (AdPhys == MAX_16) AdPhys = static_cast<u8>((*next_AdPhys)++);
    fprintf(A2lFile, "%03u ", AdPhys);
    fprintf(A2lFile, "%03u ", read_Number("AdPhysBN", MAX_8, 0));
    const u32 AdFn = read_Number("AdFn", MAX_8, -1);
    my_assert_Text(AdFn != 0, "tmpByte != (BYTE)0");
    fprintf(A2lFile, "%03u ", AdFn);
    fprintf(A2lFile, "%03u ", read_Number("AdFnBN", MAX_8, 0));

    const u32 HwPcbNum = read_Number("HwPcbNum", MAX_16, 0);
    fprintf(A2lFile, "%05u ", HwPcbNum);
    fprintf(A2lFile, "%06u ", read_Number("HwSerialNum", MAX_32, 999999));
    status = read_AttributeContent_String(&Config, "SwMnemo", mnemo);
    my_assert((status == 0) || (status == XML_RET_ATTR_NOT_FOUND));
    // An empty field would shift the words behind it. A missing name becomes "none"; an empty one
    // is chosen by the hardware number, such as PZE_01 for 812.
    fprintf(A2lFile, "%-10s ", status != 0 ? "none" : mnemo[0] ? mnemo : get_DefaultMnemo(HwPcbNum));
    for (const char* name : {"SwVersion", "SwSubVer", "SwComp"})
        fprintf(A2lFile, "%05u ", read_Number(name, MAX_16, 0));
    fprintf(A2lFile, "%03u \n", read_Number("TypeID", MAX_8, 0));
}

i32 create_ApplConf_File() {
    if (open_File(EXCHANGE_DIR "appl.conf", "w") != 0) return -1;
    u16 nb = 0;
    // The number of boards stands before their lines, so a first walk only counts.
    SlaveDefs count;
    while (count.next()) nb++;
    my_assert(count.status == XML_RET_MARKUP_NOT_FOUND);
    fprintf(A2lFile, "%-12hu      # Number of slaves\n", nb);
    i32 next_AdPhys = 128;
    for (SlaveDefs def; def.next();) write_Board(&next_AdPhys);
    const i32 status = close_A2l_File();
    if (status != 0) remove(EXCHANGE_DIR "appl.conf"); // the loader must not work on half a list of boards
    return status;
}

i32 create_ApplProtocols_File() {
    if (open_File(EXCHANGE_DIR "appl.protocols", "w") != 0) return -1;
    for (const char* device : {"ttyS0", "ttyS1", "cana"})
        fprintf(A2lFile, "%-10s 000 000 %03u\n", device, 0u);
    return close_A2l_File();
}

i32 open_ApplTodo_File() { return open_File(EXCHANGE_DIR "appl.todo", "w+"); }

// Returns 0 even if the write fails; the stream keeps the error for close_A2l_File.
i32 add_Todo2File(u8 device, u8 AdFn, u8 AdFnBN, const char* package) {
    my_assert_Text(A2lFile, "A2lFile != ((void *)0)");
    fprintf(A2lFile, "%-10s %03u %03u %s\n", DEVICE_Names[device], static_cast<u32>(AdFn),
            static_cast<u32>(AdFnBN), package);
    return 0;
}

void remove_A2l_Files() {
    const i32 status = ctrl_FilePresence(EXCHANGE_DIR "appl.todo");
    if (status == 1) remove(EXCHANGE_DIR "appl.todo");
    if (status == 0 || status == 1) return;
    end_Unknown(status);
}
