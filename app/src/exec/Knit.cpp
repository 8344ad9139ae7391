#include "exec/Knit.h"
#include "Log.h"
#include "comm/Component_Static.h"
#include "comm/HandOver.h"
#include "comm/MT_Generic_Event.h"
#include "comm/MT_Generic_Out.h"
#include "comm/Messages.h"
#include "config/Vocabulary.h"
#include "core/Alarms.h"
#include "devices/Clean.h"
#include "devices/Comb.h"
#include "devices/Greasing.h"
#include "devices/LoadUp.h"
#include "devices/Relay_Z.h"
#include "devices/Sinker.h"
#include "devices/Stitch.h"
#include "devices/SystCams.h"
#include "devices/TakeDown.h"
#include "devices/YarnFeeder.h"
#include "devices/YarnGuides.h"
#include "devices/YarnTraps.h"
#include "exec/CarriageManage.h"
#include "exec/CarriageSecurity.h"
#include "exec/Cut.h"
#include "exec/Executer.h"
#include "exec/KnitDir.h"
#include "exec/PassSel.h"
#include "exec/Placement.h"
#include "exec/Selections.h"
#include "network/Network.h"
#include "program/Cursor.h"
#include "program/Image.h"
#include "program/MDP.h"
#include "records/Adapt.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/YarnDevices.h"
#include "sequences/Sequences.h"
#include <algorithm>

static u8 Continue = 1; // another pass follows, as the last traverse of the program left it

static T_CmdStruct& current_Pass() { return CmdStruct[CmdManage.CALC_CurrentIndex]; }

// Model with transfer selectors and ten cams a system.
static bool is_Transfer_Model() { return Mc.DEZ_Type == 43 || Mc.DEZ_Type == 49; }

// ---- The events that frame a pass

static i16 inch() { return static_cast<i16>(Mc.Gauge * Cnt.Per_Needle); }

static T_CmdEntry* pass_Event(T_CmdEntry** tail, i32 position, T_CmdHandler handler) {
    T_CmdEntry* event = cmd_getEvent_Count(0, CmdManage.CALC_CurrentIndex, Component[CAR_MOT].Mask,
                                           static_cast<u16>(position));
    event->pFn_AnsOK = handler;
    if (*tail) (*tail)->pCmd_Next = event;
    return *tail = event;
}

void calc_Pos_sendNextBuffer(u8, T_CmdEntry** tail) {
    const T_CmdStruct& pass = current_Pass();
    i32 position;
    if (pass.CarPos_R == 32767 || pass.CarPos_L == -32768)
        position = inch() | POS_REVERSAL;
    else if (pass.DirIndexMask)
        position = pass.CarPos_L - System.Centre[0];
    else
        position = pass.CarPos_R + System.Centre[0];
    *tail = nullptr;
    pass_Event(tail, position, send_NextCmdStruct);
}

void calc_EndOfPass(u8 kind, u8 goesOn, T_CmdEntry** tail) {
    T_CmdStruct& pass = current_Pass();
    if (kind == STEP_EMPTY_LEFT || kind == STEP_EMPTY_RIGHT) {
        pass.Racking.NewPos = 0;
        pass.Comb_With = 0;
    }
    calc_CarPos_ForYarnPick();

    const bool toInit = pass.DirIndexMask != 0;
    const i16 end = toInit ? pass.CarPos_R : pass.CarPos_L;
    const bool endKnown = end != (toInit ? 32767 : -32768);
    if (endKnown) {
        const i16 ahead = pass.pCarSpeed ? carriage_anticipation_length(pass.pCarSpeed->Value) : i16(0);
        if (ahead > 0) pass_Event(tail, toInit ? end + ahead : end - ahead, manage_CarDecel_Anticipate);
    }
    T_CmdEntry* last = pass_Event(tail, endKnown ? end : (System.Centre[0] + inch()) | POS_REVERSAL, nullptr);

    bool decelerate;
    if (toInit) {
        const bool pressOff =
            (Sample.Data[Sample.Current].WithComb && Work.PressOff_Next) || NC_is_PressOff_ToBeDone();
        const bool workEnds = !goesOn && (FnCalc != calc_Knit || !pressOff);
        last->pFn_AnsOK = workEnds ? manage_CarDecel_EndOfWork : manage_CarDecel_InitSide;
        decelerate = workEnds || end < Car_Speed.CarDecel_Cnt_R;
    } else {
        last->pFn_AnsOK = manage_CarDecel_OtherSide;
        decelerate = end > Car_Speed.CarDecel_Cnt_L;
    }
    if (!decelerate) return;
    pass_Event(tail, toInit ? Car_Speed.CarDecel_Cnt_R : Car_Speed.CarDecel_Cnt_L, set_CarVel_Decel);
    pass.Decel_Set = 1;
}

