// Settings and referencing of the stitch motors, and their moves in every pass.
#include "devices/knitting/Stitch.h"
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Settings.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Param.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "program/MDP.h"
#include "program/Package.h"
#include "program/TransitionSettings.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <numeric>

// RL front, LR front, RL back, LR back of each system.
static constexpr u16 MOTORS[3][4] = {
    {STITCH_RL_MOT_S1_F, STITCH_LR_MOT_S1_F, STITCH_RL_MOT_S1_B, STITCH_LR_MOT_S1_B},
    {STITCH_RL_MOT_S2_F, STITCH_LR_MOT_S2_F, STITCH_RL_MOT_S2_B, STITCH_LR_MOT_S2_B},
    {STITCH_RL_MOT_S3_F, STITCH_LR_MOT_S3_F, STITCH_RL_MOT_S3_B, STITCH_LR_MOT_S3_B},
};
// A motor's index is 4 * system, plus 2 for the back bed, plus 1 for LR. The LR back motor of the
// second system is 4 + 2 + 1 = 7.
static i32 nb_Motors() { return 4 * System.Nb; }

// ---- Settings

static const T_Setting STITCH_CONF[] = {
    {"Bound_Min", &Stitch.Bound_Min},
    {"Bound_Max", &Stitch.Bound_Max},
    {"Nb_Mot", SET_BYTE, &Stitch.Nb_Mot, 1, SET_READ_ONLY},
    {"EndOfCourse_0", &Stitch.EndOfCourse_0, 0},
    {"Offset", &Stitch.Offset, 0},
};
static const T_Setting ARTICLES[] = {
    {"Offset_R", &Stitch.Offset_R, 0},
    {"Offset_L", &Stitch.Offset_L, 0},
};
// Indexed like Stitch.PosMvtTo_0, with two entries for each system.
static constexpr const char* WAYS[6] = {"PosMvtTo_0_S1_L", "PosMvtTo_0_S1_R", "PosMvtTo_0_S2_L",
                                        "PosMvtTo_0_S2_R", "PosMvtTo_0_S3_L", "PosMvtTo_0_S3_R"};

static constexpr T_MotorParams VELOCITIES = {
    {IDP::Vel_StartStop, &Stitch.Vel_StartStop, 1000, true},
    {IDP::Vel_Init, &Stitch.Vel_Init, 1000, true},
    {IDP::Vel, &Stitch.Vel, 2000, false},
    {IDP::IDP_CurrMax, &Stitch.IDP_CurrMax, 1000, true},
};

static void default_Bounds() {
    // Coarse machines get the widest upper bound. Gauge 5 gives -200 to 1000 and gauge 8 gives
    // -600 to 700; gauge 12 gives -500 to 600, or up to 700 with ten cams.
    const bool ten_cams = has_Ten_Cams();
    Stitch.Bound_Min = Mc.Gauge <= 5 ? -200 : Mc.Gauge <= 8 ? -600 : -500;
    Stitch.Bound_Max = Mc.Gauge <= 5 ? 1000 : Mc.Gauge <= 8 || (Mc.Gauge > 10 && ten_cams) ? 700 : 600;
}

