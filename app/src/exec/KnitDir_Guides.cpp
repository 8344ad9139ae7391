// Directives of the yarn guides. They fill the guide records, from which cmd_Move_YG makes motor moves or output
// commands later in the same pass.
//
// A move that does not follow a system stands in the guide's own list (Mvt_Async).
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/Knit.h"
#include "exec/KnitDir.h"
#include "exec/KnitDir_Common.h"
#include "program/Guides.h"
#include "program/Load.h"
#include "program/Package.h"
#include "records/Package.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <algorithm>
#include <cstdlib>
#include <initializer_list>

static u32 max_Moves() { return u32(2 * System.Nb + 11); }

static bool has_Room(const T_YG& yg, bool linked = false) {
    return my_assert_Abort(yg.Mot.Mvt_Async && yg.Mot.Mvt_Async_Nb < max_Moves(),
                           linked ? "pYG_Linked->Mot.Mvt_Async_Nb < (2 * (System.Nb - 1 + 6) + 1)"
                                  : "pYG->Mot.Mvt_Async_Nb < (2 * (System.Nb - 1 + 6) + 1)");
}

void note_Move(T_YG& yg, const T_Mvt_Async& move, bool linked) {
    if (!YG_All.With_Motor || !has_Room(yg, linked)) return; // solenoid guides only move with the carriage
    yg.Mot.Mvt_Async[yg.Mot.Mvt_Async_Nb++] = move;
    has_Room(yg, linked);
}

// An absolute move to a carriage count.
T_Mvt_Async move_To(i32 moment, i32 pos, u16 speed) {
    T_Mvt_Async move;
    move.Syst = moment;
    move.Target = to_Count(pos);
    move.Pos_Needle = pos_Needle(move.Target);
    move.Vel = speed;
    return move;
}

// Speed class, with an offset in half needles: 0..9 and 10..19 speed 1, 20..29 speed 2, from 30 speed 3.
struct T_Speed {
    u16 Vel;
    i32 Offset;
};
static T_Speed speed_Of(i32 code) {
    const auto& speeds = YG_All.Mot;
    if (code < 20) return {speeds.Speed_1, code % 10};
    return code < 30 ? T_Speed{speeds.Speed_2, code - 20} : T_Speed{speeds.Speed_3, code - 30};
}

static T_YG* linked_Guide(const T_YG& yg) { return is_Guide(yg.Linked) ? &YG[yg.Linked] : nullptr; }
static i16 cam_Offset(i32 guide) { return is_Guide(guide) ? get_yg_came_offset_ActCnt(guide) : i16(0); }
static bool is_Weaving_Cam(const T_YG& cam) {
    return cam.Type == GUIDE_WEAVING_CAM || cam.Type == GUIDE_WEAVING_CAM_OLD;
}

static i16 cam_Distance(const T_YG& cam) {
    return cam.Type == GUIDE_POPUP_CAM || is_Weaving_Cam(cam) ? cam_Offset(cam.Linked) : i16(0);
}
void move_Aside(T_YG& yg, i32 moment, i32 pos, u16 speed) {
    T_YG* cam = is_YG_type_with_cam(yg.Type) ? linked_Guide(yg) : nullptr;
    const i32 go = !cam ? moment : moment > 0 ? 11 : -11;
    note_Move(yg, move_To(go, pos, speed));
    if (!cam) return;
    T_Mvt_Async fetch =
        move_To(go - 1, weaving_Counts(*cam, WEAVING_ALONG) - cam_Distance(*cam), YG_All.Mot.Speed_1);
    fetch.Relative = 1;
    note_Move(*cam, fetch, true);
    note_Move(*cam, move_To(go, pos + weaving_Counts(*cam, WEAVING_ALONG), speed), true);
}

static void set_Start_Of_Run(T_YG& yg, i16 pos) {
    yg.Pos_EndOfWork = yg.Pos_Saved = yg.Pos_EndOfWork_Copy = pos;
}