void calc_System_Mvt(T_CmdEntry** tail, i32) {
    const bool toInit = current_Pass().DirIndexMask != 0;
    for (i32 i = 0; i < System.Nb; i++) {
        const i32 system = toInit ? System.Nb - 1 - i : i;
        cmd_Stitch(tail, system);
        cmd_SystCams(tail, system);
        cmd_Sinker_mvt(tail, system);
        cmd_brush_mvt(tail, system);
    }
}

// ---- Needle selections

static i32 stock_Capacity() {
    return std::min((Sel_All.NbSelectors + Sel_All.NbSelectors_p) / 2, NB_CMD_SEL);
}

// offset: place of the tag in its system's block. 1 knit, 5 tuck on the front bed; 9 knit, 13 tuck on the
// back.
static void add_Selection(T_CmdStruct& pass, i32 system, i32 offset, u16 value, i32* count) {
    const T_SampleData& program = Sample.Data[Sample.Current];
    const i32 selector =
        8 * system + (offset - 1) / 4 % 2 + (offset >= 9 ? 4 : 0) + (pass.DirIndexMask ? 2 : 0);
    if (!my_assert_Abort(pSelSet && value <= program.Sel.NumMax, "DataTag_Val <= NumMax")) return;
    if (!my_assert_Abort(selector < Sel_All.NbSelectors, "idxSystem < System.Nb")) return;
    const T_SelSet& set = pSelSet[value];
    u16 first = set.First, length = set.NbNeedles;
    if (!length) return;
    if (is_cut_enabled_knitting() == 1) Sel_Model_2_Mac(&first, &length);
    if (!length) return;
    if (!my_assert_Abort(*count < stock_Capacity(), "idxSel < NbSelectors")) return;

    T_CmdSel& sel = pass.pCmdSel[*count];
    T_CmdSystem& s = pass.S[system];
    sel.Sel = value;
    sel.Num = selector;
    sel.First = sel.First_Mac = static_cast<i16>(program.Bed_Offset + first + 1);
    sel.Last = sel.Last_Mac = static_cast<i16>(sel.First + length - 1);
    s.Sel_First = std::min(s.Sel_First, static_cast<u16>(sel.First));
    s.Sel_Last = std::max(s.Sel_Last, static_cast<u16>(sel.Last));

    // The pass reaches as far as the system needs; the bed that racks needs more on one side.
    i16 right = static_cast<i16>(sel.First * Cnt.Per_Needle - Cnt.Half_Needle + System.Align[2 * system] +
                                 Cnt.Offset);
    i16 left = static_cast<i16>(sel.Last * Cnt.Per_Needle + Cnt.Half_Needle + System.Align[2 * system + 1] +
                                Cnt.Offset);
    const bool front = offset < 9;
    if (front == (Racking.Front != 0)) {
        const i32 halfNeedles = front ? pass.Racking.Value - 99 : 99 - pass.Racking.Value;
        const i16 wider = static_cast<i16>(halfNeedles * Cnt.Half_Needle);
        if (wider < 0)
            right = static_cast<i16>(right + wider);
        else
            left = static_cast<i16>(left + wider);
    }
    pass.CarPos_R = std::min(pass.CarPos_R, right);
    pass.CarPos_L = std::max(pass.CarPos_L, left);
    pass.SelPos_R = std::min(pass.SelPos_R, right);
    pass.SelPos_L = std::max(pass.SelPos_L, left);
    sel.First = static_cast<i16>(sel.First + Selector[selector].SelCnt_Shift);
    sel.Last = static_cast<i16>(sel.Last + Selector[selector].SelCnt_Shift);
    ++*count;
}

// ---- Transfer codes