i32 init_Variables_Stitch() {
    set_Defaults(STITCH_CONF);
    set_Defaults(ARTICLES);
    default_Bounds();
    // Zero marks a value that has not been set yet; IDP_CurrMax is tested for it further down.
    for (const auto& velocity : VELOCITIES) *velocity.Field = 0;
    for (i32 i = 0; i < nb_Motors(); i++) {
        Stitch.Mot[i] = {};
        Stitch.Mot[i].ID_St = MOTORS[i / 4][i % 4];
    }
    // PosMvtTo_0 is held in half needles only while the settings are read, and is turned back into
    // counts near the end. The lower limit of 1 avoids a division by zero. The division truncates:
    // with 8 counts per half needle, an alignment of 130 becomes 16 and then 128.
    const i32 half_needle = std::max<i32>(Cnt.Half_Needle, 1); // the file counts half needles
    for (i32 i = 0; i < 2 * System.Nb; i++)
        Stitch.PosMvtTo_0[i] = static_cast<i16>(System.Align[i] / half_needle);

    const i32 status = read_Settings({"Stitches", "Conf"}, STITCH_CONF);
    if (status == 0) {
        // The offset and the distances matter only when the stitch goes back at the end of the
        // course, so otherwise the offset is cleared and the distances keep their defaults.
        if (Stitch.EndOfCourse_0 != 1) {
            Stitch.Offset = 0;
        } else {
            for (i32 i = 0; i < 2 * System.Nb; i++) {
                const T_Setting way[] = {{WAYS[i], SET_WORD, &Stitch.PosMvtTo_0[i]}};
                read_Settings({"Stitches", "Conf"}, way);
            }
        }
        read_Settings({"Stitches", "Const"}, ARTICLES);
        // Offset belongs to the single motor, whereas the fields behind VELOCITIES are shared by
        // all motors. Motor 0 is the last one read into them.
        for (i32 i = nb_Motors() - 1; i >= 0; i--) {
            T_StitchMot& motor = Stitch.Mot[i];
            if (!component_exists(motor.ID_St)) continue;
            read_Components_ConfigFile(motor.ID_St, "Const", IDP::Offset, &motor.Offset);
            read_MotorParams(VELOCITIES, motor.ID_St);
        }
    }
    // Has to come before default_MotorParams, while zero still shows that no value was read.
    if (has_Short_Carriage() && Stitch.IDP_CurrMax == 0) Stitch.IDP_CurrMax = 2000;
    default_MotorParams(VELOCITIES);
    for (i32 i = 0; i < 2 * System.Nb; i++)
        Stitch.PosMvtTo_0[i] = static_cast<i16>(Stitch.PosMvtTo_0[i] * half_needle);
    // With several motors the one for the next direction is set in advance, see move_Bed, so the
    // return at the end of the course is switched off even if the settings ask for it.
    if (Stitch.Nb_Mot > 1) Stitch.EndOfCourse_0 = 0;
    return status;
}

i32 update_Variables_Stitch() {
    write_Settings({"Stitches", "Conf"}, STITCH_CONF);
    for (i32 i = 0; i < 2 * System.Nb; i++) {
        // The reverse of the conversion in init_Variables_Stitch: 128 counts at 8 per half needle
        // are written as 16. The local copy leaves the value in use in counts.
        i16 half_needles = static_cast<i16>(Stitch.PosMvtTo_0[i] / std::max<i32>(Cnt.Half_Needle, 1));
        const T_Setting way[] = {{WAYS[i], SET_WORD, &half_needles}};
        write_Settings({"Stitches", "Conf"}, way);
    }
    write_Settings({"Stitches", "Const"}, ARTICLES);
    for (i32 i = nb_Motors() - 1; i >= 0; i--)
        if (component_exists(Stitch.Mot[i].ID_St)) write_MotorParams(VELOCITIES, Stitch.Mot[i].ID_St);
    set_StdParam_Bounds();
    return 0;
}

// ---- Referencing

static Atomic<u64> InitStitch_TimeOut_Slave; // boards whose motors gave no answer

// Asks the operator whether to go on although a motor has lost steps. While a cover is not watched he can only refuse.
static bool accept_Lost_Steps(const T_StitchMot& motor) {
    const i32 lost = motor.Lost_Steps;
    const char* name = COMPONENTS_TABLE_Names[motor.ID_St];
    LOG_ERROR("Init Stitch Btw Panel : System %s Step = %i \n", name, lost);
    char format[TEXT_SIZE], alarm[TEXT_SIZE], question[TEXT_SIZE], text[TEXT_SIZE];
    get_TextAlarm(ALARM_STITCH_MOTOR, alarm);
    get_TextComment(TXT_STEPS_LOST, format);
    utf8_sprintf(text, format, lost, name);
    get_TextComment(TXT_CHECK_STITCH_MOTOR, question);
    const char* lines[] = {alarm, text, question, nullptr};
    const u16 flags = McState.Sec_Cover && McState.Sec_UpCover ? 7 : 6;
    // Any key other than KEY_OK counts as a refusal.
    return ask_Operator([&] { return i32{dfb_show_modal_confirmation(lines, flags, 0)}; }, KEY_ESC) == KEY_OK;
}

