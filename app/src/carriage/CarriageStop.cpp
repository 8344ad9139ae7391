#include "carriage/CarriageStop.h"
#include "Clock.h"
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageManage.h"
#include "carriage/Matching.h"
#include "comm/CmdLock.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Trouble.h"

constexpr i32 STOP_AGAIN = 300; // ms; longer than a stop mostly takes

static Atomic<T_CmdEntry*> Last; // the last stop, until it is answered
static Atomic<i64> Told;         // when

bool is_CarStop(const T_MsgRecord& msg) {
    return msg.MT == MT_GENERIC_OUT && msg.FunctionNb() == STOP_MOTOR && msg.Word(2) == CAR_MOT;
}

void insist_OnStop(T_CmdEntry* pStop) {
    Told = clock_ms();
    Last = pStop;
}

void chain_MotStop(i32 Build, T_Chain& chain, u8 Ramp) {
    // A parked one stays parked: as a stopped one it would go on where it came from, into the buffer.
    if (McState.CarMvt == CAR_MVT_INITIALIZED) return;
    chain.add(cmd_Car_Shock(Build, 0));
    T_CmdEntry* pStop =
        chain.add(cmd_StopMot(Build, boards_of(CAR_MOT), ANSWER_WANTED, CAR_MOT, POS_NOW, Ramp));
    pStop->pFn_AnsOK = set_CarStopped;
    insist_OnStop(pStop);
    McState.CarMvt = CAR_MVT_STOPPING;
}
void chain_CarStop(i32 Build, T_Chain& chain, u8 Ramp) {
    if (is_Car_Moving()) chain_MotStop(Build, chain, Ramp);
}

void repeat_Stop() {
    if (!Last || clock_ms() - Told < STOP_AGAIN) return;
    CmdLock lock;
    const T_CmdEntry* stop = Last;
    // Once it is answered, its entry may belong to the pass that is being calculated: only the count is looked at.
    const bool open = stop && stop->Slaves_Waited && McState.CarMvt != CAR_MVT_MOVING;
    const T_MsgRecord* msg = open ? msg_of(stop->Msg_Cmd) : nullptr;
    if (!msg || !is_CarStop(*msg)) {
        Last = nullptr;
        return;
    }
    Told = clock_ms();
    tell_Twice(*msg); // the same one: whatever its answer sets off comes once
}

void await_CarStop() {
    for (i32 n = 0; n < STOP_TIME / 10 && McState.Run && McState.CarMvt == CAR_MVT_STOPPING; n++) {
        sleep_ms(10);
        repeat_Stop();
    }
}

i32 set_CarStopped(T_CmdEntry* pStop) {
    if (McState.CarMvt != CAR_MVT_INITIALIZED) {
        McState.CarMvt = CAR_MVT_STOP;
        Car_Speed.Current = 0;
    }
    stop_Air();
    if (pStop) go_On_Manual(); // MAN was pressed too early
    return 0;
}
