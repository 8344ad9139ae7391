/*
 * Loads, edits, saves and tests the settings of the needle selectors on the carriage.
 * init_Variables_Selector fills Sel_All and allocates the Selector array, so it has to run before
 * the pages, the save or the test index that array. The pages change the values in memory;
 * update_Variables_Selectors then writes them to the settings and sends the switching times to the
 * carriage boards. The test switches the selectors on and off in alternating directions, while its
 * error handler passes board errors to the display loop through EventManage.
 */
#include "devices/knitting/Selections.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/Component_General.h"
#include "comm/MT_Conf.h"
#include "comm/MT_Errors.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/Messages.h"
#include "comm/StaticExchange.h"
#include "config/NeedleBed.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/DeviceAlarms.h"
#include "gui/Keycode.h"
#include "gui/sgr2dfb.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Settings.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "records/YarnDevices.h"

// KN knit, TU tuck; RL carriage to the left, LR to the right; system; F front bed, B back bed.
#define SELECTORS_OF(S)                                                                                      \
    "SEL_KN_RL_S" S "_F", "SEL_TU_RL_S" S "_F", "SEL_KN_LR_S" S "_F", "SEL_TU_LR_S" S "_F",                  \
        "SEL_KN_RL_S" S "_B", "SEL_TU_RL_S" S "_B", "SEL_KN_LR_S" S "_B", "SEL_TU_LR_S" S "_B"
// The position is the selector number used throughout, and the text is the key of its stored
// settings, so reordering or renaming entries detaches saved shifts. Number 13, for example, is
// SEL_TU_RL_S2_B: 13 / 8 = 1 gives the second system, 13 % 8 = 5 the sixth name in it.
const char* const SELECTORS_TABLE_Names[NB_SELECTOR_NAMES] = {
    SELECTORS_OF("1"), SELECTORS_OF("2"), SELECTORS_OF("3"), "SEL_STK_RL_F", "SEL_DSTK_RL_F", "SEL_STK_LR_F",
    "SEL_DSTK_LR_F",   "SEL_STK_RL_B",    "SEL_DSTK_RL_B",   "SEL_STK_LR_B", "SEL_DSTK_LR_B"};

// Within a system, and among the transfer selectors: 0 to 3 front bed, 4 to 7 back; 2, 3, 6, 7 to the right.
static bool is_Back(i32 selector) { return selector % 8 >= 4; }
// Bit 1 repeats every four numbers, so this needs no modulo and also holds from 24 up: 26
// (SEL_STK_LR_F) has it set, 24 doesn't.
static bool is_ToRight(i32 selector) { return selector & 2; }
static i32 nb_Selectors() { return Sel_All.NbSelectors + Sel_All.NbSelectors_p; }

// ---- Settings

static const T_Setting CONF[] = {
    {"SelCnt_Dist", &Sel_All.SelCnt_Dist, 316},
    {"Sel_Time_Off", &Sel_All.Sel_Time_Off, 30},
    {"Sel_Time_SpUp", &Sel_All.Sel_Time_SpUp, 200},
    {"Offset_F", &Sel_All.Offset_F, 0},
    {"Offset_B", &Sel_All.Offset_B, 0},
    {"Enable", SET_BOOL, &Sel_All.Enable, 1},
};

// Fills mask and code even when reading the shift fails; the caller decides whether a failure
// matters.
static i32 read_Selector(i32 i) {
    T_Selector& selector = Selector[i];
    selector.Mask = boards_of(is_Back(i) ? SEL_COUNT_B : SEL_COUNT_F);
    // The upper part of the code is the system from 1, or one past the last system for the
    // transfer selectors; the lowest bit is the parity of the number. Selector 13 gets 16 * 2 + 1
    // = 33; selector 26 on a machine with three systems gets 16 * 4 + 0 = 64.
    selector.Code = static_cast<u8>(16 * (i < 24 ? i / 8 + 1 : System.Nb + 1) + i % 2);
    // A marker outside the 16-bit range, so the assertion below notices a read that reports
    // success without delivering a shift.
    i32 shift = INT32_MAX;
    const T_Setting table[] = {{"SelCnt_Shift", &shift}};
    const i32 status = read_Settings({"Selection", SELECTORS_TABLE_Names[i]}, table);
    if (status == 0) {
        my_assert_Text(shift != INT32_MAX, "Status == 0");
        selector.SelCnt_Shift = static_cast<i16>(shift); // the file holds -1 as 65535
    }
    return status;
}

