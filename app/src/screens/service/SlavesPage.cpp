// The slave boards: which of them the machine uses, and which software each runs. The operator applies all changes at
// once; the loader carries them out when the application has ended.
#include "Files.h"
#include "Log.h"
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "config/LoaderFiles.h"
#include "config/Vocabulary.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include "screens/production/LoadFile.h"
#include "screens/service/Electronics.h"
#include "screens/service/Service.h"
#include "screens/service/SlavesTable.h"

constexpr i32 SERVICE = 0, AT_START = 1, NO_ANSWER = 2; // modes: from the menu, or why the start opened it

// Selected and First are indexes into Table. move() and the touch case in act() keep First <=
// Selected < First + rows(), so the selected board is on the screen at every drawing.
struct T_SlavesPage : T_ElectronicsPage {
    T_SlavesInfoTable Table = {};
    i32 Selected = 0, First = 0;
    bool Modified = false;
    // Set by offer_Keys() at each drawing. copy_ToFamily() relies on it, so F3 does nothing unless
    // the key was on the screen.
    bool Copy_Offered = false; // F3
    T_Column Status = {}, State = {}, Name = {}, Number = {}, Software = {};
    i32 Value_X = 0; // in the lines below

    // A reference into Table, so changes made through it stay. The table must hold at least one
    // entry.
    T_SlavesInfoEntry& entry() { return Table[static_cast<size_t>(Selected)]; }
    i32 count() const { return static_cast<i32>(Table.size()); }
};

static i32 rows() { return std::max(Screen.Menu.Lines - 8, 1); }

// ---- Drawing

static void set_Columns(T_SlavesPage& page) {
    const i32 c = Screen.CharWidth;
    page.Status = {0, width_of_Comments({TXT_OK, TXT_NOT_OK, TXT_NEW, TXT_CHANGED}) + 4 * c};
    const i32 state = std::max<i32>(SGR_StrWidth(function_Text(FN_STATE).c_str()),
                                    width_of_Comments({TXT_NOT_USED, TXT_OFF, TXT_ON}));
    page.State = {page.Status.end(), state + 4 * c};
    i32 name = 0;
    for (const T_SlavesInfoEntry& entry : page.Table)
        name = std::max(name, width_of_Comments({entry.CommentNum}));
    page.Name = {page.State.end() + 2 * c, name};
    page.Number = {page.Name.end() + 4 * c, std::max(2 * c, width_of_Comments({TXT_NUMBER}))};
    page.Software = {page.Number.end() + 4 * c, 0};
    page.Value_X =
        std::max<i32>(SGR_StrWidth("S/N :"), width_of_Comments({TXT_HARDWARE, TXT_TEMPERATURE})) + 3 * c;
}

// Whether others of the same family differ from the selected board.
static bool can_Copy(T_SlavesPage& page) {
    const T_SlavesInfoEntry& from = page.entry();
    const std::string family = from.family();
    if (family.size() < 3 || family.size() > 14) return false;
    return std::any_of(page.Table.begin(), page.Table.end(), [&](const T_SlavesInfoEntry& entry) {
        // The selected board needs no exception, as it cannot differ from itself. With NO_ANSWER
        // only the states count, because that mode copies no software.
        return begins_with(entry.Software.c_str(), family.c_str()) &&
               (entry.NewState != from.NewState ||
                (page.Mode != NO_ANSWER && entry.Software != from.Software));
    });
}

// Runs at the end of each drawing. All keys are cleared first, so that one which no longer applies
// to the selected board disappears.
static void offer_Keys(T_SlavesPage& page) {
    page.Copy_Offered = can_Copy(page);
    clear_AllFunctions();
    disp_Function_Nb(KEY_F1, FN_STATE, 0);
    if (page.Mode != NO_ANSWER && page.entry().is_Updatable()) disp_Function_Nb(KEY_F2, FN_LOAD, 0);
    if (page.Copy_Offered) disp_Function_Nb(KEY_F3, FN_COPY_TO_ALL, 0);
    if (page.Modified) disp_Function_Nb(KEY_F4, FN_APPLY, 0);
    if (page.Mode != SERVICE) disp_Function_Nb(KEY_F6, FN_SWITCH_OFF, 0);
}

