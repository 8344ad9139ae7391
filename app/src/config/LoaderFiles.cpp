/*
 * Reads the line-based text files exchanged with the loader: its versions, the boards it found,
 * lists of boards and its errors. The functions share one open file, L2aFile, and move through it
 * line by line, so the order of the reads decides what each line means. Opening a file checks its
 * four header lines and then rewinds, which is why the readers skip header lines again before
 * their own data. Most readers open and close the file themselves, but the board mask is read from
 * a file that the caller has opened and positioned.
 */
#include "config/LoaderFiles.h"
#include "Files.h"
#include "Log.h"
#include "config/ApplFiles.h"
#include "config/Slaves.h"
#include "records/Bus.h"
#include "records/Trouble.h"
#include <cstdlib>
#include <cstring>

constexpr i32 MAX_BOARDS = 255;

bool read_Line(char (&line)[LINE_SIZE]) { return fgets(line, LINE_SIZE, L2aFile) != nullptr; }
// Stops early at the end of the file without telling the caller. A line that does not fit into
// LINE_SIZE counts as several, because fgets returns it in pieces.
void skip_Lines(i32 nb) {
    char line[LINE_SIZE];
    while (nb-- > 0 && read_Line(line)) {
    }
}
bool read_Number(u16* number) {
    char line[LINE_SIZE];
    return read_Line(line) && sscanf(line, "%hu", number) == 1;
}
void assert_MoreLines() { my_assert_Text(!feof(L2aFile), "!feof(L2aFile)"); }

void close_L2aFile() {
    if (L2aFile) fclose(L2aFile);
    L2aFile = nullptr;
}

i32 log_Status(i32 status, const char* text) {
    LOG_ERROR("%s", text);
    return status;
}

// Header lines are the signature, the date, the loader's version and the file's version. The third
// is only read past; the second and fourth go into the globals L2aDate and A2l_L2a_Version, so
// opening another file overwrites both.
static i32 read_Header() {
    u16 number = 0;
    char line[LINE_SIZE];
    i32 status = 0;
    if (!read_Line(line))
        status = log_Status(ERR_READ, "Erreur de lecture de la signature.");
    else if (sscanf(line, "%hu", &number) != 1)
        status = log_Status(ERR_READ, "Erreur de conversion de la signature.");
    else if (number != EXCHANGE_SIGNATURE)
        status = log_Status(ERR_READ, "La signature n'est pas correcte.");

    if (status == 0 && !(read_Line(line) && sscanf(line, "%u", &L2aDate) == 1))
        status = log_Status(ERR_READ, "Erreur de lecture de la date.");
    if (!read_Line(line)) status = log_Status(ERR_READ, "Erreur de lecture de la version du loader.");
    if (status != 0) return status;
    if (!read_Line(line)) return log_Status(ERR_READ, "Erreur de lecture de la version du fichier.");
    if (sscanf(line, "%hu", &A2l_L2a_Version) != 1)
        return log_Status(ERR_READ, "Erreur de conversion de la version du fichier.");
    return 0;
}

// On 0 the file is open and stands at its first line again. On any other result L2aFile is null,
// also after a bad header, so the caller has nothing to close. No other file may be open at the
// call.
static i32 open_L2aFile(const char* path) {
    my_assert_Text(!L2aFile, "L2aFile == ((void *)0)");
    const i32 present = ctrl_FilePresence(path);
    if (present == 0) return ERR_NO_FILE;
    if (present != 1) end_Unknown(present);
    L2aFile = fopen(path, "r");
    if (!L2aFile) {
        LOG_ERROR("Erreur : fopen(%s)", path);
        return ERR_OPEN;
    }
    const i32 status = read_Header();
    if (status != 0)
        close_L2aFile();
    else
        rewind(L2aFile);
    return status;
}

// For files without which the start cannot go on: a missing one ends the start here, while a file
// that is present but cannot be opened is returned as ERR_MASTER_OS.
i32 open_Needed(const char* name) {
    const i32 status = open_L2aFile((std::string(EXCHANGE_DIR) + name).c_str());
    if (status == 0 || status == ERR_READ || status == ERR_FORMAT) return status;
    if (status == ERR_OPEN) return ERR_MASTER_OS;
    if (status != ERR_NO_FILE) end_Unknown(status);
    LOG_ERROR("Erreur : Fichier %s innexistant !!!", name);
    end_Start(status);
}

i32 init_A2l_L2a_Version() {
    i32 status = open_Needed("loader.versions");
    if (status != 0) return status;
    char line[LINE_SIZE];
    u16 format_min = 0;
    skip_Lines(3);
    // The fourth line holds three numbers, of which the first is discarded. With "1 0 3",
    // format_min becomes 0 and the file is accepted; with "1 2 3" the result is ERR_FORMAT.
    if (!read_Line(line) || sscanf(line, "%*i %hu %hu", &format_min, &A2l_L2a_Version) != 2)
        status = log_Status(ERR_READ, "Erreur de lecture des versions.");
    else if (format_min != 0)
        status = log_Status(ERR_FORMAT, "Erreur : format de transfert entre loader et appl");
    close_L2aFile();
    if (status == 0) A2l_L2a_Version = 0;
    return status;
}

