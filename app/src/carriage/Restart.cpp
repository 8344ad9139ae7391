/*
 * Turns knots seen by the sensor, or the operator's wish, into a request to begin the piece anew.
 * The first knot sets STOP_AND_RESTART and a countdown in StopAndRestart.Rows_Left, which
 * count_Rows_ToKnot lowers with each pass. Later knots wait in Behind until
 * set_Stop_And_Restart(0) makes the nearest one the new countdown.
 */
#include "carriage/Restart.h"
#include "comm/CmdNow.h"
#include "config/Machine.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Work.h"
#include <algorithm>
#include <bitset>

// The knots behind the first one: bit n = n rows until it is knitted in. Under the command lock.
static std::bitset<1001> Behind;

static bool is_Requested() { return Work.Stop & STOP_AND_RESTART; }

void toggle_Stop_And_Restart() {
    CmdLock lock;
    Behind.reset();
    // With no rows left, the operator's request counts as absorbed at once.
    StopAndRestart.Rows_Left = 0;
    Work.Stop.fetch_xor(STOP_AND_RESTART);
}

bool get_Stop_And_Restart_Node_Absorbed() { return is_Requested() && StopAndRestart.Rows_Left < 1; }

bool get_Stop_And_Restart() { return StopAndRestart.Active || get_Stop_And_Restart_Node_Absorbed(); }

void set_Stop_And_Restart(u8 active) {
    StopAndRestart.Active = active;
    if (active) return;
    {
        CmdLock lock;
        // The lowest bit is the nearest knot: with bits 7 and 20 set, Rows_Left becomes 7, bit 20
        // stays and so does the request.
        size_t next = 0;
        while (next < Behind.size() && !Behind[next]) next++;
        if (next < Behind.size()) {
            Behind.reset(next);
            StopAndRestart.Rows_Left = static_cast<i16>(next);
        } else {
            Work.Stop.fetch_and(static_cast<u8>(~STOP_AND_RESTART));
        }
    }
    disp_Header();
}

void forget_Stop_And_Restart() {
    {
        CmdLock lock;
        // Must come first, or the call below would take up a waiting knot instead of dropping the
        // request.
        Behind.reset();
    }
    set_Stop_And_Restart(0);
}

i32 manage_stop_and_restart_ext(u64, u16 id, u16 value, T_MsgRecord*) {
    // 1000 is the highest bit of Behind; a negative setting makes the sensor request nothing.
    const i16 rows = std::min<i16>(StopAndRestart.NbRowToWait, 1000);
    if (value && Work.Sample && rows >= 0) {
        {
            CmdLock lock;
            if (is_Requested())
                Behind.set(static_cast<size_t>(rows));
            else
                StopAndRestart.Rows_Left = rows;
            Work.Stop.fetch_or(STOP_AND_RESTART);
        }
        disp_Header();
    }
    send_Now([=](i32 buffer, T_Chain& chain) { chain.add(cmd_Watch(buffer, id, value ^ 1, 0x80)); });
    return 0;
}

void count_Rows_ToKnot(const T_CmdStruct& pass) {
    if (!is_Requested()) return;
    i16 rows = 0;
    for (i32 s = 0; s < System.Nb; s++) {
        const i32 nb = pass.S[s].YG_Nb;
        if (!is_Weaving_Machine()) {
            if (nb > 0) rows++;
            continue;
        }
        for (i32 i = 0; i < nb; i++)
            if (YG[pass.S[s].YG_List[i].YG].Type == GUIDE_WEAVING) rows++;
    }
    // Can fall below 0 in a pass of several rows. With 5 left and bit 9 set, a pass of 2 rows
    // leaves 3 and bit 7.
    StopAndRestart.Rows_Left = static_cast<i16>(StopAndRestart.Rows_Left - rows);
    Behind >>= static_cast<size_t>(rows);
    Behind.reset(0); // knitted in together with the first one
}
