// What the tags of a step say: which needles each system selects, its cams, stitches and guides, and the
// speeds, torques and racking of the pass.
#include "Log.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/Rack.h"
#include "devices/knitting/PassSel.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/Executer.h"
#include "exec/Knit.h"
#include "program/Cut.h"
#include "program/Guides.h"
#include "program/Image.h"
#include "program/MDP.h"
#include "program/Placement.h"
#include "records/Adapt.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Trouble.h"
#include <algorithm>

// ---- Needle selections

// The next free place among the selections of the pass; null, and the work ends, when there is none.
static T_CmdSel* new_Selection(T_CmdStruct& pass) {
    // A place is free while its Sel is -1, and it stays free until the caller writes Sel. Two
    // calls without a write between them would return the same place.
    const i32 capacity = std::min((Sel_All.NbSelectors + Sel_All.NbSelectors_p) / 2, NB_CMD_SEL);
    i32 i = 0;
    while (i < capacity && pass.pCmdSel[i].Sel != -1) i++;
    return my_assert_Abort(i < capacity, "idxSel < NbSelectors") ? &pass.pCmdSel[i] : nullptr;
}

// The pass reaches as far as the system needs for the selection; the bed that racks needs more on one side.
static void widen_Pass(T_CmdStruct& pass, i32 system, const T_CmdSel& sel, bool front) {
    // Positions grow from right to left, so the lowest needle gives the right edge and the highest
    // one the left edge, each half a needle beyond the needle's centre. The system's own two
    // alignments are added, one for each side.
    i16 right = static_cast<i16>(sel.First_Mac * Cnt.Per_Needle - Cnt.Half_Needle + System.Align[2 * system] +
                                 Cnt.Offset);
    i16 left = static_cast<i16>(sel.Last_Mac * Cnt.Per_Needle + Cnt.Half_Needle +
                                System.Align[2 * system + 1] + Cnt.Offset);
    // Uses the racking that the pass holds at this moment, so the value must be set before the
    // needles are selected. At 102 the front bed gives 3 half needles, which move the left edge
    // out; the back bed gives -3, which move the right edge out. At 99 nothing is added.
    if (front == (Racking.Front != 0)) {
        const i32 halfNeedles = front ? pass.Racking.Value - 99 : 99 - pass.Racking.Value;
        const i16 wider = static_cast<i16>(halfNeedles * Cnt.Half_Needle);
        i16& side = wider < 0 ? right : left;
        side = static_cast<i16>(side + wider);
    }
    // The edges only ever move outwards, so the pass ends up covering what all its systems need,
    // in whatever order their selections come.
    pass.CarPos_R = std::min(pass.CarPos_R, right);
    pass.CarPos_L = std::max(pass.CarPos_L, left);
    pass.SelPos_R = std::min(pass.SelPos_R, right);
    pass.SelPos_L = std::max(pass.SelPos_L, left);
}

// Records one selection for a selector of the system and widens both the system's needle range and
// the travel of the pass. first and last are needles of the machine, both included, with the bed
// offset already added.
void select_Needles(T_CmdStruct& pass, i32 system, bool front, bool tuck, i32 set, i32 first, i32 last) {
    const i32 selector = selector_Of(system, front, pass.DirIndexMask, tuck);
    if (!my_assert_Abort(selector < Sel_All.NbSelectors, "idxSystem < System.Nb")) return;
    T_CmdSel* sel = new_Selection(pass);
    if (!sel) return;
    // Writing the set number is what takes the place; until then new_Selection would hand it out
    // again.
    sel->Sel = set;
    sel->Num = selector;
    sel->First_Mac = static_cast<i16>(first);
    sel->Last_Mac = static_cast<i16>(last);
    // The same range is kept twice: First_Mac and Last_Mac in needles of the machine, for the
    // travel, and First and Last shifted by the count that belongs to this selector.
    sel->First = static_cast<i16>(first + Selector[selector].SelCnt_Shift);
    sel->Last = static_cast<i16>(last + Selector[selector].SelCnt_Shift);
    T_CmdSystem& s = pass.S[system];
    // Selections of one system merge into one range without gaps: 10 to 50 followed by 70 to 80
    // gives 10 to 80.
    s.Sel_First = std::min(s.Sel_First, static_cast<u16>(first));
    s.Sel_Last = std::max(s.Sel_Last, static_cast<u16>(last));
    widen_Pass(pass, system, *sel, front);
}