// A transfer takes a selection of the pass over to a transfer selector. Which system does it, and in which
// direction, is fixed for each code; 21 and 23 have a form for either direction.
#define PASS_DIR "CmdStruct[CmdManage.CALC_CurrentIndex].DirIndexMask == (BYTE) "
static const struct T_Transfer {
    u16 Code;
    u8 Direction;
    i32 System;
    u8 Front, Knit; // of the selection it takes
    u8 Selector;
    u8 Replaces; // else it is added
    const char *Wrong_Direction, *Wrong_System;
} TRANSFERS[] = {
    {9, 0, 1, 0, 0, 28, 1, "(idxSystem == 1)&&(" PASS_DIR "0)", "(idxSystem == 1)&&(" PASS_DIR "0)"},
    {10, 0x80, 0, 1, 0, 26, 1, PASS_DIR "0x80", "idxSystem == 0"},
    {20, 0x80, 0, 1, 1, 30, 0, "(idxSystem == 0)&&(" PASS_DIR "0x80)",
     "(idxSystem == 0)&&(" PASS_DIR "0x80)"},
    {21, 0x80, 1, 1, 0, 31, 0, nullptr, "idxSystem == 1"},
    {21, 0, 0, 1, 0, 29, 0, nullptr, "idxSystem == 0"},
    {22, 0, 1, 0, 1, 24, 0, PASS_DIR "0", "idxSystem == 1"},
    {23, 0x80, 1, 0, 0, 27, 0, nullptr, "idxSystem == 1"},
    {23, 0, 0, 0, 0, 25, 0, nullptr, "idxSystem == 0"},
};

static void transfer_Selection(T_CmdStruct& pass, i32 system, u16 code, i32* count) {
    for (const T_Transfer& t : TRANSFERS) {
        if (t.Code != code) continue;
        if (!t.Wrong_Direction && t.Direction != pass.DirIndexMask) continue; // the other form
        if (!my_assert_Abort(t.Direction == pass.DirIndexMask, t.Wrong_Direction)) return;
        if (!my_assert_Abort(t.System == system, t.Wrong_System)) return;
        T_CmdSel copy;
        if (!Get_Selection_Stock(&copy, system, t.Front, t.Direction, t.Knit, t.Selector, !t.Replaces))
            return;
        if (t.Replaces) {
            pass.pCmdSel[Get_Selection_index_Status(system, t.Front, t.Direction, !t.Knit)] = copy;
        } else if (my_assert_Abort(*count < stock_Capacity(), "idxSel < NbSelectors")) {
            pass.pCmdSel[(*count)++] = copy;
        }
        return;
    }
}

static void set_Cams(T_CmdSystem& s, u16 front, u16 back) {
    s.SystCams_F = static_cast<u8>(front);
    s.SystCams_B = static_cast<u8>(back);
}

static void add_Transfer(T_CmdStruct& pass, i32 system, u16 code, i32* count) {
    T_CmdSystem& s = pass.S[system];
    const bool between_9_16 = code >= 9 && code <= 16;
    if (code == 6) {
        s.SystCams_F = 1;
    } else if (code == 7) {
        s.SystCams_B = 1;
    } else if (code == 0) {
        my_assert_Abort(!s.SystCams_F,
                        "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].SystCams_F == (BYTE) 0");
        my_assert_Abort(!s.SystCams_B,
                        "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].SystCams_B == (BYTE) 0");
    } else if (is_Transfer_Model()) {
        set_Cams(s, code, code);
        if (code == 13 || code == 14) {
            T_CmdStitch& stitch = code == 13 ? s.Stitch_F : s.Stitch_B;
            stitch.Set = 1;
            stitch.Value = -200;
        }
        if (between_9_16 || (code >= 20 && code <= 23)) LoadUp.Recalc = 1;
        if (code == 21 || code == 23)
            for (i32 i = 0; i < System.Nb; i++) set_Cams(pass.S[i], code, code);
        transfer_Selection(pass, system, code, count);
    } else if (Mc.DEZ_Type == 45) {
        if (code == 1) {
            set_Cams(s, 1, 2);
        } else if (code == 2) {
            set_Cams(s, 2, 1);
        } else if (code == 3) {
            set_Cams(s, 1, 1);
        } else if (between_9_16) {
            set_Cams(s, code, code);
            LoadUp.Recalc = 1;
        } else {
            LOG_ERROR("Fonction de report non gérée");
            stop_Carriage_Appl_Error();
            manage_Disp_Alarm_Ins_Appl(APPL_PROGRAM);
            abort_Work(0, CmdManage.CALC_CurrentIndex);
        }
    } else {
        set_Cams(s, 1, 1);
    }
    my_assert_Abort(!s.Brush_F, "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].Brush_F == (BYTE) 0");
    my_assert_Abort(!s.Brush_B, "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].Brush_B == (BYTE) 0");
    if (code < 5) s.Brush_F = s.Brush_B = 1;
}

