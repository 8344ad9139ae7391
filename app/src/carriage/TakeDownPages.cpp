// Pages to drive the take-downs by hand: control pages, which also work in a stopped run, and test pages of the motors.
#include "carriage/CarriageButtons.h"
#include "carriage/TakeDownPull.h"
#include "comm/CmdNow.h"
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "devices/Device.h"
#include "devices/Pictures.h"
#include "devices/Power.h"
#include "devices/fabric/TakeDown.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include "records/Screen.h"
#include "records/Work.h"
#include <cstdlib>

// ---- Upper: rollers

// Outside runs the buttons of the machine turn the rollers while the page is open.
namespace {
// Turns the machine's buttons into roller movement by polling. It remembers the last direction and
// sends a command only when that changes, so holding a button doesn't fill the bus with equal
// orders.
class T_Jog {
  public:
    bool look() { // reads the buttons; the page calls it again and again
        // The forward buttons are asked first, so forward wins when buttons for both directions
        // are held. Releasing them all gives 0, and the change to 0 sends speed 0, which stops the
        // rollers.
        const i32 way = pressed(TKDW_UP_BUTTON_CLOSE) || pressed(AUTO_BUTTON) ? 1
                        : pressed(TKDW_UP_BUTTON_OPEN) || pressed(MAN_BUTTON) ? -1
                                                                              : 0;
        if (way == now) return false;
        now = way;
        const u16 speed = way ? get_TkDw_Up_Speed(TkDw_Up.Manual_Speed) : u16{0};
        set_Mot_Vel_Static(TKDW_UP_MOT, way < 0, speed, TKDW_UP_MOT_RAMP);
        return false;
    }

  private:
    i32 now = 0; // 1 forward, -1 backward
    static bool pressed(u16 button) {
        const bool take_down = button == TKDW_UP_BUTTON_CLOSE || button == TKDW_UP_BUTTON_OPEN;
        // The take-down's own buttons are read only if the machine has them. Only the answer 1
        // counts as pressed; with any other result the rollers don't turn.
        return (!take_down || TkDw_Up.Button_With) && get_In_Static(button) == 1;
    }
};
}

static bool ask_Speed(u8* backward, u16* speed) {
    i32 value = 0;
    // The sign carries the direction: -30 gives backward = 1 and the speed for 30. Backward is
    // limited to 50, forward to 100. When the operator gives up, both outputs stay unset, so
    // callers may read them only after true.
    if (!get_Int_Value_FromHMI(TXT_TAKE_DOWN_SPEED, &value, -50, 100)) return false;
    *backward = value < 0;
    *speed = get_TkDw_Up_Speed(static_cast<i16>(std::abs(value)));
    return true;
}

// In a run the buttons belong to the take-down as long as the page is open.
static void route_Buttons(bool page) {
    // The page flag is set only during a run; outside runs T_Jog polls the buttons instead. Both
    // flags are written before route_ManAuto is called.
    Buttons.TkDw_Page = page && is_Machine_Running();
    Buttons.TkDw_Driven = 0;
    if (is_Machine_Running()) route_ManAuto();
}

static void stop_Rollers() { set_Mot_Vel_General(TKDW_UP_MOT, 0, 0, TKDW_UP_MOT_RAMP); }
static void end_Pull() { // which a button or a stop of the carriage has begun
    // Index -1 means that no delayed action is pending, so there is no pull to end. Otherwise the
    // action is cancelled first, and the rollers are then stopped explicitly because cancel_Tir
    // sends no command.
    if (!is_Machine_Running() || TkDw_Up.idxDelayedAction == -1) return;
    cancel_Tir();
    stop_Rollers();
}

