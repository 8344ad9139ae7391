#include "exec/Knit.h"
#include "Log.h"
#include "carriage/CarriageManage.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/HandOver.h"
#include "carriage/Restart.h"
#include "comm/MT_Generic_Out.h"
#include "comm/Messages.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Clean.h"
#include "devices/Device.h"
#include "devices/Greasing.h"
#include "devices/Relay_Z.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/PassSel.h"
#include "devices/knitting/Selections.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/Stitch.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/Brushes.h"
#include "devices/yarn/IntarsiaBlow.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/Executer.h"
#include "exec/KnitDir.h"
#include "exec/TrapSelection.h"
#include "exec/sequences/Sequences.h"
#include "network/Network.h"
#include "program/Cursor.h"
#include "program/Image.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Sides.h"
#include "records/Trouble.h"
#include "records/YarnDevices.h"
#include <algorithm>

static u8 Continue = 1; // 0 after the program's last step: no further pass follows
// Guides on their way into their traps.
static i32 ToTrap_Step = TO_TRAP_NONE; // T_ToTrapStep
static i32 ToTrap_Side = 0;            // sides of these traps, a mask of 1 right, 2 left

// ---- The events that frame a pass

void calc_Pos_sendNextBuffer(T_CmdEntry** tail) {
    const T_CmdStruct& pass = calc_Pass();
    const bool right = pass.Dir == RIGHT;
    const i32 start = right ? pass.CarPos_L : pass.CarPos_R, end = right ? pass.CarPos_R : pass.CarPos_L;
    // Beyond the end of the pass the carriage would have to run on to this place. Stopped on the way, it could not be
    // started again. So in a short pass, or when start or end isn't known, the place is soon after the reversal.
    const i32 place = start + pass.Dir * System.Centre[0];
    *tail = nullptr;
    append_Event(tail, is_Past(pass.Dir, place, end) ? after_Reversal(cnt_per_Inch()) : place,
                 send_NextCmdStruct);
}

void calc_EndOfPass(u8 kind, u8 goesOn, T_CmdEntry** tail) {
    T_CmdStruct& pass = calc_Pass();
    if (kind == STEP_EMPTY_LEFT || kind == STEP_EMPTY_RIGHT) {
        pass.Racking.NewPos = 0;
        pass.Comb_With = 0;
    }
    calc_CarPos_ForYarnPick();

    const bool toInit = pass.DirIndexMask != 0;
    const i16 end = toInit ? pass.CarPos_R : pass.CarPos_L;
    const bool endKnown = end != (toInit ? NO_POS_R : NO_POS_L);
    if (endKnown) {
        const i16 ahead = pass.pCarSpeed ? carriage_anticipation_length(pass.pCarSpeed->Value) : i16(0);
        if (ahead > 0) append_Event(tail, toInit ? end + ahead : end - ahead, manage_CarDecel_Anticipate);
    }
    T_CmdEntry* last =
        append_Event(tail, endKnown ? end : after_Reversal(System.Centre[0] + cnt_per_Inch()), nullptr);

    bool decelerate;
    if (toInit) {
        last->pFn_AnsOK = goesOn ? manage_CarDecel_InitSide : manage_CarDecel_EndOfWork;
        decelerate = !goesOn || end < Car_Speed.CarDecel_Cnt_R;
    } else {
        last->pFn_AnsOK = manage_CarDecel_OtherSide;
        decelerate = end > Car_Speed.CarDecel_Cnt_L;
    }
    append_TravelStop(tail);
    if (!decelerate) return;
    append_Event(tail, toInit ? Car_Speed.CarDecel_Cnt_R : Car_Speed.CarDecel_Cnt_L, set_CarVel_Decel);
    pass.Decel_Set = 1;
}

void calc_System_Mvt(T_CmdEntry** tail) {
    const bool toInit = calc_Pass().DirIndexMask != 0;
    for (i32 i = 0; i < System.Nb; i++) {
        const i32 system = toInit ? System.Nb - 1 - i : i;
        cmd_Stitch(tail, system);
        cmd_SystCams(tail, system);
        cmd_Sinker_mvt(tail, system);
        cmd_brush_mvt(tail, system);
    }
}