static void draw_Frame(const T_SlavesPage& page) {
    // Rounded up: 25 boards in 12 rows give (25 + 11) / 12 = 3 pages.
    const i32 pages = (page.count() + rows() - 1) / rows(), c = Screen.CharWidth, last = Screen.Menu.Lines;
    clear_Menu();
    disp_ScreenFrame();
    show_Buttons(page.Mode == SERVICE ? 0 : 6); // the scroll bar turns the pages
    disp_Lift_V(page.First + 1, std::min(rows(), page.count()), page.count());
    put_Centred(0, page.State, comment_Text(TXT_STATE));
    put_Centred(0, page.Name, comment_Text(TXT_BOARD));
    put_Centred(0, page.Number, comment_Text(TXT_NUMBER));
    put_At(0, page.Software.X, comment_Text(TXT_SOFTWARE));
    const i32 right = Screen_Menu_EndPos_X() - Screen.Menu.Pos[0].X;
    // Counted from the selected board, not from the first visible one, since single steps can
    // leave First between two pages. Board index 13 with 12 rows shows page 2.
    put_Label(0, right - 5 * c - 1, std::to_string(page.Selected / rows() + 1));
    put_At(0, right - 4 * c - 1, "/ " + std::to_string(pages));
    put_BoardZone();
    put_Label(last - 3, page.Value_X - c, comment_Text(TXT_HARDWARE) + " :");
    put_Label(last - 2, page.Value_X - c, "S/N :");
    put_Label(last - 1, page.Value_X - c, comment_Text(TXT_TEMPERATURE) + " :");
}

static void draw_Row(const T_SlavesPage& page, i32 line, const T_SlavesInfoEntry& entry, bool selected) {
    fill_Row(line, selected);
    // A pending change hides the other status texts. Otherwise Info 1 (present only) gives "not
    // OK", 3 gives "OK" and 5 gives "new". A board that was not found shows no status.
    if (entry.Changes)
        put_Status(line, page.Status, TXT_CHANGED);
    else if ((entry.Info & SLAVE_PRESENT) && !(entry.Info & (SLAVE_NEW | SLAVE_PACKAGE)))
        put_Status(line, page.Status, TXT_NOT_OK);
    else if (entry.Info & SLAVE_PRESENT)
        put_Centred(line, page.Status, comment_Text(entry.Info & SLAVE_NEW ? TXT_NEW : TXT_OK), selected);
    // Shows NewState, thus what applying would write, not what is stored now. A value other than
    // 0, 1 and 3 shows as "?".
    const i32 state = entry.NewState == 3   ? TXT_ON
                      : entry.NewState == 1 ? TXT_OFF
                      : entry.NewState == 0 ? TXT_NOT_USED
                                            : 0;
    put_Centred(line, page.State, state ? comment_Text(state) : "?", selected);
    put_Centred(line, page.Name, comment_Text(entry.CommentNum), selected);
    char number[8];
    utf8_print(number, sizeof number, "%02d", entry.BN);
    if (entry.BN != 0) put_Centred(line, page.Number, number, selected);
    if (entry.is_Updatable()) put_At(line, page.Software.X, entry.Software, selected);
}

static i32 find_TempSensor(u8 AdFn, u8 AdFnBN) {
    static constexpr u16 RIGHT[] = {TEMP_YG_R_1, TEMP_YG_R_2, TEMP_YG_R_3, TEMP_YG_R_4},
                         LEFT[] = {TEMP_YG_L_1, TEMP_YG_L_2, TEMP_YG_L_3, TEMP_YG_L_4};
    // The guides are numbered from 1 and the arrays from 0. Numbers outside 1 to 4 must not index
    // them and fall through to TEMP_IO, like the other functions without a sensor of their own.
    const bool guides = AdFnBN >= 1 && AdFnBN <= 4;
    if (AdFn == 5) return TEMP_CAR_F;
    if (AdFn == 6) return TEMP_CAR_B;
    if (AdFn == 9 && guides) return RIGHT[AdFnBN - 1];
    if (AdFn == 10 && guides) return LEFT[AdFnBN - 1];
    return TEMP_IO;
}

static std::string read_SlaveTemp(u8 AdFn, u8 AdFnBN) {
    const i32 sensor = find_TempSensor(AdFn, AdFnBN);
    if (AdFn >= 128 || !component_exists(sensor)) return "-";
    const i32 value = get_In_Analog_Static(static_cast<u16>(sensor));
    // Values are tenths of a degree: 253 becomes "25.3 °C". A negative value counts as no reading
    // and never reaches the division.
    if (value < 0) return "? °C";
    return std::to_string(value / 10) + "." + std::to_string(value % 10) + " °C";
}