static void add_Selection(T_CmdStruct& pass, i32 system, bool front, bool tuck, u16 value) {
    const T_SampleData& program = Sample.Data[Sample.Current];
    // The number comes from the program and is used as an index, so it is checked against the
    // highest set of the current program first.
    if (!my_assert_Abort(pSelSet && value <= program.Sel.NumMax, "DataTag_Val <= NumMax")) return;
    const T_SelSet& set = pSelSet[value];
    u16 first = set.First, length = set.NbNeedles;
    if (!length) return;
    // The conversion changes both the start and the length, and a set that lies wholly in the part
    // cut out can become empty. That is why the length is tested again.
    if (is_cut_enabled_knitting() == 1) Sel_Model_2_Mac(&first, &length);
    if (!length) return;
    // With an offset of 100, a First of 0 and 50 needles, the range becomes 101 to 150.
    const i32 before = program.Bed_Offset + first;
    select_Needles(pass, system, front, tuck, value, before + 1, before + length);
}

// ---- Transfer codes

// A transfer takes a selection of the pass over to a transfer selector. Which system does it, and in which
// direction, is fixed for each code; 21 and 23 have a form for either direction.
#define PASS_DIR "CmdStruct[CmdManage.CALC_CurrentIndex].DirIndexMask == (BYTE) "
// A null Wrong_Direction marks a code that has one row for each direction. Such a row is skipped
// when the direction differs, while in the other rows a wrong direction ends the work.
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

// Codes without a row, such as 13, do nothing here. For code 21 in direction 0 the first row is
// passed over and the second one then demands system 0.
static void transfer_Selection(T_CmdStruct& pass, i32 system, u16 code) {
    for (const T_Transfer& t : TRANSFERS) {
        if (t.Code != code) continue;
        if (!t.Wrong_Direction && t.Direction != pass.DirIndexMask) continue; // the other form
        if (!my_assert_Abort(t.Direction == pass.DirIndexMask, t.Wrong_Direction)) return;
        if (!my_assert_Abort(t.System == system, t.Wrong_System)) return;
        T_CmdSel copy;
        if (!Get_Selection_Stock(&copy, system, t.Front, t.Direction, t.Knit, t.Selector, !t.Replaces))
            return;
        if (t.Replaces) {
            // The copy overwrites a selection that the pass has already, so it needs no free
            // place; the other codes take a new one and can run out of places.
            pass.pCmdSel[Get_Selection_index_Status(system, t.Front, t.Direction, !t.Knit)] = copy;
        } else if (T_CmdSel* sel = new_Selection(pass)) {
            *sel = copy;
        }
        return;
    }
}

static void set_Cams(T_CmdSystem& s, u16 front, u16 back) {
    s.SystCams_F = static_cast<u8>(front);
    s.SystCams_B = static_cast<u8>(back);
}

static void transfer_Ten_Cams(T_CmdStruct& pass, i32 system, u16 code) {
    T_CmdSystem& s = pass.S[system];
    set_Cams(s, code, code);
    // Codes 13 and 14 impose a stitch of -200 on one bed. It holds whichever tag comes first: an
    // earlier stitch tag is overwritten here, and a later one is held off by set_Stitch, which is
    // told of the code through the cams.
    if (code == 13 || code == 14) {
        T_CmdStitch& stitch = code == 13 ? s.Stitch_F : s.Stitch_B;
        stitch.Set = 1;
        stitch.Value = -200;
    }
    if ((code >= 9 && code <= 16) || (code >= 20 && code <= 23)) LoadUp.Recalc = 1;
    // These two codes set the cams of every system, not just those of the one that carries the
    // tag.
    if (code == 21 || code == 23)
        for (i32 i = 0; i < System.Nb; i++) set_Cams(pass.S[i], code, code);
    transfer_Selection(pass, system, code);
}

// Codes 0, 6 and 7 never arrive here, as add_Transfer deals with them first. Any code other than 1
// to 3 and 9 to 16 stops the carriage, raises an alarm and ends the work.
static void transfer_One_System(T_CmdSystem& s, u16 code) {
    if (code >= 9 && code <= 16) {
        set_Cams(s, code, code);
        LoadUp.Recalc = 1;
        return;
    }
    switch (code) {
    case 1: return set_Cams(s, 1, 2);
    case 2: return set_Cams(s, 2, 1);
    case 3: return set_Cams(s, 1, 1);
    }
    LOG_ERROR("Fonction de report non gérée");
    stop_Carriage_Appl_Error();
    manage_Disp_Alarm_Ins_Appl(APPL_PROGRAM);
    abort_Work();
}

