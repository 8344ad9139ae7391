#include "carriage/CarriageStop.h"
#include "Clock.h"
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageManage.h"
#include "carriage/Matching.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Trouble.h"

bool is_CarStop(const T_MsgRecord& msg) {
    return msg.MT == MT_GENERIC_OUT && msg.FunctionNb() == STOP_MOTOR && msg.Word(2) == CAR_MOT;
}

void chain_MotStop(i32 Build, T_Chain& chain, u8 Ramp) {
    // A parked one stays parked: as a stopped one it would go on where it came from, into the buffer.
    if (McState.CarMvt == CAR_MVT_INITIALIZED) return;
    chain.add(cmd_Car_Shock(Build, 0));
    T_CmdEntry* pStop =
        chain.add(cmd_StopMot(Build, boards_of(CAR_MOT), ANSWER_WANTED, CAR_MOT, POS_NOW, Ramp));
    pStop->pFn_AnsOK = set_CarStopped;
    McState.CarMvt = CAR_MVT_STOPPING;
}
void chain_CarStop(i32 Build, T_Chain& chain, u8 Ramp) {
    if (is_Car_Moving()) chain_MotStop(Build, chain, Ramp);
}

void await_CarStop() {
    for (i32 n = 0; n < STOP_TIME / 10 && McState.Run && McState.CarMvt == CAR_MVT_STOPPING; n++) {
        sleep_ms(10);
        repeat_Unanswered(); // the bus reader may be the one that waits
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
