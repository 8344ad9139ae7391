// Both browsers are one list page: lines are indices of the listing, and below the starting directory a line
// ".." with index -1 stands before them.
#include "screens/production/Browser.h"
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "gui/DFB_Buttons.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Menu.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>

constexpr i32 ICON_LINES = 12;
// -1 puts ".." right before index 0, so top + line runs on from it into the listing without a
// special case.
constexpr i32 PARENT = -1, NO_LINE = -2; // beside the indices of the listing

// Position in a directory tree: selected and top are indices of list, PARENT for ".."; selected is
// also -1 in an empty list. start is only borrowed, so the caller's text must outlive the page.
// depth and current must change together, as depth decides whether ".." is offered.
struct T_Browser {
    const char* start;                  // ends in "/" only if the caller's did
    char current[DEVICE_PATH_SIZE + 1]; // ends in "/"
    i32 depth = 0;                      // below the starting directory
    std::vector<T_FileEntry> list;
    i32 lines, selected = 0, top = 0;
    i32 drawn = NO_LINE; // selected line when the page was drawn last
    i32 count() const { return static_cast<i32>(list.size()); }
    i32 first() const { return depth > 0 ? PARENT : 0; }
};

static void start_Browser(T_Browser* page, const char* directory, i32 lines) {
    page->start = directory;
    page->lines = lines;
    const size_t length = strlen(directory);
    my_assert_Text(length > 0 && length < DEVICE_PATH_SIZE, "strlen(pPath) < 128");
    snprintf(page->current, sizeof page->current, "%s%s", directory, directory[length - 1] == '/' ? "" : "/");
}

static i32 read_List(T_Browser* page, T_FileFilter filter) {
    snprintf(FileSorting.CurrentDir, sizeof FileSorting.CurrentDir, "%s", page->current);
    disp_ProcessRunning();
    const i32 nb = hm_scandir(page->current, &page->list, filter, hm_sort_FileName);
    end_init();
    return nb;
}

// ---- Drawing
// Text of the date column. Files on the network share are dated by the server's clock.
static void get_Date(const T_Browser& page, const T_FileEntry& entry, char (&date)[21]) {
    std::time_t time = entry.MTime;
    if (begins_with(page.start, NET_SHARE)) time += McState.TZ_Offset * 3600;
    std::tm local;
    // The format yields 10 + 2 + 8 = 20 characters, which with the closing zero just fills date.
    if (S_ISREG(entry.Mode))
        std::strftime(date, sizeof date, "%d.%m.%Y  %H:%M:%S", localtime_r(&time, &local));
    else
        snprintf(date, sizeof date, "DIR");
}

// Of the date column, from the left end of a line.
static i32 date_Offset() { return Screen_Menu_Width() - 30 * Screen.CharWidth; }

static std::string get_Name(const T_FileEntry& entry) {
    std::string name = entry.Name; // packages are shown without their ending
    // The ending is cut by length without a look at it, so the filter must let only names with
    // this ending through; a shorter name would make the size wrap.
    if (S_ISREG(entry.Mode) && FileSorting.Context == FILES_PACKAGES)
        name.resize(name.size() - strlen(".tar.bz2"));
    if (S_ISREG(entry.Mode) && FileSorting.Context == FILES_SLAVE_SW)
        name.resize(name.size() - strlen(".tar.gz"));
    return shorten_Name(name, date_Offset() - LIST_MARGIN - SGR_StrWidth(" "));
}

// Line of the page for an index of the listing; an index behind the last entry leaves it empty.
static void draw_Line(const T_Browser& page, i32 line, i32 index) {
    const T_ZonePos& pos = Screen.Menu.Pos[line];
    // used also holds for PARENT, since -1 is below any count; that line is drawn and left before
    // list is indexed.
    const bool grey = menu_gen.Menu.Zebra && line % 2 == 1, used = index < page.count();
    const bool selected = used && index == page.selected;
    SGR_Fill(pos.X, pos.Y, Screen_Menu_EndPos_X(), pos.Y_End, selected ? 1 : grey ? 8 : 0);
    if (!used) return;
    const u8 mode = selected ? 0 : grey ? 9 : 1;
    const u16 x = static_cast<u16>(pos.X + LIST_MARGIN), y = static_cast<u16>(pos.Y + menu_gen.Menu.Offset);
    if (index == PARENT) {
        SGR_PutStr(x, y, "..", mode);
        return;
    }
    const T_FileEntry& entry = page.list[static_cast<size_t>(index)];
    char date[21];
    get_Date(page, entry, date);
    SGR_PutStr(x, y, get_Name(entry).c_str(), mode);
    SGR_PutStr(static_cast<u16>(pos.X + date_Offset()), y, date, mode);
}