// Reports what init_Stitch_All has collected: silent boards first, then motors that answered with
// an error. Lost steps are judged only when check is set. Returns -1 as soon as one of these
// remains unaccepted, but still goes through the others so that each is shown.
static i32 manage_Stitch_Loos_Step_Error_Disp(u8 check) {
    const bool confirm = check || is_Machine_Running();
    i32 result = 0;
    if (InitStitch_TimeOut_Slave != 0) {
        disp_Alarm_Timeout(InitStitch_TimeOut_Slave);
        if (confirm) confirm_Alarm();
        result = -1;
    }
    for (i32 i = 0; i < nb_Motors(); i++) {
        const T_StitchMot& motor = Stitch.Mot[i];
        if (motor.Init_Status == 0) continue;
        disp_Alarm_Stitch_Init(boards_of(motor.ID_St), motor.ID_St);
        if (confirm) confirm_Alarm();
        result = -1;
    }
    if (!check) return result;
    // The finer the gauge, the fewer lost steps are tolerated, but never fewer than 5: gauge 5
    // gives 24, gauge 12 gives 10, gauge 30 gives 5. The inner limit avoids a division by zero.
    const i32 threshold = std::max(120 / std::max(Mc.Gauge, 1), 5);
    for (i32 i = 0; i < nb_Motors(); i++)
        if (std::abs(Stitch.Mot[i].Lost_Steps) >= threshold && !accept_Lost_Steps(Stitch.Mot[i])) result = -1;
    return result;
}

// Callback for both referencing commands, whether they succeed or fail. It only records the
// outcome in the motor or in the timeout mask; the alarms are shown later by
// manage_Stitch_Loos_Step_Error_Disp. The command is passed on in every case, so the exchange goes
// on after an error too.
static i32 manage_Stitch_Loos_Step_Static(T_CmdEntry* command) {
    const T_MsgRecord* answer = msg_of(command->Msg_Ans);
    if (!answer) {
        InitStitch_TimeOut_Slave.fetch_or(command->Slaves_Sent);
    } else {
        const u16 component = component_of(command);
        i32 Motor = 0;
        while (Motor < nb_Motors() && Stitch.Mot[Motor].ID_St != component) Motor++;
        // The search ends at nb_Motors() when nothing matches, and that index must not be written
        // to.
        my_assert_Text(Motor < nb_Motors(), "Motor < 4 * System.Nb");
        constexpr u8 HOMED = 0x89;
        // Only an error or a HOMED answer changes the motor. A good answer to the move that
        // follows homing leaves the recorded steps as they are.
        if (answer->is_Error())
            Stitch.Mot[Motor].Init_Status = answer->pP[2];
        else if (answer->Function == HOMED)
            Stitch.Mot[Motor].Lost_Steps = static_cast<i16>(answer->Word(2));
    }
    return send_CmdStruct_ToCalc_Static(command);
}

// Builds two linked commands, homing and then a move to 0, and returns the first as the head for
// the chain. A motor that the machine doesn't have yields nullptr.
static T_CmdEntry* reference_Motor(i32 buffer, u16 component) {
    if (!component_exists(component)) return nullptr;
    T_CmdEntry* home = cmd_Init_Mot(buffer, boards_of(component), ANSWER_WANTED, component, POS_NOW, 1);
    T_CmdEntry* move = after(home, cmd_Move(buffer, component, 0, Stitch.Vel, STITCH_MOT_RAMP));
    for (T_CmdEntry* command : {home, move})
        command->pFn_AnsOK = command->pFn_AnsErr = manage_Stitch_Loos_Step_Static;
    return home;
}