// The order matters: defaults, then the offset derived from the yarn trap, then the stored values,
// which replace both.
i32 init_Variables_Selector() {
    set_Defaults(CONF);
    if (YarnTrap.With_OnBed && !YG_All.With_Motor)
        (Racking.Front ? Sel_All.Offset_B : Sel_All.Offset_F) = YarnTrap.Nb_R;
    my_assert_Text(read_Settings({"Selection", "Conf"}, CONF) == 0, "Status == 0");
    Sel_All.NbSelectors_p = has_Ten_Cams() ? 8 : 0;
    // With ten cams the systems always occupy 24 places, whatever System.Nb is, so that the
    // transfer selectors start at 24: 24 + 8 = 32 names. Otherwise two systems give 16 and nothing
    // follows.
    Sel_All.NbSelectors = Sel_All.NbSelectors_p ? 24 : 8 * System.Nb;
    // Allows a second initialisation; pointers into the previous array are invalid from here on.
    delete[] Selector;
    Selector = new (std::nothrow) T_Selector[static_cast<size_t>(nb_Selectors())];
    my_assert_Text(Selector, "Selector != ((void *)0)");
    for (i32 i = 0; i < 8 * System.Nb; i++) my_assert_Text(read_Selector(i) == 0, "Status == 0");
    // Unlike the loop above, a missing shift is tolerated for the transfer selectors. Without ten
    // cams the loop doesn't run.
    for (i32 i = 24; i < nb_Selectors(); i++) read_Selector(i);
    // 32767 counts as not set. The replacement uses SelCnt_Dist, so it must come after the
    // settings are read: 700 needles and a distance of 316 give 1016.
    if (Car_Speed.CarDecel_Pos_L == 32767)
        Car_Speed.CarDecel_Pos_L = static_cast<i16>(Mc.NbNeedles + Sel_All.SelCnt_Dist);
    return 0;
}

// Sends the switching times of the selectors to the carriage boards.
static void send_Timings() {
    // The mask depends on the bed alone, so one front selector (0) and one back selector (4) stand
    // for the rest.
    const u64 boards = Selector[0].Mask | Selector[4].Mask;
    if (!boards) return;
    my_assert(!is_Machine_Running());
    const auto conf = [&](i32 buffer, u16 id, u16 value) {
        u8 bytes[2];
        put_Word(bytes, value);
        return cmd_setConf(buffer, boards, id, bytes, 2);
    };
    // Both times travel as one chain in the same exchange, built for the buffer that the exchange
    // supplies.
    const auto timings = [&](i32 buffer) {
        T_Chain chain;
        chain.add(conf(buffer, 8, Sel_All.Sel_Time_Off));
        chain.add(conf(buffer, 7, Sel_All.Sel_Time_SpUp));
        return chain.pFirst;
    };
    confirm_Timeout(exchange_Static(WAIT_CONF, timings), boards);
}

i32 update_Variables_Selectors() {
    my_assert_Text(write_Settings({"Selection", "Conf"}, CONF) == 0, "Status == 0");
    for (i32 i = 0; i < nb_Selectors(); i++) {
        // A selector without a board has no shift worth saving.
        if (!Selector[i].Mask) continue;
        // Stored unsigned: -1 becomes 65535, which read_Selector turns back into -1 by its cast to
        // i16.
        u16 shift = static_cast<u16>(Selector[i].SelCnt_Shift);
        const T_Setting table[] = {{"SelCnt_Shift", &shift}};
        my_assert_Text(write_Settings({"Selection", SELECTORS_TABLE_Names[i]}, table) == 0, "Status == 0");
    }
    send_Timings();
    return 0;
}

// ---- Pages

