// Measures the positions of the needle sensors: in one run over the bed and back both carriage boards time the needles
// that pass their sensor. The result is shown, no setting is changed.
#include "carriage/Calibration.h"
#include "carriage/CarriageManage.h"
#include "carriage/ServiceMove.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/knitting/SystCams.h"
#include "gui/DFB_Image.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/YarnDevices.h"
#include <cstdlib>

// The result of one board. Written by the bus reader during the movement, then read by the main thread.
struct T_AdjSelCnt {
    i32 Needle;  // counts from needle to needle, 0 = nothing measured
    i32 Sensor;  // counts between needle and sensor
    bool Behind; // the sensor is behind the needle, not before it
    i32 Shift;   // needles from the sensor to the selector
};
static T_AdjSelCnt AdjSelCnt[2]; // front, back

static i32 get_Times_SelCnt(T_CmdEntry* pCmd) {
    const T_MsgRecord* pAns = msg_of(pCmd->Msg_Ans);
    if (!pAns->is_Error())
        AdjSelCnt[pAns->Slaves != boards_of(SEL_COUNT_F)] = {pAns->Word(2), pAns->Word(4), pAns->pP[8] != 0,
                                                             pAns->Word(6)};
    return 0;
}

static T_CmdEntry* cmd_Times(i32 buffer, u16 counter) {
    const i32 inset = 2 * Mc.Gauge; // the ends of the bed are left out
    T_CmdEntry* pCmd = cmd_getTimes_SelCnt(buffer, boards_of(counter), POS_NOW,
                                           static_cast<u16>(Sel_All.SelCnt_Dist + inset),
                                           static_cast<u16>(Mc.NbNeedles - inset), 0);
    pCmd->pFn_AnsOK = pCmd->pFn_AnsErr = get_Times_SelCnt;
    return pCmd;
}

// ---- The result

// Shows the distance D between needle and sensor (1/100 mm) and a mark: is it within the tolerance?
static void draw_Sensor(const T_AdjSelCnt& side, bool in_tolerance, i32 y) {
    const i32 D = side.Sensor * 2540 / Mc.Gauge / side.Needle;
    char text[TEXT_SIZE];
    get_TextComment(TXT_ON_NEEDLE, text);
    if (side.Sensor != 0) utf8_print(text, sizeof text, "%i.%02i mm", D / 100, D % 100);
    const i32 column = side.Behind == in_tolerance ? 1400 : 1438, row = D > 5 && D < 100 ? 392 : 430;
    Show_Img_Part(column, row, 32, 28, in_tolerance ? 285 : 550, y);
    if (in_tolerance)
        DFB_Align_Str_Right(&dflt_ctx, 279, static_cast<u16>(y + 5), text);
    else
        DFB_Align_Str_Left(&dflt_ctx, 590, static_cast<u16>(y + 5), text);
}

// expected: the selector's shift in the settings; offset: difference between the settings' scale and the board's.
static void draw_Side(const T_AdjSelCnt& side, i32 line, i32 name, i32 expected, i32 offset, i32 y) {
    put_MenuLine(line, 50, menu_Text(name));
    if (side.Needle == 0) return;
    const bool in_tolerance = std::abs(side.Shift + offset - expected) < 5;
    const i32 where =
        in_tolerance ? TXT_JUST_BEFORE_NEEDLE + !side.Behind : TXT_SENSOR_BEFORE_NEEDLE + side.Behind;
    put_MenuLine(line + 1, 50,
                 comment_Text(TXT_SHIFT_OF_SELECTOR) + ": " +
                     std::to_string(side.Shift + (in_tolerance ? offset : 0)) +
                     (side.Sensor ? ". " + comment_Text(where) : ""));
    draw_Sensor(side, in_tolerance, y);
}

static void draw_Result() {
    const i32 traps = YarnTrap.With_OnBed ? YarnTrap.Nb_R : 0;
    T_AdjSelCnt& counting = AdjSelCnt[Racking.Front != 0];
    counting.Shift += traps - (Racking.Front ? Sel_All.Offset_B : Sel_All.Offset_F);
    const DisplayFrame frame;
    draw_Side(AdjSelCnt[1], 2, MENU_BACK, Selector[4].SelCnt_Shift, Sel_All.Offset_B, 240);
    Show_Img_Part(909, 1125, 325, 167, 270, 250);
    draw_Side(AdjSelCnt[0], 14, MENU_FRONT, Selector[0].SelCnt_Shift, Sel_All.Offset_F - traps, 402);
    put_MenuLine(17, 50,
                 comment_Text(TXT_SHIFT_AND_DISTANCE) + ": " + std::to_string(Selector[0].SelCnt_Shift) +
                     ", " + std::to_string(Sel_All.SelCnt_Dist));
}

// ---- The run

static void chain_Out(i32 buffer, T_Chain& chain) {
    chain.add(cmd_reset_Counters(buffer));
    chain.add(cmd_Times(buffer, SEL_COUNT_F));
    chain.add(cmd_Times(buffer, SEL_COUNT_B));
    chain.add(cmd_Position(buffer, Cnt.Pos_Sel_End, manage_CarDecel_OtherSide));
}
static void chain_Back(i32 buffer, T_Chain& chain) {
    chain.add(cmd_Position(buffer, Cnt.Pos_First, begin_Home));
}

static i32 ctrl_Calibrate_SelCnt() {
    if (!Cnt.Adjusted && !SelCnt_Calibrated) return tell(TXT_COUNTER_NOT_ADJUSTED);
    const i32 level = get_In_Checked(CAR_INIT);
    if (level < 0) return level;
    SelCnt_Calibrated = true;
    cmd_SystCams_All(0);
    for (T_AdjSelCnt& side : AdjSelCnt) side = {};
    const T_ServiceEnd end = run_ServiceMove(
        {Car_Speed.Vel_Adjust_Cpt, delayed_Calibrate_CarMvt, chain_Out, chain_Back, level == 0});
    if (!end.Completed || end.Status != 0) return end.Status;
    exchange_Static(WAIT_OUTPUT, cmd_reset_Counters);
    clear_Menu();
    if (CalibrationAborted)
        tell(TXT_STOPPED_WITHOUT_RESULT);
    else
        draw_Result();
    Cnt.Adjusted = 0;
    if (Sel_All.SelCnt_Dist == 0) get_Confirmation(TXT_COUNTER_DISTANCE_NOT_SET, ASK_OK);
    wait_Key_Pressed();
    return 0;
}

u16 hmi_Calibrate_SelCnt() { return hmi_Init_Device(MENU_COUNTERS, ctrl_Calibrate_SelCnt, MENU_CALIBRATION); }
