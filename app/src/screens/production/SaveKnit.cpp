// Copies the loaded program, with the values changed at the machine, to a USB key or the network share.
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_v0.h"
#include "hmi/HMI_v1.h"
#include "hmi/Prompt.h"
#include "network/Network.h"
#include "program/Load.h"
#include "program/Save.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "screens/production/Browser.h"
#include "screens/production/Production.h"
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>

static std::string dated_Name(const std::string& base) {
    const std::time_t now = clock_Time();
    std::tm date{};
    localtime_r(&now, &date);
    char suffix[20];
    std::strftime(suffix, sizeof suffix, Package.Batch ? "_%Y%m%d%H%M.bma" : "_%Y%m%d%H%M.pms", &date);
    return base + suffix;
}

// 1 the program's own name, 2 the dated one, 0 neither.
static i32 choose_Name(const std::string& own, const std::string& dated, u16* key) {
    static i32 Choice;
    init_GenericMenu(&menu_gen, 2, 0);
    Menu_set_Line(1, (" 1) " + own).c_str());
    Menu_set_Line(2, (" 2) " + dated).c_str());
    Menu_Graphic(1);
    Menu_Graph_Size(1, 335, 65, 30, 15);
    for (i32 line : {1, 2}) Menu_set_Image(line, 8);
    Menu_set_Title(1, 128);
    Menu_set_Title(2, 171);
    *key = Menu_manage(&Choice);
    const i32 line = Menu_Edit_Line(key, Choice);
    free_GenericMenu(&menu_gen);
    return line;
}

// The directory on a mounted device; false when the operator gave up.
static bool choose_Directory(char* device, u16* key) {
    if (std::strcmp(device, NET_SHARE) == 0 && NC_Enabled() == 1) {
        const size_t length = std::strlen(device);
        snprintf(device + length, DEVICE_PATH_SIZE - length, "%s", NC_Sample_Dir());
    }
    return begins_with(device, USB_KEY) || select_Directory(device, key) == 1;
}

static void save_To(char* device, const std::string& name, u16* key) {
    i32 status = 0;
    if (!ctrl_mount(device) && storage::mount(device) != 0) {
        LOG_ERROR("Erreur : mount");
        status = FILE_ERR_MOUNT;
    } else if (choose_Directory(device, key)) {
        disp_ProcessRunning();
        std::string target = device;
        if (target.empty() || target.back() != '/') target += '/';
        status = cp((WORK_DIR + std::string(Sample.Name)).c_str(), (target + name).c_str());
        if (begins_with(device, USB_KEY) && storage::umount(USB_KEY) != 0) {
            LOG_ERROR("Erreur : umount");
            status = FILE_ERR_UMOUNT;
        }
        end_init();
        clear_Menu();
    }
    if (status != 0) get_Confirmation(76, ASK_OK);
}

u16 hmi_Save_Knit() {
    if (!Sample.Name[0]) return KEY_ESC;
    cat_Prompt(128);
    clear_Comment();
    if (save_DEZ_File() != 0) { // what would be copied is the old program
        get_Confirmation(76, ASK_OK);
        prev_Prompt();
        return KEY_ESC;
    }
    const std::string own = Sample.Name, base = own.substr(0, own.size() < 4 ? 0 : own.size() - 4),
                      dated = dated_Name(base);
    u16 key = KEY_NONE;
    const i32 line = choose_Name(own, dated, &key);
    char device[DEVICE_PATH_SIZE] = "";
    if ((line == 1 || line == 2) && select_Device(device, 0, 0, &key, 1, 1) == 1)
        save_To(device, line == 1 ? own : dated, &key);
    prev_Prompt();
    return is_IconKey(key) ? key : u16{KEY_ESC};
}