// ---- Tags of the traverse

// Guides that knit with a system: one bit each, the program's guides from `first` to `last`.
static void add_Guides(T_CmdSystem& s, u16 bits, i32 first, i32 last) {
    const auto add = [&](i32 guide) {
        if (!my_assert_Abort(s.YG_Nb < 64, "YG_Nb < 64")) return;
        s.YG_List[s.YG_Nb] = {guide, 0, 0};
        s.YG_Nb++;
    };
    for (i32 number = std::min(YG_All.Nb, last); number >= first; number--) {
        if (!(bits >> (number - first) & 1)) continue;
        const i32 guide = get_yg_model_to_motor(number);
        if (!my_assert_Abort(guide, "mot_id")) continue;
        add(guide);
        if (YG[guide].Linked && motor_is_came_model(YG[guide].Linked)) add(YG[guide].Linked);
    }
}

static void set_Stitch(T_CmdStitch& stitch, u16 value) {
    if (!(stitch.Set && is_Transfer_Model())) {
        stitch.Set = 1;
        stitch.Value = static_cast<i16>(value);
    }
    stitch.Next_Value = Stitch.Offset;
}

constexpr i32 V_IDX_1 = 30, V_IDX_4 = 111, O_REPORT = 26, V_BLOCK = 27; // blocks of tags, one per system

static void read_System_Tag(T_CmdStruct& pass, u8 tag, u16 value, i32* count) {
    if (tag >= V_IDX_4) return;
    const i32 system = (tag - V_IDX_1) / V_BLOCK, offset = (tag - V_IDX_1) % V_BLOCK;
    T_CmdSystem& s = pass.S[system];
    switch (offset) {
    case 0: return add_Guides(s, value, 1, 10);
    case 1:
    case 5:
    case 9:
    case 13: return add_Selection(pass, system, offset, value, count);
    case 17: return set_Stitch(s.Stitch_F, value);
    case 18: return set_Stitch(s.Stitch_B, value);
    case 22:
        if (YG_All.Nb_Motor > 10) add_Guides(s, value, 11, 26);
        return;
    case 23:
        if (YG_All.Nb_Motor > 26) add_Guides(s, value, 27, 32);
        return;
    case O_REPORT: return add_Transfer(pass, system, value, count);
    }
}

// A speed or torque by reference: one of the five standard ones of generated programs, or an entry of the
// program's table. An entry that does not exist leaves the default.
static void refer_Param(T_ModDefParam** param, u16 value, T_ModDefParam* standard) {
    T_ModDefParam* entry =
        standard && value >= 30001 && value <= 30005 ? &standard[value - 30001] : get_MDP_Entry(value);
    if (entry) *param = entry;
}

static void read_Tag(T_CmdStruct& pass, u8 tag, u16 value, i32* count) {
    static const char REFERENCE[] = "(DataTag_Val > 30000) && (DataTag_Val <= 35536)";
    const bool reference = value > 30000 && value <= 35536;
    switch (tag) {
    case 5:
        if (my_assert_Abort(reference, REFERENCE))
            refer_Param(&pass.pCarSpeed, value, Adapt.Std_Params.Speed);
        return;
    case 7: pass.Racking.Value = value; return;
    case 13:
        if (value == 65535) {
            pass.pTkDw_Up = nullptr;
            pass.TkDw_Open = 1;
        } else {
            refer_Param(&pass.pTkDw_Up, value, Adapt.Std_Params.TkDw);
        }
        return;
    case 14:
        if (my_assert_Abort(reference, REFERENCE)) refer_Param(&pass.pTkDw_Low, value, nullptr);
        return;
    case 15: pass.Racking.Correction = static_cast<i16>(value); return;
    case 140: LoadUp.Recalc = 1; return;
    case 143:
        pass.Racking.Overshoot = static_cast<i16>(static_cast<i16>(value) * Racking.Steps_HalfNeedle / 16);
        return;
    case 10:
    case 11:
    case 17:
    case 19:
    case 20:
    case 23:
    case 25:
    case 26:
    case 27:
    case 28:
    case 29:
    case 138:
    case 139:
    case 142:
    case 144: return;
    }
    if (my_assert_Abort(tag >= V_IDX_1 && tag <= V_IDX_4 + O_REPORT,
                        "(DataTag >= (BYTE) V_IDX_1) && (DataTag <= (BYTE) (V_IDX_4 + O_REPORT))"))
        read_System_Tag(pass, tag, value, count);
}

