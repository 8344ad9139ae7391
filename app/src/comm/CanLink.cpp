/*
 * Distributes a message over the interfaces whose boards it addresses. send_Msg walks the
 * interface entries of Broadcast and hands the message to send_Msg2Can or, through send_Msg2TtyS,
 * to the installed serial function. An unknown device number ends the process.
 */
#include "comm/CanLink.h"
#include "Log.h"
#include "comm/CanFraming.h"
#include "comm/MsgPools.h"
#include "records/Bus.h"
#include "records/Trouble.h"
#include <cstring>
#include <pthread.h>
#include <unistd.h>

i32 send_Msg2TtyS(i32 device, const T_MsgRecord* msg) {
    if (device < STDOUT || device > TTYS1) {
        LOG_ERROR("Interface inconnue: %i", device);
        ErrorClose();
        _exit(255);
    }
    const auto route = device == TTYS1 ? send_Msg2TtyS1 : send_Msg2TtyS0;
    return route ? route(msg) : -898;
}

i32 send_Msg(const T_MsgRecord* pMsg) {
    u64 Left = pMsg->Slaves;
    for (i32 i = 1; i < NB_INTERFACES && Left; ++i) {
        // Only the CAN path gets this narrowed mask; a serial function receives the record with
        // its full Slaves.
        const u64 Slaves = Left & Broadcast[i].Mask;
        if (!Slaves) continue;
        switch (Broadcast[i].Device) {
        case 2:
        case 3:
        case 4:
            // A failure returns at once, so interfaces later in the table get nothing.
            if (i32 Status = send_Msg2TtyS(Broadcast[i].Device, pMsg); Status != 0) {
                LOG_ERROR("Cmd vers l'interface série");
                return Status;
            }
            break;
        case CAN_A:
            if (i32 Status = send_Msg2Can(CAN_A, Slaves, pMsg); Status != 0) {
                LOG_ERROR("Cmd vers l'interface CAN Bus");
                return Status;
            }
            break;
        default:
            LOG_ERROR("Interface inconnue: %i", Broadcast[i].Device);
            ErrorClose();
            exit_Variables();
            _exit(-1);
        }
        // Keeps a board that is listed under two interfaces from being served twice.
        Left &= ~Slaves;
    }
    return 0;
}
