#include "carriage/Restart.h"
#include "comm/CmdNow.h"
#include "config/Machine.h"
#include "devices/Device.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Work.h"
#include "records/YarnDevices.h"

void toggle_Restart() {
    Restart.Rows_Left = 0;
    Work.Stop.fetch_xor(STOP_AND_RESTART);
}

bool is_Restart_Due() { return (Work.Stop & STOP_AND_RESTART) && Restart.Rows_Left < 1; }

bool is_Piece_Given_Up() { return Restart.Given_Up || is_Restart_Due(); }

void end_Restart_Request() {
    Work.Stop.fetch_and(static_cast<u8>(~STOP_AND_RESTART));
    disp_Header();
}

i32 manage_YarnKnot(u64, u16 id, u16 value, T_MsgRecord*) {
    if (value && Work.Sample && Restart.NbRowToWait >= 0 && !(Work.Stop & STOP_AND_RESTART)) {
        Restart.Rows_Left = Restart.NbRowToWait.load();
        Work.Stop.fetch_or(STOP_AND_RESTART);
        disp_Header();
    }
    send_Now([=](i32 build, T_Chain& chain) { chain.add(cmd_Watch(build, id, value ^ 1, 0x80)); });
    return 0;
}

void count_Rows_ToKnot(const T_CmdStruct& pass) {
    if (!(Work.Stop & STOP_AND_RESTART)) return;
    for (i32 s = 0; s < System.Nb; s++) {
        const i32 nb = pass.S[s].YG_Nb;
        if (!is_Weaving_Machine()) {
            if (nb > 0) --Restart.Rows_Left;
            continue;
        }
        for (i32 i = 0; i < nb; i++)
            if (YG[pass.S[s].YG_List[i].YG].Type == 2) --Restart.Rows_Left;
    }
}
