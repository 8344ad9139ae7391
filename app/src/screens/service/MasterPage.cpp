// Software of the master board, and its update. The operator chooses packages of the loader and of the application.
// Installing removes the old program; the next start finds it missing and unpacks the chosen package.
#include "Files.h"
#include "Log.h"
#include "Process.h"
#include "config/LoaderFiles.h"
#include "config/Version.h"
#include "gui/utf8.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include "screens/production/LoadFile.h"
#include "screens/service/Electronics.h"
#include "screens/service/Service.h"
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fstream>

struct T_MasterSoftware {
    const char *Name, *Program, *Prefix;
    std::string Version = "", Package = ""; // empty = none chosen
    u8 UpToDate = 1;
};

struct T_MasterPage : T_ElectronicsPage { // mode 1: for a fault
    T_MasterSoftware Rows[3] = {
        {"OS", "", ""}, {"LOADER", "fenwo", "loader"}, {"APPLICATION", "brolta", "appl"}};
    std::string Serial = "--:--:--", Flash = "30 %";
    i32 Selected = 2;

    bool is_Any_Chosen() const { return !Rows[1].Package.empty() || !Rows[2].Package.empty(); }
};

// ---- What is there

static std::string read_FirstLine(const char* path) {
    std::string line;
    std::getline(std::ifstream(path), line);
    return line;
}

i32 MemInfo(const char* path) {
    i32 size = 0;
    std::ifstream file(path);
    for (std::string line; size == 0 && std::getline(file, line);)
        std::sscanf(line.c_str(), "MemTotal:%i", &size);
    return size > 100000 ? 128 : size > 9000 ? 16 : size > 4000 ? 8 : size;
}

static void read_System(T_MasterPage& page) {
    constexpr const char* OS = "/etc/ver_kelvarn";
    if (ctrl_FilePresence(OS) != 1) return;
    std::ifstream file(OS);
    char version[12];
    for (std::string line; std::getline(file, line);)
        if (std::sscanf(line.c_str(), "os version %11s", version) == 1) {
            page.Rows[0].Version = version;
            break;
        }
    u64 total = 100, available = 0;
    FS_Size("/mnt/cf/", &total, &available);
    page.Flash = std::to_string(total ? 100 - available * 100 / total : 100) + " %";
}

static void read_Versions(T_MasterPage& page) {
    read_System(page);
    char loader[12] = "", own[24];
    u16 format_min = 0, format_max = 0;
    read_Loader_Version(loader, sizeof loader, &format_min, &format_max);
    page.Rows[1].Version = loader;
    utf8_print(own, sizeof own, "%d.%d.%d", APPL_VERSION_MAJOR, APPL_VERSION_MINOR, APPL_VERSION_SUB);
    page.Rows[2].Version = own;
    const std::string address = read_FirstLine("/sys/class/net/eth0/address");
    if (address.size() > 15) // its last three bytes
        page.Serial = address.substr(9, 8) + " (" + std::to_string(MemInfo("/proc/meminfo")) + "MB)";
}

// ---- Drawing

static void draw_Page(const T_MasterPage& page) {
    const DisplayFrame frame;
    const i32 c = Screen.CharWidth, last = Screen.Menu.Lines;
    const T_Column status{0, width_of_Comments({TXT_CHANGED, TXT_NOT_OK}) + 4 * c};
    const i32 name = status.end() + 2 * c, version = name + 22 * c, package = version + 14 * c;
    clear_Menu();
    disp_ScreenFrame();
    if (page.Mode == 1) show_Buttons(7);
    put_At(0, version, comment_Text(TXT_VERSION));
    for (i32 i = 0; i < 3; i++) {
        const T_MasterSoftware& row = page.Rows[i];
        const bool selected = i == page.Selected;
        fill_Row(2 + i, selected);
        if (!row.Package.empty() || !row.UpToDate)
            put_Status(2 + i, status, row.Package.empty() ? TXT_NOT_OK : TXT_CHANGED);
        put_At(2 + i, name, row.Name, selected);
        put_At(2 + i, version, row.Version, selected);
        put_At(2 + i, package, row.Package, selected);
    }
    put_BoardZone();
    const std::string hardware = comment_Text(TXT_HARDWARE) + " :";
    const i32 label_end = std::max(SGR_StrWidth(hardware.c_str()), SGR_StrWidth("S/N :"));
    put_Label(last - 3, label_end, hardware);
    put_At(last - 3, label_end + c, "Processor Board");
    put_At(last - 3, Screen_Menu_Width() / 2, comment_Text(TXT_FLASH_USED) + " : " + page.Flash);
    put_Label(last - 2, label_end, "S/N :");
    put_At(last - 2, label_end + c, page.Serial);

    clear_AllFunctions();
    disp_Function_Nb(KEY_F2, FN_LOAD, 0);
    if (page.is_Any_Chosen()) disp_Function_Nb(KEY_F4, FN_APPLY, 0);
    if (page.Mode == 1) disp_Function_Nb(KEY_F6, FN_SWITCH_OFF, 0);
}

