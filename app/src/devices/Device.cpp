/*
 * Common steps for the device modules: switching outputs, reading and writing motor parameters,
 * and showing failures. An output goes by a static exchange outside a run; in a run it goes by an
 * immediate exchange or, when that can't be had, by delayed actions that try again. Status values
 * pass through the show and confirm functions, which choose the alarm and hand the value on.
 */
#include "devices/Device.h"
#include "Clock.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/Download.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/Buzzer.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Bus.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"

u16 component_of(const T_CmdEntry* command) { return msg_of(command->Msg_Cmd)->Word(2); }

void stop_for_Fault() {
    stop_Carriage();
    stop_Air();
    send_Out_Now(STATE_LMP, 3);
    // Takes effect only while the buzzer is armed; its start clears that, so further faults don't
    // start the cycle again.
    set_Buzzer_On();
}

i32 manage_Alarm_Motor(T_CmdEntry* command) {
    stop_for_Fault();
    manage_Disp_Alarm_Ins_Msg(msg_of(command->Msg_Cmd)); // the answer doesn't name the motor
    return 0;
}

bool send_Out_Now(u16 component, u8 state, T_CmdHandler done) {
    // An answer is asked for only when there is a handler to receive it. False means that nothing
    // was sent, and the caller has to try again or give up.
    return send_Now([=](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Out(buffer, component, state, done ? ANSWER_WANTED : 0))->pFn_AnsOK = done;
    });
}

i32 manage_Control_Out(u16 component, u8 state, Atomic<u8>& recorded, T_DelaySlot& slot, T_DelayedFn on,
                       T_DelayedFn off) {
    if (!component_exists(component)) return 0;
    // Outside a run the state is recorded at once, and the result is 0 because no command is left
    // in progress.
    if (!is_Machine_Running()) {
        set_Out_Static(component, state);
        recorded = state;
        return 0;
    }
    // With the carriage stopped, the command is tried directly. If it can't be sent, control falls
    // through to the delayed action.
    if (McState.CarMode == CAR_MODE_STOP && send_Out_Now(component, state)) {
        recorded = state;
        return 1;
    }
    // `recorded` isn't touched on this way: the delayed action and its handler take care of it.
    return start_Delay(slot, 1, state ? on : off);
}

i32 delayed_Out(u16 component, u8 state, T_DelaySlot& slot, T_DelayedFn again, T_CmdHandler done) {
    // Tries again every 10 ms until the command is sent; a component that doesn't exist ends the
    // repetition.
    if (component_exists(component) && !send_Out_Now(component, state, done)) start_Delay(slot, 10, again);
    return 0;
}

bool declare_Component(u16 component, u16 anchor, const char* board, const char* group, i32 number,
                       u8 invert) {
    // Any result but -1 ends here, so that Invert is written only along with a new entry.
    if (insert_Component(component, anchor, board, group, number) != -1) return false;
    const T_Setting conf[] = {{"Invert", &invert}};
    write_Settings({"Components", COMPONENTS_TABLE_Names[component], "Conf"}, conf);
    return true;
}

void read_MotorParams(const T_MotorParams& params, u16 motor) {
    // 0 means "not set yet": a field with a value is kept. Call this before default_MotorParams,
    // which fills the fields still at 0; the other way round the defaults would shut out the file.
    for (const T_MotorParam& param : params)
        if (*param.Field == 0) read_Components_ConfigFile(motor, "Conf", param.Param, param.Field);
}
void default_MotorParams(const T_MotorParams& params) {
    for (const T_MotorParam& param : params)
        if (*param.Field == 0) *param.Field = param.Default;
}
void write_MotorParams(const T_MotorParams& params, u16 motor) {
    for (const T_MotorParam& param : params) {
        update_Components_ConfigFile(motor, "Conf", param.Param, param.Field);
        // The file receives all parameters of the list, the board only those marked for it.
        if (param.On_Board) update_Conf_OnSlave(motor, param.Param, *param.Field);
    }
}

i32 show_Failure(i32 status, u64 boards) {
    // The alarm number is the status without its sign: -5 shows alarm 5. A timeout is left to
    // show_Timeout, which also supplies the return value.
    if (status < 0 && status != ANS_ERR_TIMEOUT) disp_Alarm_Generic(static_cast<u16>(-status), boards);
    return show_Timeout(status, boards);
}
i32 show_Status(i32 value, u16 component) {
    // Values from -255 up are readings or failures of a board. A lower one that isn't the timeout,
    // such as -300, gets the component's alarm and is returned unchanged.
    if (value >= -255 || value == ANS_ERR_TIMEOUT) return show_Failure(value, boards_of(component));
    disp_Alarm_Component(component); // the component isn't on exactly one board
    return value;
}
i32 confirm_Status(i32 status, u16 component) {
    if (show_Status(status, component) < 0) confirm_Alarm();
    // Returns the status it was given, whatever show_Status made of it.
    return status;
}
i32 confirm_Refusal(i32 status, u16 component) {
    // In a run, and after a timeout, the status goes back without an alarm and without waiting for
    // the operator.
    return is_Machine_Running() || status == ANS_ERR_TIMEOUT ? status : confirm_Status(status, component);
}
i32 get_In_Checked(u16 component) { return show_Status(get_In_Static(component), component); }
i32 get_In_Analog_Checked(u16 component) { return show_Status(get_In_Analog_Static(component), component); }
i32 set_Out_Checked(u16 component, u8 state) {
    return show_Timeout(set_Out_Static(component, state), boards_of(component));
}

i32 change_Motor_Offset(u16 motor, i16 offset, i16 rest, u16 velocity, u8 ramp) {
    update_Components_ConfigFile(motor, "Const", IDP::Offset, &offset);
    // The cast keeps the bits of a negative offset: -5 is sent as 65531.
    update_Conf_OnSlave(motor, IDP::Offset, static_cast<u16>(offset));
    // The new offset is stored by now; only the movement is left out in a run or without the
    // motor.
    if (is_Machine_Running() || !component_exists(motor)) return 0;
    // A failed initialisation ends here, so the motor isn't sent to `rest` from an unknown
    // position.
    if (const i32 status = init_Mot_Static(motor, 1, nullptr); status != 0) return status;
    sleep_ms(50);
    return move_Mot_Static(motor, rest, static_cast<i16>(velocity), ramp, 0);
}

void confirm_Lost_Steps(i16 steps) {
    get_Str_Confirmation((comment_Text(TXT_LOST_STEPS) + " : " + std::to_string(steps)).c_str(), 0, ASK_OK);
}

u16 hmi_Init_Device(i32 menu_text, i32 (*init)(), u32 menu) {
    cat_Prompt(menu_text);
    clear_Menu();
    const u32 titles[] = {menu, static_cast<u32>(menu_text)};
    Show_Title(titles, 2);
    i32 line = 3;
    show_init(&line, TXT_PLEASE_WAIT); // boards and motors take their time
    // The status is looked at only after end_init, so the waiting display is closed on failure
    // too. The key returned is the same either way.
    const i32 status = init();
    end_init();
    if (status != 0) confirm_Alarm();
    return KEY_ESC;
}
