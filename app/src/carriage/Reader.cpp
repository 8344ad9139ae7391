#include "carriage/Reader.h"
#include "CanDevice.h"
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "Platform.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/HandOver.h"
#include "carriage/Matching.h"
#include "carriage/SlaveErrors.h"
#include "comm/CanFraming.h"
#include "comm/CanLink.h"
#include "comm/CmdNow.h"
#include "comm/DelayedActions.h"
#include "comm/MT_Errors.h"
#include "hmi/HMI_Alarm.h"
#include "records/Bus.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdlib>
#include <unistd.h>

// Microseconds between two attempts to read: after a frame, and after a long silence in a run or outside runs.
constexpr i64 IDLE_MIN = 100, IDLE_MAX = 1000, IDLE_REST = 10000;

static void init_Reader() { // before the thread starts
    init_MsgIncomplete();
    start_IdleMode();
    RunRxCanA = 1;
}

// ---- One message

static void acknowledge_Error(const T_MsgRecord* pMsg) {
    u8 Index[2] = {static_cast<u8>(pMsg->pP[0] & 0x7F), pMsg->pP[1]}; // without its direction
    const T_MsgRecord Answer{pMsg->Slaves, MT_ERRORS, static_cast<u8>(0x80 | pMsg->FunctionNb()), 2, Index};
    send_Msg(&Answer);
}

// Whether the message is a complete report. In a short one the missing number would read as 0, the main switch.
static bool is_Report(const T_MsgRecord* pMsg) {
    const u8 Function = pMsg->FunctionNb();
    return pMsg->NbP >= 4 &&
           (Function == ERR_IN_FN || Function == ERR_ANALOG_FN || Function == ERR_INTERNAL_FN);
}

static void manage_Error(T_MsgRecord* pMsg) {
    if (!is_Report(pMsg)) {
        LOG_ERROR("Rapport d'erreur incorrect : Slave=%08llX  Fn=%02X",
                  static_cast<unsigned long long>(pMsg->Slaves), pMsg->Function);
        Error_Disp_Msg(pMsg);
        return;
    }
    const u16 Error = pMsg->Word(2);
    ExchangeLock lock_Exchange; // no exchange may end and free the buffer that a handler builds commands into
    if (pMsg->Function == ERR_INTERNAL_FN && Error == INT_ERR_RESTARTED) {
        send_Now([](i32 buffer, T_Chain& chain) {
            chain.add(cmd_ResetErr_Internal(buffer, Broadcast[CAN_A].Mask, 0));
        });
        return;
    }
    if (pMsg->FunctionNb() != ERR_INTERNAL_FN) match_Report(*pMsg);
    manage_Msg_Error(pMsg);
    if (pMsg->Function & ANSWER_WANTED) acknowledge_Error(pMsg);
}

static i32 manage_Msg(T_MsgRef Location, const MSG_CAN* pMsgCan) { // 1 = read the next frame at once
    T_MsgRecord* pMsg = msg_of(Location);
    if (pMsg->MT == MT_GENERIC_EVENT || pMsg->Function & 0x80) return match_Answer(Location, pMsgCan);
    if (pMsg->MT == MT_ERRORS) manage_Error(pMsg);
    free_MsgIndex_READ(&Location);
    return 0;
}

static i32 manage_Frame(const MSG_CAN* pMsgCan) {
    const u64 Slaves = Id2Mask(CAN_A, pMsgCan->id);
    T_MsgRef Location;
    if (!Slaves || !manage_MsgCan(&Location, Slaves, pMsgCan)) return 0;
    return manage_Msg(Location, pMsgCan);
}

// ---- One round of the loop

// The last two are warnings that come with a good frame.
static bool has_Frame(i32 Status) {
    return Status == 0 || Status == CAN_ERR_BUSY || Status == CAN_ERR_OVERRUN;
}

static i32 read_Frame(i32 File, MSG_CAN* pMsgCan) {
    if (CmdManage.READ_CurrentIndex == -1) return CAN_ERR_EMPTY;
    const i32 Status = can_ReceiveNoBlock(File, pMsgCan);
    if (Status == CAN_ERR_EMPTY) ++Nb_Empty;
    if (!has_Frame(Status) && CmdManage.StopIdle) { // stop_IdleMode waits for this, even on a failure
        ExchangeLock lock;
        if (CmdManage.StopIdle) {
            CmdManage.StopIdle = 0;
            CmdManage.READ_CurrentIndex = -1;
        }
    }
    return Status;
}

