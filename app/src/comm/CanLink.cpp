#include "comm/CanLink.h"
#include "CanDevice.h"
#include "Files.h"
#include "Log.h"
#include "carriage/Reader.h"
#include "comm/CanFraming.h"
#include "comm/MsgPools.h"
#include "screens/InterfacesTtys.h"
#include "start/Binding.h"
#include "start/BusTables.h"
#include "start/Shutdown.h"
#include <cstring>
#include <pthread.h>
#include <unistd.h>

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

i32 send_Msg(const T_MsgRecord* pMsg) {
    u64 Left = pMsg->Slaves;
    for (i32 i = 1; i < NB_INTERFACES && Left; ++i) {
        const u64 Slaves = Left & Broadcast[i].Mask;
        if (!Slaves) continue;
        switch (Broadcast[i].Device) {
        case 2:
        case 3:
        case 4:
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
        Left &= ~Slaves;
    }
    return 0;
}

i32 get_DeviceIndex(const char* pName) {
    for (i32 i = 1; i < NB_INTERFACES; ++i)
        if (std::strncmp(pName, DEVICE_Names[i], std::strlen(DEVICE_Names[i])) == 0) return i;
    LOG_ERROR("Erreur : Device inconnu : %s", pName);
    return -898;
}
