// The carriage takes solenoid guides out of their traps, in passes before the step of the program that asks for them.
// One guide goes at a time, or two that stand at different distances to their system:
//
//     CARRY  short pass away from the traps: the guides stop beside the fabric
//     BACK   empty pass back; when others wait (BACK_MORE), CARRY again, else the program goes on
#include "Log.h"
#include "comm/PassCommands.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/Knit.h"
#include "exec/TrapPasses.h"
#include "exec/TrapSelection.h"
#include "program/Image.h"
#include "records/Fabric.h"
#include <algorithm>

// Position where the picker waits afterwards. ready: false = the yarns of some traps lie in its way home.
static i16 picker_Rest(bool ready) {
    const i16 clear = ready ? YarnPick.Pos_2 : YarnPick.Pos_3;
    if (Comb.With && Comb.Type == 1) return Comb.Mvt == 0 || !ready ? clear : i16{0};
    if (!Comb.KeepOnNeedleBed) return YarnPick.Pos_2;
    return Comb.State < 1 ? clear : YarnPick.Pos_3.load();
}

static i32 carry(u16* pYG_Num, T_CmdEntry** tail) {
    T_CmdStruct& pass = calc_Pass();
    const i32 side = -pass.Dir; // where the traps are
    const T_End end = end_Of(side);
    u16* const last = std::find(pYG_Num, pYG_Num + 4, u16{0});
    std::sort(pYG_Num, last, [](u16 a, u16 b) {
        const bool done_A = is_At_Stop(YG[a]), done_B = is_At_Stop(YG[b]);
        return done_A != done_B ? done_B : YG[a].Trap.Num < YG[b].Trap.Num;
    });
    u16* const waiting_End = std::find_if(pYG_Num, last, [](u16 guide) { return is_At_Stop(YG[guide]); });
    my_assert_Text(waiting_End != pYG_Num,
                   "(YG[YG_Num[i]].State != (BYTE) 3) && (YG[YG_Num[i]].State != (BYTE) 4)");
    u16* const second = std::find_if(pYG_Num + 1, waiting_End, [=](u16 guide) {
        return YG[guide].Knit_Offset_Cnt != YG[*pYG_Num].Knit_Offset_Cnt;
    });
    const i32 nb = second == waiting_End ? 1 : 2;
    if (nb == 2) std::rotate(pYG_Num + 1, second, second + 1);

    const bool ready = nb_StateYarnTrap_NotReady_4_YarnPickInit(pass.DirIndexMask) == 0;
    T_CmdSystem& system = pass.S[side == LEFT ? 0 : System.Nb - 1];
    for (i32 i = 0; i < nb; i++) {
        T_YG& yg = YG[pYG_Num[i]];
        follow_System(system, pYG_Num[i]);
        if (T_TrapMot* trap = find_TrapMot(yg.Trap.Num)) trap->State = TRAP_TO_OPEN;
        (side == LEFT ? yg.Pos_First : yg.Pos_Last) = end.at((i + 1) * end.Pick / 3);
    }
    const i16 bound = end.at(side == RIGHT ? -LoadUp.Pos_R_Cnt : -LoadUp.Pos_L_Cnt);
    (side == LEFT ? pass.CarPos_R : pass.CarPos_L) = bound;
    calc_Pos_sendNextBuffer(tail);
    cmd_Move_YG(tail);

    const u16 motor = side == RIGHT ? YPICK_MOT_R_H1 : YPICK_MOT_L_H1;
    if (YarnPick.Enable && component_exists(motor)) {
        T_CmdEntry* clear = append_Cmd(tail, move_YarnPick(motor, YarnPick.Pos_1, bound));
        after(clear, move_YarnPick(motor, picker_Rest(ready)));
    }
    return pYG_Num + nb == waiting_End ? FROM_TRAP_BACK : FROM_TRAP_BACK_MORE;
}

i32 calc_YG_Out_FromTrap(i32 step, u16* guides) {
    if (step < FROM_TRAP_CARRY || step > FROM_TRAP_BACK) return step + 1;
    const bool right = calc_Pass().DirIndexMask != 0;
    T_CmdEntry* tail = nullptr;
    i32 next = step == FROM_TRAP_BACK ? FROM_TRAP_FINISH : FROM_TRAP_CARRY;
    if (step == FROM_TRAP_CARRY) {
        begin_TrapPass(right ? STEP_RIGHT : STEP_LEFT, &TkDw_Up.Standard);
        next = carry(guides, &tail);
    } else {
        begin_TrapPass(right ? STEP_EMPTY_RIGHT : STEP_EMPTY_LEFT, &TkDw_Up.Standard);
        calc_Pos_sendNextBuffer(&tail);
        if (calc_YG_BackToTrap()) cmd_Move_YG(&tail);
    }
    end_TrapPass(true, &tail);
    return next;
}