// The run may end while the page is open. That is why the key handler and the polling ask
// is_Machine_Running() anew, while runs only holds the state at the opening of the page.
u16 hmi_Control_TkDw_Up() {
    cat_Prompt(MENU_UPPER_TAKE_DOWN);
    const bool runs = is_Machine_Running();
    if (!runs && !wait_Power()) return KEY_ESC;
    // This clears TkDw_Driven, so it must come before set_Torque, which sets it. The early return
    // above comes before any routing, so nothing has to be undone there.
    route_Buttons(true);
    u8 torque = runs && can_Pull(); // open rollers have no torque
    // Every drive command of this page passes through here. It marks the rollers as driven, which
    // decides about stopping them when the page closes, and ends a running pull, whose delayed
    // action would otherwise change the speed the operator has just chosen.
    const auto set_Torque = [&](u8 on) {
        Buttons.TkDw_Driven = 1;
        end_Pull();
        set_Mot_Torque_General(TKDW_UP_MOT, torque = on);
    };
    if (!runs) set_Torque(0);
    const auto pressed = [&](u16 key) {
        if (!may_Drive()) return;
        u8 backward;
        u16 speed;
        if (key == KEY_F6) {
            set_Torque(!torque);
        } else if (key == KEY_F1) {
            stop_Rollers();
            set_Torque(1);
            confirm_Refusal(move_Mot_General(TKDW_UP_MOT, static_cast<i16>(-TkDw_Up.Open_Pos), 100,
                                             TKDW_UP_MOT_RAMP, 1, manage_Alarm_Motor),
                            TKDW_UP_MOT);
        } else if (key == KEY_F2 && is_Machine_Running() && !can_Pull()) {
            disp_Comment(TXT_ROLLERS_OPEN);
        } else if (key == KEY_F2 && ask_Speed(&backward, &speed)) {
            set_Torque(1);
            // Only a real forward turn counts as closing the rollers: 20 does, 0 and -20 don't.
            if (speed && !backward) note_Turned();
            confirm_Refusal(set_Mot_Vel_General(TKDW_UP_MOT, backward, speed, TKDW_UP_MOT_RAMP), TKDW_UP_MOT);
        }
    };
    T_Jog jog;
    const u16 key =
        run_PicturePage({0, init_Disp_TkDwUp_Ctrl, free_Image_TkDwUp, [&] { disp_TkDwUp_State(!torque); },
                         nullptr, pressed, [&] { return !is_Machine_Running() && jog.look(); }});
    // The rollers are stopped before their torque goes off. set_Torque sets TkDw_Driven once more,
    // so route_Buttons(false), which clears it, has to follow.
    if (Buttons.TkDw_Driven && !while_Driven()) { // rollers that weren't driven go on holding the fabric
        stop_Rollers();
        set_Torque(0);
    }
    route_Buttons(false);
    return key;
}

// Drives the motor with the static commands, whose status is shown to the operator after each key.
// Without the motor or without power the page isn't opened at all.
u16 hmi_Test_Mot_TkDw_Up() {
    cat_Prompt(MENU_UPPER_TAKE_DOWN);
    if (!component_exists(TKDW_UP_MOT) || !has_Power()) return KEY_ESC;
    u8 torque = 1;
    const auto set_Speed = [=](u8 backward, u16 speed) {
        return set_Mot_Vel_Static(TKDW_UP_MOT, backward, speed, TKDW_UP_MOT_RAMP);
    };
    const auto build = [] {
        static constexpr u32 TITLES[] = {MENU_MOTORS, MENU_UPPER_TAKE_DOWN};
        Show_Title(TITLES, 2);
        disp_Function_Nb(KEY_F1, FN_OPENING, 0);
        disp_Function_Nb(KEY_F2, FN_SPEED, 0);
        DisplayFrame frame;
        for (i32 i : {0, 1}) {
            const T_ZonePos& line = Screen.Menu.Pos[5 + 2 * i];
            SGR_PutStr2(current_ctx, line.X, static_cast<u16>(line.Y + 1),
                        comment_Text(TXT_BUTTON_TAKES_FORWARD + i).c_str(), 1);
        }
    };
    const auto pressed = [&](u16 key) {
        // Status begins at 0, the value for success, so a key without a function or a dialog that
        // was left reports no error.
        i32 status = 0, way = 0;
        u8 backward;
        u16 speed;
        if (key == KEY_F6) {
            status = set_Speed(0, 0);
            // The torque is switched only after the stop has succeeded. The flag is toggled in the
            // same call, so after a failed stop the display of F6 keeps its old state.
            if (status == 0) status = set_Mot_EnableTorque_Static(TKDW_UP_MOT, torque = !torque);
        } else if (key == KEY_F2 && ask_Speed(&backward, &speed)) {
            torque = 1;
            status = set_Speed(backward, speed);
        } else if (key == KEY_F1 && get_Int_Value_FromHMI(TXT_ROLLER_OPENING, &way, -1000, 1000)) {
            torque = 1;
            // A turning motor is stopped before the positioning begins; if the stop fails, the
            // move isn't sent and the first error is the one reported.
            status = set_Speed(0, 0);
            if (status == 0)
                status = move_Mot_Static(TKDW_UP_MOT, static_cast<i16>(way), 100, TKDW_UP_MOT_RAMP, 1);
        }
        confirm_Status(status, TKDW_UP_MOT);
    };
    T_Jog jog;
    const u16 key = run_PicturePage(
        {0, build, nullptr,
         [&] { disp_Function_Nb(KEY_F6, torque ? FN_TORQUE_ON : FN_TORQUE_OFF, torque ? 0 : 8); }, nullptr,
         pressed, [&] { return jog.look(); }});
    confirm_Status(set_Speed(1, 0), TKDW_UP_MOT); // stops the rollers
    set_Mot_EnableTorque_Static(TKDW_UP_MOT, 0);
    return key;
}

