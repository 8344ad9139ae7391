// Positions of the yarn guides: trap positions, present ones, and distances to the carriage. Sums are cut to 16 bits.
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "records/CmdStruct.h"
#include "records/Sides.h"
#include "records/Trouble.h"
#include "records/Work.h"

// ---- Places

// YG.Mot.Pos: the middle of the guide's trap; a cam guide stands beside the guide that it carries.
void calc_YG_PosPark() {
    if (!YG_All.With_Motor) return;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& yg = YG[i];
        i32 cam = 0;
        // A weaving cam guide gets its offset in each case, a pop-up one only when is_YT_Mot_R or
        // is_YT_Mot_L holds for its own side. For other guides cam stays 0.
        if (yg.Type == GUIDE_WEAVING_CAM) cam = get_yg_came_offset_ActCnt(yg.Linked);
        if (yg.Type == GUIDE_POPUP_CAM && (yg.Right ? is_YT_Mot_R() : is_YT_Mot_L()))
            cam = get_yg_came_offset_ActCnt(yg.Linked) * (is_Cam_Inside() ? -1 : 1);
        yg.Mot.Pos = static_cast<i16>(trap_Middle(yg.Trap.Num) + cam);
        yg.Mot.Pos_Needle = pos_Needle(yg.Mot.Pos);
    }
}

i16 pos_actcnt_YG(i32 guide) {
    const T_YG& yg = YG[guide];
    // A guide out of service counts as standing at its trap, whatever end position is recorded for
    // it.
    if (!yg.Enabled) return yg.Mot.Pos;
    const i32 last = YG_All.Mot.State.Process == YG_MOT_SAVED ? yg.Pos_Saved : yg.Pos_EndOfWork;
    return static_cast<i16>(nearer(side_Of(yg), last, yg.Mot.Pos));
}

void update_YG_Pos_EndofWork() {
    const i32 current = CmdManage.READ_CurrentIndex;
    // A negative index can't address CmdStruct, so the recorded end positions stay as they are.
    if (!YG_All.With_Motor || current < 0) return;
    const T_CmdStruct& pass = CmdStruct[current];
    // A move at the reversal changes Pos_EndOfPass but not Pos_EndOfKnit, so a stop with STOP_NOW
    // takes the position without it.
    const i16* reached = Work.Stop & STOP_NOW ? pass.YG_Pos_EndOfKnit : pass.YG_Pos_EndOfPass;
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (reached[i] != -32768) YG[i].Pos_EndOfWork = reached[i];
}

// ---- Behind a system

// A plating offset within the knit offset replaces the feeding offset.
static bool has_YG_Knit_Offset(const T_YG& guide, i32 system, i32 dir) {
    const T_YG& yg = is_YG_type_cam(guide.Type) ? YG[guide.Linked] : guide;
    const i16 offset = (dir > 0 ? yg.Mot.Plating_RL : yg.Mot.Plating_LR)[system].Counts;
    // Both limits belong to the range: with a Knit_Offset_Cnt of 48, offsets from -48 to 0 fit,
    // -49 and 1 don't.
    return offset <= 0 && offset >= -yg.Knit_Offset_Cnt;
}

// The offsets add up along the way of the carriage. With the centre at 1000, a knit offset of 48,
// own 10 and feeding 6, the result is 1052 for dir 1 and 948 for dir -1. With own -8 the feeding
// offset drops out: 1040 and 960.
i16 pos_synch_YG_Mot(const T_YG& guide, i32 system, i32 dir) {
    const i32 own = (dir > 0 ? guide.Mot.Plating_RL : guide.Mot.Plating_LR)[system].Counts;
    const i32 feeding = has_YG_Knit_Offset(guide, system, dir) ? 0
                        : dir > 0                              ? guide.Offset_YarnFeeding_RL_Cnt
                                                               : guide.Offset_YarnFeeding_LR_Cnt;
    return static_cast<i16>(System.Centre[system] + dir * (own + guide.Knit_Offset_Cnt - feeding));
}

void set_Offset_YarnFeeding_for_YG_Type(T_YG& guide) {
    // Guides with motors get the standard offset even for plating, because pos_synch_YG_Mot adds
    // their plating offset separately.
    const bool plating = !YG_All.With_Motor && guide.Type == GUIDE_PLATING;
    guide.Knit_Offset = static_cast<u16>(plating ? YG_All.Offset_Plating : YG_All.Offset_Std);
    guide.Knit_Offset_Cnt = static_cast<u16>(guide.Knit_Offset * Cnt.Half_Needle);
}

void init_YG_Mot_Plating() {
    for (i32 i = 1; i <= YG_All.Nb; i++)
        for (i32 s = 0; s < System.Nb; s++) YG[i].Mot.Plating_RL[s] = YG[i].Mot.Plating_LR[s] = {};
}
void init_YG_Mot_Release() {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        auto& mot = YG[i].Mot;
        // With Release at 0, swing_CamGuides passes over the guide.
        mot.Release = 0;
        mot.Release_Rows = mot.Release_Row = 0;
    }
}

void follow_System(T_CmdSystem& system, i32 guide) {
    // A full list is left unchanged and the guide isn't added. The positions start at 0;
    // follow_Systems fills them in later.
    if (!my_assert_Abort(system.YG_Nb < 64, "YG_Nb < 64")) return;
    system.YG_List[system.YG_Nb] = {guide, 0, 0};
    system.YG_Nb++;
}

// ---- Back to the trap, behind the last system of the pass

bool is_Taken_Along(const T_CmdStruct& pass, i32 guide) {
    for (i32 s = 0; s < System.Nb; s++)
        for (i32 k = 0; k < pass.S[s].YG_Nb; k++)
            if (pass.S[s].YG_List[k].YG == guide) return true;
    return false;
}

// Sends back at most one guide per call and returns it, or null if there is none. Clearing ToTrap
// lets the next call find the next guide; one whose trap is on the other side keeps its request.
T_YG* calc_YG_BackToTrap() {
    T_CmdStruct& pass = calc_Pass();
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& yg = YG[i];
        if (!yg.ToTrap || trap_Side(yg.Trap.Num) != -pass.Dir) continue;
        if (is_Taken_Along(pass, i)) { // a system needs the guide: it doesn't go back
            yg.ToTrap = 0;
            yg.State = pass.Dir > 0 ? YG_STOP_R : YG_STOP_L;
            continue;
        }
        (pass.DirIndexMask ? yg.Pos_First : yg.Pos_Last) = trap_Middle(yg.Trap.Num);
        T_CmdSystem& system = pass.S[pass.DirIndexMask ? 0 : System.Nb - 1];
        follow_System(system, i);
        yg.ToTrap = 0;
        // The speed is only ever lowered here: a pass that is already slower than the trap speed
        // keeps its own.
        if (!pass.pCarSpeed || pass.pCarSpeed->Value > Car_Speed.Trap.Value) pass.pCarSpeed = &Car_Speed.Trap;
        return &yg;
    }
    return nullptr;
}
