#include "carriage/TakeDownPull.h"
#include "comm/CmdNow.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "records/Fabric.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdlib>

bool can_Pull() { return !Comb.With || TkDw_Up.Closed; }

void chain_Balance(i32 Build, T_Chain& chain) {
    if (TkDw_Low.Enable) chain.add(cmd_TkDw_Low_Torque(Build, TkDw_Low.Tork_Balance));
}
void chain_SlowPull(i32 Build, T_Chain& chain) {
    if (TkDw_Up.Speed_State > 1)
        chain.add(cmd_TkDw_Up_Speed(Build, 0, get_TkDw_Up_Speed(TkDw_Up.Speed.Value)));
}

void cancel_Tir() {
    cancel_Delay(TkDw_Up.idxDelayedAction);
    TkDw_Up.Tir_On = 0;
}
void delay_TirStop() {
    cancel_Tir();
    start_Delay(TkDw_Up.idxDelayedAction, TkDw_Up.Slow_Time * 1000, set_TirStop);
}

void chain_TirStop(i32 Build, T_Chain& chain) {
    const i32 Current = CmdManage.READ_CurrentIndex;
    const T_ModDefParam* pPass = Current >= 0 ? CmdStruct[Current].pTkDw_Up : nullptr;
    cancel_Delay(TkDw_Up.idxDelayedAction);
    if (TkDw_Up.Speed_State < 1) {
        chain.add(cmd_TkDw_Up_Speed(Build, 0, 0));
        return;
    }
    const i16 Value = TkDw_Up.Speed_State == 1 && pPass ? pPass->Value.load() : TkDw_Up.Speed.Value.load();
    chain.add(cmd_TkDw_Up_Speed(Build, 0, get_TkDw_Up_Speed(Value)));
    start_Delay(TkDw_Up.idxDelayedAction, TkDw_Up.Slow_Time * 1000, set_TirStop);
}

i32 set_TirSlow(u32) {
    TkDw_Up.Tir_On = 0;
    send_Now(chain_TirStop);
    return 0;
}
i32 set_TirStop(u32) {
    if (is_Machine_Running())
        send_Now([](i32 Build, T_Chain& chain) { chain.add(cmd_TkDw_Up_Speed(Build, 0, 0)); });
    TkDw_Up.Tir_On = 0;
    return 0;
}
