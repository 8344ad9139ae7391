// Trap units by hand: initialisation, every trap on a line, and the motors one by one.
#include "Clock.h"
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/yarn/TrapUnits.h"
#include "devices/yarn/YarnTraps.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include "records/McState.h"

// Lets the operator initialise the trap units, open or cut with a single trap, and drive the
// motors one by one or in a repeated cycle. Both list pages switch the units to working at once
// before a key can start a move. Their key actions get the line counted from 0, while the menu is
// filled from 1, and turn it into a trap number or a motor. The status goes to report(), which
// names the side, waits for confirmation and resets the boards.
static void name_Unit(bool right) { disp_Alarm(right ? ALARM_RIGHT_TRAP_MOTOR : ALARM_LEFT_TRAP_MOTOR); }
static void report(i32 status, bool right) {
    if (status == 0) return;
    name_Unit(right);
    confirm_Alarm();
    if (is_YT_Mot_R()) resetErr_Internal_Static(boards_of(TRAP_MOT_R_MVT) | boards_of(TRAP_MOT_R_SEL));
    if (is_YT_Mot_L()) resetErr_Internal_Static(boards_of(TRAP_MOT_L_MVT) | boards_of(TRAP_MOT_L_SEL));
}

u16 hmi_Init_YT_MOT() {
    return hmi_Init_Device(MENU_TRAP_MOTORS, [] {
        const i32 failed = init_YT_MOT();
        // The status doesn't tell the side: the right unit is named if it isn't marked as
        // initialised, else the left one.
        if (failed) name_Unit(!is_YT_Mot_R_Init());
        return failed;
    });
}

u16 hmi_Control_YarnTrap_Mot() {
    static i32 Choice;
    const i32 right = is_YT_Mot_R() ? YarnTrap.Nb_R : 0, left = is_YT_Mot_L() ? YarnTrap.Nb_L : 0;
    if (right + left == 0) return KEY_ESC;
    set_YT_Mot_static_mode();
    const auto fill = [&] {
        for (i32 i = 1; i <= right; i++) Menu_set_Value_Int(i, TXT_RIGHT_TRAP, i);
        for (i32 i = 1; i <= left; i++) Menu_set_Value_Int(right + i, TXT_LEFT_TRAP, i);
    };
    const auto act = [&](i32 (*move)(i32 trap)) {
        return [=](i32 line) { report(move(line < right ? line + 1 : 129 + line - right), line < right); };
    };
    return run_ListPage(MENU_TRAP_MOTORS, &Choice, right + left, fill,
                        {{KEY_F1, FN_OPEN, act(open_mot_trap)}, {KEY_F2, FN_CLOSE, act(cut_mot_trap)}});
}

// Works all traps of all units again and again, until a key or a failure ends it.
static i32 hmi_YarnTrap_Loop() {
    // An older key press could end the loop after its first round. Keys are read after the cycle
    // and the pause, so they act with that delay.
    drain_Keys();
    i32 status = 0;
    u16 key = KEY_NONE;
    while (status == 0 && McState.Run && !ErrState.Displayed && key != KEY_F6 && !ends_Page(key)) {
        status = YarnTrap_Loop();
        sleep_ms(2000);
        key = get_Touch_Function(get_Keycode());
    }
    return status;
}

u16 hmi_Test_Mot_YarnTrap() {
    static constexpr u16 MOTORS[] = {TRAP_MOT_R_MVT, TRAP_MOT_R_SEL, TRAP_MOT_L_MVT, TRAP_MOT_L_SEL};
    static i32 Choice;
    set_YT_Mot_static_mode();
    const auto fill = [] {
        for (i32 line = 1; line <= 4; line++) {
            Menu_set_Text_Str(line, line % 2 ? MENU_MOVEMENT_MOTOR : MENU_SELECTION_MOTOR,
                              line <= 2 ? "RIGHT" : "LEFT");
            Menu_enable(line, line <= 2 ? is_YT_Mot_R() : is_YT_Mot_L());
        }
    };
    const auto move = [](i32 line, bool relative) {
        i16 value = 0;
        if (get_Short_Value_FromHMI(TXT_MOTOR_POSITION, &value, relative ? -32767 : 0, 32767) != 1 ||
            value == 0)
            return;
        report(move_Mot_Static(MOTORS[line], value, 500, YG_MOT_RAMP, relative), line < 2);
    };
    const auto home = [](i32 line, bool again) {
        T_YarnTrapUnit& unit = line < 2 ? YarnTrap.Mot_R : YarnTrap.Mot_L;
        if (!component_exists(MOTORS[line])) return;
        disp_ProcessRunning();
        // F4 homes in any case; F5 just reads the positions back if the unit was homed before.
        // Both work on the whole unit, whichever of its two motors is chosen.
        const i32 status = again || !unit.Initialised ? init_YT_motors(unit) : restore_YT_motors(unit, true);
        end_init();
        report(status, line < 2);
        clear_Menu();
    };
    return run_ListPage(MENU_YARN_PICKERS, &Choice, 4, fill,
                        {{KEY_F1, FN_MOVE_TO, [&](i32 line) { move(line, false); }},
                         {KEY_F2, FN_MOVE_BY, [&](i32 line) { move(line, true); }},
                         {KEY_F4, FN_INITIALISE, [&](i32 line) { home(line, true); }},
                         {KEY_F5, FN_RESET, [&](i32 line) { home(line, false); }},
                         {KEY_F6, FN_CYCLE, [&](i32 line) {
                              report(hmi_YarnTrap_Loop(), line < 2);
                              clear_Menu();
                          }}});
}
