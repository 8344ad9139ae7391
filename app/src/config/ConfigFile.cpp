#include "config/ConfigFile.h"
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "RamFile.h"
#include "config/Settings.h"
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

namespace {
constexpr u16 SIGNATURE = 4699;
constexpr i32 CONFIG_BYTES = 1 << 20; // a larger file is refused: every search would take too long

std::mutex mutex_Write; // one writer at a time; taken before mutex_Config

void format_Date(time_t Time, char (&text)[16]) {
    tm date{};
    localtime_r(&Time, &date);
    if (!strftime(text, sizeof text, "%Y%m%d", &date)) text[0] = 0;
}

// Gives the buffer a fifth of the text as spare room again: earlier insertions have used some of it.
void renew_Room(T_RamFile* file) {
    const i32 capacity = file->Length / 10 * 12;
    if (capacity <= file->MaxLength) return;
    void* data = realloc(file->Data, static_cast<size_t>(capacity));
    if (!data) return;
    file->Data = static_cast<u8*>(data);
    file->MaxLength = capacity;
}

// The stored file must exist: a missing one is a storage that is not mounted, or a machine without a
// configuration.
i32 find_Stored(struct stat* old) {
    if (access(CONFIG_FILE, W_OK) == 0 && stat(CONFIG_FILE, old) == 0) return 0;
    const char* root = get_DeviceName(CONFIG_FILE);
    my_assert_Text(root != nullptr, "pDevice != ((void *)0)");
    if (ctrl_mount(root) == 1) {
        LOG_ERROR("open %s : %s", CONFIG_FILE, strerror(errno));
        return XML_RET_NO_FILE;
    }
    LOG_ERROR("Warning : SSD not mounted");
    if (storage::mount(root) != 0) {
        LOG_ERROR("Error : mount SSD");
        return -996;
    }
    return access(CONFIG_FILE, W_OK) == 0 && stat(CONFIG_FILE, old) == 0 ? 0 : XML_RET_NO_FILE;
}
}

i32 open_ConfigFile(T_RamFile* File, const char* Path) {
    if (File_Size(Path) > CONFIG_BYTES) return XML_RET_DAMAGED;
    ConfigLock lock(mutex_Config);
    i32 result = open_RamFile(File, Path);
    if (result) return result;
    const i32 status = find_Markup(File, CONFIG_MARKUP_ROOT, CONFIG_MARKUP_ROOT);
    if (status) {
        LOG_ERROR("Error : searching root markup in %s - Status = %i", Path, status);
        result = XML_RET_DAMAGED;
    } else {
        u16 signature = 0;
        if (read_AttributeContent_Word(File, "Signature", &signature) || signature != SIGNATURE) {
            LOG_ERROR("Error : Signature in %s", Path);
            result = XML_RET_DAMAGED;
        } else if (read_AttributeContent_Int(File, "Version", &File->Version)) {
            return XML_RET_DAMAGED;
        }
    }
    File->CurrentPos = 0;
    File->Modified = 0;
    return result;
}

bool is_Whole(const T_RamFile& file) {
    const std::string_view text(reinterpret_cast<const char*>(file.Data), static_cast<size_t>(file.Length));
    return text.rfind("</" CONFIG_MARKUP_ROOT ">") != text.npos;
}

i32 ctrl_Date_ConfigFile(T_RamFile* File) {
    ConfigLock lock(mutex_Config);
    i32 result = find_Markup(File, CONFIG_MARKUP_ROOT, CONFIG_MARKUP_ROOT);
    my_assert_Text(result == 0, "Status == 0");
    u32 date = 0;
    const i32 status = read_AttributeContent_Dword(File, "Date", &date);
    if (status && status != XML_RET_ATTR_NOT_FOUND) { // without a date, the next writing gives it one
        LOG_ERROR("Error : Date format");
        result = XML_RET_DAMAGED;
    } else {
        char text[16];
        format_Date(clock_Time(), text);
        const u32 today = static_cast<u32>(strtoul(text, nullptr, 10));
        if (today < date) {
            LOG_ERROR("Error : Date (system = %u < config = %u)", today, date);
            result = -498;
        }
    }
    File->CurrentPos = 0;
    return result;
}