// ---- Stops, moves and offsets

static i16 Stops[YG_MAX][2]; // right and left stop of each guide, in needles of the program

// Needles that are cut out move a guide's stops on the bed. A cam guide keeps its distance to the nearer stop of its
// guide.
i16 guide_Needle(i32 guide, i16 needle) {
    const T_YG& yg = YG[guide];
    if (!is_YG_type_cam(yg.Type) || !is_Guide(yg.Linked)) return Needle_Model_2_Mac(needle);
    const auto [right, left] = Stops[yg.Linked];
    const i16 stop = std::abs(needle - right) < std::abs(needle - left) ? right : left;
    return i16(Needle_Model_2_Mac(stop) + needle - stop);
}

void dir_Stops(const u16* v) {
    if (!is_Guide(v[0])) return;
    T_YG& yg = YG[v[0]];
    const bool one_Side = !YG_All.With_Motor && DEZ_Model_Version() < 720 && is_At_Stop(yg);
    for (const i32 end : {0, 1}) Stops[v[0]][end] = i16(v[1 + end]);
    if (!one_Side || is_Right_Pass()) yg.Pos_First = needle_Pos(guide_Needle(v[0], i16(v[1])));
    if (!one_Side || !is_Right_Pass()) yg.Pos_Last = needle_Pos(guide_Needle(v[0], i16(v[2])));
}

void dir_Stops_Trap_Speed(const u16* v) {
    if (!is_Guide(v[0])) return;
    calc_Pass().pCarSpeed = &Car_Speed.Trap;
    calc_Pass().YG_Trap_Speed[v[0]] = 1;
    if (YG_All.With_Motor && v[3] == 30) YG[v[0]].State = YG_UNKNOWN;
    dir_Stops(v);
}

void dir_Zone(const u16* v) {
    if (!is_Guide(v[0])) return;
    T_YG& yg = YG[v[0]];
    yg.Needle_Sync_First = guide_Needle(v[0], i16(v[1]));
    yg.Needle_Sync_Last = guide_Needle(v[0], i16(v[2]));
    yg.Pos_Sync_First = i16(needle_Pos(yg.Needle_Sync_First) - Cnt.Half_Needle);
    yg.Pos_Sync_Last = i16(needle_Pos(yg.Needle_Sync_Last) + Cnt.Half_Needle);
}

// A guide that still stands beyond its trap at its start comes out of the trap, as with DIR_MOTOR_FROM_TRAP. True
// when that was done.
static bool replace_Dir10_by_Dir33(const u16* v) {
    if (!Work.First_Run || Work.Row_Count >= 2) return false;
    const i32 g = v[0];
    const T_YG& yg = YG[g];
    const i32 pos = pos_actcnt_YG(g), pitch = i16(YarnTrap.Offset_Next_Cnt);
    const bool beyond =
        yg.Right ? pos < Cnt.Pos_First - i16(YarnTrap.Offset_First_R_Cnt) - (yg.Trap.Num - 1) * pitch
                 : pos > Cnt.Pos_Last + i16(YarnTrap.Offset_First_L_Cnt) + (yg.Trap.Num - 129) * pitch;
    if (!beyond) return false;
    const u16 record[4] = {u16(g), 0, g > YG_All.Nb_R ? v[2] : v[1], 0};
    calc_Knit_Dir_33_43(record, DIR_MOTOR_FROM_TRAP);
    return true;
}