// References the front and the back motor of a direction together; the directions and systems one after the other.
i32 init_Stitch_All(u8 display, u8 check) {
    // The results of an earlier run must go first, since the callback only adds boards to the mask
    // and doesn't clear a motor's old error.
    InitStitch_TimeOut_Slave = 0;
    for (i32 i = 0; i < nb_Motors(); i++) Stitch.Mot[i].Init_Status = Stitch.Mot[i].Lost_Steps = 0;
    i32 status = 0;
    for (i32 system = 0; system < System.Nb; system++) {
        // With one motor per bed only k = 0 is referenced. The status outlives the inner loop, so
        // after a timeout the remaining systems are skipped as well.
        for (i32 k = 0; k < std::min<i32>(static_cast<i32>(Stitch.Nb_Mot), 2) && status != ANS_ERR_TIMEOUT;
             k++) {
            // front[0] and front[2] are the two beds of the same direction: for system 1 and k = 1
            // these are motors 5 and 7.
            const T_StitchMot* front = &Stitch.Mot[4 * system + k];
            T_StaticAnswer answer;
            status = exchange_Static(
                WAIT_TRAVEL,
                [&](i32 buffer) {
                    T_Chain chain;
                    for (u16 component : {front[0].ID_St, front[2].ID_St})
                        chain.add(reference_Motor(buffer, component));
                    return chain.pFirst;
                },
                &answer);
            if (status == ANS_ERR_TIMEOUT) InitStitch_TimeOut_Slave.fetch_or(answer.Slaves);
        }
    }
    return display ? manage_Stitch_Loos_Step_Error_Disp(check) : status;
}

// ---- Names for alarm texts

static i32 index_of(u16 component) { // 11 for a component that isn't a stitch motor
    // The last entry needs no comparison, and stopping at 11 keeps the index inside the table.
    i32 i = 0;
    while (i < 11 && MOTORS[i / 4][i % 4] != component) i++;
    return i;
}
// Index 6, for example, is named system 6 / 4 + 1 = 2, back since 6 % 4 = 2, and RL since 6 is
// even.
static i32 get_Stitch_Mot_Syst_No(u16 component) { return index_of(component) / 4 + 1; }
i32 get_Stitch_Mot_Side(u16 component) { return index_of(component) % 4 < 2 ? MENU_FRONT : MENU_BACK; }
i32 get_Stitch_Mot_Dir(u16 component) { return index_of(component) % 2 == 0 ? TXT_RL : TXT_LR; }

i32 add_Stitch_Mot_Name(char* text, u16 component) {
    char side[TEXT_SIZE], direction[TEXT_SIZE];
    get_TextMenu(get_Stitch_Mot_Side(component), side);
    const i32 length = get_TextComment(get_Stitch_Mot_Dir(component), direction);
    std::sprintf(text, " %d %s %s", get_Stitch_Mot_Syst_No(component), side, direction);
    return length;
}

// ---- Passes

static T_CmdEntry* cmd_MoveStitch_Abs(i32 buffer, u8 function, u16 position, u16 component, i16 value,
                                      u16 velocity) {
    // The value may refer to a parameter of the program, so it is resolved here when the pass is
    // calculated. The corrections are added to the resolved number.
    const u16 reference = static_cast<u16>(value);
    i16 target = static_cast<i16>(get_ParamValue(reference) + Stitch.Offset_Stitch_Global);
    const T_ModDefParam* param = get_p_ParamValue(reference);
    if (param && is_Sample_MultiArticle(Sample.Current))
        target =
            static_cast<i16>(target + (param->Number >= SECOND_ARTICLE ? Stitch.Offset_L : Stitch.Offset_R));
    // Limited after all corrections, so that none of them can push the motor past its bounds: with
    // an upper bound of 600, a value of 590 and a global offset of 30 give 600, not 620.
    target = std::max<i16>(std::min<i16>(target, Stitch.Bound_Max), Stitch.Bound_Min);
    return cmd_Move(buffer, component, target, velocity, STITCH_MOT_RAMP, 0, function, position);
}