static void check_Kind(u8 kind, i32 dir) {
    i32 problem = 0;
    if (!is_Pass_Step(kind))
        problem = 1;
    else if ((kind == STEP_LEFT || kind == STEP_EMPTY_LEFT) && dir != 1)
        problem = 2;
    else if ((kind == STEP_RIGHT || kind == STEP_EMPTY_RIGHT) && dir != -1)
        problem = 3;
    if (!problem) return;
    LOG_ERROR("Work.Level%i = %u", problem, kind);
    stop_Carriage_Appl_Error();
    manage_Disp_Alarm_Ins_Appl(APPL_PASS);
    abort_Work();
}

// ---- Guides on their way out of the traps

static i32 next_Trap_Guide(i32 i) { return i < 4 ? YG_Trap[i] : 0; }

// The guides that the inserted passes have taken out of their traps now come with the regular pass.
static void finish_FromTrap(T_CmdStruct& pass) {
    FromTrap_Step = FROM_TRAP_NONE;
    pass.pCarSpeed = &Car_Speed.Trap;
    for (i32 i = 0; const i32 guide = next_Trap_Guide(i); i++) {
        pass.YG_Trap_Speed[guide] = 1;
        pass.YG_Out_Trap[guide] = 1;
        if (T_TrapMot* trap = find_TrapMot(YG[guide].Trap.Num)) trap->State = TRAP_TO_OPEN;
        YG_Trap[i] = 0;
    }
}

// The picker behind the last trap sucks the yarn ends away.
static void add_YarnPick(T_CmdStruct& pass, i32 system, i32 trap, T_CmdEntry** tail) {
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    append_Out(tail, YARN_VAC_R, after_Reversal(cnt_per_Inch()), 1, manage_YarnPick_On);

    const bool right = pass.DirIndexMask && component_exists(YPICK_MOT_R_H1);
    const i16 first = static_cast<i16>(right ? YarnTrap.Offset_First_R_Cnt : YarnTrap.Offset_First_L_Cnt);
    const i16 next = static_cast<i16>(YarnTrap.Offset_Next_Cnt);
    const i16 position = static_cast<i16>(right ? Cnt.Pos_First - first + (trap - 1) * next
                                                : Cnt.Pos_Last + first + (trap - 129) * next);
    const u16 motor = right ? YPICK_MOT_R_H1 : YPICK_MOT_L_H1;
    T_CmdEntry* pick = append_Cmd(tail, home_YarnPick(motor, System.Centre[system] + position));

    if (has_Wide_Carriage()) {
        after(pick, cmd_Out(buffer, YARN_VAC_R, 0));
        return;
    }
    const i16 align = System.Align[2 * system + (right ? 0 : 1)];
    append_Out(tail, YARN_VAC_R, static_cast<u16>(align + position), 0, manage_YarnPick_Off);
}

// The selectors of the carriage open the traps in passing, so that they release the yarns: neighbouring traps in one
// stretch.
static void finish_FromTrap_Sel(T_CmdStruct& pass, T_CmdEntry** tail) {
    FromTrap_Step = FROM_TRAP_NONE;
    const i32 system = pass.DirIndexMask ? System.Nb - 1 : 0;
    const auto select = [&](i32 guide, u8 on) {
        cmd_Sel_YarnTrap(CmdManage.CALC_CurrentIndex, tail, system, 0, YG[guide].Trap.Num, on);
    };
    i32 guide = YG_Trap[0];
    if (!guide) return;
    select(guide, 1);
    for (i32 i = 1; const i32 next = next_Trap_Guide(i); i++) {
        if (next != guide + 1) {
            select(guide, 0);
            select(next, 1);
        }
        guide = next;
    }
    select(guide, 0);
    enable_cmd_brushes(tail);
    if ((component_exists(YPICK_MOT_R_H1) || component_exists(YPICK_MOT_L_H1)) && YarnPick.Enable)
        add_YarnPick(pass, system, YG[guide].Trap.Num, tail);
    std::fill(std::begin(YG_Trap), std::end(YG_Trap), u16(0));
}

// ---- End of the program

// A guide of the program stands beside the fabric. The others may still have the state of an earlier program.
static bool is_Guide_At_Stop() {
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (current_Sample().YG[i].Used && is_At_Stop(YG[i])) return true;
    return false;
}