static void read_Tags(T_CmdStruct& pass, i32* count) {
    T_Step step;
    if (!my_assert_Abort(read_Step(Work.Level[Work.CurrentLevel].Step_Pos, &step) == 1, "Step_Pos")) return;
    i32 position = step.Pos + 5;
    u8 tag;
    u16 value;
    while (next_Triple(step, &position, &tag, &value)) read_Tag(pass, tag, value, count);
}

static void set_Default_Params(T_CmdStruct& pass) {
    if ((Package.Synth_Panel || Package.Batch) && Sample.Current == Package.Nb + 1) {
        pass.pTkDw_Low = &TkDw_Low.Torque;
        pass.pComb = &Comb.Torque;
        pass.pCarSpeed = &Adapt.Std_Params.Speed[0];
        pass.pTkDw_Up = &Adapt.Std_Params.TkDw[0];
        return;
    }
    const T_SampleData &program = Sample.Data[Sample.Current], &common = Sample.Data[0];
    const auto choose = [&](T_ModDefParam** param, T_ModDefParam* T_SampleData::*field) {
        if (program.*field)
            *param = program.*field;
        else if (common.*field)
            *param = common.*field;
    };
    pass.pCarSpeed = &Car_Speed.Standard;
    choose(&pass.pCarSpeed, &T_SampleData::Param_Speed_3);
    choose(&pass.pTkDw_Up, &T_SampleData::Param_TkDw_Up);
    choose(&pass.pTkDw_Low, &T_SampleData::Param_TkDw_Low);
    choose(&pass.pComb, &T_SampleData::Param_Comb);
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
    abort_Work(0, CmdManage.CALC_CurrentIndex);
}

// ---- Guides on their way out of the traps

static i32 next_Trap_Guide(i32 i) { return i < 4 ? YG_Trap[i] : 0; }

// The guides of the inserted passes go out with this pass.
static void finish_FromTrap(T_CmdStruct& pass) {
    FromTrap_Step = 0;
    pass.pCarSpeed = &Car_Speed.Trap;
    for (i32 i = 0; const i32 guide = next_Trap_Guide(i); i++) {
        pass.YG_Trap_Speed[guide] = 1;
        pass.YG_Out_Trap[guide] = 1;
        i32 trap = YG[guide].Trap.Num;
        if (trap > 128) trap = YarnTrap.Nb_R + trap - 128;
        if (trap <= YarnTrap.Nb_R + YarnTrap.Nb_L && YarnTrap.TrapMot) YarnTrap.TrapMot[trap].State = 4;
        YG_Trap[i] = 0;
    }
}