static void draw_Page(T_SlavesPage& page) {
    const T_SlavesInfoEntry& entry = page.entry();
    constexpr u8 WORKS = SLAVE_PRESENT | SLAVE_PACKAGE;
    // Tests the stored State, not NewState: a board that was only just switched on in the table
    // has not been started with that state yet.
    const bool warm = page.Mode == SERVICE && entry.State == 3 && (entry.Info & WORKS) == WORKS;
    const std::string temperature = warm ? read_SlaveTemp(entry.AdFn, entry.BN) : "";
    const i32 last = Screen.Menu.Lines;
    const DisplayFrame frame;
    draw_Frame(page);
    for (i32 i = page.First; i < std::min(page.First + rows(), page.count()); i++)
        draw_Row(page, 2 + i - page.First, page.Table[static_cast<size_t>(i)], i == page.Selected);
    char serial[12];
    utf8_print(serial, sizeof serial, "%06u", entry.HwSerialNum);
    // The serial number can also come from "config.txt", so it alone does not prove that the
    // loader saw the hardware. Identity is filled only from the loader's report.
    if (!entry.Identity.empty()) {
        put_At(last - 3, page.Value_X, entry.Identity);
        put_At(last - 2, page.Value_X, serial);
    }
    put_At(last - 1, page.Value_X, temperature);
    offer_Keys(page);
}

// ---- What the keys do

static void set_State(T_SlavesPage& page, T_SlavesInfoEntry& entry, u8 state) {
    // The operator's own screen and keys are always in use.
    const bool panel = entry.Device == LCD || entry.Device == KEYPAD;
    entry.NewState = panel ? u8{3} : state;
    // The flag is worked out afresh against the stored State, so going round from 3 to 1, 0 and
    // back to 3 leaves no change. Modified stays set all the same; apply() copes with that.
    entry.Changes &= static_cast<u8>(~SLAVE_STATE_CHANGED);
    if (entry.NewState != entry.State) entry.Changes |= SLAVE_STATE_CHANGED;
    page.Modified = true;
}
static void change_State(T_SlavesPage& page) {
    const u8 state = page.entry().NewState;
    // Goes round 3, 1, 0 and back to 3, that is on, off, not used. An unexpected 2 has bit 0 clear
    // and becomes 3.
    set_State(page, page.entry(), !(state & 1) ? 3 : !(state & 2) ? 0 : 1);
}

static void take_Software(T_SlavesPage& page, T_SlavesInfoEntry& entry, const std::string& software) {
    // Compared with the software found on the board, not with an earlier choice on this page,
    // because the update starts from what the board runs. A refusal leaves the entry as it was.
    if (!Check_Slaves_Compatibility(entry.InitialSoftware.c_str(), software.c_str())) return;
    entry.Software = software;
    entry.Changes |= SLAVE_SW_CHANGED;
    page.Modified = true;
}

static void choose_Software(T_SlavesPage& page) {
    T_SlavesInfoEntry& entry = page.entry();
    if (page.Mode == NO_ANSWER || !entry.is_Updatable()) return;
    char name[FILE_NAME_SIZE];
    // The buffer goes both ways: it enters with the present software and holds the chosen name
    // when load_File() returns 1.
    utf8_copy(name, entry.Software.c_str(), sizeof name);
    u16 key = KEY_NONE;
    free_Lift(); // the chooser has one, too
    if (load_File(name, LOAD_SLAVE_SW, page.Mode == SERVICE, &key) == 1) take_Software(page, entry, name);
    init_Lift();
    // An icon key pressed in the chooser is passed on, so that it can end this page too.
    page.end_ByIcon(key);
}

static void copy_ToFamily(T_SlavesPage& page) {
    if (!page.Copy_Offered) return;
    // A copy, not a reference: the loop also visits the selected board and writes to its entry.
    const T_SlavesInfoEntry from = page.entry();
    const std::string family = from.family(),
                      package = INTERNAL_STORAGE "/slave_sw/" + from.Software + ".tar.gz";
    // Without the package file in the internal storage only the states are copied.
    const bool software = page.Mode != NO_ANSWER && ctrl_FilePresence(package.c_str()) == 1;
    for (T_SlavesInfoEntry& entry : page.Table) {
        if (!begins_with(entry.Software.c_str(), family.c_str())) continue;
        if (entry.NewState != from.NewState) set_State(page, entry, from.NewState);
        if (software && entry.is_Updatable()) take_Software(page, entry, from.Software);
    }
}