static i32 manage_Alarm_Stitch(T_CmdEntry* command) {
    // The carriage is stopped before the alarms are built.
    stop_for_Fault();
    disp_Alarm_Stitch(component_of(command), msg_of(command->Msg_Ans)->pP[2]);
    manage_Disp_Alarm_Ins_Msg(msg_of(command->Msg_Cmd));
    return 0;
}

static void append_Stitch(T_CmdEntry** tail, u16 component, i32 position, i16 value) {
    append_Cmd(tail, cmd_MoveStitch_Abs(CmdManage.CALC_CurrentIndex, 0, static_cast<u16>(position), component,
                                        value, Stitch.Vel))
        ->pFn_AnsErr = manage_Alarm_Stitch;
}

// Position where the stitch goes back to `Stitch.Offset`: Stitch.PosMvtTo_0 behind the last needle that the system
// knits, and further out when the bed is racked that way.
static i32 pos_End_of_Course(const T_CmdStruct& pass, i32 system, bool front) {
    const bool to_right = pass.DirIndexMask != 0;
    // Moving to the right, the counts fall and the even entry of the system applies; moving to the
    // left, the odd one.
    const i32 side = 2 * system + !to_right;
    const T_CmdSystem& s = pass.S[system];
    // True for an empty selection, where Sel_First is beyond the bed and Sel_Last is 0, but also
    // for a single needle. The end of the travel then takes the place of the last needle. If the
    // travel has no end yet, the move is tied to the reversal.
    if (s.Sel_Last <= s.Sel_First) {
        const i16 travel_end = to_right ? pass.CarPos_R : pass.CarPos_L;
        if (travel_end == NO_POS_R || travel_end == NO_POS_L)
            return 2 * System.Offset_0_Stitch | POS_REVERSAL;
        // The alignment is replaced by the set distance. With the default distance the result is
        // the end of the travel, apart from rounding to half needles.
        return travel_end + Stitch.PosMvtTo_0[side] - System.Align[side];
    }
    i32 shift = 0;
    // Only the bed that is racked can shift its needles against the carriage. A racking value of
    // 99 means no shift; at 101 and 8 counts per half needle the front bed shifts by 16 and the
    // back bed by -16.
    if (front == (Racking.Front != 0)) {
        shift = (pass.Racking.Value - 99) * Cnt.Half_Needle;
        if (!front) shift = -shift;
    }
    const i32 needle = to_right ? s.Sel_First : s.Sel_Last;
    // Only a shift in the direction of travel counts. Moving to the right, -16 puts the point 16
    // counts further out, while +16 is ignored, so the stitch doesn't go back before the last
    // needle has passed.
    return Stitch.PosMvtTo_0[side] + needle * Cnt.Per_Needle + Cnt.Offset +
           (to_right ? std::min(shift, 0) : std::max(shift, 0));
}

// Sorts the stitch points along the way of the carriage: when several are sent again after a stop, the last one holds.
// Of two points at one place the first in the program is sent last.
static void sort_Points(const T_CmdStitch& stitch, bool to_right, i32* order) {
    std::iota(order, order + stitch.Dyn_Nb, 0);
    // Moving to the right, higher positions come first. Points 0, 1 and 2 at 100, 300 and 300 are
    // sent as 2, 1, 0; moving to the left as 0, 2, 1.
    std::sort(order, order + stitch.Dyn_Nb, [&](i32 a, i32 b) {
        const i32 way = static_cast<i16>(stitch.Dyn[b].Pos) - static_cast<i16>(stitch.Dyn[a].Pos);
        return way ? (way < 0) == to_right : a > b;
    });
}