// With a cam guide in three steps: the cam guide fetches it, both go, the cam guide takes its distance.
void dir_Start(const u16* v) {
    const i32 g = v[0];
    if (!is_Guide(g) || !YG_All.With_Motor) return; // solenoid guides stay until the carriage takes them
    T_YG& yg = YG[g];
    const bool first_Row = Work.Row_Count == 0, link = v[3] / 100 != 0;
    const i16 start = model_Pos(yg.Right ? v[1] : v[2]);
    T_YG* cam = linked_Guide(yg);

    if (replace_Dir10_by_Dir33(v)) {
        if (!first_Row || is_YG_type_cam(yg.Type)) return;
        set_Start_Of_Run(yg, start);
        if (cam && (yg.Type == GUIDE_WEAVING || yg.Type == GUIDE_POPUP))
            set_Start_Of_Run(*cam, i16(start + (yg.Type == GUIDE_POPUP && link ? 0 : cam_Offset(g))));
        return;
    }
    if (is_YG_type_cam(yg.Type)) return;
    const u16 speed = YG_All.Mot.Vel_Init;
    if (cam) {
        note_Move(*cam, move_To(-12, yg.Pos_EndOfPass + weaving_Counts(*cam, WEAVING_ALONG), speed), true);
        note_Move(
            *cam,
            move_To(-11, model_Pos(cam->Right ? v[1] : v[2]) + weaving_Counts(*cam, WEAVING_ALONG), speed),
            true);
    }
    note_Move(yg, move_To(cam ? -11 : -9, start, speed));
    if (first_Row) set_Start_Of_Run(yg, start);
    if (!cam) return;
    i32 distance = 0;
    if (cam->Type == GUIDE_POPUP_CAM) distance = link ? 0 : cam_Offset(cam->Linked);
    if (cam->Type == GUIDE_WEAVING_CAM_OLD) distance = cam_Offset(cam->Linked);
    if (cam->Type == GUIDE_WEAVING_CAM) // the second article has the same guides on the left
        distance = cam_Offset(cam->Linked -
                              (is_Sample_MultiArticle(Sample.Current) && !cam->Right ? YG_All.Nb_R : 0));
    const T_Mvt_Async last = move_To(-10, start + distance, speed);
    note_Move(*cam, last, true);
    if (first_Row) set_Start_Of_Run(*cam, last.Target);
}

void dir_Move(const u16* v, bool relative) {
    const i32 moment = i16(v[0]) / 100, g = std::abs(i16(v[0]) - 100 * moment);
    if (!is_Guide(g) || !YG_All.With_Motor || !has_Room(YG[g])) return;
    T_YG& yg = YG[g];
    const T_Speed speed = speed_Of(v[3]);
    T_Mvt_Async move;
    move.Vel = speed.Vel;
    if (moment == 0) {
        move.Syst = -9;
    } else if (moment >= 1 && moment <= 8) {
        move.Syst = system_Index(moment);
        if (move.Syst < 0) return;
        const i32 feeding = is_Right_Pass() ? yg.Offset_YarnFeeding_LR : -yg.Offset_YarnFeeding_RL;
        move.Needle_Trig = i16(guide_Needle(g, i16(v[1])) + feeding / 2);
        move.Pos_Trig = needle_Pos(move.Needle_Trig);
    } else if (moment >= 9 && moment <= 12) {
        move.Syst = moment;
    } else if (moment >= 20 && moment <= 22) {
        move.Syst = moment - 32;
    } else {
        return;
    }
    move.Relative = relative;
    move.Pos_Needle = relative ? i16(v[2]) : guide_Needle(g, i16(v[2]));
    i32 target = relative ? move.Pos_Needle * Cnt.Per_Needle : needle_Pos(move.Pos_Needle);
    // The program's move assumes the usual distance between cam guide and guide; in their traps it may be another one.
    const T_YG* carried = relative && is_YG_type_cam(yg.Type) ? linked_Guide(yg) : nullptr;
    if (carried && carried->Pos_EndOfPass == carried->Mot.Pos)
        target += cam_Distance(yg) - (yg.Mot.Pos - carried->Mot.Pos);
    move.Target = to_Count(target + calc_Pass().Dir * speed.Offset * Cnt.Half_Needle);
    note_Move(yg, move);
}

