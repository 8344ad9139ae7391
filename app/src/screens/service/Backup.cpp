// Backup and restore: one archive on a USB key or the network share, for a replacement machine or for service.
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "Process.h"
#include "RamFile.h"
#include "config/ConfigFile.h"
#include "config/Statistics.h"
#include "hmi/AccessCodes.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "program/RackingMDP.h"
#include "program/Save.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "screens/production/LoadFile.h"
#include "screens/production/Production.h"
#include "screens/service/Service.h"
#include <algorithm>
#include <cctype>
#include <ctime>
#include <fstream>
#include <sstream>
#include <unistd.h>

#define HOME "/home/user/"
#define SCRATCH HOME "kelvarn/tmp/"

static constexpr const char* FILES[] = {HOME "save/config/config.txt",
                                        HOME "save/config/config.txt.wrong",
                                        HOME "save/config/racking.mdp",
                                        "/var/kelvarn/config/appl.conf",
                                        "/var/kelvarn/config/duskam.versions",
                                        "/var/kelvarn/config/loader.versions",
                                        "/var/kelvarn/config/loader.protocols",
                                        "/var/kelvarn/config/appl.protocols",
                                        "/var/kelvarn/config/loader.conf",
                                        "/etc/ver_kelvarn",
                                        HOME "hwinfo.txt",
                                        HOME "save/log/FatalError.txt",
                                        HOME "save/log/appl.log",
                                        HOME "save/log/loader.log",
                                        HOME "save/log/user.log",
                                        HOME "save/log/alarm.log",
                                        HOME "save/log/stats.log",
                                        HOME "save/log/can",
                                        HOME "save/log/meminfo"};
static constexpr const char* NET_SCRIPTS[] = {"save/exe/mount_net", "save/config/ins_net"};

static std::string archive_Name(const char* kind) {
    const std::time_t now = clock_Time();
    std::tm date{};
    localtime_r(&now, &date);
    char day[20], name[100];
    std::strftime(day, sizeof day, "_%Y%m%d", &date);
    if (Mc.SN == 0) return std::string(kind) + day;
    snprintf(name, sizeof name, "%s_%s%02i-SN%05u%s", kind, Mc.McType, +Mc.Gauge, Mc.SN, day);
    return name;
}

// Adds a file to the folder that is packed. As a link: tar follows it, and it needs no room on a full disk.
static void take_File(const std::string& path) {
    const std::string name = path.substr(path.rfind('/') + 1);
    if (FileExists(path.c_str()) && symlink(path.c_str(), (SCRATCH + name).c_str()) != 0)
        LOG_ERROR("Erreur : %s", path.c_str());
}

// The archive leaves the company: everything behind "password=" or the like is taken out, to the end of the line.
static std::string without_Passwords(std::string script) {
    size_t at = 0;
    while (const char* word = stristr(script.c_str() + at, "pass")) {
        at = static_cast<size_t>(word - script.c_str());
        while (std::isalnum(static_cast<u8>(script[at])) || script[at] == '_') at++;
        if (script[at] == '=') script.erase(at + 1, script.find('\n', at) - at - 1);
    }
    return script;
}

// Puts copies of the network scripts that hold a password, without it, into the folder that is packed, and lists these
// scripts in `secrets`. 0, or less when a copy cannot be written.
static i32 take_Secrets(std::vector<std::string>* secrets) {
    i32 status = 0;
    for (const std::string path : NET_SCRIPTS) {
        std::ostringstream script;
        script << std::ifstream(HOME + path).rdbuf();
        const std::string copy = without_Passwords(script.str());
        if (copy == script.str()) continue;
        secrets->push_back(path);
        status |= replace_File((SCRATCH + path.substr(path.rfind('/') + 1)).c_str(),
                               reinterpret_cast<const u8*>(copy.data()), static_cast<i32>(copy.size()), 0755);
    }
    return status;
}

static i32 archive_Config(const std::string& archive) {
    if (!FileExists(SCRATCH)) return -1;
    remove_DirContent(SCRATCH);
    if (Racking.Racking_Machine_Correction) Save_Racking_MDP();
    for (const char* file : FILES) take_File(file);
    std::vector<std::string> secrets;
    i32 status = take_Secrets(&secrets);
    for (const std::string script : NET_SCRIPTS)
        if (std::count(secrets.begin(), secrets.end(), script) == 0) take_File(HOME + script);
    if (Sample.Name[0]) take_File(WORK_DIR + std::string(Sample.Name));
    char statistics[60];
    snprintf(statistics, sizeof statistics, HOME "%s-%05u.txt", Mc.McType, Mc.SN);
    take_File(statistics);

    std::vector<std::string> tar = {"tar", "-chzf", archive, "--"};
    for (const std::string& name : list_Files(SCRATCH)) tar.push_back(name);
    if (!status) status = run_Program(tar, SCRATCH);
    remove_DirContent(SCRATCH);
    return status;
}