static void add_Transfer(T_CmdStruct& pass, i32 system, u16 code) {
    T_CmdSystem& s = pass.S[system];
    // 6 and 7 set the cams of a single bed and leave the other bed as it is, on every model. Code
    // 0 sets none and demands that none are set yet.
    if (code == 6) {
        s.SystCams_F = 1;
    } else if (code == 7) {
        s.SystCams_B = 1;
    } else if (code == 0) {
        my_assert_Abort(!s.SystCams_F,
                        "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].SystCams_F == (BYTE) 0");
        my_assert_Abort(!s.SystCams_B,
                        "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].SystCams_B == (BYTE) 0");
    } else if (has_Ten_Cams()) {
        transfer_Ten_Cams(pass, system, code);
    } else if (is_Model(MODEL_PELV_2P)) {
        transfer_One_System(s, code);
    } else {
        set_Cams(s, 1, 1);
    }
    // Codes below 5, 0 included, turn on both brushes. After one of them, any further transfer tag
    // for the same system in this pass fails these checks.
    my_assert_Abort(!s.Brush_F, "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].Brush_F == (BYTE) 0");
    my_assert_Abort(!s.Brush_B, "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].Brush_B == (BYTE) 0");
    if (code < 5) s.Brush_F = s.Brush_B = 1;
}

// ---- Tags of the step

// Guides that knit with a system: one bit each, the program's guides from `first` to `last`. Their numbers may be above
// those of the machine, which can have fewer guides than the program was made for.
static void add_Guides(T_CmdSystem& s, u16 bits, i32 first, i32 last) {
    // Bit 0 stands for the guide `first`. With first = 11, the value 5 means guides 13 and 11,
    // taken in that order because the loop runs downwards.
    for (i32 number = last; number >= first; number--) {
        if (!(bits >> (number - first) & 1)) continue;
        const i32 guide = get_yg_model_to_motor(number);
        // A guide without a motor on this machine fails the check, but the remaining bits are
        // still read.
        if (!my_assert_Abort(guide, "mot_id")) continue;
        follow_System(s, guide);
        // A linked guide with a cam motor has to go with the same system as its partner, though
        // the tag names only the partner.
        if (YG[guide].Linked && motor_is_came_model(YG[guide].Linked)) follow_System(s, YG[guide].Linked);
    }
}

// fixed: a transfer with ten cams has set its own stitch size already.
static void set_Stitch(T_CmdStitch& stitch, bool fixed, u16 value) {
    if (!fixed) {
        stitch.Set = 1;
        stitch.Value = static_cast<i16>(value);
    }
    stitch.Next_Value = Stitch.Offset;
}

static void read_System_Tag(T_CmdStruct& pass, u8 tag, u16 value) {
    const i32 system = tag_System(tag);
    // read_Tag lets the tags of four systems through, so those of the fourth end here without
    // effect.
    if (system < 0) return; // of a fourth system
    T_CmdSystem& s = pass.S[system];
    switch (tag_What(tag)) {
    case SYSTEM_GUIDES_1: return add_Guides(s, value, 1, 10);
    case SYSTEM_KNIT_F: return add_Selection(pass, system, true, false, value);
    case SYSTEM_TUCK_F: return add_Selection(pass, system, true, true, value);
    case SYSTEM_KNIT_B: return add_Selection(pass, system, false, false, value);
    case SYSTEM_TUCK_B: return add_Selection(pass, system, false, true, value);
    case SYSTEM_STITCH_F: return set_Stitch(s.Stitch_F, has_Ten_Cams() && s.SystCams_F == 13, value);
    // The front cams are tested for the back stitch too, because transfer_Ten_Cams gives both beds
    // the same code.
    case SYSTEM_STITCH_B: return set_Stitch(s.Stitch_B, has_Ten_Cams() && s.SystCams_F == 14, value);
    case SYSTEM_GUIDES_11: return add_Guides(s, value, 11, 26);
    case SYSTEM_GUIDES_27: return add_Guides(s, value, 27, 32);
    case SYSTEM_TRANSFER: return add_Transfer(pass, system, value);
    }
}

// A speed or torque by reference: one of the five standard ones of generated programs, or an entry of the
// program's table. An entry that does not exist leaves the default.
static void refer_Param(T_ModDefParam** param, u16 value, T_ModDefParam* standard) {
    // With a standard table, 30003 means its third entry, standard[2]. Without one, the same
    // number is looked up in the program's table.
    T_ModDefParam* entry =
        standard && value >= 30001 && value <= 30005 ? &standard[value - 30001] : get_MDP_Entry(value);
    if (entry) *param = entry;
}