// ---- Lower: torque

static bool ask_Torque(i32* percent) {
    *percent = 0;
    return get_Int_Value_FromHMI(TXT_LOWER_TORQUE, percent, -100, 100);
}
// Only the size of the torque is calculated here, the sign goes to TKDW_LOW_VAL. With Torque_Max
// 2000, both 30 and -30 give 600; fractions are cut off.
static i16 torque_of(i32 percent) { return static_cast<i16>(TkDw_Low.Torque_Max * std::abs(percent) / 100); }

u16 hmi_Control_TkDw_Low() {
    cat_Prompt(MENU_LOWER_TAKE_DOWN);
    if (!is_Machine_Running() && !wait_Power()) return KEY_ESC;
    const auto build = [] {
        disp_Title_Ctrl(MENU_LOWER_TAKE_DOWN);
        disp_Function_Nb(KEY_F2, FN_TORQUE, 0);
    };
    bool driven = false; // a take-down that wasn't driven goes on holding the fabric
    const auto pressed = [&](u16 key) {
        i32 percent;
        // may_Drive is asked before the dialog, so no value is requested that couldn't be used.
        if (key != KEY_F2 || !may_Drive() || !ask_Torque(&percent)) return;
        driven = true;
        // The direction is set before the torque, so that the new torque doesn't act the old way.
        // 0 counts as forward.
        set_Out_General(TKDW_LOW_VAL, percent >= 0);
        confirm_Refusal(set_Dac_General(TKDW_LOW_MOT, torque_of(percent)), TKDW_LOW_MOT);
    };
    const u16 key = run_PicturePage({0, build, nullptr, [] {}, nullptr, pressed});
    if (driven && !while_Driven()) set_Dac_General(TKDW_LOW_MOT, 0);
    return key;
}

u16 hmi_Test_Mot_TkDw_Low() {
    cat_Prompt(MENU_LOWER_TAKE_DOWN);
    // An active input is announced before the page opens. The input is read only if the component
    // is configured.
    if (component_exists(TKDW_LOW_SEC) && get_In_Static(TKDW_LOW_SEC) == 1)
        get_Msg_Confirmation(TXT_LOWER_SECURITY_ACTIVE, TXT_PRESS_OK, ASK_OK);
    if (!component_exists(TKDW_LOW_MOT) || !has_Power()) return KEY_ESC;
    const u64 board = boards_of(TKDW_LOW_MOT);
    const auto build = [] {
        static constexpr u32 TITLES[] = {MENU_MOTORS, MENU_LOWER_TAKE_DOWN};
        Show_Title(TITLES, 2);
        disp_Function_Nb(KEY_F1, FN_TORQUE, 0);
    };
    const auto pressed = [=](u16 key) {
        i32 percent;
        if (key != KEY_F1 || !ask_Torque(&percent)) return;
        i32 status = set_Out_Static(TKDW_LOW_VAL, percent >= 0);
        // If the direction couldn't be set, no torque is sent: it would pull in whichever
        // direction was set before.
        if (status == 0) status = set_Out_Analog_Static(TKDW_LOW_MOT, torque_of(percent));
        confirm_Timeout(status, board);
    };
    const u16 key = run_PicturePage({0, build, nullptr, [] {}, nullptr, pressed});
    // Unlike the control page, this one sets the torque to 0 on leaving whether or not it was
    // used.
    confirm_Status(set_Out_Analog_Static(TKDW_LOW_MOT, 0), TKDW_LOW_MOT);
    return key;
}
