#include "carriage/CarriageState.h"
#include "Clock.h"
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageManage.h"
#include "carriage/GuideStates.h"
#include "carriage/PieceClock.h"
#include "carriage/TakeDownPull.h"
#include "comm/CmdNow.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Vocabulary.h"
#include "network/Network.h"
#include "records/Alarms.h"
#include "records/Machine.h"
#include "records/Trouble.h"
#include "records/Work.h"

// ---- Starting

bool obeys_Buttons() {
    const i32 Mvt = McState.CarMvt, build = CmdManage.READ_BuildIndex;
    // A parked carriage waits for a pass that leads away from CAR_INIT. While devices are initialised there is none.
    const bool Into_Stop =
        Mvt == CAR_MVT_INITIALIZED && (build < 0 || is_Exchange() || CmdStruct[build].DirIndexMask);
    return carriage_Stands() && Mvt != CAR_MVT_STOPPING && !Into_Stop && ErrState.Power_On &&
           !ErrState.Displayed && !ErrState.Displayed_Esc && !McState.Break_Reached;
}

bool is_Parking() {
    if (!McState.Run || McState.CarMvt == CAR_MVT_INITIALIZED) return false;
    if (!(Work.Stop & STOP_NOW)) return true;
    const bool Stopped = McState.CarMode == CAR_MODE_STOP && McState.CarMvt == CAR_MVT_STOP;
    return Work.Stop_Decel && (!Stopped || ErrState.Displayed || Work.RunBattery_Activated);
}

bool may_Set_Off(T_Start start) {
    const bool Driven = McState.CarMode != CAR_MODE_STOP; // any fault or open cover would have ended the mode
    if (start == START_AUTO) return McState.CarMode == CAR_MODE_MANUAL && McState.Sec_Clear;
    // While it is stopping it may not start: the answer to the stop would set a moving carriage to CAR_MVT_STOP.
    if (!McState.Run || McState.CarMvt == CAR_MVT_STOPPING || ErrState.Motors_Stand) return false;
    if (start == START_GO_ON) return Driven;
    if (start == START_SERVICE) return Driven || (Buttons.Man && Buttons.Auto && !ErrState.Displayed);
    if (start == START_TO_SENSOR) return McState.CarMvt == CAR_MVT_STOP && !ErrState.Displayed;
    const bool Ends = Work.Stop & STOP_NOW && !is_Parking(); // nothing would stop the carriage
    // At the end of a pass the carriage could only go on into the end of its rail, also while the next pass is late.
    return Buttons.Man && Component[MAN_BUTTON].Callback == manage_ManAuto_Buttons && obeys_Buttons() &&
           McState.Reversal == NoReversal && !Ends;
}

bool set_Off(T_Start start, i32 Mode) {
    CmdLock lock;
    if (!may_Set_Off(start)) return false;
    McState.CarMode = Mode;
    if (start == START_AUTO || carriage_Turns()) return true;
    McState.CarMvt = CAR_MVT_MOVING;
    Pass_Begun = 1;
    return true;
}

T_CmdEntry* cmd_Car_Drive(i32 buffer) {
    const T_CmdStruct& pass = CmdStruct[buffer];
    const i32 Mode = McState.CarMode;
    const bool Slow = Mode == CAR_MODE_MANUAL || (Mode == CAR_MODE_AUTO && Work.RunBattery_Activated);
    const i16 Vel = Slow || !pass.pCarSpeed ? Car_Speed.Vel_Man.load() : pass.pCarSpeed->Value.load();
    T_Chain chain;
    chain.add(cmd_Car_Speed(buffer, pass.DirIndexMask, Vel, get_Ramp_Mode(), ANSWER_WANTED));
    chain_LastStop(buffer, chain); // after the drive: beyond its place, it stops the carriage at once
    return chain.pFirst;
}

void note_AtInit() {
    McState.CarMvt = CAR_MVT_INITIALIZED;
    McState.Reversal = NoReversal;
    McState.DirMask = 0;
    Car_Speed.Current = 0;
}

// ---- Stopping the motor

bool is_CarStop(const T_MsgRecord& msg) {
    return msg.MT == MT_GENERIC_OUT && msg.FunctionNb() == STOP_MOTOR && msg.Word(2) == CAR_MOT;
}

void chain_CarStop(i32 buffer, T_Chain& chain, u8 Ramp) {
    if (!is_Car_Moving()) return;
    chain.add(cmd_Car_Shock(buffer, 0));
    T_CmdEntry* pStop =
        chain.add(cmd_StopMot(buffer, boards_of(CAR_MOT), ANSWER_WANTED, CAR_MOT, POS_NOW, Ramp));
    pStop->pFn_AnsOK = set_CarStopped;
    McState.CarMvt = CAR_MVT_STOPPING;
}

// A newer stop isn't answered yet. The one at the sensor CAR_INIT is sent also while the carriage comes to rest.
static bool is_Stopped_Again() {
    CmdLock lock;
    const T_CmdEntry* last = Component[CAR_MOT].Last;
    const T_MsgRecord* msg = last ? msg_of(last->Msg_Cmd) : nullptr;
    return msg && last->Slaves_Waited && is_CarStop(*msg);
}

i32 set_CarStopped(T_CmdEntry* pStop) {
    if (pStop && is_Stopped_Again()) return 0;
    if (McState.CarMvt != CAR_MVT_INITIALIZED) {
        McState.CarMvt = CAR_MVT_STOP;
        Car_Speed.Current = 0;
    }
    stop_Air();
    if (pStop) go_On_Manual(); // MAN may have been pressed while the carriage came to rest
    return 0;
}

// ---- Stopping everything that follows the carriage

static void note_CarStop() {
    NC_Set_CarMode(CAR_MODE_STOP);
    stop_PieceClock();
}

void stop_Now(T_StopHow how, i32 state_Lamp) {
    if (McState.CarMvt == CAR_MVT_STOP || McState.CarMvt == CAR_MVT_INITIALIZED)
        stop_Air(); // a moving carriage: set_CarStopped does it
    {
        CmdLock lock;
        forget_Buttons();
        const bool Stops = is_Machine_Running() && McState.CarMode != CAR_MODE_STOP; // not for a second stop
        if (Stops) cancel_DelayedAction_D29();
        send_Now([&](i32 buffer, T_Chain& chain) {
            if (how != IF_MANUAL || McState.CarMode == CAR_MODE_MANUAL)
                chain_CarStop(buffer, chain, how == HARD ? u8{CAR_MOT_RAMP_ERR} : get_Ramp_Stop());
            chain.add(cmd_Out(buffer, AUTO_LMP, 0, ANSWER_WANTED));
            if (state_Lamp != KEEP_LAMP) chain.add(cmd_Out(buffer, STATE_LMP, static_cast<u8>(state_Lamp)));
            if (Stops) chain_PullStop(buffer, chain);
        });
        McState.CarMode = CAR_MODE_STOP;
        if (!Stops) return;
    }
    if (McState.CarMvt != CAR_MVT_INITIALIZED) delay_Save_YarnGuides();
    note_CarStop();
}

void await_CarStop(i32 ms) {
    for (i32 n = 0; n < ms / 10 && McState.Run && McState.CarMvt == CAR_MVT_STOPPING; n++) {
        sleep_ms(10);
        repeat_Unanswered(); // this may be the bus reader, which does it otherwise
    }
}

void end_Drive() {
    release_ManAuto();
    McState.CarMode = CAR_MODE_STOP;
    McState.CarMvt = CAR_MVT_STOP;
    McState.Reversal = NoReversal;
    note_CarStop();
}