i32 update_Date_ConfigFile(time_t Time) {
    ConfigLock lock(mutex_Config);
    my_assert(Config.Length >= 0);
    if (find_Markup(&Config, CONFIG_MARKUP_ROOT, CONFIG_MARKUP_ROOT)) {
        LOG_ERROR("Erreur : balise racine");
        return XML_RET_DAMAGED;
    }
    char text[16];
    format_Date(Time, text);
    write_Attribute("Date", text);
    return 0;
}

i32 update_ConfigFile() {
    std::lock_guard<std::mutex> writer(mutex_Write);
    if (!Config.Modified) return 0;
    {
        ConfigLock lock(mutex_Config);
        if (!Config.Data) { // a search has released it as damaged: keep the stored file
            LOG_ERROR("Error : no configuration to write");
            return XML_RET_NO_FILE;
        }
    }
    struct stat old {};
    i32 result = find_Stored(&old);
    if (result) {
        Config.Modified = CONFIG_NOT_STORED;
        return result;
    }

    std::string text;
    {
        ConfigCursor cursor;
        if (!Config.Data) return XML_RET_NO_FILE;
        const time_t now = clock_Time();
        my_assert_Text(now != static_cast<time_t>(-1), "TimeSystem != (time_t) -1");
        const i32 status = update_Date_ConfigFile(now);
        my_assert_Text(status == 0, "Status == 0");
        text.assign(reinterpret_cast<const char*>(Config.Data), static_cast<size_t>(Config.Length));
        Config.Modified = 0;
        renew_Room(&Config);
    }
    result = replace_File(CONFIG_FILE, reinterpret_cast<const u8*>(text.data()),
                          static_cast<i32>(text.size()), old.st_mode & 07777);
    if (result && !Config.Modified) Config.Modified = CONFIG_NOT_STORED;
    return result;
}

// These files change places by renaming only: that needs no room on the disk, and a power failure loses none of them.
#define WRONG_FILE CONFIG_FILE ".wrong" // could not be used
#define KEPT_FILE CONFIG_FILE ".kept"   // copy of the last good configuration
// Exists while no start has succeeded with a file from outside; holds the "racking.mdp" of the old configuration.
#define NEW_MARK CONFIG_FILE ".new"
#define RACKING_FILE "/home/user/save/config/racking.mdp"

i32 keep_ConfigFile() {
    T_RamFile stored;
    if (open_RamFile(&stored, CONFIG_FILE) != 0) return 0;
    const i32 status = is_Whole(stored) ? replace_File(KEPT_FILE, stored.Data, stored.Length) : 0;
    close_RamFile(&stored);
    unlink(NEW_MARK);
    return status;
}

i32 install_ConfigFile(const T_RamFile& File) {
    i32 status = keep_ConfigFile();
    T_RamFile racking;
    open_RamFile(&racking, RACKING_FILE);
    if (status == 0) status = replace_File(NEW_MARK, racking.Data, racking.Length);
    close_RamFile(&racking);
    if (status == 0) status = replace_File(CONFIG_FILE, File.Data, File.Length);
    if (status != 0) unlink(NEW_MARK);
    return status;
}
bool is_Config_New() { return FileExists(NEW_MARK); }
void adopt_ConfigFile() { unlink(NEW_MARK); }

static bool is_Readable(const char* path) {
    T_RamFile file;
    const bool good = open_ConfigFile(&file, path) == 0 && is_Whole(file);
    close_RamFile(&file);
    return good;
}

bool replace_DamagedConfig() {
    Config.Modified = Settings_Loaded = 0; // the configuration in memory must not be written any more
    const bool readable = is_Readable(CONFIG_FILE), kept = is_Readable(KEPT_FILE);
    if (!kept) {
        // No start has succeeded since the last exchange: try the other file again. It may be the newest one, and the
        // fault may lie elsewhere.
        if (is_Readable(WRONG_FILE))
            rename(WRONG_FILE, KEPT_FILE);
        else if (readable)
            return false;
    }
    if (readable || !is_Readable(WRONG_FILE)) rename(CONFIG_FILE, WRONG_FILE);
    rename(NEW_MARK, RACKING_FILE); // not earlier: a power failure before this line must leave the mark
    if (!is_Readable(KEPT_FILE) || rename(KEPT_FILE, CONFIG_FILE) != 0) return false;
    LOG_ERROR("Warning : %s -> %s", KEPT_FILE, CONFIG_FILE);
    return kept || !readable;
}