static void apply(T_SlavesPage& page) {
    if (!page.Modified || is_Refused()) return;
    if (!get_Str_Confirmation(function_Text(FN_APPLY).c_str(), TXT_PRESS_OK, ASK_CHOICE)) return;
    // Three outcomes: 1 keeps the page open with the changes still in the table, another non-zero
    // value is the exit code for the application, and 0 means that no change was left, so the page
    // just closes.
    const i32 status = apply_SlaveChanges(page.Table);
    if (status == 1) {
        get_Confirmation(TXT_COPYING_FAILED, ASK_OK);
        return;
    }
    if (status != 0) end_Application(status);
    page.Leave = true;
}

static void move(T_SlavesPage& page, i32 by) {
    // The highest First that still fills the page. With 25 boards and 12 rows it is 13: paging
    // down from 0 gives First 12, then 13 with board 24 selected.
    const i32 last = page.count() - 1, top = std::max(page.count() - rows(), 0);
    page.Selected = std::clamp(page.Selected + by, 0, last);
    if (std::abs(by) > 1) page.First = std::clamp(page.First + by, 0, top);
    // These two steps pull the window after the selection. Going down from board 11 to 12 with
    // First 0 and 12 rows moves First to 1.
    page.First = std::min(page.First, page.Selected);
    if (page.Selected >= page.First + rows()) page.First = std::min(page.Selected - rows() + 1, top);
}

static void act(T_SlavesPage& page, u16 key, i32 row) {
    const i32 touched = page.First + row - 2;
    switch (key) {
    case KEY_UP: return move(page, -1);
    case KEY_DOWN: return move(page, 1);
    case KEY_LEFT:
    case KEY_PAGE_UP: return move(page, -rows());
    case KEY_RIGHT:
    case KEY_PAGE_DOWN: return move(page, rows());
    case KEY_TOUCH_PRESS:
        if (row >= 2 && row < 2 + rows() && touched < page.count()) page.Selected = touched;
        return;
    case KEY_F1: return change_State(page);
    case KEY_F2: return choose_Software(page);
    case KEY_F3: return copy_ToFamily(page);
    case KEY_F4: return apply(page);
    case KEY_F6:
        // The order of the tests matters: new boards are stored only after the operator has
        // confirmed, and only AT_START, not when boards are silent.
        if (page.Mode != SERVICE && confirm_Halt() && page.Mode == AT_START) accept_NewSlaves(page.Table);
        return;
    }
    // Each case above returns, so only keys without a meaning in the table get here.
    page.end_ByKey(key);
}

// ---- The page

// The boards that the loader has listed as silent have no software that could be seen.
static void mark_Silent(T_SlavesInfoTable& table) {
    disp_Alarm(ALARM_SLAVE_BOARD);
    disp_Comment(TXT_BOARDS_SILENT);
    for (T_SlavesInfoEntry& entry : table) {
        const i32 status = get_TimeoutStatus_FromL2aFile(entry.Device, entry.AdFn, entry.BN);
        my_assert(status >= 0);
        // Without this bit a present board that is not new shows as "not OK".
        if (status == 1) entry.Info &= static_cast<u8>(~SLAVE_PACKAGE);
    }
}

i32 manage_SlavesElectronics(i32 mode, u64 new_boards, u64 missing_packages) {
    my_assert(McState.ExitStatus == 0);
    T_SlavesPage page{{mode}};
    const i32 status = read_SlavesInfoTable(&page.Table, new_boards, missing_packages);
    if (status < 0) {
        if (mode == SERVICE && is_Refused()) return 0;
        // When the reports themselves cannot be read, the master's page takes over and its result
        // becomes ours. Other errors end the application with a reload.
        if (status == ERR_FORMAT || status == ERR_READ || status == ERR_MASTER_OS)
            return manage_MasterElectronics(1);
        end_Application(EXIT_RELOAD);
        return EXIT_RELOAD;
    }
    if (mode != SERVICE) open_StartPage();
    // Must follow the reading of the table, which sets Info anew for each board found.
    if (mode == NO_ANSWER) mark_Silent(page.Table);
    init_Lift();
    set_Columns(page);
    while (page.is_Open()) {
        draw_Page(page);
        i32 row;
        u16 key;
        // Waits without drawing again until a key comes. When the machine stops or the root page
        // is wanted, act() gets KEY_NONE.
        do key = read_PageKey(&row);
        while (key == KEY_NONE && McState.Run && !Screen.GoRoot);
        act(page, key, row);
    }
    free_Lift();
    show_Buttons(0);
    clear_Menu();
    return page.result();
}

u16 hmi_Service_SlavesState() {
    cat_Prompt(MENU_SLAVE_BOARDS);
    // With both masks 0, each board found counts as having its package and none as new.
    return end_ElectronicsPage(manage_SlavesElectronics(SERVICE, 0, 0));
}
