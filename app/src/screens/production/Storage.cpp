/*
 * Lists directories for the file browsers and runs the menu in which the operator picks a storage
 * device. A listing reads each name, drops hidden ones, asks the caller's filter and then sorts
 * with the caller's order. The filters and the order take their settings from the shared
 * `FileSorting`, and the status of an entry is looked up in its `CurrentDir`, so a browser must
 * fill it in before it calls hm_scandir. The device menu refreshes its lines while it is open and
 * yields the root directory of the chosen device.
 */
#include "screens/production/Storage.h"
#include "Files.h"
#include "Log.h"
#include "hmi/HMI_Menu.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "network/Network.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <new>

// ---- Listing
i32 stat_WithPath(const char* name, struct stat* status) {
    // Room for the longest directory, a slash, the longest name and the end: 128 + 1 + 255 + 1 =
    // 385 of 386 bytes.
    char path[sizeof FileSorting.CurrentDir + sizeof T_FileEntry::Name + 1];
    const size_t length = strlen(FileSorting.CurrentDir);
    const char* slash = length > 0 && FileSorting.CurrentDir[length - 1] == '/' ? "" : "/";
    snprintf(path, sizeof path, "%s%s%s", FileSorting.CurrentDir, slash, name);
    return stat(path, status) == 0 ? 0 : lstat(path, status); // a broken link still is an entry
}

// The last test includes the dot: "__tmp__.pms" is hidden, "__tmp__2.pms" isn't.
bool is_Hidden(const char* name) {
    return strcmp(name, "RangeGF.pms") == 0 || strcmp(name, "PressOn.pms") == 0 ||
           begins_with(name, TMP_NAME ".");
}

// Hidden names are dropped even without a filter. "." and ".." do get into an unfiltered list, as
// only the hm_select filters refuse names that begin with a dot.
static void add_Entry(std::vector<T_FileEntry>* list, const char* name, T_FileFilter filter) {
    struct stat status {};
    if (is_Hidden(name)) return;
    stat_WithPath(name, &status);
    if (filter && !filter(name, status.st_mode)) return;
    T_FileEntry entry;
    snprintf(entry.Name, sizeof entry.Name, "%s", name);
    entry.Mode = status.st_mode;
    entry.MTime = static_cast<i32>(status.st_mtime);
    list->push_back(entry);
}

// Returns the number of entries, or -1 with an empty list when the directory can't be opened. Mode
// and MTime are right only if `directory` is also FileSorting.CurrentDir, since add_Entry looks
// the status up there.
i32 hm_scandir(const char* directory, std::vector<T_FileEntry>* list, T_FileFilter filter,
               T_FileOrder order) {
    list->clear();
    DIR* dir = opendir(directory);
    if (!dir) return -1;
    try {
        while (const dirent* entry = readdir(dir)) add_Entry(list, entry->d_name, filter);
    } catch (const std::bad_alloc&) {
    } // what was read so far can still be chosen from
    // Reached after a lack of memory too, so the directory is closed in either case.
    closedir(dir);
    // `order` answers like strcmp, and below 0 means "a comes first". Entries it calls equal stay
    // as they were read.
    if (order)
        std::stable_sort(list->begin(), list->end(),
                         [order](const T_FileEntry& a, const T_FileEntry& b) { return order(a, b) < 0; });
    return static_cast<i32>(list->size());
}

static bool is_Offered(const char* name, size_t length) {
    switch (FileSorting.Context) {
    // One byte stricter than the limit of 45 in hm_select_FileName.
    case FILES_ANY: return length <= 44;
    case FILES_PROGRAMS:
        return ends_with(name, ".DEZ") || ends_with(name, ".PMS") || ends_with(name, ".BMO") ||
               ends_with(name, ".BMA");
    case FILES_SLAVE_SW:
    case FILES_CONFIG: return ends_with(name, ".tar.gz");
    case FILES_PACKAGES: return ends_with(name, ".tar.bz2");
    case FILES_TEXTS: return true;
    default: LOG_ERROR("FileSorting.Context = %i", FileSorting.Context); end_Start(-898);
    }
}

u8 hm_select_FileName(const char* name, u32 mode) {
    const size_t length = strlen(name);
    if (name[0] == '.') return 0;
    // Whatever isn't a regular file is kept as a directory. The 2 stands for the slash and the
    // end, so the longer path still fits CurrentDir: 20 + 106 + 2 = 128 passes, one byte more
    // doesn't.
    if (!S_ISREG(mode)) return strlen(FileSorting.CurrentDir) + length + 2 < 129;
    // load_File shortens the names of programs and configurations. That of a package holds its version.
    const bool any_Length = FileSorting.Context == FILES_PROGRAMS || FileSorting.Context == FILES_CONFIG;
    // An empty NameStart compares zero characters and so lets every name pass.
    return (any_Length || length < FILE_NAME_SIZE) &&
           strncasecmp(name, FileSorting.NameStart, strlen(FileSorting.NameStart)) == 0 &&
           is_Offered(name, length);
}