// The picker behind the last trap sucks the yarn ends away.
static void add_YarnPick(T_CmdStruct& pass, i32 system, i32 trap, T_CmdEntry** tail) {
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    const auto add = [&](T_CmdEntry* cmd) {
        if (*tail) (*tail)->pCmd_Next = cmd;
        return *tail = cmd;
    };
    const u64 suction = Component[YARN_VAC_R].Mask;
    add(cmd_setOut(0, buffer, suction, ANSWER_WANTED, YARN_VAC_R, static_cast<u16>(inch() | POS_REVERSAL), 1,
                   0))
        ->pFn_AnsOK = manage_YarnPick_On;

    const bool right = pass.DirIndexMask && component_exists(YPICK_MOT_R_H1);
    const i16 first = static_cast<i16>(right ? YarnTrap.Offset_First_R_Cnt : YarnTrap.Offset_First_L_Cnt);
    const i16 next = static_cast<i16>(YarnTrap.Offset_Next_Cnt);
    const i16 position = static_cast<i16>(right ? Cnt.Pos_First - first + (trap - 1) * next
                                                : Cnt.Pos_Last + first + (trap - 129) * next);
    const u16 motor = right ? YPICK_MOT_R_H1 : YPICK_MOT_L_H1;
    T_CmdEntry* pick = add(cmd_Init_Mot(0, buffer, Component[motor].Mask, ANSWER_WANTED, motor,
                                        static_cast<u16>(System.Centre[system] + position), 1));
    pick->pFn_AnsErr = manage_Alarm_YarnPick;

    const u16 model = Mc.DEZ_Type;
    if ((model >= 39 && model <= 41) || model == 47 || model == 48) {
        pick->pCmd_AnsOK = cmd_setOut(0, buffer, suction, 0, YARN_VAC_R, POS_NOW, 0, 0);
        return;
    }
    const i16 align = System.Align[2 * system + (right ? 0 : 1)];
    add(cmd_setOut(0, buffer, suction, ANSWER_WANTED, YARN_VAC_R, static_cast<u16>(align + position), 0, 0))
        ->pFn_AnsOK = manage_YarnPick_Off;
}

