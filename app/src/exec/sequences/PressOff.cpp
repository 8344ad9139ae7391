// Press-off without a program: the carriage runs there and back and knits the needles of both beds without yarn,
// so that the loops fall off.
#include "Log.h"
#include "comm/Messages.h"
#include "comm/PassCommands.h"
#include "config/Vocabulary.h"
#include "devices/Clean.h"
#include "devices/fabric/Comb.h"
#include "devices/yarn/Brushes.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/Executer.h"
#include "exec/Knit.h"
#include "exec/sequences/Sequences.h"
#include "hmi/Questions.h"
#include "network/Network.h"
#include "program/Guides.h"
#include "program/Image.h"
#include "program/Placement.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include <algorithm>

// ---- The needles that are knitted off: one selection, for both beds

static u8 Needle_Bits[256];
static T_SelSet Needles;

static void mark_Needles(i32 first, i32 last, bool on) {
    for (i32 n = std::max<i32>(first, PressOff.Run_First); n <= std::min<i32>(last, PressOff.Run_Last); n++) {
        const i32 i = n - PressOff.Run_First;
        const u8 bit = static_cast<u8>(1 << i % 8);
        Needle_Bits[i / 8] = static_cast<u8>(on ? Needle_Bits[i / 8] | bit : Needle_Bits[i / 8] & ~bit);
    }
}

static bool is_Selected(i32 n) {
    const i32 i = n - PressOff.Run_First;
    return i >= 0 && n <= PressOff.Run_Last && Needle_Bits[i / 8] >> i % 8 & 1;
}

static void choose_Needles(i32 first, i32 last) {
    first = std::max(first, 1);
    last = std::min<i32>(last, Mc.NbNeedles);
    PressOff.Run_First = first;
    PressOff.Run_Last = last;
    Needles.First = static_cast<u16>(first - 1);
    Needles.NbNeedles = static_cast<u16>(last - first + 1);
    Needles.NbBytes = static_cast<u32>((Needles.NbNeedles + 15) / 16 * 2);
    Needles.pData = Needle_Bits;
    std::fill(std::begin(Needle_Bits), std::end(Needle_Bits), u8(0));
    mark_Needles(first, last, true);
}

// Spares the needles of the next program, or the fabric between two articles.
static void spare_Program() {
    i32 first, last, first2 = 0, last2 = -1;
    if (calc_Inner_Bounds_PressOff(&first, &last, PressOff.Run_First, PressOff.Run_Last) == 0)
        mark_Needles(first, last, false);
    if (!is_PressOff_MultiArticle() || PressOff.SampleBased != 1) return;
    calc_Bounds_MultiArticle_CurrentSample(&first, &last, &first2, &last2, Sample.Current);
    mark_Needles(first, last, false);
    mark_Needles(first2, last2, false);
}

// Spares needles around guides beside the fabric, because their yarns hang there. -1: their positions aren't known.
static i32 spare_Guides() {
    const auto any = [](auto is) { return std::any_of(YG + 1, YG + YG_All.Nb + 1, is); };
    if (any([](const T_YG& guide) { return guide.State == YG_BROKEN_OFF; })) return -1;
    PressOff.Hole_Width = YG_All.Selvedge_First * 4 / 5;
    bool found = false;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const T_YG& guide = YG[i];
        if (is_YG_type_cam(guide.Type)) {
            found |= guide.State == YG_IN_TRAP;
        } else if (is_At_Stop(guide)) {
            found = true;
            const i32 needle = pos_Needle(guide.Pos_EndOfWork);
            mark_Needles(needle - PressOff.Hole_Width, needle + PressOff.Hole_Width, false);
        }
    }
    return found ? 0 : -1;
}

static void set_Speed(T_ModDefParam& param, i16 value, i16 min, i16 max) {
    param = T_ModDefParam();
    param.Min = min;
    param.Value = value;
    param.Max = max;
}

i32 set_Param_PressOff() {
    i32 first, last;
    const i32 status = calc_Bounds_PressOff(&first, &last);
    choose_Needles(first, last);
    set_Speed(Car_Speed.Service, PressOff.Car_Speed, Car_Speed.Vel_Min, Car_Speed.Vel_Max);
    set_Speed(TkDw_Up.PressOff, PressOff.TkDw_Up_Speed, 0, 100);
    if (PressOff.SampleBased == 0 || Work.Sample || current_Sample().WithComb) return status;
    spare_Program();
    return spare_Guides() ? -1 : status;
}

// ---- The passes