u8 hm_select_DirName(const char* name, u32 mode) {
    return !S_ISREG(mode) && name[0] != '.' && strlen(FileSorting.CurrentDir) + strlen(name) + 2 < 128;
}

// Directories come before files in both orders. By time, the newer entry gives -1 and equal times
// give 0.
i32 hm_sort_FileName(const T_FileEntry& a, const T_FileEntry& b) {
    if (S_ISREG(a.Mode) != S_ISREG(b.Mode)) return S_ISREG(a.Mode) ? 1 : -1;
    if (FileSorting.SortByName) return strcmp(a.Name, b.Name);
    return a.MTime > b.MTime ? -1 : a.MTime < b.MTime;
}

// ---- Device menu
enum { LINE_INTERNAL = 1, LINE_USB, LINE_NET, LINE_PRODUCTION, LINE_PROGRAMS };

// Runs at each refresh of the menu and takes no arguments, so make_Menu leaves `for_programs` in
// Refresh.Data for it. The USB line stays enabled without a key; select_Device then asks for one.
static void Update_Device_List() {
    static const u32 usb_pictures[] = {ICON_USB_NO_DRIVER, ICON_USB_NONE, ICON_USB};
    Menu_enable(LINE_USB, 1);
    Menu_set_Image(LINE_USB, usb_pictures[Detect_USB_State()]);
    const i32 state = Net_Get_State();
    Menu_enable(LINE_NET, state >= 3);
    const u8 production = state == 5 && NC_Enabled() == 1 && menu_gen.Refresh.Data;
    Menu_enable(LINE_PRODUCTION, production);
    Menu_enable(LINE_PROGRAMS, production);
}

static void make_Menu(u8 with_internal, u8 for_programs, u8 title_save, u8 icon_mode) {
    init_GenericMenu(&menu_gen, 5, 0);
    menu_gen.Refresh.Period = 1;
    menu_gen.Refresh.Fn = Update_Device_List;
    menu_gen.Refresh.Data = for_programs;
    Menu_set_Text(LINE_INTERNAL, MENU_MACHINE);
    Menu_enable(LINE_INTERNAL, with_internal);
    Menu_set_Text(LINE_USB, MENU_USB_KEY);
    Menu_set_Text(LINE_NET, MENU_NETWORK);
    if (NC_Enabled() == 1 && for_programs) {
        Menu_set_Text(LINE_PRODUCTION, MENU_PRODUCTION);
        Menu_set_Text(LINE_PROGRAMS, MENU_PRODUCTION_FOLDER);
    }
    if (icon_mode) {
        Menu_Graphic(1);
        Menu_Graph_Size(1, 335, 60, 30, 15);
        for (i32 line = 1; line <= 5; line++) Menu_set_Image(line, static_cast<u32>(line));
        Menu_set_Title(1, title_save ? MENU_SAVE : MENU_LOAD);
        Menu_set_Title(2, MENU_STORAGE_DEVICE);
    } else {
        Menu_Effects(1, 0);
    }
    // Sets pictures and enabled lines at once, before Menu_manage is entered.
    Update_Device_List();
}

i32 select_Device(char* device, u8 with_internal, u8 for_programs, u16* key, u8 title_save, u8 icon_mode) {
    static i32 Choice = 0; // the menu opens on the line chosen last
    device[0] = '\0';
    make_Menu(with_internal, for_programs, title_save, icon_mode);
    u16 code;
    do {
        code = Menu_manage(&Choice);
        // In this loop `continue` goes on to the condition below. Any code but KEY_NONE therefore
        // ends the menu, and a USB line with a usable key is accepted as it is.
        if (code != NAV_ENTRY + LINE_USB || Detect_USB_State() == 2) continue;
        get_Confirmation(TXT_INSERT_USB_KEY, ASK_OK);
        // KEY_NONE opens the menu again after the message, unless the machine has left McState.Run
        // 1; then it falls through to the default case and becomes `*key`.
        code = KEY_NONE;
    } while (code == KEY_NONE && McState.Run == 1);
    free_GenericMenu(&menu_gen);

    const auto choose = [&](const char* root, i32 prompt) {
        my_assert_Text(root && strlen(root) < DEVICE_PATH_SIZE, "pPath && strlen(pPath) < 128");
        snprintf(device, DEVICE_PATH_SIZE, "%s", root);
        cat_Prompt(prompt);
        return 1;
    };
    switch (code - NAV_ENTRY) {
    case LINE_INTERNAL: return choose(INTERNAL_STORAGE, MENU_MACHINE);
    case LINE_USB: return choose(USB_KEY, MENU_USB_KEY);
    case LINE_NET: return choose(NET_SHARE, MENU_NETWORK);
    case LINE_PROGRAMS: return choose(NC_DEZ_Path(), MENU_PRODUCTION_FOLDER);
    case LINE_PRODUCTION:
        // Network production has no directory to browse: `device` gets the root of the share, and
        // 2 tells the caller to take the other way. No prompt is added here.
        if (NC_Enabled() != 1 || !for_programs) return 0;
        snprintf(device, DEVICE_PATH_SIZE, NET_SHARE);
        return 2;
    default: *key = code; return 0;
    }
}