// Returns 0 as soon as the header is good. A value that cannot be read afterwards leaves the
// caller's variable as it was, so the caller should set defaults before the call.
i32 read_Loader_Version(char* version, size_t size, u16* format_min, u16* format_max) {
    const i32 status = open_L2aFile(EXCHANGE_DIR "loader.versions");
    if (status != 0) return status;
    char line[LINE_SIZE] = "", word[LINE_SIZE] = "";
    skip_Lines(2);
    if (read_Line(line) && sscanf(line, "%158s", word) == 1) snprintf(version, size, "%s", word);
    if (read_Line(line)) sscanf(line, "%*i %hu %hu", format_min, format_max);
    close_L2aFile();
    return 0;
}

// ---- loader.conf
// The fields of an information line in their order. The loader writes no word for an item that the board leaves empty,
// so the words are taken one after the other. Reading ends at a word that should be a number and is none.
struct T_Item {
    void* field;
    i32 size; // of a text, with its end; 0 = u16, -1 = u32
    template <size_t N> T_Item(char (&text)[N]) : field(text), size(N) {}
    T_Item(u16& number) : field(&number), size(0) {}
    T_Item(u32& number) : field(&number), size(-1) {}
};

// Continues the strtok_r scan that the caller began by taking off the tag, and returns how many
// fields were filled. Fields after the stopping point keep their values. Texts are cut to the size
// of their array, and a word such as "12a" counts as the number 12.
static i32 read_Items(char** words, std::initializer_list<T_Item> items) {
    i32 nb = 0;
    for (const T_Item& item : items) {
        const char* word = strtok_r(nullptr, " \t\r\n", words);
        if (!word) break;
        if (item.size > 0) {
            snprintf(static_cast<char*>(item.field), static_cast<size_t>(item.size), "%s", word);
        } else {
            char* end;
            const u32 number = static_cast<u32>(strtoul(word, &end, 10));
            if (end == word) break;
            if (item.size == 0)
                *static_cast<u16*>(item.field) = static_cast<u16>(number);
            else
                *static_cast<u32*>(item.field) = number;
        }
        nb++;
    }
    return nb;
}

static void read_HwLine(char* line, T_SlaveHwSwInfo* info) {
    char* words;
    strtok_r(line, " \t\r\n", &words); // the tag
    if (read_Items(&words, {info->HwName, info->HwPcbPrefix, info->HwPcbNum}) != 3) return;
    // The revision letter may be missing: then the next word is already a number.
    const char* next = words + strspn(words, " \t\r\n");
    // The look ahead does not consume the word, so a digit stays there as the first word for
    // read_Items below. After the three leading words, "B 2" gives revision 'B' and then 2, while
    // "2" alone gives a blank revision and the same 2.
    if (*next >= '0' && *next <= '9') {
        info->HwPcbRev = ' ';
    } else {
        const char* letter = strtok_r(nullptr, " \t\r\n", &words);
        if (!letter) return;
        info->HwPcbRev = letter[0];
    }
    read_Items(&words, {info->HwPcbSub, info->HwText, info->HwCompatIndex, info->HwSerialNum, info->HwItem10,
                        info->HwItem11, info->HwItem12});
}

// The outputs are written only after the interface and both numbers have been accepted; on
// ERR_READ they are unchanged.
static i32 read_Address(const char* line, u8* device, u8* AdFn, u8* AdFnBN) {
    const i32 index = get_DeviceIndex(line);
    u16 fn, board;
    if (index <= NO_INTERFACE || index >= NB_INTERFACES) return ERR_READ;
    if (sscanf(line, "%*s %hu %hu", &fn, &board) != 2) return ERR_READ;
    *device = static_cast<u8>(index);
    *AdFn = static_cast<u8>(fn);
    *AdFnBN = static_cast<u8>(board);
    return 0;
}

static i32 read_Board(T_SlaveHwSwInfo* info) {
    char lines[4][LINE_SIZE];
    for (i32 i = 0; i < 4; i++) {
        if (!read_Line(lines[i]))
            return log_Status(ERR_READ, "Erreur de lecture loader.conf : Information Slaves.");
        // The address is checked before the other three lines are read, since a board without a
        // valid address makes the whole list unusable. Missing words in those other lines are no
        // error.
        if (i == 0 && read_Address(lines[0], &info->Device, &info->AdFn, &info->AdFnBN) != 0) return ERR_READ;
    }
    read_HwLine(lines[1], info);
    char* words;
    strtok_r(lines[2], " \t\r\n", &words);
    read_Items(&words, {info->SwName, info->SwMnemo, info->SwVersion, info->SwSubVer, info->SwComp,
                        info->SwItem6, info->SwItem7, info->SwItem8, info->SwItem9, info->SwItem10});
    strtok_r(lines[3], " \t\r\n", &words);
    read_Items(&words, {info->LdName, info->LdItem1, info->LdItem2, info->LdItem3, info->LdItem4,
                        info->LdItem5, info->LdItem6, info->LdItem7, info->LdItem8});
    return 0;
}