// Adds a file or folder to the members of the archive. A folder that holds a secret file is added file by file, without
// this one: not every tar can exclude files.
static void add_Member(std::vector<std::string>* tar, const std::string& path,
                       const std::vector<std::string>& secrets) {
    bool holds_Secret = false;
    for (const std::string& secret : secrets) {
        if (path == secret) return;
        if (begins_with(secret.c_str(), (path + "/").c_str())) holds_Secret = true;
    }
    if (!holds_Secret)
        tar->push_back(path);
    else
        for (const std::string& name : list_Files((HOME + path).c_str()))
            add_Member(tar, path + "/" + name, secrets);
}

// Packs all files. Of network scripts that hold a password it has the copies without it, in "kelvarn/tmp".
static i32 archive_All(const std::string& archive) {
    remove_DirContent(SCRATCH);
    std::vector<std::string> secrets;
    i32 status = take_Secrets(&secrets);
    std::vector<std::string> tar = {"tar", "-cjf", archive, "--"};
    for (const char* folder : {"kelvarn", "save"}) add_Member(&tar, folder, secrets);
    if (!status) status = run_Program(tar, HOME);
    remove_DirContent(SCRATCH);
    return status;
}

static u16 save_Config(i32 kind) {
    const bool all = kind == 1;
    clear_Comment();
    cat_Prompt(all ? MENU_COMPLETE_SYSTEM : MENU_CONFIGURATION);
    const std::string name = archive_Name(all ? "CF" : "config") + (all ? ".tar.bz2" : ".tar.gz");
    update_ConfigFile();
    const u16 key = save_on_Device("", name, [&](const std::string& archive) {
        cp("/proc/can", HOME "save/log/can");
        cp("/proc/meminfo", HOME "save/log/meminfo");
        const i32 status = all ? archive_All(archive) : archive_Config(archive);
        for (const char* file : {HOME "save/log/can", HOME "save/log/meminfo"}) remove(file);
        if (status != 1) return status;
        // 1: a log has grown meanwhile. But some tars report every failure by it, so the archive is read.
        std::string names;
        return run_Program({"tar", all ? "-tjf" : "-tzf", archive}, nullptr, &names);
    });
    prev_Prompt();
    return key;
}

// ---- Restore

// Replaces the file `target` by a member of the archive.
static bool restore_File(const std::string& archive, const char* name, const char* target) {
    std::string text;
    return run_Program({"tar", "-xOzf", archive, name}, SCRATCH, &text) == 0 &&
           replace_File(target, reinterpret_cast<const u8*>(text.data()), static_cast<i32>(text.size())) == 0;
}

// Replaces "config.txt". Boards and devices get their settings only at a start, so the machine switches off.
static void install_Config(const std::string& archive) {
    T_RamFile restored;
    const bool usable = restore_File(archive, "config.txt", SCRATCH "config.txt") &&
                        open_ConfigFile(&restored, SCRATCH "config.txt") == 0 && is_Whole(restored);
    if (Racking.Racking_Machine_Correction) Save_Racking_MDP();
    if (usable && install_ConfigFile(restored) == 0) {
        restore_File(archive, "racking.mdp", HOME "save/config/racking.mdp");
        {
            const ConfigLock lock(mutex_Config);
            std::swap(Config, restored);
            Settings_Loaded = 0; // the records still hold the old settings: do not store them
        }
        get_Msg_Confirmation(TXT_SWITCHING_OFF, TXT_PRESS_OK, ASK_OK);
        McState.Run = 0;
    } else {
        get_Confirmation(usable ? TXT_COPYING_FAILED : TXT_FILE_DAMAGED, ASK_OK);
    }
    if (restored.Data) close_RamFile(&restored);
}

static u16 load_Config() {
    char name[FILE_NAME_SIZE] = "";
    u16 key = KEY_ESC;
    if (!is_Refused() && ctrl_Conf_PassWord() && load_File(name, LOAD_CONFIG, 1, &key) == 1) {
        const std::string question = menu_Text(MENU_CONFIGURATION) + " : " + name + " ?";
        if (get_Str_Confirmation(question.c_str(), TXT_PRESS_OK, ASK_CHOICE) == 1)
            install_Config(SCRATCH + std::string(name) + ".tar.gz");
        remove_DirContent(SCRATCH);
    }
    return is_IconKey(key) ? key : u16{KEY_ESC};
}

u16 hmi_Save_Load_Config(i32) {
    static i32 Choice;
    cat_Prompt(MENU_SAVE);
    clear_Comment();
    update_Statistics_ConfigFile();
    update_ConfigFile();
    save_DEZ_File();
    u16 key = run_Menu({0, 1, 335, 65, 30, 15, {MENU_SAVE, MENU_BACKUP}}, &Choice,
                       {{MENU_CONFIGURATION, true, ICON_BACKUP}, {MENU_COMPLETE_SYSTEM, true, ICON_BACKUP}},
                       KEY_F2, FN_LOAD);
    if (key == KEY_F2) return load_Config();
    const i32 line = Menu_Edit_Line(&key, Choice);
    return line ? save_Config(line - 1) : key;
}
