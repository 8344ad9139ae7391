// A motorised guide follows a system into a trap that a selector works. It runs through the trap and a bit further, so
// that the yarn lies in it, and then moves back to the middle of the trap:
//
//     bed  |   picker   waiting place   [ trap, as long as the pitch ] lengthening
//               ------------------------>--------------------------->|
//                                                      middle <------
#include "Log.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/KnitDir.h"
#include "exec/TrapPasses.h"
#include <algorithm>

// The zone of a guide that runs out over its side: it follows the carriage from `inner` to `outer`.
static void set_Zone(T_YG* pYG, i32 side, i32 inner, i32 outer) {
    if (side == RIGHT)
        my_assert(pYG->Trap.Num < 128);
    else
        my_assert(pYG->Trap.Num > 128);
    T_YG& yg = *pYG;
    (side == RIGHT ? yg.Pos_Sync_Last : yg.Pos_Sync_First) = static_cast<i16>(inner);
    (side == RIGHT ? yg.Pos_Sync_First : yg.Pos_Sync_Last) = static_cast<i16>(outer);
    yg.Needle_Sync_First = pos_Needle(yg.Pos_Sync_First);
    yg.Needle_Sync_Last = pos_Needle(yg.Pos_Sync_Last);
    (side == RIGHT ? yg.Pos_Last : yg.Pos_First) = yg.Pos_EndOfPass;
    (side == RIGHT ? yg.Pos_First : yg.Pos_Last) = static_cast<i16>(outer + side * YG_All.Lengthening_Cnt);
}

void forget_Opening(i32 number) {
    T_TrapMot* trap = find_TrapMot(number);
    if (!trap || (trap->Request != REQUEST_OPENING && trap->Request != REQUEST_OPEN)) return;
    trap->Request = 0;
    trap->Sel_Choice = 1;
}

void calc_YG_Mvt_Sync_To_Trap(i32 system, i32 guide) {
    T_CmdStruct& pass = calc_Pass();
    const i32 side = pass.Dir, pitch = static_cast<i16>(YarnTrap.Offset_Next_Cnt);
    T_YG& yg = YG[guide];
    forget_Opening(yg.Trap.Num);
    const T_End end = end_Of(side);
    const i32 k = yg.Trap.Num % 128 - 1; // number of traps nearer to the bed
    const i32 inner = end.at(cnt_of_mm((2 * end.First_Trap + (2 * k - 1) * YarnTrap.Offset_Next) / 2));
    set_Zone(&yg, side, inner, inner + side * pitch);
    const auto go_Back = [&](T_YG& who, bool linked) {
        T_Mvt_Async back = move_To(system, who.Mot.Pos, YG_All.Mot.Speed_1);
        back.Pos_Trig = static_cast<i16>((side == RIGHT ? yg.Pos_First : yg.Pos_Last) + side * pitch);
        note_Move(who, back, linked);
    };
    go_Back(yg, false);
    if (!yg.Linked) return;

    T_YG& cam = YG[yg.Linked];
    cam.Trap.Mvt = 0;
    follow_System(pass.S[system], yg.Linked);
    my_assert_Text(is_YG_type_cam(cam.Type), "0");
    const i32 along = weaving_Counts(cam, WEAVING_ALONG), in_Trap = weaving_Counts(cam, WEAVING_IN_TRAP);
    set_Zone(&cam, side, inner + along, inner + side * pitch + in_Trap);
    T_YGSync& sync = pass.YGSync[yg.Linked];
    if (yg.Type == GUIDE_WEAVING &&
        sync.Dyn_Nb < 32) { // the cam guide makes room where the trap takes the yarn
        const i32 nearer = YG_All.Offset_OnTrap * Cnt.Half_Needle - yg.Knit_Offset_Cnt;
        const i16 from = static_cast<i16>(inner + side * (pitch / 2 + nearer));
        const i16 to = static_cast<i16>(from + side * YG_All.Synch_Test_Disable_Cnt);
        const i16 offset = static_cast<i16>(side * (in_Trap - along));
        sync.Dyn[sync.Dyn_Nb++] = {
            pos_Needle(from), from, pos_Needle(to), to, static_cast<i16>(offset / Cnt.Per_Needle), offset,
            system,           0};
    }
    go_Back(cam, true);
}

// ---- Distances to the carriage

static void set_Offset_Single_YG_Mot_ToTrap(T_YG& yg) {
    auto& mot = yg.Mot;
    yg.Knit_Offset_Saved[0] = yg.Knit_Offset;
    yg.Knit_Offset_Saved[1] = yg.Knit_Offset_Cnt;
    std::copy_n(mot.Plating_RL, 3, mot.Plating_Saved.Plating_RL);
    std::copy_n(mot.Plating_LR, 3, mot.Plating_Saved.Plating_LR);
    yg.Offset_YarnFeeding_Saved = yg;

    yg.Knit_Offset = static_cast<u16>(YG_All.Offset_OnTrap);
    yg.Knit_Offset_Cnt = static_cast<u16>(yg.Knit_Offset * Cnt.Half_Needle);
    const i32 own = is_YG_type_cam(yg.Type) ? 2 * weaving_Needles(yg, WEAVING_ALONG) : 0;
    const auto half_Needles = [](i32 nb) {
        return T_HalfNeedles_Cnt{static_cast<i16>(nb), static_cast<i16>(nb * Cnt.Half_Needle)};
    };
    std::fill_n(mot.Plating_RL, 3, half_Needles(-own));
    std::fill_n(mot.Plating_LR, 3, half_Needles(own));
    static_cast<T_YarnFeeding_Offsets&>(yg) = {};
}

static void restore_Offset_Single_YG_Mot_ToTrap(T_YG& yg) {
    auto& mot = yg.Mot;
    yg.Knit_Offset = yg.Knit_Offset_Saved[0];
    yg.Knit_Offset_Cnt = yg.Knit_Offset_Saved[1];
    std::copy_n(mot.Plating_Saved.Plating_RL, 3, mot.Plating_RL);
    std::copy_n(mot.Plating_Saved.Plating_LR, 3, mot.Plating_LR);
    static_cast<T_YarnFeeding_Offsets&>(yg) = yg.Offset_YarnFeeding_Saved;
}

T_OnTrap_Offsets::T_OnTrap_Offsets(i32 guide) : Guide(guide) {
    if (!Guide) return;
    set_Offset_Single_YG_Mot_ToTrap(YG[Guide]);
    if (YG[Guide].Linked) set_Offset_Single_YG_Mot_ToTrap(YG[YG[Guide].Linked]);
}
T_OnTrap_Offsets::~T_OnTrap_Offsets() {
    if (!Guide) return;
    restore_Offset_Single_YG_Mot_ToTrap(YG[Guide]);
    if (YG[Guide].Linked) restore_Offset_Single_YG_Mot_ToTrap(YG[YG[Guide].Linked]);
}