bool settle_ProgramEnd() {
    if (Work.PressOn) return false;
    if (NC_is_PressOff_ToBeDone()) return true;
    if (!current_Sample().WithComb) return false;
    Work.Comb_Holds = is_Guide_At_Stop();
    if (Work.Comb_Holds) Work.Stop.fetch_or(STOP_PIECE);
    return !Work.Comb_Holds;
}

static void start_PressOff() {
    set_Param_PressOff();
    FnCalc = calc_PressOff;
    Continue = 1;
}

// The guides are in their traps: does the program end here, or does a press-off follow?
static i32 end_After_ToTrap() {
    std::fill(std::begin(YG_Trap), std::end(YG_Trap), u16(0));
    if (!Continue && settle_ProgramEnd()) start_PressOff();
    return Continue;
}

// A piece that the operator has given up may end with this pass: to the init side, no guide on its way from or to a
// trap, the comb at home.
static bool can_Give_Up(const T_CmdStruct& pass) {
    return get_Stop_And_Restart_Node_Absorbed() && Work.Sample && !Package.Synth_Panel && pass.DirIndexMask &&
           FromTrap_Step == FROM_TRAP_NONE && ToTrap_Step == TO_TRAP_NONE &&
           (!current_Sample().WithComb || Comb.State == 0);
}

// Ends the piece here. Fabric and guides stay where they are: the automatic start that follows takes care of them.
static i32 give_Up(u8 kind, T_CmdEntry** tail) {
    set_Stop_And_Restart(1);
    Continue = 0;
    calc_EndOfPass(kind, 0, tail);
    return 0;
}

// ---- Snapshots for the saved panel and the run screen

static void note_Before(T_CmdStruct& pass) {
    const i32 level = Work.CurrentLevel;
    for (i32 i = 0; i < 2; i++) {
        const i32 above = level - 1 - i;
        pass.Repeats[i] = above < 0 ? T_Repeat() : Work.Level[above];
    }
    pass.Seq_Num = Work.Level[level].Seq_Num;
    std::copy(std::begin(Work.Level), std::end(Work.Level), pass.Level);
    pass.CurrentLevel = level;
    pass.Trap_Steps[0] = FromTrap_Step;
    pass.Trap_Steps[1] = ToTrap_Step;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        pass.Trap_Word[i] = YG[i].FromTrap_Request;
        pass.Trap_Mvt[i] = YG[i].Trap.Mvt;
    }
}

static void note_Steps(T_CmdStruct& pass) {
    pass.Trap_Steps[2] = FromTrap_Step;
    pass.Trap_Steps[3] = ToTrap_Step;
}
static void note_Traps(T_CmdStruct& pass) {
    for (i32 i = 1; i <= YarnTrap.Nb_R + YarnTrap.Nb_L && i < 33; i++)
        pass.Trap[i] = {static_cast<i16>(YarnTrap.TrapMot[i].Request), YarnTrap.TrapMot[i].Sel_Choice};
}
static void note_After(T_CmdStruct& pass) {
    note_Steps(pass);
    pass.LoadUp = LoadUp.Range;
    pass.Row_Count = Work.Row_Count;
    pass.Row_Index = Work.Row_Index;
}

// ---- One pass