// The traps let the yarns go under the carriage: neighbouring traps in one stretch.
static void finish_FromTrap_Sel(T_CmdStruct& pass, T_CmdEntry** tail) {
    FromTrap_Step = 0;
    const i32 system = pass.DirIndexMask ? System.Nb - 1 : 0;
    const auto select = [&](i32 guide, u8 on) {
        cmd_Sel_YarnTrap(0, CmdManage.CALC_CurrentIndex, tail, system, 0, YG[guide].Trap.Num, on);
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

static bool is_Guide_At_Stop() { // a guide was left beside the fabric
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (YG[i].State == 3 || YG[i].State == 4) return true;
    return false;
}

static void start_PressOff() {
    set_Param_PressOff();
    FnCalc = calc_PressOff;
    Continue = 1;
}

// The guides are in their traps: does the program end here, or does a press-off follow?
static i32 end_After_ToTrap() {
    std::fill(std::begin(YG_Trap), std::end(YG_Trap), u16(0));
    const bool pressOffAsked = NC_is_PressOff_ToBeDone();
    if (Continue || (!Sample.Data[Sample.Current].WithComb && !pressOffAsked)) return Continue;
    if (Work.PressOn) return 0;
    if (!is_Guide_At_Stop() || pressOffAsked) {
        Work.PressOff_Next = 1;
        start_PressOff();
    } else {
        Work.Stop.fetch_or(STOP_PIECE);
        Work.PressOff_Next = 0;
    }
    return Continue;
}

// ---- Snapshots for the saved panel and the run screen

static void note_Before(T_CmdStruct& pass) {
    const i32 level = Work.CurrentLevel;
    for (i32 i = 0; i < 2; i++) {
        const i32 above = level - 1 - i;
        if (above < 0) {
            pass.Repeats[i] = {};
        } else {
            const T_Level& cycle = Work.Level[above];
            pass.Repeats[i] = {cycle.Repeat_Done, cycle.Call_Seq, cycle.Repeat_Nb};
        }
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

static void note_After(T_CmdStruct& pass) {
    pass.Trap_Steps[2] = FromTrap_Step;
    pass.Trap_Steps[3] = ToTrap_Step;
    for (i32 i = 1; i <= YG_All.Nb; i++) pass.YG_Copy[i] = YG[i];
    pass.LoadUp = LoadUp.Range;
    pass.Row_Count = Work.Row_Count;
    pass.Row_Index = Work.Row_Index;
    for (i32 i = 1; i <= YarnTrap.Nb_R + YarnTrap.Nb_L && i < 33; i++)
        pass.Trap[i] = {static_cast<i16>(YarnTrap.TrapMot[i].Request), YarnTrap.TrapMot[i].Sel_Choice};
}

// ---- One pass

static void calc_Devices(T_CmdStruct& pass, u8 kind, T_CmdEntry** tail) {
    const bool toInit = pass.DirIndexMask != 0;
    const bool unitAhead = toInit ? is_YT_Mot_R() : is_YT_Mot_L(); // a motorised trap unit on the far side
    if (yg_output_possible() && !unitAhead) ToTrap_Step = calc_YG_ToTrap(1, Continue, &ToTrap_Side);
    calc_YG_BackToTrap();
    if (YG_All.With_Motor) {
        calc_YG_Mot_FromTrap(ToTrap_Step, ToTrap_Side);
        calc_YarnTrap_State_2_Open();
    }
    calc_TakeDown_Up_2(tail);
    calc_TakeDown_Low(tail);
    cmd_Move_YG(tail);
    if (yg_output_possible() && unitAhead) {
        const i32 step = calc_YG_ToTrap(7, Continue, &ToTrap_Side);
        if (step != 7) ToTrap_Step = step;
    }
    calc_YG_Trap_Sel(tail);
    reset_YT_action();
    if (FromTrap_Step == 4)
        finish_FromTrap(pass);
    else if (FromTrap_Step == 5)
        finish_FromTrap_Sel(pass, tail);

    calc_CheckRacking(tail);
    calc_Intarsia_Blow(tail);
    calc_Intro_With_Sinker();
    calc_Clean(tail);
    calc_System_Mvt(tail, 0);
    calc_Relay_Z(tail);
    calc_Greasing(tail);
    calc_YarnFeeder(tail);
    switch (Comb.Type) {
    case 1:
        if (Comb.Mvt == 2) calc_Comb_Mvt(tail);
        break;
    case 2: calc_Comb_Mvt_V2(); break;
    case 3: calc_Comb_Mvt_V3(); break;
    case 4: calc_Comb_Mvt_V4(); break;
    }
    if (YG_All.Enable && LoadUp.Enable) calc_LoadUp(kind, tail);
}

i32 calc_Knit() {
    T_CmdStruct& pass = current_Pass();
    T_CmdEntry* tail = nullptr;
    if (Work.First_Run) {
        Continue = 1;
        FromTrap_Step = ToTrap_Step = 0;
        std::fill(std::begin(YG_Trap), std::end(YG_Trap), u16(0));
    }
    note_Before(pass);
    if (Work.Stop & STOP_NOW) return ToTrap_Step ? 1 : Continue;

    // Inserted passes; the program's cursor stays.
    if (!YG_All.With_Motor && FromTrap_Step >= 1 && FromTrap_Step <= 3) {
        FromTrap_Step = calc_YG_Out_FromTrap(FromTrap_Step, YG_Trap);
        return 1;
    }
    if (ToTrap_Step >= 2 && ToTrap_Step <= 7) {
        i32 sides = 0;
        ToTrap_Step = calc_YG_ToTrap(ToTrap_Step, Continue, &sides);
        return ToTrap_Step ? 1 : end_After_ToTrap();
    }

    const u8 kind = Work.Level[Work.CurrentLevel].Kind;
    check_Kind(kind, pass.Dir);
    pass.Kind = kind;
    set_Default_Params(pass);
    i32 selections = 0;
    read_Tags(pass, &selections);
    Read_DEZ_Next_Stitch_Value();
    Calc_Knit_Dir(&selections);
    if (!YG_All.With_Motor &&
        FromTrap_Step == 1) { // asked for by this traverse, which comes again afterwards
        FromTrap_Step = calc_YG_Out_FromTrap(1, YG_Trap);
        return 1;
    }
    pass.PassNum = static_cast<u32>(++Work.Nb_Pass);

    calc_Pos_sendNextBuffer(kind, &tail);
    calc_Devices(pass, kind, &tail);
    note_After(pass);

    Continue = static_cast<u8>(get_Next_Traverse());
    const bool comb = Sample.Data[Sample.Current].WithComb != 0;
    if (!Continue && !ToTrap_Step && comb) {
        if (is_Guide_At_Stop()) {
            Work.Stop.fetch_or(STOP_PIECE);
            Work.PressOff_Next = 0;
        } else {
            Work.PressOff_Next = !Work.PressOn;
        }
    }
    calc_EndOfPass(kind, ToTrap_Step ? 1 : Continue, &tail);
    if (!pass.DirIndexMask) Continue = 1; // the program ends on the init side only
    if (!Continue && !ToTrap_Step && ((comb && Work.PressOff_Next) || NC_is_PressOff_ToBeDone()))
        start_PressOff();
    return ToTrap_Step ? 1 : Continue;
}