static void set_Stitches(T_CmdSystem& system) {
    for (T_CmdStitch* stitch : {&system.Stitch_F, &system.Stitch_B}) {
        stitch->Set = 1;
        stitch->Value = PressOff.Stitch;
        stitch->Next_Set = Stitch.EndOfCourse_0;
        stitch->Next_Value = Stitch.Offset;
    }
}

// Notes in the last pass what fabric is left: beside the range, and on spared needles. Fabric of unknown width counts
// as gone only when the whole bed was knitted off.
static void note_Fabric(T_CmdStruct& pass) {
    const i32 right = PressOff.Bound_R, left = PressOff.Bound_L, second = right + Press_Off_Read_Offset_MA();
    const i32 from = right > 0 ? right : 1, to = right > 0 ? Press_Off_Read_Last() : i32{Mc.NbNeedles};
    Set_NeedleBed_Empty();
    if (Get_NeedleBed_Empty()) return;
    for (i32 n = from; n <= to; n++) {
        if (is_Selected(n) || (n > left && n < second)) continue;
        if (!pass.Needle_R) pass.Needle_R = static_cast<i16>(n);
        if (n > left && pass.Needle_R <= left) { // some of both articles is left
            if (!pass.MultiArticle) pass.Art2_First = n;
            pass.MultiArticle = 1;
            pass.Art2_Last = n;
        } else {
            pass.Needle_L = static_cast<i16>(n);
        }
    }
    pass.Art1_First = pass.Needle_R;
    pass.Art1_Last = pass.Needle_L;
    pass.Art_Dist = pass.Art2_First - pass.Art1_First;
    if (right == -1 && pass.Needle_R) pass.Needle_R = pass.Needle_L = -1;
}

i32 calc_PressOff() {
    T_CmdStruct& pass = calc_Pass();
    const bool last = pass.DirIndexMask != 0; // the work ends on the init side
    pass.Kind = last ? STEP_RIGHT : STEP_LEFT;
    pass.pCarSpeed = &Car_Speed.Service;
    pass.pTkDw_Up = last ? &TkDw_Up.Fast : &TkDw_Up.PressOff;
    pass.Racking.Value = 100;
    if (last) pass.Racking.NewPos = 0;
    pSelSet = &Needles;
    for (bool front : {true, false})
        select_Needles(pass, 0, front, false, 0, PressOff.Run_First, PressOff.Run_Last);
    set_Stitches(pass.S[0]);

    T_CmdEntry* tail = nullptr;
    calc_Pos_sendNextBuffer(&tail);
    if (calc_YG_BackToTrap()) cmd_Move_YG(&tail);
    append_Out(&tail, CLEAN, after_Reversal(cnt_per_Inch()), 1, manage_Clean_On);
    if (last) {
        append_Out(&tail, CLEAN, Cnt.Pos_First, 0, manage_Clean_Off);
        calc_Comb_Blow(&tail);
        Clean_Init_NbPassTodo();
    } else {
        disable_cmd_brushes(&tail);
    }
    calc_System_Mvt(&tail);
    calc_EndOfPass(pass.Kind, !last, &tail);
    if (last) note_Fabric(pass);
    return !last;
}

// ---- The run that the operator starts

static void begin_Run(Atomic<u8>& kind, u8 mode) {
    my_assert(!(Work.PressOn || Work.WithComb || Work.Sample || Work.PressOff));
    kind = 1;
    Work.PressOff_Mode = mode;
}

i32 init_Run_PressOff(u8 mode) {
    if (const i32 code = check_Bounds_PressOff()) {
        disp_Bounds_Error_PressOff(code);
        return -1;
    }
    if (mode) {
        NC_Set_State(3);
        if (prepare_Generated()) return -1;
        Create_PressOff();
        if (load_Generated(set_FloatParam_PressOff)) {
            get_Msg_Confirmation(TXT_RANGE_TOO_NARROW_FOR_COMB, TXT_PRESS_OK, ASK_OK);
            return -1;
        }
        begin_Run(Work.PressOn, mode);
        return 0;
    }
    const bool sure = set_Param_PressOff() == 0 && PressOff.SampleBased != 0;
    if (!sure && !YG_All.With_Motor &&
        get_Msg_Confirmation(TXT_GUIDES_IN_PRESS_OFF_RANGE, TXT_PRESS_OK, ASK_CHOICE) != 1)
        return -1;
    NC_Set_State(3);
    begin_Run(Work.PressOff, 0);
    return 0;
}
