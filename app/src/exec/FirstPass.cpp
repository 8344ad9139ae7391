// The first pass of a program sets the machine in motion, or arms it for the operator's AUTO.
#include "Clock.h"
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/CarriageState.h"
#include "carriage/GuideStates.h"
#include "carriage/HandOver.h"
#include "carriage/Rack.h"
#include "carriage/TakeDownPull.h"
#include "comm/CmdNow.h"
#include "comm/StaticExchange.h"
#include "config/Vocabulary.h"
#include "devices/fabric/Comb_Move.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/SystCams.h"
#include "exec/Executer.h"
#include "exec/SelTransfer.h"
#include "exec/StartKnitting.h"
#include "network/Network.h"
#include "records/Alarms.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include <algorithm>

static void chain_Racking(i32 buffer, T_Chain& chain) {
    chain.add(cmd_Rack_Shock_Off(buffer));
    chain.add(cmd_Rack_Move(buffer, 0, CmdStruct[buffer].Racking.MotPos));
}

// The first pass of a run: arms all watches, also of the buttons by which the operator starts the carriage.
static void arm(i32 buffer, T_Chain& chain) {
    Work.First_Run = 0;
    McState.Sec_Clear = 1;
    McState.SecIn_State = 0;
    chain.add(cmd_ResetErr_Internal(buffer, Broadcast[CAN_A].Mask, 0));
    cmd_InsSecurity_Run(buffer, chain);
    forget_LoadUp_Places();
    cmd_InsSecurity_Run_SystCams(buffer, chain);
    cmd_InsSecurity_Run_Sinker(buffer, chain);
    cmd_InsCtrl_ManAuto_Buttons(buffer, chain);
    cmd_InsCtrl_TkDwUp_Buttons(buffer, chain);
    chain_Balance(buffer, chain);
    chain_Racking(buffer, chain);
}

// A further program of the run: the carriage goes on in its present mode (manual or automatic).
static void go_On(i32 buffer, T_Chain& chain) {
    const T_CmdStruct& pass = CmdStruct[buffer];
    chain_Racking(buffer, chain);
    if (NC_Adaptation()) cmd_InsCtrl_ManAuto_Buttons(buffer, chain);
    if (!may_Set_Off(START_GO_ON)) return;
    if ((!Comb.Enable || (TkDw_Up.Closed && TkDw_Up.Speed_State != -1)) && pass.pTkDw_Up) {
        const i16 value = pass.pTkDw_Up->Value;
        chain.add(cmd_TkDw_Up_Speed(buffer, 0, get_TkDw_Up_Speed(value)));
        TkDw_Up.Speed_State = update_TkDw_Up_State(value);
    }
    chain_Low(buffer, chain);
}

// With the first pass the comb goes home, unless it is there or over the needle bed. An empty pass has no torque for it:
// then the next ones draw it.
static void chain_Comb_Down(i32 buffer, T_Chain& chain) {
    const T_CmdStruct& pass = CmdStruct[buffer];
    if (!Comb.With || !Comb.Enable || Comb.State == COMB_HOME || Comb.State == COMB_OVER_BED) return;
    // An earlier run has left it in the fabric, above the take-down rollers or below them. Open rollers let both pass.
    if (Comb.State == -1) {
        TkDw_Up.Closed = 0;
        TkDw_Up.Speed_State = -1;
        T_CmdEntry* open = chain.add(cmd_Rollers_Open(buffer));
        open->pCmd_AnsErr = open->pCmd_AnsOK; // they may be open already, at their stop
    }
    chain.add(cmd_Out(buffer, COMB_DIR_H1, 0));
    chain.add(cmd_Watch(buffer, COMB_INIT_H1, 1, 0x80, ANSWER_WANTED));
    Component[COMB_INIT_H1].Callback = manage_Comb_Pos_Down;
    if (!pass.Comb_With) return;
    const u16 torque = static_cast<u16>(Mc.NbNeedles * pass.pComb->Value / 200);
    chain.add(cmd_Comb_Torque(buffer, std::min<u16>(torque, COMB_TORQUE_MAX)));
}

static i32 move_Comb(u8 restored) {
    // A restored panel hangs in the machine already.
    if (restored || !(Work.Sample || Work.PressOn) || !Sample.Data[Sample.Current].WithComb) return 0;
    return start_Comb();
}

// Makes the buffer the executed one. False = not yet: the parked carriage is being stopped, and the answer belongs to
// the old buffer; or motors wait for the operator, and this pass would move some.
static bool make_Current(i32 buffer) {
    CmdLock lock;
    if (McState.CarMvt == CAR_MVT_STOPPING || ErrState.Motors_Stand) return false;
    CmdManage.READ_NextIndex = NEXT_TAKEN;
    CmdManage.READ_BuildIndex = buffer;
    CmdManage.READ_CurrentIndex = buffer;
    Pass_Begun = 0;
    return true;
}

i32 send_First_Pass(u8 restored) {
    const i32 buffer = Work.Last_CalcIndex;
    T_CmdStruct& pass = CmdStruct[buffer];
    // Before anything is sent: boards may answer at once, and the bus reader must know the buffer by then.
    while (!make_Current(buffer)) {
        if (!is_Run_Going()) return 0;
        sleep_ms(1);
    }
    if (Work.First_Run) {
        read_Pending();
        if (!may_Move()) return 0;
    }
    if (Sel_All.Enable) send_Sel_2Can();
    send_pCmd(buffer, pass.CmdTable);
    if (const i32 status = move_Comb(restored)) return status;

    CmdLock lock;
    if (!is_Run_Going()) return 0; // stopped in the meantime: the carriage must not start any more
    pass.Racking.NewPos = 0;
    pass.Racking.MotPos = rack_MotPos(pass.Racking);
    Racking.Pos = pass.Racking.Value;
    Racking.MotPos = pass.Racking.MotPos;
    T_Chain chain;
    if (Work.First_Run)
        arm(buffer, chain);
    else
        go_On(buffer, chain);
    chain_Comb_Down(buffer, chain);
    send_pCmd(buffer, chain.pFirst);
    send_BeforeAccel(buffer);
    return 0;
}
