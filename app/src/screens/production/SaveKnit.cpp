// Copies the loaded program, with the values changed at the machine, to a USB key or the network share.
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "gui/utf8.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Menu.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "program/Save.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "screens/production/Browser.h"
#include "screens/production/Production.h"
#include "screens/production/Storage.h"
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>

// The name with date and time, short enough to be loaded again.
static std::string dated_Name(const std::string& base) {
    // The suffix is 17 bytes: "_", twelve digits and the extension. That leaves 46 - 17 = 29 bytes
    // for the base with its end, so at most 28 + 17 = 45 bytes result, the longest name that the
    // machine keeps. A longer base is cut, never the date.
    const std::time_t now = clock_Time();
    std::tm date{};
    localtime_r(&now, &date);
    char suffix[20];
    std::strftime(suffix, sizeof suffix, Package.Batch ? "_%Y%m%d%H%M.bma" : "_%Y%m%d%H%M.pms", &date);
    char name[FILE_NAME_SIZE];
    utf8_copy(name, base.c_str(), sizeof name - std::strlen(suffix));
    return std::string(name) + suffix;
}

// 1 the program's own name, 2 the dated one, 0 neither.
static i32 choose_Name(const std::string& own, const std::string& dated, u16* key) {
    // Static, so that the menu opens on the line used last time.
    static i32 Choice;
    init_GenericMenu(&menu_gen, 2, 0);
    Menu_set_Line(1, (" 1) " + own).c_str());
    Menu_set_Line(2, (" 2) " + dated).c_str());
    Menu_Graphic(1);
    Menu_Graph_Size(1, 335, 65, 30, 15);
    for (i32 line : {1, 2}) Menu_set_Image(line, ICON_SAVE);
    Menu_set_Title(1, MENU_SAVE);
    Menu_set_Title(2, MENU_SAVED_PROGRAM);
    *key = Menu_manage(&Choice);
    const i32 line = Menu_Edit_Line(key, Choice);
    free_GenericMenu(&menu_gen);
    return line;
}

// `write` gets the path with ".part" added, not the final one. A failed copy is removed and its
// status passed on; a file that already has the final name is touched only by put_in_Place, after
// `write` has returned 0.
static i32 write_File(const std::string& path, const std::function<i32(const std::string&)>& write) {
    const std::string part = path + ".part";
    if (const i32 status = write(part)) {
        remove(part.c_str());
        return status;
    }
    return put_in_Place(part.c_str(), path.c_str());
}

// Mounts if needed, lets the operator pick a directory, writes, then unmounts a key. `device` is
// changed on the way: select_Directory puts the chosen directory into it. A key isn't browsed; the
// file goes to its top directory.
static i32 save_To(char* device, u16* key, const std::string& name,
                   const std::function<i32(const std::string&)>& write) {
    if (!ctrl_mount(device) && storage::mount(device) != 0) {
        LOG_ERROR("Erreur : mount");
        return FILE_ERR_MOUNT;
    }
    const bool to_key = begins_with(device, USB_KEY);
    // Leaving the directory chooser isn't a failure: with 0 the caller shows no message, and `key`
    // tells how the choice ended.
    if (!to_key && select_Directory(device, key) != 1) return 0;
    disp_ProcessRunning();
    std::string directory = device;
    if (directory.empty() || directory.back() != '/') directory += '/';
    i32 status = write_File(directory + name, write);
    // The key is unmounted even after a failed write. A failure here replaces the status of the
    // write, because data may still have been waiting for the key.
    if (to_key && storage::umount(USB_KEY) != 0) {
        LOG_ERROR("Erreur : umount");
        status = FILE_ERR_UMOUNT;
    }
    // The key was pulled out: the last blocks may be missing.
    if (to_key && Detect_USB_State() != 2) status = FILE_ERR_COPY;
    end_init();
    clear_Menu();
    return status;
}

u16 save_on_Device(const char* folder_on_Share, const std::string& name,
                   const std::function<i32(const std::string& path)>& write) {
    char device[DEVICE_PATH_SIZE] = "";
    // select_Device writes the key only when the menu ended on none of its own lines, so it needs
    // a value beforehand.
    u16 key = KEY_ESC;
    if (select_Device(device, 0, 0, &key, 1, 1) != 1) return is_IconKey(key) ? key : u16{KEY_ESC};
    // On the share the choice starts in the given folder. It is appended within what is left of
    // the buffer; an empty folder leaves the root of the share.
    if (std::strcmp(device, NET_SHARE) == 0) {
        const size_t length = std::strlen(device);
        snprintf(device + length, sizeof device - length, "%s", folder_on_Share);
    }
    if (save_To(device, &key, name, write) != 0) get_Confirmation(TXT_COPYING_FAILED, ASK_OK);
    return is_IconKey(key) ? key : u16{KEY_ESC};
}

u16 hmi_Save_Knit() {
    if (!Sample.Name[0]) return KEY_ESC;
    cat_Prompt(MENU_SAVE);
    clear_Comment();
    // Must come before the copy: the lambda below copies the file in WORK_DIR, which holds the
    // values changed at the machine only once this has succeeded.
    if (save_DEZ_File() != 0) { // the stored copy is still the old program
        get_Confirmation(TXT_COPYING_FAILED, ASK_OK);
        prev_Prompt();
        return KEY_ESC;
    }
    // Drops the four characters of the extension: "abc.pms" gives "abc". A name shorter than that
    // gives an empty base.
    const std::string own = Sample.Name, base = own.substr(0, own.size() < 4 ? 0 : own.size() - 4),
                      dated = dated_Name(base);
    u16 key = KEY_NONE;
    const i32 line = choose_Name(own, dated, &key);
    if (line == 1 || line == 2)
        key = save_on_Device(
            NC_Enabled() == 1 ? NC_Sample_Dir() : "", line == 1 ? own : dated,
            [&](const std::string& path) { return cp((WORK_DIR + own).c_str(), path.c_str()); });
    prev_Prompt();
    return is_IconKey(key) ? key : u16{KEY_ESC};
}