void dir_System_Offset(const u16* v) { // holds for the direction of the pass
    if (!is_Guide(v[0])) return;
    auto& mot = YG[v[0]].Mot;
    T_HalfNeedles_Cnt* offsets = is_Right_Pass() ? mot.Plating_LR : mot.Plating_RL;
    const i32 half_needles = 2 * i16(v[1]);
    for (i32 s = 0; s < System.Nb; s++)
        if (!v[2] || s == system_Index(v[2]))
            offsets[s] = {i16(half_needles), to_Count(half_needles * Cnt.Half_Needle)};
}

void dir_Release(const u16* v) {
    if (!is_Guide(v[0]) || !YG_All.With_Motor || YG[v[0]].Type != GUIDE_WEAVING) return;
    T_YG* cam = linked_Guide(YG[v[0]]);
    if (!cam) return;
    for (T_YG* yg : {&YG[v[0]], cam}) {
        yg->Mot.Release = 1;
        yg->Mot.Release_Rows = v[1];
        yg->Mot.Release_Row = 0;
    }
}

// ---- Traps

enum { CHECK_RIGHT = 1, CHECK_LEFT = 2 };

// The needle where a guide waits before its trap. One that no guide can reach stops the carriage; in programs that the
// machine writes itself, or that don't tell the guide's last row, the guide stays nearer to the fabric.
static i16 waiting_Needle(i32 guide, i32 sides) {
    const i16 needle = Needle_Model_2_Mac(program().YG[guide].Needle_Wait);
    const i32 right = 2 * YarnPick.Offset_R_Cnt / 3 / Cnt.Per_Needle,
              left = 2 * YarnPick.Offset_L_Cnt / 3 / Cnt.Per_Needle;
    if (Package.Synth_Panel || !program().YG[guide].Last_Row)
        return std::clamp<i16>(needle, i16(-right), i16(Mc.NbNeedles + left));
    if ((sides & CHECK_RIGHT && needle + right < 0) || (sides & CHECK_LEFT && needle > Mc.NbNeedles + left)) {
        stop_Carriage();
        manage_Disp_Alarm_Ins_Appl(APPL_GUIDE_WAIT);
    }
    return needle;
}

static void set_Trap_Movement(T_YG& yg, u16 movement) {
    // A guide out of service stays where it is; a solenoid guide needs a trap that the carriage can take it to.
    if (YG_All.With_Motor ? !yg.Enabled : !find_TrapMot(yg.Trap.Num)) return;
    yg.Trap.Mvt = movement;
    my_assert_Abort(movement == TO_CUT || movement == TO_HOLD,
                    "(pYG->Trap.Mvt == (WORD) 1) || (pYG->Trap.Mvt == (WORD) 2)");
}

void dir_To_Trap(const u16* v) {
    if (!is_Guide(v[0])) return;
    T_YG& yg = YG[v[0]];
    const i32 trap = v[3] & 0xFF, left = trap - YarnTrap.Nb_R;
    if (trap && left <= 0)
        yg.Trap.Num = u8(trap);
    else if (trap && my_assert_Abort(left <= YarnTrap.Nb_L, "((int)pYG->Trap.Num) <= YarnTrap.Nb_L"))
        yg.Trap.Num = u8(128 + left);
    if (program().WithComb) {
        if (is_Right_Pass())
            yg.Pos_First = needle_Pos(waiting_Needle(v[0], CHECK_RIGHT));
        else
            yg.Pos_Last = needle_Pos(waiting_Needle(v[0], CHECK_LEFT));
    }
    set_Trap_Movement(yg, v[1]);
}

void dir_From_Trap(const u16* v) {
    if (!is_Guide(v[0])) return;
    T_YG& yg = YG[v[0]];
    yg.Pos_First = model_Pos(v[1]);
    yg.Pos_Last = model_Pos(v[2]);
    yg.Trap.Mvt = 0;
    if (is_At_Stop(yg) && !yg.ToTrap) return;
    i32 i = 0;
    while (i < 4 && YG_Trap[i]) i++;
    if (!my_assert_Abort(i < 4, "i < 4")) return;
    YG_Trap[i] = v[0];
    yg.State = YG_IN_TRAP;
    yg.ToTrap = 0;
    FromTrap_Step = FROM_TRAP_CARRY;
}

