// The comb outside runs: moves home and up over the needle bed, and the test page. Main thread. A move ends when an
// input has the expected level, after five seconds at most.
#include "Clock.h"
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "devices/Device.h"
#include "devices/Power.h"
#include "devices/fabric/Comb_Move.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include "records/McState.h"
#include <cstdlib>

constexpr i32 FAULT = -1; // of the motor, or the operator gave up

static i32 set_Torque(i32 torque) { return set_Out_Analog_Static(COMB_MOT_H1, static_cast<i16>(torque)); }

// Sends the commands that `drive` adds, and waits until `input` has `level`: 0, FAULT or ANS_ERR_TIMEOUT. input 0: just
// waits for `ms`. With `key` the keys are read meanwhile, and ESC ends the wait.
template <class Drive> static i32 run_Comb(u16 input, i32 level, i64 ms, Drive drive, u16* key = nullptr) {
    if (!may_Move()) return FAULT;
    EventManage.Event = 0;
    init_CmdStruct_Static(0);
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    T_Chain chain;
    const auto watch = [&](u16 id, i32 wanted) {
        if (!component_exists(id)) return;
        Component[id].Callback = manage_Event;
        chain.add(cmd_Watch(buffer, id, wanted, 0, ANSWER_WANTED));
    };
    if (input) watch(input, level);
    watch(COMB_FAULT_H1, 1);
    drive(buffer, chain);
    open_Exchange(chain.pFirst);
    for (const i64 end = clock_ms() + ms; clock_ms() < end && !EventManage.Event && McState.Run;) {
        if (!key) {
            sleep_ms(10);
        } else if (const u16 pressed = get_Keycode(); pressed != KEY_NONE) {
            *key = pressed;
            if (pressed == KEY_ESC) break;
        }
    }
    close_Exchange();
    const bool came = EventManage.Event;
    const i32 status = came                     ? (EventManage.ID_St == COMB_FAULT_H1 ? FAULT : 0)
                       : key && *key == KEY_ESC ? FAULT
                                                : ANS_ERR_TIMEOUT;
    EventManage.Event = 0;
    if (status != 0 && input) send_DisabledError(input);
    if (component_exists(COMB_FAULT_H1))
        send_DisabledError(COMB_FAULT_H1); // or it would end the next wait for an event
    return status;
}

// ---- Home

i32 read_Comb_Home() {
    const u64 board = boards_of(COMB_INIT_H1);
    const i32 home = get_In_Static(COMB_INIT_H1);
    Comb.State = home == 1 ? COMB_HOME : -1;
    if (home < 0) {
        disp_Alarm_Timeout(board);
    } else if (home) {
        Comb_Pos_2.Active = 0;
        Comb_Pos_2.Cnt_Wait = 0;
    }
    return home;
}

static i32 drive_Home(u16* key) {
    const auto drive = [](i32 buffer, T_Chain& chain) {
        if (Comb.Type >= 3) { // releases the fabric: the grip opens, a short push up frees the hooks
            chain.add(cmd_Out(buffer, COMB_GRIP, 0, ANSWER_WANTED));
            chain.add(cmd_Rollers_Open(buffer));
            chain.add(cmd_Comb_Drive(buffer, 1, Comb.Tork_Init));
        }
        chain.add(cmd_Comb_Drive(buffer, 0, Comb.Tork_Init));
    };
    const i32 status = run_Comb(COMB_INIT_H1, 1, 5000, drive, key);
    if (status == 0)
        Comb.State = COMB_HOME;
    else if (status == ANS_ERR_TIMEOUT)
        get_Alarm_Confirmation(ALARM_COMB_NOT_HOME, TXT_PRESS_OK, ASK_OK | ASK_ALARM);
    else if (*key != KEY_ESC)
        get_Alarm_Confirmation(ALARM_COMB_MOTOR, TXT_PRESS_OK, ASK_OK | ASK_ALARM);
    return status;
}

i32 init_Comb(u16* key) {
    *key = KEY_NONE;
    if (!component_exists(COMB_INIT_H1)) return 0;
    i32 status = read_Comb_Home();
    if (status < 0) confirm_Alarm();
    if (status == 0) status = drive_Home(key);
    confirm_Status(set_Torque(0), COMB_MOT_H1);
    return status;
}

u16 hmi_Init_Comb() {
    return hmi_Init_Device(MENU_COMB, [] {
        u16 key;
        init_Comb(&key);
        return 0; // it has asked for its confirmations itself
    });
}

// ---- Over the needle bed

static i32 move_Comb(u8 up, i32 torque, u16 input, i32 level, i64 ms = 5000) {
    i32 status = run_Comb(input, level, ms,
                          [=](i32 buffer, T_Chain& chain) { chain.add(cmd_Comb_Drive(buffer, up, torque)); });
    if (!input && status == ANS_ERR_TIMEOUT) status = 0; // a move by time: it lasted as long as asked
    sleep_ms(50);
    confirm_Status(set_Torque(Comb.Tork_Balance), COMB_MOT_H1);
    if (status != 0) disp_Alarm(status == FAULT ? ALARM_COMB_MOTOR : ALARM_COMB_MOVEMENT);
    return status;
}