// Opens a file that the caller knows to exist, and checks its format.
static i32 open_Present(const char* path) {
    my_assert_Text(ctrl_FilePresence(path) == 1, "Status == 1");
    // open_L2aFile asserts that no file is open, so one left open by an earlier reader must be
    // closed first.
    close_L2aFile();
    i32 status = open_L2aFile(path);
    if (status == ERR_OPEN) return ERR_MASTER_OS;
    if (status != 0 && status != ERR_READ && status != ERR_FORMAT) end_Unknown(status);
    // The header check has just set A2l_L2a_Version from this file's fourth line; only format 0 is
    // read.
    if (status == 0 && A2l_L2a_Version != 0) {
        LOG_ERROR("Format de fichier de transfert non géré  : %u", static_cast<u32>(A2l_L2a_Version));
        close_L2aFile();
        status = ERR_FORMAT;
    }
    return status;
}

// Returns the number of boards, or an error status. The array comes from calloc and belongs to the
// caller, who must free it; it also stays allocated when reading fails at a later board.
i32 read_Conf_FromL2aFile(T_SlaveHwSwInfo** boards) {
    *boards = nullptr;
    if (ctrl_FilePresence(EXCHANGE_DIR "loader.conf") == 0) return 0; // no boards
    i32 status = open_Present(EXCHANGE_DIR "loader.conf");
    if (status != 0) return status;
    skip_Lines(4);
    char line[LINE_SIZE];
    i32 nb = 0;
    if (!read_Line(line) || sscanf(line, "%i", &nb) != 1)
        status = log_Status(ERR_READ, "Erreur de lecture loader.conf : NbSlaves.");
    else if (nb > MAX_BOARDS)
        status = log_Status(ERR_READ, "Erreur de lecture loader.conf : NbSlaves.");
    if (status == 0 && nb > 0) {
        *boards = static_cast<T_SlaveHwSwInfo*>(calloc(static_cast<size_t>(nb), sizeof(T_SlaveHwSwInfo)));
        my_assert_Text(*boards, "*pSlavesHwSwInfo != ((void *)0)");
        // Marks the revision as not read. The '?' remains when the hardware line ends before the
        // revision; the other fields start as 0 from calloc.
        for (i32 i = 0; i < nb; i++) (*boards)[i].HwPcbRev = '?';
        for (i32 i = 0; i < nb && status == 0; i++) status = read_Board(&(*boards)[i]);
    }
    close_L2aFile();
    return status != 0 ? status : nb;
}

// ---- loader.todo
static i32 get_SlaveIndex_FromL2aString(const char* line) {
    u8 device, AdFn, AdFnBN;
    if (get_DeviceIndex(line) <= NO_INTERFACE) return ERR_READ;
    if (read_Address(line, &device, &AdFn, &AdFnBN) != 0) return -1;
    return find_Slave(device, AdFn, AdFnBN);
}

// Expects L2aFile to stand at the line with the count, and leaves it open behind the last line
// read. On an error the mask keeps the bits collected so far.
i32 get_SlavesMask_FromL2aFile(u64* mask) {
    *mask = 0;
    assert_MoreLines();
    u16 nb;
    if (!read_Number(&nb)) return log_Status(ERR_READ, "Erreur de lecture.");
    my_assert_Text(nb < 65535, "tmpWord < (unsigned short) 65535");
    char line[LINE_SIZE];
    for (u16 i = 0; i < nb; i++) {
        if (!read_Line(line)) return log_Status(ERR_READ, "Erreur de lecture.");
        const i32 index = get_SlaveIndex_FromL2aString(line);
        if (index == ERR_READ) return ERR_READ;
        // Other negative results add no bit, so one such line does not stop the rest of the list
        // from being read.
        if (index >= 0) *mask |= Slave[index].Mask;
    }
    return 0;
}

// ---- loader.errors
i32 get_TimeoutStatus_FromL2aFile(u8 device, u8 AdFn, u8 AdFnBN) {
    i32 status = open_Present(EXCHANGE_DIR "loader.errors");
    if (status != 0) return status;
    u16 nb = 0;
    skip_Lines(5);                        // the header and the master's result
    if (read_Number(&nb)) skip_Lines(nb); // boards with address errors
    if (!read_Number(&nb)) nb = 0;
    char line[LINE_SIZE];
    // A match sets the status to 1, which also ends the loop; 0 after the last line means that the
    // board is not in the list.
    for (u16 i = 0; i < nb && status == 0; i++) {
        u8 its_device, its_AdFn, its_AdFnBN;
        if (!read_Line(line))
            status = log_Status(ERR_READ, "Erreur de lecture loader.errors");
        else if (read_Address(line, &its_device, &its_AdFn, &its_AdFnBN) != 0)
            status = ERR_READ;
        else if (its_device == device && its_AdFn == AdFn && its_AdFnBN == AdFnBN)
            status = 1;
    }
    close_L2aFile();
    return status;
}
