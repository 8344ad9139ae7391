// Solenoid guides. While a guide's output is on, the carriage takes the guide along. Every knitting system has an
// output for each guide; the right and the left guide of a track share it.
#include "Clock.h"
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/Delivery.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "devices/Device.h"
#include "devices/yarn/YarnGuides.h"
#include "records/Sides.h"

constexpr u16 FIRST_OUT[2] = {YG1_CMD_S1, YG1_CMD_S2}; // six for each system

void init_Variables_YarnGuides_Out() {
    if (is_Model(MODEL_BASIC, MODEL_FOUR_CAMS))
        my_assert(YG_All.Nb == 8);
    else
        my_assert(Mc.DEZ_Type == DEZ_MC_TYPE_HUX);
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        YG[i].Right = i <= 6;
        const i32 place = i <= 6 ? i : i == 8 && Mc.DEZ_Type != DEZ_MC_TYPE_HUX ? 6 : i - 6;
        for (i32 s = 0; s < 2; s++)
            YG[i].Out_ID[s] = place <= 6 ? static_cast<u16>(FIRST_OUT[s] + place - 1) : 0;
    }
    init_YarnGuides_All = init_YarnGuides_Out_All;
    cmd_Move_YG = cmd_Move_YG_Out;
}

// ---- The moves of a pass

static void check_Trap(const T_YG* pYG) {
    my_assert((int)pYG->Trap.Num > 0);
    my_assert((int)pYG->Trap.Num != 128);
}

static bool is_Over_Bed(const T_YG& guide) { return is_At_Stop(guide) || guide.State == YG_TO_TRAP; }
static i32 place_Of(const T_YG& guide) {
    if (is_Over_Bed(guide)) return guide.Pos_EndOfPass;
    return trap_Middle(guide.Trap.Num, guide.Trap.Num < 128 ? Cnt.Pos_First - Cnt.Offset : 0);
}

// Carriage position where the system takes the guide: the output is switched on there.
static i16 ActCnt_Move_YG(i32 dir, i32 centre, const T_YG& guide) {
    if (guide.State == YG_IN_TRAP)
        check_Trap(&guide);
    else if (!is_Over_Bed(guide)) // position not known: the output is on from the end of the guide's track
        return static_cast<i16>(dir > 0 ? Cnt.Pos_First - YG_All.Extend_R_Cnt
                                        : Cnt.Pos_Sel_End + YG_All.Extend_L_Cnt);
    const i32 system = centre + guide.Offset_10th_mm_Cnt, place = place_Of(guide);
    const i32 on = system - guide.Knit_Offset_Cnt * dir + place;
    if (!guide.SameTrack) return static_cast<i16>(on);
    // The output takes whichever guide of the track the system meets first. When the partner stands before this guide,
    // the output is switched on only between the two.
    const i32 partner = place_Of(YG[guide.SameTrack]);
    const i32 between = system + guide.Knit_Offset_Cnt * dir + (partner + place) / 2;
    return static_cast<i16>(is_Past(dir, place, partner) ? farther(dir, on, between) : on);
}

// Carriage position where the system leaves the guide: the output is switched off there. Updates the guide's record.
static i16 ActCnt_Stop_YG(i32 dir, i32 centre, T_YG& guide) {
    guide.State = guide.State == YG_TO_TRAP ? YG_IN_TRAP : dir < 0 ? YG_STOP_R : YG_STOP_L;
    guide.Pos_EndOfPass = guide.Pos_EndOfKnit = dir < 0 ? guide.Pos_First : guide.Pos_Last;
    return static_cast<i16>(guide.Offset_10th_mm_Cnt + centre + guide.Knit_Offset_Cnt * dir +
                            guide.Pos_EndOfPass);
}

i32 cmd_Move_YG_Out(T_CmdEntry** tail) {
    T_CmdStruct& pass = calc_Pass();
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Pos_StartOfPass = YG[i].Pos_EndOfKnit = YG[i].Pos_EndOfPass;
    for (i32 s = 0; s < System.Nb; s++) {
        for (i32 k = 0; k < pass.S[s].YG_Nb; k++) {
            T_CmdYG_Knit& knit = pass.S[s].YG_List[k];
            T_YG& guide = YG[knit.YG];
            const u16 output = s < 2 ? guide.Out_ID[s] : u16{0};
            const auto switch_At = [&](i32 side, i16 pos, u8 state) {
                reach(pass, side, pos);
                if (YG_All.Enable && output)
                    append_Cmd(tail, cmd_setOut(CmdManage.CALC_CurrentIndex, boards_of(output), 0, output,
                                                static_cast<u16>(pos), state, guide.Advance));
            };
            switch_At(-pass.Dir, ActCnt_Move_YG(pass.Dir, System.Centre[s], guide), 1);
            knit.Pos_First = guide.Pos_First;
            knit.Pos_Last = guide.Pos_Last;
            switch_At(pass.Dir, ActCnt_Stop_YG(pass.Dir, System.Centre[s], guide), 0);
        }
    }
    return 0;
}

void restore_YarnGuides_Out() {
    for (const u16 first : FIRST_OUT)
        for (u16 output = first; output < first + 6; output++) restore_Output(output, 0);
}

// ---- All guides

// Switches every output on and off three times. Two work at a time: one of a system's first three and one of its last.
i32 init_YarnGuides_Out_All(i32) {
    if (!YG_All.Enable) return 0;
    T_StaticAnswer answer;
    const auto build = [](i32 buffer) {
        T_CmdEntry *first = nullptr, *last[2] = {};
        for (i32 cycle = 0; cycle < 6; cycle++) {
            for (i32 i = 0; i < 6 * std::min(System.Nb, 2); i++) {
                const u16 output = static_cast<u16>(FIRST_OUT[i / 6] + i % 6);
                if (!component_exists(output)) continue;
                T_CmdEntry* command = cmd_Out(buffer, output, cycle % 2 == 0, ANSWER_WANTED);
                T_CmdEntry*& before = last[i % 6 / 3];
                (before ? before->pCmd_AnsOK : first ? first->pCmd_Next : first) = command;
                before = command;
            }
        }
        return first;
    };
    const i32 status = exchange_Static(WAIT_ROW, build, &answer);
    return show_Failure(status, answer.Slaves);
}

i32 cmd_YarnGuides_Out_All(u8 state) {
    for (i32 i = 0; i < 6 * std::min(System.Nb, 2); i++) {
        const u16 output = static_cast<u16>(FIRST_OUT[i / 6] + i % 6);
        if (!component_exists(output)) continue;
        if (set_Out_Checked(output, state) == ANS_ERR_TIMEOUT) return ANS_ERR_TIMEOUT;
        sleep_ms(50);
    }
    return 0;
}
