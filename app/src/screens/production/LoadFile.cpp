#include "screens/production/LoadFile.h"
#include "Files.h"
#include "Log.h"
#include "Process.h"
#include "gui/Keycode.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "program/Package.h"
#include "program/Preview.h"
#include "program/Save.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "screens/production/Browser.h"
#include <algorithm>
#include <cctype>
#include <climits>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <string>
#include <unistd.h>

// ---- Loading
struct T_Load {
    i32 context;        // of the browser: what it offers
    const char* test;   // program that tests the archive, null none
    const char* source; // directory on the internal storage, null = never loaded from there
    const char* target; // directory
    size_t suffix;      // characters of the name that are not handed back
};
static const T_Load loads[] = {
    {FILES_PACKAGES, "bunzip2", INTERNAL_STORAGE "/exe", INTERNAL_STORAGE "/exe", 8},
    {FILES_SLAVE_SW, "gunzip", INTERNAL_STORAGE "/slave_sw", INTERNAL_STORAGE "/slave_sw", 7},
    {FILES_PROGRAMS, nullptr, WORK_DIR, WORK_DIR, 0},
    {FILES_CONFIG, "gunzip", nullptr, "/home/user/kelvarn/tmp", 7},
    {FILES_TEXTS, "gunzip", nullptr, INTERNAL_STORAGE "/config", 0},
};

static bool has_Room(i32 size) { return size >= 0 && size <= INT_MAX / 7 && verify_CF_Size(7 * size) == 0; }

// Copies beside the old file and then takes its place, so that a failure loses nothing. The name of the copy
// begins with a dot, so that it isn't listed as a package.
constexpr const char* HALF = "/.loading";
static bool bring_File(const std::string& source, const std::string& directory, const char* name) {
    const std::string copy = directory + HALF;
    const storage::Mounted target(directory.c_str(), "Erreur");
    if (target.status == 0 && copy_File(source.c_str(), copy.c_str()) == 0 &&
        rename(copy.c_str(), (directory + "/" + name).c_str()) == 0)
        return true;
    remove(copy.c_str());
    return false;
}

// Shortens a name that has no room in the machine's records. Its beginning, its end and its ending stay, and a checksum
// of the whole name between them, so that two long names never become the same one.
static std::string short_Name(const std::string& name, size_t ending) {
    if (name.size() < FILE_NAME_SIZE) return name;
    char sum[8], begin[FILE_NAME_SIZE];
    const size_t base = name.size() - ending;
    snprintf(sum, sizeof sum, "~%04x~",
             check_Sum(reinterpret_cast<const u8*>(name.data()), u32(base)) & 0xFFFF);
    const size_t room = FILE_NAME_SIZE - 1 - ending - strlen(sum);
    utf8_copy(begin, name.c_str(), room / 2 + 1);
    size_t end = base - room / 2;
    while (end < base && (name[end] & 0xC0) == 0x80) end++; // not in the middle of a character
    return begin + (sum + name.substr(end));
}

// Name under which the file is stored. Characters that the machine's text files can't hold become "_". The ending of an
// archive gets lower case, as the next start expects it; on a USB key it may have any.
static std::string stored_Name(const T_Load& load, const std::string& name) {
    std::string stored = short_Name(name, std::max(load.suffix, strlen(".pms")));
    for (char& c : stored)
        if (c == '"' || static_cast<u8>(c) < ' ' || static_cast<u8>(c) == 0xFF) c = '_';
    for (size_t i = stored.size() - load.suffix; i < stored.size(); i++)
        stored[i] = static_cast<char>(std::tolower(static_cast<u8>(stored[i])));
    return stored;
}

// Tests the chosen file and copies it to the folder of its kind. 0, or the comment text that names the failure.
static i32 take_File(const T_Load& load, u8 kind, const std::string& source, const char* name) {
    if (load.test && run_Program({load.test, "-t", safe_Argument(source)}) != 0) return TXT_FILE_DAMAGED;
    const std::string stored = stored_Name(load, name);
    // Chosen from the folder where it belongs.
    if (kind != LOAD_PROGRAM && source == std::string(load.target) + "/" + stored) return 0;
    if (!has_Room(File_Size(source.c_str()))) return TXT_COPYING_FAILED;
    if (kind == LOAD_PROGRAM) {
        if (cp(source.c_str(), TMP_FILE) == 0) return 0;
        remove(TMP_FILE);
        return TXT_COPYING_FAILED;
    }
    if (kind == LOAD_CONFIG) remove_DirContent(load.target);
    return bring_File(source, load.target, stored.c_str()) ? 0 : TXT_COPYING_FAILED;
}