static void report_Failure(i32 Status) {
    static i64 Next = 0; // reports a lasting failure only once per second
    if (!has_Frame(Status)) {
        if (clock_ms() < Next) return;
        Next = clock_ms() + 1000;
    }
    if (Work.RunCalc) {
        stop_Carriage_Appl_Error();
        manage_Disp_Alarm_Ins_Appl(APPL_RECEPTION);
    } else {
        disp_Alarm(ALARM_BUS_RECEPTION);
    }
    LOG_ERROR("can_ReceiveNoBlock() = %i", Status);
    ExchangeLock lock;
    if (CmdManage.READ_BuildIndex >= 0) abort_Work();
}

static void run_DelayedActions() {
    ExchangeLock lock;
    // Between two exchanges there is no buffer for their commands: the actions wait a few milliseconds.
    if (CmdManage.READ_BuildIndex >= 0) manage_DelayedAction();
}

static void* read_CanA(void*) {
    if (platform_Thread_Priority(-19) != 0) {
        LOG_ERROR("Error : modification of parametres of read_CanA thread");
        _exit(-887);
    }
    const i32 File = Device[CAN_A].File;
    i64 Idle = IDLE_MIN;
    while (RunRxCanA) {
        MSG_CAN msgCan{};
        const i32 Status = read_Frame(File, &msgCan);
        if (Status == CAN_ERR_EMPTY) {
            run_DelayedActions();
            // Outside runs, after a while without frames, the driver waits for the next one.
            if (Idle > IDLE_MAX && CmdManage.READ_CurrentIndex != -1)
                can_WaitRx(File, 1);
            else
                sleep_us(std::min(Idle, IDLE_MAX));
            Idle = std::min(Idle * 2, is_Machine_Running() ? IDLE_MAX : IDLE_REST);
        } else {
            Idle = IDLE_MIN;
            if (Status != 0) report_Failure(Status);
            if (!has_Frame(Status)) sleep_us(IDLE_MAX);
            if ((has_Frame(Status) && manage_Frame(&msgCan)) || Status != 0) continue;
        }
        manage_HandOver();
    }
    return nullptr;
}

i32 open_Can(i32 DeviceIndex) {
    T_Device& device = Device[DeviceIndex];
    if (!grep("can", "/proc/modules", 1)) {
        device.File = -2;
        return -891;
    }
    device.File = -1;
    if (DeviceIndex != CAN_A) {
        LOG_ERROR("Erreur : device CAN %i inconnu !", DeviceIndex);
        return -898;
    }
    device.File = can_Open(DEVICE_Names[CAN_A]);
    if (device.File < 0) {
        LOG_ERROR("Connexion au cana");
        return -891;
    }
    if (can_Reset(device.File) != 0) {
        LOG_ERROR("Reset du can");
        return -891;
    }
    init_Reader(); // before the thread exists, so that an early close_Can ends it too
    if (pthread_create(&device.Thread, nullptr, read_CanA, nullptr) != 0) {
        LOG_ERROR("Init du thread de lecture sur can");
        RunRxCanA = 0;
        device.Thread = 0;
        return 2;
    }
    return 0;
}

void close_Can(i32 DeviceIndex) {
    const T_Slave* screen = Screen_SlaveIndex >= 0 ? &Slave[Screen_SlaveIndex] : nullptr;
    if (DeviceIndex == CAN_A) {
        RunRxCanA = 0;
        if (Device[CAN_A].Thread) pthread_join(Device[CAN_A].Thread, nullptr);
        Device[CAN_A].Thread = 0;
        for (i32 i = 0; i < NbSlaves; ++i)
            if (&Slave[i] != screen) Slave[i].File = NOT_OPEN;
    }
    if (screen && screen->Device == DeviceIndex) return;
    Device[DeviceIndex].File = NOT_OPEN;
    if (DeviceIndex < NbBroadcasts) Broadcast[DeviceIndex].File = NOT_OPEN;
}