static void draw_Page(T_Browser* page) {
    const i32 count = page->count(), deeper = page->depth > 0;
    // Brings top into range after move and preselect, which may leave it negative: a list shorter
    // than the page starts at its top, and at the starting directory PARENT is raised to 0.
    if (count < page->lines) page->top = PARENT;
    page->top = std::max(page->top, page->first());

    DisplayFrame frame;
    if (count == 0) {
        disp_Lift_V(0, 0, 0);
    } else {
        // The lift counts from 1 and includes "..": 20 entries in a subdirectory make 21, and top
        // 4 is 4 + 1 + 1 = 6. With 12 lines the part shown is then 12 of the 16 that remain.
        const i32 total = count + deeper, first = page->top == PARENT ? 1 : page->top + 1 + deeper;
        disp_Lift_V(first, std::min(page->lines, total - first + 1), total);
    }
    for (i32 line = 0; line < page->lines; line++) draw_Line(*page, line, page->top + line);
    page->drawn = page->selected;
}

// ---- Keys
static bool move(T_Browser* page, u16 key) {
    // Changes only selected and top; the callers draw. Results of count - lines may be negative
    // until draw_Page corrects them.
    const i32 count = page->count(), lines = page->lines, first = page->first();
    switch (key) {
    case KEY_UP:
        page->selected = std::min(std::max(page->selected - 1, first), count - 1); // -1 in an empty list
        page->top = std::min(page->top, page->selected);
        return true;
    case KEY_DOWN:
        if (page->selected < count - 1) page->selected++;
        if (page->selected >= page->top + lines) page->top = std::min(page->top + 1, count - lines);
        return true;
    case KEY_RIGHT:
    case KEY_PAGE_DOWN:
        page->selected = std::min(page->selected + lines, count - 1);
        page->top = std::min(page->top + lines, count - lines);
        return true;
    case KEY_LEFT:
    case KEY_PAGE_UP:
        page->selected = std::min(std::max(page->selected - lines, first), count - 1);
        page->top = std::max(page->top - lines, first);
        return true;
    case KEY_END:
        page->selected = count - 1;
        page->top = count - lines;
        return true;
    default: return false;
    }
}

static u16 read_Key() {
    u16 key;
    do key = get_Char_FromHMI();
    while (McState.Run && (key == 8 || key == KEY_DELETE || key == '.'));
    // The end of McState.Run and a set GoRoot both become KEY_ROOT, which both act_on_Key
    // functions answer by leaving.
    if (!McState.Run || Screen.GoRoot) return KEY_ROOT;
    return get_Touch_LIFT(key);
}

// The line or function key that was touched. False when the touch hit nothing.
static bool read_Touch(const T_Browser& page, u16* key, i32* index) {
    i32 column, line;
    *index = NO_LINE;
    if (!get_touch_lines(&column, &line)) return false;
    // A touch yields either a function key or an index, never both. The index may lie behind the
    // last entry; one caller cuts it to the list, the other ignores it.
    if (column >= 0)
        *key = static_cast<u16>(KEY_F1 + column);
    else
        *index = page.top + line;
    return true;
}

static void go_Up(T_Browser* page) {
    my_assert_Text(page->depth >= 0, "CurrentDirLevel >= 0");
    if (page->depth > 0) page->depth--;
    // Back at the start, current is built anew from start rather than cut, so it can't climb above
    // it.
    if (page->depth == 0) {
        start_Browser(page, page->start, page->lines);
        return;
    }
    // "/a/b/c/" loses its last slash, then all behind the one before: "/a/b/".
    page->current[strlen(page->current) - 1] = '\0';
    *(strrchr(page->current, '/') + 1) = '\0';
}