void dir_Trap_Action(const u16* v) {
    if (!is_Guide(v[0]) || !machine_has_traps() || v[1] == 3 || v[1] == REQUEST_OPENING) return;
    T_TrapMot* trap = find_TrapMot(YG[v[0]].Trap.Num);
    if (!trap) return;
    trap->Request = v[1];
    trap->Sel_Choice = v[3] == 0;
}

// While guides may not enter their traps, this one goes to its waiting needle first, together with its cam guide.
void dir_Motor_To_Trap(const u16* v) {
    const i32 g = v[0] % 100;
    if (!is_Guide(g) || is_YG_type_cam(YG[g].Type)) return;
    T_YG& yg = YG[g];
    if (!yg_output_possible()) {
        const i16 needle = waiting_Needle(g, CHECK_RIGHT | CHECK_LEFT), pos = needle_Pos(needle);
        move_Aside(yg, 9, pos, speed_Of(v[3]).Vel);
        T_YG* cam = is_YG_type_with_cam(yg.Type) ? linked_Guide(yg) : nullptr;
        if (cam) note_Move(*cam, move_To(12, pos + cam_Distance(*cam), YG_All.Mot.Speed_1), true);
    }
    set_Trap_Movement(yg, v[1]);
}

// A guide that has not gone into its trap yet moves to the needle instead: before the pass when it has waited beside the
// fabric for a trap that it could not enter, else at the end of the pass.
void calc_Knit_Dir_33_43(const u16* v, i32 kind) {
    const i32 g = v[0] % 100;
    if (!is_Guide(g)) return;
    T_YG& yg = YG[g];
    calc_Pass().YG_Out_Trap[g] = 1;
    yg.FromTrap_Mode = u8(v[3] / 100);
    if (is_YG_type_cam(yg.Type)) return;
    const T_Speed speed = speed_Of(v[3] % 100);
    const i16 needle = Needle_Model_2_Mac(i16(v[2]));
    const i16 target = to_Count(needle_Pos(needle) + calc_Pass().Dir * speed.Offset * Cnt.Half_Needle);
    const bool now = kind == DIR_MOTOR_FROM_TRAP_NOW || v[0] < 101;
    if (!yg.Trap.Mvt) {
        yg.FromTrap_Request = now ? 1 : 2;
        yg.FromTrap_Vel = speed.Vel;
        yg.FromTrap_Needle = needle;
        yg.FromTrap_Target = target;
        return;
    }

    T_YG* cam = linked_Guide(yg);
    const bool first_Row = Work.Row_Count == 1;
    const bool before = now && calc_Pass().Trap_Mvt[g];
    const i32 fetch = before ? -12 : 10; // moment of the cam guide's first step
    T_Mvt_Async move = move_To(cam ? fetch + 1 : before ? -9 : 9, target, speed.Vel);
    move.Pos_Needle = needle;
    note_Move(yg, move);
    if (first_Row) set_Start_Of_Run(yg, target);
    yg.Trap.Mvt = 0;
    if (!cam) return;
    const i32 weaving = weaving_Counts(*cam, WEAVING_ALONG);
    note_Move(*cam, move_To(fetch, yg.Pos_EndOfPass + weaving, YG_All.Mot.Speed_1), true);
    note_Move(*cam, move_To(fetch + 1, target + weaving, speed.Vel), true);
    if (cam->Type == GUIDE_POPUP_CAM)
        cam->Pos_EndOfWork = i16(yg.Pos_EndOfWork + (yg.FromTrap_Mode ? 0 : cam_Offset(g)));
    const T_Mvt_Async last = move_To(fetch + 2, target + cam_Offset(cam->Linked), YG_All.Mot.Speed_1);
    note_Move(*cam, last, true);
    cam->Trap.Mvt = 0;
    if (first_Row) set_Start_Of_Run(*cam, last.Target);
}
