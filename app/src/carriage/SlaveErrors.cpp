/*
 * Decides what happens when a board reports a changed input or an internal error. manage_Msg_Error
 * takes a number from the message, looks up a handler in Component or Slaves_IntErr and leaves the
 * rest to it. Without a handler it stops the machine itself, shows an alarm and logs the message.
 * init_Slaves_IntErr_pFn has to run first, since it puts manage_ErrInternal into the table for
 * internal errors.
 */
#include "carriage/SlaveErrors.h"
#include "Log.h"
#include "carriage/Alarms.h"
#include "carriage/BatteryRun.h"
#include "carriage/CarriageState.h"
#include "carriage/PowerInputs.h"
#include "carriage/TakeDownPull.h"
#include "comm/CanFraming.h"
#include "comm/CmdNow.h"
#include "comm/MT_Errors.h"
#include "comm/MsgPools.h"
#include "config/Components.h"
#include "devices/Buzzer.h"
#include "devices/Device.h"
#include "devices/fabric/TakeDown.h"
#include "hmi/HMI_Alarm.h"
#include "records/Alarms.h"
#include "records/Trouble.h"
#include "records/Work.h"

static void log_Message(const T_MsgRecord* msg) {
    LOG_ERROR("MT=Errors : Slave=%08llX  Fn=%02X  Index (sans Dir)=%04X\n",
              static_cast<unsigned long long>(msg->Slaves), msg->Function, msg->Word(0) & 0x7FFF);
    Error_Disp_Bytes("P :", msg->pP, msg->NbP, "");
}

void stop_Everything() {
    stop_Now(HARD, 3);
    // The pull is cancelled before speed 0 goes out. A delayed set_TirSlow left pending would
    // start the rollers again after the stop.
    cancel_Tir();
    send_Now([](i32 buffer, T_Chain& chain) { chain.add(cmd_TkDw_Up_Speed(buffer, 0, 0)); });
    set_Buzzer_On();
}

void manage_Msg_Error(T_MsgRecord* msg) {
    if (!msg) {
        LOG_ERROR("READ - manage_Msg_Error - pMsg == NULL");
        manage_ErrInternal(0, INT_ERR_ANSWER, 0, nullptr);
        return;
    }
    const u8 function = msg->FunctionNb();
    const u16 number = msg->Word(2);
    u16 state = 0;
    T_ComponentHandler handler = nullptr;
    if (function == ERR_INTERNAL_FN) {
        if (number == INT_ERR_SHOCK)
            state = msg->Word(6);
        else
            LOG_ERROR("READ - manage_Msg_Error - ERR_INTERNAL = %hu   Slave = %08llX\n", number,
                      static_cast<unsigned long long>(msg->Slaves));
        // The number comes from the message and serves as an array index, so it is compared with
        // the table size first. A number outside the table is treated like one without a handler.
        if (number < NB_INTERNAL_ERRORS) handler = Slaves_IntErr[number];
    } else {
        state = function == ERR_IN_FN ? msg->pP[7] : msg->Word(7);
        if (number < NbComponents) handler = Component[number].Callback;
    }
    if (handler) {
        handler(msg->Slaves, number, state, msg);
        return;
    }
    if (function != ERR_INTERNAL_FN && Watches_Kept) return; // on its way when the watches were ended
    if (number == MAN_BUTTON || number == AUTO_BUTTON) return;
    stop_Everything();
    if (function == ERR_INTERNAL_FN)
        disp_Alarm_Generic(number, msg->Slaves);
    else
        disp_Alarm(ALARM_UNEXPECTED_INPUT);
    hold_OwnAlarm();
    log_Message(msg);
}

void init_Slaves_IntErr_pFn() {
    for (i32 i = 0; i < NB_INTERNAL_ERRORS; i++)
        if (i != 20) Slaves_IntErr[i] = manage_ErrInternal; // 20 has no alarm
}

i32 manage_ErrInternal(u64, u16 id, u16, T_MsgRecord* msg) {
    // A shock reported while get_RunBattery_Activated() gives 1 is dropped here, with neither stop
    // nor alarm.
    if (id == INT_ERR_SHOCK && get_RunBattery_Activated() == 1) return 0;
    is_Machine_Running() ? stop_for_Fault() : stop_Everything(); // the handler stays when a run has ended
    manage_Disp_Alarm_Ins_Msg(msg);
    return 0;
}