static void go_Down(T_Browser* page, const char* name) {
    const size_t length = strlen(page->current);
    // 2 stands for the added slash and the closing zero. A path too long changes nothing, and the
    // caller lists the same directory again.
    if (length + strlen(name) + 2 >= DEVICE_PATH_SIZE) return;
    snprintf(page->current + length, sizeof page->current - length, "%s/", name);
    page->depth++;
}

// ---- File browser
static char OldPath[DEVICE_PATH_SIZE], StoredPath[DEVICE_PATH_SIZE + 1]; // where a file was chosen last
// Belongs to StoredPath: restoring the path without its depth would lose the line "..".
static i32 StoredLevel;

static void set_Filter(i32 context, char* name) {
    FileSorting.Context = context;
    FileSorting.SortByName = 1;
    FileSorting.NameStart[0] = '\0';
    // A name "ab12.tar.gz" makes the start "ab12."; the point tells it from names that go on, such
    // as "ab123".
    if (context == FILES_SLAVE_SW || context == FILES_PACKAGES)
        snprintf(FileSorting.NameStart, sizeof FileSorting.NameStart, "%.*s.",
                 static_cast<int>(strcspn(name, ".")), name);
    if (context == FILES_TEXTS) {
        snprintf(name, ENTRY_NAME_SIZE, "texts.csv.gz");
        snprintf(FileSorting.NameStart, sizeof FileSorting.NameStart, "texts.csv.gz");
    }
    if (context == FILES_CONFIG) snprintf(FileSorting.NameStart, sizeof FileSorting.NameStart, "config_");
}

static void preselect(T_Browser* page, const char* name) {
    const i32 count = page->count();
    page->selected = page->top = page->first();
    if (count == 0) {
        page->selected = PARENT;
        return;
    }
    if (!name[0]) {
        page->selected = 0;
        return;
    }
    // Compares only the length of name and without regard to case; the first entry that begins
    // with it wins. Without a match the first line stays selected.
    for (i32 i = 0; i < count; i++)
        if (strncasecmp(page->list[static_cast<size_t>(i)].Name, name, strlen(name)) == 0) {
            page->selected = i;
            // Puts the entry mid-page, but not past the end: with 30 entries and 12 lines, entry
            // 10 gives top 4 and entry 26 gives 18.
            page->top = i < count - page->lines / 2 ? i - page->lines / 2 : count - page->lines;
            return;
        }
}

// Asks, then removes the selected file, but never the working copy of the loaded program. True when it was removed.
static bool delete_File(const T_Browser& page) {
    if (page.selected < 0) return false;
    const T_FileEntry& entry = page.list[static_cast<size_t>(page.selected)];
    if (!S_ISREG(entry.Mode)) return false;
    disp_Function_Nb(KEY_F2, FN_DELETE, 8);
    // Only names are compared, so a file of the loaded program's name is kept in whatever
    // directory it stands.
    const bool loaded = strcmp(entry.Name, Sample.Name) == 0;
    const bool wanted = get_Str_Confirmation(entry.Name, loaded ? TXT_IS_LOADED : TXT_OK_DELETES,
                                             loaded ? ASK_OK : ASK_CHOICE) == 1 &&
                        !loaded;
    if (wanted) {
        remove((std::string(page.current) + entry.Name).c_str());
        sleep_ms(100);
    }
    disp_Function_Nb(KEY_F2, FN_DELETE, 0);
    return wanted;
}

// NEXT_KEY waits on in the same list, NEXT_LIST reads the directory again; the other three end the
// browser.
enum T_Next { NEXT_KEY, NEXT_LIST, NEXT_CHOSEN, NEXT_FAILED, NEXT_LEFT };

static T_Next open_Entry(T_Browser* page, char* directory, char* name) {
    if (page->selected < 0) {
        go_Up(page);
        return NEXT_LIST;
    }
    const T_FileEntry& entry = page->list[static_cast<size_t>(page->selected)];
    struct stat status;
    disp_ProcessRunning();
    // Looked up anew, so an entry that has gone since the listing ends in NEXT_FAILED.
    const i32 found = stat_WithPath(entry.Name, &status);
    end_init();
    if (found < 0) return NEXT_FAILED;
    if (S_ISDIR(status.st_mode)) {
        go_Down(page, entry.Name);
        return NEXT_LIST;
    }
    if (!S_ISREG(status.st_mode)) return NEXT_LIST;
    // directory is written only here, so leaving without a choice keeps the caller's. Path and
    // depth are stored for the next get_FileName.
    snprintf(directory, DEVICE_PATH_SIZE, "%.127s", page->current);
    snprintf(StoredPath, sizeof StoredPath, "%s", page->current);
    StoredLevel = page->depth;
    snprintf(name, ENTRY_NAME_SIZE, "%s", entry.Name);
    return NEXT_CHOSEN;
}