static void calc_Devices(T_CmdStruct& pass, u8 kind, T_CmdEntry** tail) {
    for (i32 i = 1; i <= YG_All.Nb; i++)
        pass.Trap_Mvt[i] |= YG[i].Trap.Mvt; // a trap unit takes them in during this pass
    const bool toInit = pass.DirIndexMask != 0;
    const bool unitAhead = toInit ? is_YT_Mot_R() : is_YT_Mot_L(); // a motorised trap unit on the far side
    if (yg_output_possible() && !unitAhead)
        ToTrap_Step = calc_YG_ToTrap(TO_TRAP_CHOOSE, Continue, &ToTrap_Side);
    calc_YG_BackToTrap();
    if (YG_All.With_Motor) {
        calc_YG_Mot_FromTrap(ToTrap_Step, ToTrap_Side);
        calc_YarnTrap_State_2_Open();
    }
    calc_TakeDown_Up_2(tail);
    cmd_Move_YG(tail);
    if (yg_output_possible()) { // guides that a trap unit takes in, and those without a trap
        i32 sides = 0;
        const i32 step = calc_YG_ToTrap(TO_TRAP_UNIT, Continue, &sides);
        if (step != TO_TRAP_UNIT) ToTrap_Step = step;
    }
    // A trap unit works while the carriage turns. If the run ends on battery there, its orders are still to be done.
    if (unitAhead) note_Traps(pass);
    calc_YG_Trap_Sel(tail);
    if (!unitAhead) note_Traps(pass);
    reset_YT_action();
    if (FromTrap_Step == FROM_TRAP_FINISH)
        finish_FromTrap(pass);
    else if (FromTrap_Step == FROM_TRAP_SELECT)
        finish_FromTrap_Sel(pass, tail);

    calc_CheckRacking(tail);
    calc_Intarsia_Blow(tail);
    calc_Intro_With_Sinker();
    calc_Clean(tail);
    calc_System_Mvt(tail);
    calc_Relay_Z(tail);
    calc_Greasing(tail);
    calc_YarnFeeder(tail);
    calc_Comb_Mvt(tail);
    if (YG_All.Enable) calc_LoadUp(kind, tail);
}

i32 calc_Knit() {
    T_CmdStruct& pass = calc_Pass();
    T_CmdEntry* tail = nullptr;
    if (Work.First_Run) {
        Continue = 1;
        FromTrap_Step = FROM_TRAP_NONE;
        ToTrap_Step = TO_TRAP_NONE;
        std::fill(std::begin(YG_Trap), std::end(YG_Trap), u16(0));
    }
    note_Before(pass);
    if (Work.Stop & STOP_NOW) return ToTrap_Step ? 1 : Continue;

    // Inserted passes; the program's cursor stays.
    if (!YG_All.With_Motor && FromTrap_Step >= FROM_TRAP_CARRY && FromTrap_Step <= FROM_TRAP_BACK) {
        FromTrap_Step = calc_YG_Out_FromTrap(FromTrap_Step, YG_Trap);
        note_Steps(pass);
        return 1;
    }
    if (ToTrap_Step >= TO_TRAP_APPROACH && ToTrap_Step <= TO_TRAP_UNIT) {
        i32 sides = 0;
        ToTrap_Step = calc_YG_ToTrap(ToTrap_Step, Continue, &sides);
        note_Steps(pass);
        return ToTrap_Step ? 1 : end_After_ToTrap();
    }

    const u8 kind = Work.Level[Work.CurrentLevel].Kind;
    check_Kind(kind, pass.Dir);
    pass.Kind = kind;
    set_Default_Params(pass);
    read_Tags(pass);
    Read_DEZ_Next_Stitch_Value();
    const u16 row = Work.Row_Count;
    const i32 row_Index = Work.Row_Index;
    Calc_Knit_Dir();
    if (!YG_All.With_Motor && FromTrap_Step == FROM_TRAP_CARRY) {
        begin_Buffer(); // inserted passes come first; then this step is read again
        Work.Row_Count = row;
        Work.Row_Index = row_Index;
        FromTrap_Step = calc_YG_Out_FromTrap(FROM_TRAP_CARRY, YG_Trap);
        note_Steps(pass);
        return 1;
    }
    pass.PassNum = static_cast<u32>(++Work.Nb_Pass);

    calc_Pos_sendNextBuffer(&tail);
    calc_Devices(pass, kind, &tail);
    note_After(pass);

    Continue = static_cast<u8>(get_Next_Traverse());
    if (can_Give_Up(pass)) return give_Up(kind, &tail);
    if (!Continue && !ToTrap_Step && pass.Dir < 0 && yg_output_possible() && wait_For_Traps()) {
        ToTrap_Step = TO_TRAP_LAST;
        note_Steps(pass);
    }
    const bool pressOff = !Continue && !ToTrap_Step && settle_ProgramEnd();
    calc_EndOfPass(kind, Continue || ToTrap_Step || pressOff, &tail);
    if (!pass.DirIndexMask)
        Continue = 1; // the program ends on the init side only
    else if (pressOff)
        start_PressOff();
    return ToTrap_Step ? 1 : Continue;
}