// Asks for the device until one can be mounted. 0 none, 1 a device, 2 network production.
static i32 choose_Device(u8 kind, u8 icon_mode, char* device, u16* key, bool* mounted_here) {
    for (;;) {
        const i32 choice =
            select_Device(device, kind <= LOAD_PROGRAM, kind == LOAD_PROGRAM, key, 0, icon_mode);
        if (choice == 0) return 0;
        disp_ProcessRunning();
        *mounted_here = false;
        if (ctrl_mount(device)) return choice;
        if (storage::mount(device) == 0) {
            *mounted_here = true;
            return choice;
        }
        end_init();
        disp_Comment(TXT_NOT_AVAILABLE);
        if (choice == 1) prev_Prompt();
    }
}

static bool start_NetworkProduction() {
    NC_Net_Alarm_Display(1);
    if (!NC_Check_Access()) return false;
    NC_Enable_Production(1);
    if (NC_Load_Production(1) != 0) {
        NC_Enable_Production(0);
        return false;
    }
    return NC_Load_Cache() == 0;
}

static std::string get_Directory(const T_Load& load, u8 kind, const char* device, bool production) {
    if (begins_with(device, INTERNAL_STORAGE)) {
        my_assert_Text(load.source, "(FileType != 3) && (FileType != 4)");
        return load.source;
    }
    if (production) return WORK_DIR;
    if (kind == LOAD_PROGRAM && strcmp(device, NET_SHARE) == 0 && NC_Enabled() == 1)
        return std::string(device) + NC_Sample_Dir();
    return device;
}

// Browser, test and copy. 1 the file is where it belongs, else 0.
static i32 choose_File(const T_Load& load, u8 kind, u8 icon_mode, const char* device, bool production,
                       char* name, u16* key) {
    const std::string start = get_Directory(load, kind, device, production);
    const bool present = start.size() < DEVICE_PATH_SIZE && ctrl_FilePresence(start.c_str()) == 1;
    end_init();
    clear_Menu();
    if (!present) {
        if (!production) prev_Prompt();
        get_Alarm_Confirmation(ALARM_FOLDER_NOT_READABLE, TXT_PRESS_OK, ASK_OK);
        return 0;
    }
    char directory[DEVICE_PATH_SIZE];
    snprintf(directory, sizeof directory, "%s", start.c_str());
    if (production)
        snprintf(name, ENTRY_NAME_SIZE, ".prod/%s", NC_Get_Panel_FileName());
    else if (get_FileName(load.context, icon_mode, directory, name, key) != 1)
        return 0;
    clear_Comment();
    disp_ProcessRunning();
    const i32 failure = take_File(load, kind, std::string(directory) + name, name);
    end_init();
    clear_Menu();
    if (failure) get_Confirmation(failure, ASK_OK);
    return failure == 0;
}

i32 load_File(char* name, u8 kind, u8 icon_mode, u16* key) {
    my_assert_Text(kind <= LOAD_TEXTS, "FileType <= 4");
    const T_Load& load = loads[kind];
    char chosen[ENTRY_NAME_SIZE], device[DEVICE_PATH_SIZE];
    snprintf(chosen, sizeof chosen, "%s", name);
    if (kind != LOAD_CONFIG) cat_Prompt(MENU_LOAD);
    clear_Comment();

    bool mounted_here = false;
    const i32 choice = choose_Device(kind, icon_mode, device, key, &mounted_here);
    i32 result = 0;
    if (choice == 2 && !start_NetworkProduction()) {
        end_init();
        get_Alarm_Confirmation(ALARM_NO_NETWORK_PRODUCTION, TXT_PRESS_OK, ASK_OK);
        result = 2;
    } else if (choice != 0) {
        const bool production = choice == 2 && NC_Production_Enabled();
        result = choose_File(load, kind, icon_mode, device, production, chosen, key);
    }
    if (mounted_here && strcmp(device, NET_SHARE) != 0 && strcmp(device, NC_DEZ_Path()) != 0 &&
        storage::umount(device) != 0)
        LOG_ERROR("Erreur : umount %s", device);
    if (result == 1) {
        const std::string stored = stored_Name(load, chosen);
        snprintf(name, FILE_NAME_SIZE, "%s", stored.substr(0, stored.size() - load.suffix).c_str());
    }
    prev_Prompt();
    return result;
}