static T_Next act_on_Key(T_Browser* page, u16 key, u8 deletable, char* directory, char* name, u16* icon_key) {
    if (key == KEY_TOUCH_PRESS) {
        i32 index;
        if (!read_Touch(*page, &key, &index)) return NEXT_KEY;
        if (index != NO_LINE) {
            // A touch below the last entry counts for the last one. The first touch on a line
            // selects and draws it; touching the line already drawn as selected opens it like the
            // enter key.
            page->selected = std::min(index, page->count() - 1);
            if (page->selected != page->drawn) {
                draw_Page(page);
                return NEXT_KEY;
            }
            key = KEY_ENTER_PAD;
        }
    }
    if (is_IconKey(key)) {
        *icon_key = key;
        return NEXT_LEFT;
    }
    if (move(page, key)) {
        draw_Page(page);
        return NEXT_KEY;
    }
    switch (key) {
    case KEY_ENTER:
    case KEY_ENTER_PAD:
    case KEY_OK: return open_Entry(page, directory, name);
    case KEY_ESC:
    case KEY_ROOT: return NEXT_LEFT;
    case KEY_F2:
        if (deletable && delete_File(*page)) return NEXT_LIST;
        draw_Page(page); // the question may have covered it
        return NEXT_KEY;
    case KEY_F6:
        FileSorting.SortByName = !FileSorting.SortByName;
        disp_Function_Nb(KEY_F6, FileSorting.SortByName ? FN_BY_NAME : FN_BY_DATE,
                         FileSorting.SortByName ? 0 : 8);
        return NEXT_LIST;
    default: return NEXT_KEY;
    }
}

static T_Next browse_Files(T_Browser* page, bool may_be_empty, u8 deletable, char* directory, char* name,
                           u16* key) {
    // The outer loop reads a list, the inner one handles keys until the list has to be read again
    // or the browser ends. name preselects again in each new list.
    T_Next next = NEXT_LIST;
    while (next == NEXT_LIST) {
        const i32 nb = read_List(page, hm_select_FileName);
        if (nb < 0) return NEXT_FAILED;
        if (nb == 0 && !may_be_empty) {
            // An empty path fails the test for restoring, so the next call begins at its own
            // starting directory.
            StoredPath[0] = '\0';
            get_Alarm_Confirmation(ALARM_NO_FILE, TXT_PRESS_OK, ASK_OK);
            return NEXT_LEFT;
        }
        // Only the first list has to hold something; later the operator may walk into an empty
        // directory or delete its last file and still go on.
        may_be_empty = true;
        preselect(page, name);
        draw_Page(page);
        begin_TouchPause();
        do next = act_on_Key(page, read_Key(), deletable, directory, name, key);
        while (next == NEXT_KEY);
    }
    return next;
}