static void move_Bed(T_CmdEntry** tail, const T_CmdStruct& pass, i32 system, bool front) {
    const bool to_right = pass.DirIndexMask != 0;
    const T_CmdStitch& stitch = front ? pass.S[system].Stitch_F : pass.S[system].Stitch_B;
    const i32 first = 4 * system + (front ? 0 : 2);
    // The motor of the current direction knits while the other one can already be set for the next
    // pass. For the back bed of system 1 moving to the right these are motors 7 and 6.
    const u16 working = Stitch.Mot[first + to_right].ID_St, next = Stitch.Mot[first + !to_right].ID_St;
    // Turns a position on the bed into one of the carriage. The offset lies in the direction of
    // travel, so the point is reached that much later.
    const i32 base = System.Centre[system] + (to_right ? -System.Offset_0_Stitch : System.Offset_0_Stitch);

    if (stitch.Set) {
        append_Stitch(tail, working, POS_REVERSAL, stitch.Value);
        i16 min = 32767, max = -32768;
        // The values at both ends of the stretch are kept, since the last one reached depends on
        // the direction. Without stitch points the basic value stands for both.
        i16 at_min = get_ParamValue(static_cast<u16>(stitch.Value)), at_max = at_min;
        bool in_bed = pass.Kind != 9 && pass.Kind != 10;
        i32 order[sizeof stitch.Dyn / sizeof stitch.Dyn[0]];
        sort_Points(stitch, to_right, order);
        for (i32 i = 0; i < stitch.Dyn_Nb; i++) {
            const auto& point = stitch.Dyn[order[i]];
            const i16 position = static_cast<i16>(point.Pos + base);
            const i16 value = get_ParamValue(static_cast<u16>(point.Value));
            // One point outside the bed is enough to rule out the return at the end of the course.
            if (point.Pos < Cnt.Pos_First || point.Pos > Cnt.Pos_Last) in_bed = false;
            if (position < min) min = position, at_min = value;
            if (position > max) max = position, at_max = value;
            append_Stitch(tail, working, position, point.Value);
        }
        // The return is sent only if the stitch ends above the offset. Moving to the right with
        // values 400 at 300 and then 50 at 100, an offset of 80 needs no command, because 50 is
        // already below it.
        if (Stitch.EndOfCourse_0 == 1 && in_bed && (to_right ? at_min : at_max) > Stitch.Offset)
            append_Stitch(tail, working, pos_End_of_Course(pass, system, front), Stitch.Offset);
    } else if (Stitch.EndOfCourse_0 == 1) {
        // The system has no stitch of its own in this pass, so the motor can go back right at the
        // reversal.
        append_Stitch(tail, working, POS_REVERSAL, Stitch.Offset);
    }
    // The motor for the opposite direction is idle now and can move from the reversal on, to be in
    // place when the next pass begins. A single motor can't be set ahead while it is in use.
    if (stitch.Next_Set == 1 && Stitch.Nb_Mot != 1)
        append_Stitch(tail, next, POS_REVERSAL, get_ParamValue(static_cast<u16>(stitch.Next_Value)));
}

void cmd_Stitch(T_CmdEntry** tail, i32 system) {
    const T_CmdStruct& pass = calc_Pass();
    move_Bed(tail, pass, system, true);
    move_Bed(tail, pass, system, false);
}

i32 stitch_Apply_Corrections(i32 motor) {
    const T_StitchMot& m = Stitch.Mot[motor];
    const u64 slaves = boards_of(m.ID_St);
    const i32 status = change_Motor_Offset(m.ID_St, m.Offset, 0, Stitch.Vel, STITCH_MOT_RAMP);
    if (status == 0) return 0;
    // show_Timeout deals with a silent board; other errors get the alarm for the motor. The
    // operator confirms in both cases, and the caller receives the status.
    if (show_Timeout(status, slaves) != ANS_ERR_TIMEOUT) disp_Alarm_Stitch_Init(slaves, m.ID_St);
    confirm_Alarm();
    return status;
}