// ---- Update

static i32 Check_Application_Compatibility(const char* name) {
    i32 major, minor, patch;
    if (std::sscanf(name, "%*4[aplAPL].%i.%i.%i", &major, &minor, &patch) != 3) return 0;
    if ((major == APPL_VERSION_MAJOR && minor == APPL_VERSION_MINOR) || patch == 1) return 1;
    get_Confirmation(TXT_CHANGE_NOT_POSSIBLE, ASK_OK);
    return 0;
}

// Whether the package contains the program, which the next start would unpack. In the listing folders end in a slash.
static bool holds_Program(const std::string& package, const std::string& program) {
    const storage::Mounted source(INTERNAL_STORAGE);
    std::string names;
    disp_ProcessRunning(); // takes long for a large package
    const i32 status =
        run_Program({"tar", "-tjf", INTERNAL_STORAGE "/exe/" + package + ".tar.bz2"}, nullptr, &names);
    end_init();
    names = "\n" + names;
    return status == 0 && (names.find("/" + program + "\n") != names.npos ||
                           names.find("\n" + program + "\n") != names.npos);
}

static void choose_Package(T_MasterPage& page) {
    T_MasterSoftware& row = page.Rows[page.Selected];
    char name[FILE_NAME_SIZE];
    utf8_copy(name, row.Prefix, sizeof name);
    u16 key = KEY_NONE;
    row.Package = load_File(name, LOAD_PACKAGE, 1, &key) == 1 ? name : "";
    if (!row.Package.empty() && !holds_Program(row.Package, row.Program)) {
        row.Package.clear();
        get_Confirmation(TXT_FILE_DAMAGED, ASK_OK);
    }
    page.end_ByIcon(key);
}

// Writes down which packages the next start unpacks. Done before any program is removed.
static bool write_Choices(const T_MasterPage& page) {
    const storage::Mounted target(INTERNAL_STORAGE);
    if (target.status != 0) return false;
    for (const T_MasterSoftware& row : page.Rows) {
        if (row.Package.empty()) continue;
        const std::string path = std::string(INTERNAL_STORAGE "/exe/") + row.Prefix + ".txt",
                          text = row.Package + "\n";
        if (replace_File(path.c_str(), reinterpret_cast<const u8*>(text.data()),
                         static_cast<i32>(text.size())) != 0)
            return false;
    }
    return true;
}

static bool remove_Programs(const T_MasterPage& page, bool* any) {
    for (const T_MasterSoftware& row : page.Rows) {
        if (row.Package.empty()) continue;
        const std::string program = std::string("/home/user/kelvarn/exe/") + row.Program;
        if (std::remove(program.c_str()) != 0 && errno != ENOENT) return false;
        *any = true;
    }
    return true;
}

static void install(T_MasterPage& page) {
    const std::string& application = page.Rows[2].Package;
    if (!page.is_Any_Chosen() || is_Refused()) return;
    if (!application.empty() && !Check_Application_Compatibility(application.c_str())) return;
    if (!get_Str_Confirmation(function_Text(FN_APPLY).c_str(), TXT_PRESS_OK, ASK_CHOICE)) return;
    bool any = false;
    if (!write_Choices(page) || !remove_Programs(page, &any)) get_Confirmation(TXT_COPYING_FAILED, ASK_OK);
    if (!any) return;
    std::remove("/home/user/kelvarn/config/.struct-texts");
    end_Application(EXIT_REBOOT);
}

// ---- The page

static void act(T_MasterPage& page, u16 key, i32 row) {
    switch (key) {
    case KEY_UP: page.Selected = 1; return;
    case KEY_DOWN: page.Selected = 2; return;
    case KEY_TOUCH_PRESS:
        if (row == 3 || row == 4) page.Selected = row - 2;
        return;
    case KEY_F2: return choose_Package(page);
    case KEY_F4: return install(page);
    case KEY_F6:
        if (page.Mode == 1) confirm_Halt();
        return;
    }
    page.end_ByKey(key);
}

i32 manage_MasterElectronics(i32 mode) {
    my_assert(McState.ExitStatus == 0);
    T_MasterPage page{{mode}};
    read_Versions(page);
    if (mode == 1) {
        open_StartPage();
        disp_Alarm(ALARM_MASTER);
        disp_Comment(TXT_UPDATE_MASTER);
        page.Rows[1].UpToDate = page.Rows[2].UpToDate = 0;
    }
    while (page.is_Open()) {
        draw_Page(page);
        i32 row;
        const u16 key = read_PageKey(&row);
        act(page, key, row);
    }
    clear_Menu();
    if (mode == 0) return page.result();
    if (McState.ExitStatus == 0)
        end_Application(EXIT_RELOAD); // the files are built again, and the loader runs
    return McState.ExitStatus;
}

u16 hmi_Service_MasterState() {
    cat_Prompt(MENU_MASTER_ELECTRONICS);
    return end_ElectronicsPage(manage_MasterElectronics(0));
}