i32 get_FileName(i32 context, u8 icon_mode, char* directory, char* name, u16* key) {
    char start[DEVICE_PATH_SIZE];
    // A copy, because the browser keeps pointing to it while open_Entry overwrites directory.
    snprintf(start, sizeof start, "%s", directory);
    T_Browser page;
    start_Browser(&page, start, icon_mode ? ICON_LINES : Screen.Menu.Lines);
    set_Filter(context, name);
    const u8 deletable = context == FILES_PROGRAMS && begins_with(start, INTERNAL_STORAGE);
    disp_Function_Nb(KEY_F6, FN_BY_NAME, 0);
    if (deletable) disp_Function_Nb(KEY_F2, FN_DELETE, 0);

    // The last place is taken up again only for programs, with Keep_Path set and the same start as
    // before, and if it still exists below that start.
    const bool restored = context == FILES_PROGRAMS && FileManage.Keep_Path == 1 &&
                          strcmp(start, OldPath) == 0 && begins_with(StoredPath, page.current) &&
                          ctrl_FilePresence(StoredPath) == 1;
    if (restored) {
        snprintf(page.current, sizeof page.current, "%s", StoredPath);
        page.depth = StoredLevel;
    }
    // Stored already now: leaving without a choice keeps this place, while open_Entry puts in the
    // chosen one.
    snprintf(OldPath, sizeof OldPath, "%s", start);
    snprintf(StoredPath, sizeof StoredPath, "%s", page.current);
    StoredLevel = page.depth;

    clear_Menu();
    // Only the three lowest bits can stay set while browsing; the full value comes back whatever
    // the result.
    const i32 buttons = get_button_field();
    {
        const std::lock_guard lock(mutex_Display);
        set_button_field(buttons & 7);
    }
    init_Lift();
    set_HMI_Menu_Lines(page.lines);
    if (icon_mode) Menu_Effects(8, 1);

    const T_Next end = browse_Files(&page, restored, deletable, directory, name, key);
    if (end == NEXT_FAILED) get_Alarm_Confirmation(ALARM_FOLDER_NOT_READABLE, TXT_PRESS_OK, ASK_OK);
    {
        const std::lock_guard lock(mutex_Display);
        set_button_field(buttons);
    }
    free_Lift();
    reset_HMI_Menu_Lines();
    prev_Prompt();
    return end == NEXT_CHOSEN;
}

// ---- Directory browser
static T_Next act_on_Key(T_Browser* page, u16 key, i32* touched, u16* icon_key) {
    if (key == KEY_TOUCH_PRESS) {
        i32 index;
        // A touch below the last entry is ignored here. NO_LINE is -2 and passes, as the key is
        // then a function key.
        if (!read_Touch(*page, &key, &index) || index >= page->count()) return NEXT_KEY;
        if (index != NO_LINE) {
            page->selected = index;
            // The page is drawn before each key, so drawn can't tell a second touch here; touched
            // does, and is cleared once the line is opened.
            if (index != *touched) {
                *touched = index;
                return NEXT_KEY;
            }
            *touched = NO_LINE;
            key = KEY_ENTER_PAD;
        }
    }
    if (is_IconKey(key)) {
        *icon_key = key;
        return NEXT_LEFT;
    }
    if (move(page, key)) return NEXT_KEY;
    switch (key) {
    case KEY_ENTER:
    case KEY_ENTER_PAD:
        if (page->selected < 0)
            go_Up(page);
        else
            go_Down(page, page->list[static_cast<size_t>(page->selected)].Name);
        return NEXT_LIST;
    // Chooses the directory being listed, not the line selected in it; enter leads into that one.
    case KEY_F2:
    case KEY_OK: return NEXT_CHOSEN;
    case KEY_ESC:
    case KEY_ROOT: return NEXT_LEFT;
    default: return NEXT_KEY;
    }
}

i32 select_Directory(char* directory, u16* key) {
    char start[DEVICE_PATH_SIZE];
    snprintf(start, sizeof start, "%s", directory);
    T_Browser page;
    start_Browser(&page, start, ICON_LINES);
    FileSorting.Context = FILES_ANY;
    FileSorting.SortByName = 1;
    FileSorting.NameStart[0] = '\0';
    disp_Function_Nb(KEY_F2, FN_SELECT, 0);
    clear_Menu();
    init_Lift();
    set_HMI_Menu_Lines(page.lines);
    Menu_Effects(8, 1);

    T_Next next = NEXT_LIST;
    // The first list preselects entry 0, so one touch on it opens it at once, unless another line
    // was touched before.
    i32 touched = 0;
    for (bool first = true; next == NEXT_LIST; first = false) {
        if (read_List(&page, hm_select_DirName) < 0) perror("scandir");
        // A start without subdirectories leaves nothing to choose and is taken at once, written as
        // the caller gave it, without an added slash.
        if (first && page.list.empty()) {
            next = NEXT_CHOSEN;
            snprintf(page.current, sizeof page.current, "%s", start);
            break;
        }
        preselect(&page, "");
        begin_TouchPause();
        do {
            draw_Page(&page);
            next = act_on_Key(&page, read_Key(), &touched, key);
        } while (next == NEXT_KEY);
    }
    if (next == NEXT_CHOSEN) snprintf(directory, DEVICE_PATH_SIZE, "%.127s", page.current);
    free_Lift();
    reset_HMI_Menu_Lines();
    return next == NEXT_CHOSEN;
}