// ---- Clearing
void remove_Halves() {
    for (const T_Load& load : loads) remove((std::string(load.target) + HALF).c_str());
    remove(WORK_DIR "pack.tar");
    remove_Tree(PACK_TEST_DIR);
}

// Calls `each` for every entry but "." and "..", as long as it gives true.
template <class Fn> static void for_each_Entry(const char* directory, Fn each) {
    DIR* dir = opendir(directory);
    if (!dir) return;
    while (const dirent* entry = readdir(dir))
        if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0 && !each(entry->d_name))
            break;
    closedir(dir);
}

void ctrl_Clear_Production() {
    if (!NC_Production_Enabled()) {
        remove_Tree(WORK_DIR ".prod");
        return;
    }
    for_each_Entry(WORK_DIR ".prod", [](const char* name) {
        if (!NC_Is_Panel_In_Production(name)) remove((std::string(WORK_DIR ".prod/") + name).c_str());
        return McState.Run != 0;
    });
}

// Removes every file, showing its name, until a key is pressed. What is loaded stays: a run reads its program for every
// piece, and the next start opens it, also when the power fails in the middle.
static void clear_WorkDir() {
    clear_Menu();
    const T_ZonePos& pos = Screen.Menu.Pos[Screen.Menu.Lines / 2];
    char text[TEXT_SIZE];
    get_TextComment(TXT_DELETING, text);
    string_Trunc(text, Screen_Menu_Width());
    const i32 offset = SGR_StrWidth(text) + SGR_StrWidth(" "),
              width = Screen_Menu_Width() - offset - SGR_StrWidth(" ");
    {
        const std::lock_guard lock(mutex_Display);
        SGR_PutStr(pos.X, pos.Y, text, 1);
    }
    const std::string program = Sample.Data[0].Name + std::string(".pms"), loaded = Sample.Name;
    for_each_Entry(WORK_DIR, [&](const char* entry) {
        if (get_Keycode() != KEY_NONE || !McState.Run) return false;
        char name[TEXT_SIZE];
        utf8_copy(name, entry, sizeof name);
        string_Trunc(name, width);
        const u16 x = static_cast<u16>(pos.X + offset);
        {
            const std::lock_guard lock(mutex_Display);
            SGR_Fill(x, pos.Y, pos.X_End, pos.Y_End, 0);
            SGR_PutStr(x, pos.Y, name, 1);
        }
        if (entry != program && entry != loaded) remove((std::string(WORK_DIR) + entry).c_str());
        return true;
    });
    ctrl_Clear_BatchDir(0);
    ctrl_Clear_Production();
}

u16 ctrl_Clear_AllDEZ() {
    cat_Prompt(MENU_DELETE_PROGRAMS);
    bool any = false;
    for_each_Entry(WORK_DIR, [&](const char*) { return !(any = true); });
    if (!any) return KEY_ESC;
    clear_Comment();
    if (get_Msg_Confirmation(TXT_DELETE_ALL_PROGRAMS, TXT_PRESS_OK, ASK_CHOICE | ASK_YES_NO) == 1)
        clear_WorkDir();
    clear_Comment();
    clear_Menu();
    if (Sample.Name[0]) { // its working copy must exist
        DEZ.Modified = 1;
        save_DEZ_File();
    }
    if (ApplPath[0] && chdir(ApplPath) != 0) LOG_ERROR("Erreur : chdir %s", ApplPath);
    return KEY_ESC;
}