static void read_Tag(T_CmdStruct& pass, u8 tag, u16 value) {
    static const char REFERENCE[] = "(DataTag_Val > 30000) && (DataTag_Val <= 35536)";
    const bool reference = value > 30000 && value <= 35536;
    switch (tag) {
    case TAG_SPEED:
        if (my_assert_Abort(reference, REFERENCE))
            refer_Param(&pass.pCarSpeed, value, Adapt.Std_Params.Speed);
        return;
    case TAG_RACKING: pass.Racking.Value = value; return;
    case TAG_TAKEDOWN:
        // 65535 lies outside the references and means an open take-down without any torque entry,
        // so it is tested before the value is looked up.
        if (value == 65535) {
            pass.pTkDw_Up = nullptr;
            pass.TkDw_Open = 1;
        } else {
            refer_Param(&pass.pTkDw_Up, value, Adapt.Std_Params.TkDw);
        }
        return;
    case TAG_TAKEDOWN_LOW:
        if (my_assert_Abort(reference, REFERENCE)) refer_Param(&pass.pTkDw_Low, value, nullptr);
        return;
    case TAG_RACKING_CORRECTION: pass.Racking.Correction = static_cast<i16>(value); return;
    case TAG_LOADUP: LoadUp.Recalc = 1; return;
    case TAG_RACKING_OVERSHOOT:
        // The value is signed and counts sixteenths of a half needle. It is multiplied before the
        // division, so that small values are not lost: 4 with 100 steps gives 25.
        pass.Racking.Overshoot = static_cast<i16>(static_cast<i16>(value) * Racking.Steps_HalfNeedle / 16);
        return;
    case 10: // tags without effect on a pass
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
    // Whatever is not handled above must be a tag of a system; an unknown one ends the work.
    if (my_assert_Abort(tag >= TAG_SYSTEMS && tag < TAG_SYSTEMS + 4 * TAGS_A_SYSTEM,
                        "(DataTag >= (BYTE) V_IDX_1) && (DataTag <= (BYTE) (V_IDX_4 + O_REPORT))"))
        read_System_Tag(pass, tag, value);
}

// Later tags override earlier ones of the same kind. The racking is checked once all tags are
// read, and 100 replaces a value that the machine can't reach.
void read_Tags(T_CmdStruct& pass) {
    T_Step step;
    if (!my_assert_Abort(read_Step(Work.Level[Work.CurrentLevel].Step_Pos, &step) == 1, "Step_Pos")) return;
    i32 position = step.Pos + 5;
    u8 tag;
    u16 value;
    while (next_Triple(step, &position, &tag, &value)) read_Tag(pass, tag, value);
    // A damaged program may name any place.
    if (!my_assert_Abort(can_Rack(pass.Racking.Value), "Racking.Pos_Max")) pass.Racking.Value = 100;
}

// Belongs before read_Tags, since it would overwrite a speed or torque that a tag has chosen.
void set_Default_Params(T_CmdStruct& pass) {
    // The slot behind the panels holds a generated program, which takes fixed standard entries
    // instead of parameters from a sample.
    if ((Package.Synth_Panel || Package.Batch) && Sample.Current == Package.Nb + 1) {
        pass.pTkDw_Low = &TkDw_Low.Torque;
        pass.pComb = &Comb.Torque;
        pass.pCarSpeed = &Adapt.Std_Params.Speed[0];
        pass.pTkDw_Up = &Adapt.Std_Params.TkDw[0];
        return;
    }
    const T_SampleData &program = Sample.Data[Sample.Current], &common = Sample.Data[0];
    // The program's own parameter comes first, then the one of slot 0. If both are null, the pass
    // keeps the pointer it had.
    const auto choose = [&](T_ModDefParam** param, T_ModDefParam* T_SampleData::*field) {
        if (program.*field)
            *param = program.*field;
        else if (common.*field)
            *param = common.*field;
    };
    // Only the speed gets a machine default here; the two take-down torques and the comb rely on
    // what the pass already holds.
    pass.pCarSpeed = &Car_Speed.Standard;
    choose(&pass.pCarSpeed, &T_SampleData::Param_Speed_3);
    choose(&pass.pTkDw_Up, &T_SampleData::Param_TkDw_Up);
    choose(&pass.pTkDw_Low, &T_SampleData::Param_TkDw_Low);
    choose(&pass.pComb, &T_SampleData::Param_Comb);
}