// The selector's shift as shown to the operator: for the direction to the right it is one more than the stored value.
static T_PageLine line_Shift(i32 comment, i32 selector, i32 param) {
    const i32 more = is_ToRight(selector) ? 1 : 0;
    const auto get = [=] { return Selector[selector].SelCnt_Shift + more; };
    const auto set = [=](i32 value) {
        Selector[selector].SelCnt_Shift = value - more;
        if (!has_Ten_Cams()) Selector[selector + 4].SelCnt_Shift = value - more; // back bed alike
    };
    // The limits apply to the shown value. To the right, 0 to SelCnt_Dist is therefore stored as
    // -1 to SelCnt_Dist - 1.
    return line_Value(comment, {get, set}, 0, Sel_All.SelCnt_Dist)
        .asked(TXT_SELECTOR_SHIFT)
        .param(param)
        .shown(Selector[selector].Mask != 0);
}

// The carriage counter was adjusted with the offset of the selection counter that it follows.
static T_PageLine line_Offset(i32 comment, i32& offset, u16 counter) {
    // The offset is captured by reference, so it must outlive the page; the callers pass fields of
    // Sel_All.
    const auto set = [&offset, counter](i32 needles) {
        offset = needles;
        if (Cnt.ID_Cnt == counter) Cnt.Adjusted = 0;
    };
    return line_Value(comment, {[&offset] { return offset; }, set}, -Sel_All.SelCnt_Dist, Sel_All.SelCnt_Dist)
        .any_answer();
}

u16 ctrl_Conf_Selectors(u8* restart) {
    static T_SettingsPage page{MENU_SELECTORS,
                               write_All<update_Variables_Selectors, update_Variables_NeedleBed>,
                               CONFIGURATION, is_Machine_Running};
    // The page object is static and outlives the call, so the caller's pointer has to be renewed
    // each time.
    page.Restart = restart;
    std::vector<T_PageLine> lines = {
        line_Value(TXT_SELECTION_COUNTER_DISTANCE, Sel_All.SelCnt_Dist, 1, Mc.NbNeedles)
            .any_answer()
            .restarts(),
        line_Value(TXT_SELECTOR_OFF_TIME, Sel_All.Sel_Time_Off, 14, 500),
        line_Value(TXT_SELECTOR_SPEED_UP_TIME, Sel_All.Sel_Time_SpUp, 14, 500),
        line_Offset(TXT_FRONT_SELECTION_OFFSET, Sel_All.Offset_F, SEL_COUNT_F),
        line_Offset(TXT_BACK_SELECTION_OFFSET, Sel_All.Offset_B, SEL_COUNT_B),
    };
    const bool all = has_Ten_Cams();
    // The texts must stay consecutive and in selector order. With ten cams, selector 13 takes the
    // sixth text and system number 2. Otherwise the back bed gets no lines, because line_Shift
    // copies each front value to it.
    for (i32 i = 0; i < 8 * System.Nb; i++) {
        if (all)
            lines.push_back(line_Shift(TXT_SHIFT_KNIT_RL_FRONT + i % 8, i, i / 8 + 1));
        else if (!is_Back(i))
            lines.push_back(line_Shift(TXT_SHIFT_KNIT_RL + i % 8, i, i / 8 + 1));
    }
    for (i32 i = 24; i < nb_Selectors(); i++)
        lines.push_back(line_Shift(TXT_SHIFT_STK_RL_FRONT + i - 24, i, 0));
    return page.run(lines);
}

u16 ctrl_Const_Selectors() {
    static T_SettingsPage page{MENU_SELECTORS, update_Variables_Selectors};
    return page.run({line_YesNo(TXT_SELECTION_IN_USE, Sel_All.Enable).locked(is_Machine_Running)});
}

// Gives 0 before the array exists, which makes hmi_Test_Sel leave at once.
static u64 boards_of_Selectors() {
    u64 boards = 0;
    for (i32 i = 0; Selector && i < nb_Selectors(); i++) boards |= Selector[i].Mask;
    return boards;
}

