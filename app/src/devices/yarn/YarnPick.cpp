// Pickers suck the ends of the yarns.
#include "Log.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/yarn/YarnTraps.h"
#include "records/Trouble.h"
#include "records/YarnDevices.h"

i32 manage_Alarm_YarnPick(T_CmdEntry* pCmd) {
    stop_for_Fault();
    manage_Disp_Alarm_Ins_Msg(msg_of(pCmd->Msg_Cmd)); // the command names the motor, the answer does not
    return 0;
}

static i32 set_Vacuum(const T_CmdEntry* pCmd, u8 On) {
    const u16 ID_St = component_of(pCmd);
    if (ID_St == YARN_VAC_R) {
        YarnPick.Vac_R = On;
        return 0;
    }
    my_assert(ID_St == YARN_VAC_L);
    YarnPick.Vac_L = On;
    return 0;
}
i32 manage_YarnPick_On(T_CmdEntry* pCmd) { return set_Vacuum(pCmd, 1); }
i32 manage_YarnPick_Off(T_CmdEntry* pCmd) { return set_Vacuum(pCmd, 0); }