static i32 rise_from_Home() {
    static constexpr struct {
        u16 Input;
        i32 Level, Before; // Comb.State when the input doesn't get that level
    } MARKS[] = {{COMB_POS_H1, 1, 1},   {COMB_POS_H1, 0, 1},   {COMB_POS_H1, 1, 1}, {COMB_POS_H1, 0, 1},
                 {COMB_POS_H1, 1, 3},   {COMB_POS_H1, 0, 3}, // the first two: only with a third mark
                 {COMB_POS_2_H1, 1, 1}, {COMB_POS_2_H1, 0, 2}, {COMB_POS_H1, 1, -1}}; // type 4
    const bool type_4 = Comb.Type == 4;
    for (i32 i = type_4 ? 6 : has_Third_Mark() ? 0 : 2; i < (type_4 ? 9 : 6); i++) {
        const i32 status = move_Comb(1, Comb.Tork_Rise, MARKS[i].Input, MARKS[i].Level);
        if (status == 0) continue;
        Comb.State = MARKS[i].Before;
        return status;
    }
    Comb.State = COMB_OVER_BED;
    return type_4 ? move_Comb(1, Comb.Tork_Rise, 0, 0, 1000) : 0;
}

static i32 rise_Comb() {
    const i32 home = read_Comb_Home();
    i32 status = home < 0 ? home : 0;
    if (home == 0) status = move_Comb(0, Comb.Tork_Init, COMB_INIT_H1, 1);
    if (status != 0) return status;
    Comb.State = COMB_HOME;
    if (!component_exists(COMB_POS_H1)) return 0; // no input that tells how high the comb is
    status = rise_from_Home();
    if (Comb.State > 2) TkDw_Up.Closed = 0;
    return status;
}

static i32 hmi_Rise_Comb() {
    if (!component_exists(COMB_SEC_H1)) return 0;
    const u64 board = boards_of(COMB_SEC_H1);
    i32 status = get_In_Static(COMB_SEC_H1);
    if (status == 0) {
        status = rise_Comb();
    } else if (status == 1) {
        clear_Menu();
        disp_Menu_Msg(comment_Text(TXT_BED_NOT_FREE).c_str());
    } else {
        disp_Alarm_Timeout(board);
    }
    if (status == 0) return 0;
    get_UserConfirmation();
    clear_Menu();
    clear_Alarm();
    return status;
}

// ---- Test page

static bool ends_Loop(u16 key) {
    return key == KEY_F6 || ends_Page(key) || ErrState.Displayed || ErrState.Displayed_Esc;
}
// Moves the comb home and up, until a key or a failure ends the loop; then home.
static i32 hmi_Comb_Loop() {
    drain_Keys();
    i32 status;
    u16 key;
    do {
        sleep_ms(200);
        status = init_Comb(&key);
        if (status < 0 || ends_Loop(key)) break;
        sleep_ms(4000);
        status = hmi_Rise_Comb();
        set_Out_General(COMB_GRIP, 1);
        if (status == 0) key = get_Touch_Function(get_Keycode());
    } while (status == 0 && !ends_Loop(key));
    if (status >= 0) status = init_Comb(&key);
    drain_Keys();
    return status < 0 ? status : 0;
}

// The comb cannot pass between closed rollers.
static bool open_Rollers() {
    const i32 status = exchange_Static(WAIT_TRAVEL, [](i32 buffer) { return cmd_Rollers_Open(buffer); });
    if (status == 0) return true;
    disp_Alarm(ALARM_TAKE_DOWN_NOT_OPEN);
    confirm_Alarm();
    return false;
}

// Drives the comb with a torque that the operator enters; a negative one drives it up.
static i32 drive_Comb() {
    i32 torque = 0;
    if (!get_Int_Value_FromHMI(TXT_COMB_TORQUE_SIGNED, &torque, -4096, 4096) || torque == 0) return 0;
    Comb.State = -1; // no input tells where it will stand
    const i32 status = set_Out_Static(COMB_DIR_H1, torque < 0);
    return status ? status : set_Torque(std::abs(torque));
}

u16 hmi_Test_Mot_Comb() {
    cat_Prompt(MENU_COMB);
    clear_Menu();
    if (component_exists(COMB_SEC_H1) && get_In_Static(COMB_SEC_H1) == 1)
        get_Msg_Confirmation(TXT_BED_NOT_FREE, TXT_PRESS_OK, ASK_OK);
    if (!component_exists(COMB_MOT_H1) || !has_Power()) return KEY_ESC;
    if (!open_Rollers()) return KEY_ESC;
    u8 grip = 0;
    const auto set_Grip = [&](u8 on) { set_Out_General(COMB_GRIP, grip = on); };
    set_Grip(0);
    const auto build = [] {
        static constexpr u32 TITLES[] = {MENU_MOTORS, MENU_COMB};
        Show_Title(TITLES, 2);
    };
    static constexpr struct {
        u16 Key;
        i32 Label;
    } ACTIONS[] = {{KEY_F1, FN_TORQUE}, {KEY_F4, FN_INITIALISE}, {KEY_F5, FN_COMB_UP}, {KEY_F6, FN_CYCLE}};
    const auto draw = [&] {
        for (const auto& [key, label] : ACTIONS) disp_Function_Nb(key, label, 0);
        disp_Function_Nb(KEY_F3, grip ? FN_OPEN : FN_CLOSE, grip ? 8 : 0);
    };
    const auto pressed = [&](u16 key) {
        i32 status = 0;
        u16 ignored;
        for (const auto& [action, label] : ACTIONS)
            if (key == action) disp_Function_Nb(key, label, 8);
        if (key == KEY_F3)
            set_Grip(!grip);
        else if (key == KEY_F4)
            init_Comb(&ignored);
        else if (key == KEY_F5)
            hmi_Rise_Comb();
        else if (key == KEY_F1)
            status = drive_Comb();
        else if (key == KEY_F6)
            status = hmi_Comb_Loop();
        confirm_Timeout(status, boards_of(COMB_MOT_H1));
        build();
    };
    const u16 key = run_PicturePage({0, build, nullptr, draw, nullptr, pressed});
    confirm_Status(set_Torque(0), COMB_MOT_H1);
    u16 ignored;
    if (Comb.State < 0) init_Comb(&ignored); // else the rollers of the next run would close on it
    return key;
}