// All selectors on, one second for the boards to report errors, all off. False after a failure, which is shown.
static bool test_Cycle(u64 boards, u8 direction) {
    const auto switch_All = [&](u8 state) {
        T_StaticAnswer answer;
        const i32 status = exchange_Static(
            WAIT_OUTPUT,
            [&](i32 buffer) { return cmd_setOut_AllSel(buffer, boards, ANSWER_WANTED, POS_NOW, state); },
            &answer, direction);
        return show_Timeout(status, answer.Slaves) != ANS_ERR_TIMEOUT;
    };
    if (!switch_All(1)) return false;
    // At most 100 waits of 10 ms; an error or the end of McState.Run cuts them short.
    for (i32 i = 0; i < 100 && !EventManage.Event && McState.Run; i++) sleep_ms(10);
    if (EventManage.Event) {
        if (EventManage.ID_St == 2)
            disp_Alarm_Sel_SC(EventManage.Slaves, EventManage.Value);
        else
            disp_Alarm_FB(ALARM_SELECTOR_BOARD, EventManage.Slaves);
        // Cleared after display, since the handler drops new errors while it is set.
        EventManage.Event = 0;
        // No switching off here: the handler has already sent that command.
        return false;
    }
    return switch_All(0);
}

// An error during the test: selectors off, then the event for the screen (`EventManage`).
static i32 manage_IntErr_Test_Sel_Static(u64 slaves, u16 id, u16 state, T_MsgRecord*) {
    // Sent before the check for an earlier event, so that even an error that isn't shown switches
    // the selectors off.
    const u64 boards = boards_of_Selectors();
    send_Now([=](i32 buffer, T_Chain& chain) {
        chain.add(cmd_setOut_AllSel(buffer, boards, ANSWER_WANTED, POS_NOW, 0));
    });
    if (EventManage.Event) { // the test ends with the first error and shows only that
        LOG_ERROR("Selector test : error %u of slave %08llX not shown", id,
                  static_cast<unsigned long long>(slaves));
        return 0;
    }
    EventManage.Slaves = slaves;
    EventManage.ID_St = id;
    EventManage.Value = state;
    // Set last, because test_Cycle reads the other fields as soon as it sees the event.
    EventManage.Event = 1;
    return 0;
}

u16 hmi_Test_Sel() {
    cat_Prompt(MENU_SELECTORS);
    const u64 boards = boards_of_Selectors();
    if (!boards) return KEY_ESC;
    clear_Menu();
    clear_Comment();
    clear_Alarm();
    static constexpr u32 TITLES[] = {MENU_TESTS, MENU_SELECTORS};
    Show_Title(TITLES, 2);
    // A leftover event would end the first cycle, so it is cleared before the handlers are
    // installed.
    EventManage.Event = 0;
    Slaves_IntErr[INT_ERR_SELECTOR] = Slaves_IntErr[INT_ERR_SELECTOR_SHORT] = manage_IntErr_Test_Sel_Static;

    u8 direction = 0x80;
    u32 cycles = 0;
    u16 key = KEY_NONE;
    bool good = true;
    while (!is_IconKey(key) && key != KEY_ESC && key != KEY_ROOT && McState.Run) {
        // If the direction can't be set, the cycle is skipped and the test ends.
        good = set_Dir_Static(direction) == 0 && test_Cycle(boards, direction);
        if (!good) break;
        // Alternates between 0x80 and 0, so successive cycles test both directions.
        direction ^= 0x80;
        if (++cycles == UINT32_MAX) cycles = 0;
        char text[12];
        snprintf(text, sizeof text, "%lu", static_cast<unsigned long>(cycles));
        const T_ZonePos& line = Screen.Menu.Pos[Screen.Menu.MidLine];
        {
            DisplayLock lock(mutex_Display);
            SGR_PutStr(static_cast<u16>(line.X + line.Width / 2), line.Y, text, 1);
        }
        do key = get_Keycode(); // skips touches: the key of a touched icon follows them
        while (key == KEY_TOUCH_PRESS || key == KEY_TOUCH_RELEASE);
    }
    // Reached from every end of the loop, so the test's handler doesn't stay installed for normal
    // operation.
    Slaves_IntErr[INT_ERR_SELECTOR] = Slaves_IntErr[INT_ERR_SELECTOR_SHORT] = nullptr;
    if (!good) confirm_Alarm();
    return key;
}
