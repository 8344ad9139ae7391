// Tests whether the needle sensors see every needle. The carriage runs to and fro as often as the operator wants. After
// each pass both carriage boards report how many needles their two sensors have counted. A wrong count ends the test.
//
//     lo  needle 1 ..................... needle N   hi
//      |-- [out] counter 0, count lo to hi --------->|  turn
//      |<------------------- count hi to lo [back] --|  turn, or home after the last run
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
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/YarnDevices.h"

static struct {
    i32 Nb, Done;       // runs wanted, begun
    i32 Count[2][2][2]; // last count of a board (front, back) in a direction (back, out) by a sensor; -1 none
} SensorCheck;

// ---- Passes (bus reader, but for the first two)

static i32 get_SelCnt(T_CmdEntry* pCmd) {
    const T_MsgRecord* pAns = msg_of(pCmd->Msg_Ans);
    if (pAns->is_Error()) return 0;
    const bool front = pAns->Slaves == boards_of(SEL_COUNT_F), out = !(pAns->pP[0] & 0x80);
    const i32 traps[2] = {YarnTrap.Nb_L, YarnTrap.Nb_R}; // yarn traps on the front bed are counted, too
    bool wrong = false;
    for (i32 i = 0; i < 2; i++) {
        i32& count = SensorCheck.Count[!front][out][i] = pAns->Word(2 + 2 * i);
        if (front && count != 0 && YarnTrap.With_OnBed) count -= traps[i];
        wrong |= count != Mc.NbNeedles;
    }
    if (wrong) fail_ServiceMove();
    return 0;
}

static void chain_Pass(i32 buffer, T_Chain& chain);

// Position event at the end of a pass. Builds the next pass, unless it is ready: run_ServiceMove has built the first
// two.
static i32 manage_carriage_transition(T_CmdEntry* pCmd) {
    if (CmdManage.READ_NextIndex < 0) add_ServicePass(chain_Pass);
    return manage_CarDecel_OtherSide(pCmd);
}

static void chain_Pass(i32 buffer, T_Chain& chain) {
    const i32 beyond = YarnTrap.Offset_Next_Cnt, margin = is_Model(MODEL_PELV_2) ? beyond : 2 * beyond;
    const i32 lo = Cnt.Pos_First - beyond, hi = Cnt.Pos_Sel_End + margin;
    const bool out = CmdStruct[buffer].DirIndexMask == 0;
    if (out)
        chain.add(cmd_reset_Counters(buffer));
    else
        SensorCheck.Done++;
    for (u16 counter : {SEL_COUNT_F, SEL_COUNT_B}) {
        T_CmdEntry* pCmd = cmd_get_SelCnt(buffer, boards_of(counter), counter,
                                          static_cast<u16>(out ? lo : hi), static_cast<u16>(out ? hi : lo));
        pCmd->pFn_AnsOK = pCmd->pFn_AnsErr = get_SelCnt;
        chain.add(pCmd);
    }
    const bool last = !out && SensorCheck.Done >= SensorCheck.Nb;
    chain.add(last ? cmd_Position(buffer, Cnt.Pos_First - margin, begin_Home)
                   : cmd_Position(buffer, out ? hi : lo, manage_carriage_transition));
}

// ---- The result

static void draw_Count(i32 count, i32 x, i32 y, bool out) {
    Show_Img_Part(count == Mc.NbNeedles ? 610 : 625, 260, 15, 15, x, y);
    Show_Img_Part(out ? 610 : 634, 280, 24, 15, x - 70, y);
    DFB_Align_Str_Right(&dflt_ctx, static_cast<u16>(x - 10), static_cast<u16>(y),
                        std::to_string(count).c_str());
}

static void display_result() {
    const DisplayFrame frame;
    put_MenuLine(4, 50, menu_Text(MENU_BACK));
    for (i32 board : {0, 1})
        for (i32 out : {0, 1})
            for (i32 i : {0, 1})
                draw_Count(SensorCheck.Count[board][out][i], i == 0 ? 290 : 630,
                           250 + (board == 0 ? 152 : -20) + 20 * out, out);
    Show_Img_Part(909, 1125, 325, 167, 270, 250);
    put_MenuLine(13, 50, menu_Text(MENU_FRONT));
    char text[TEXT_SIZE];
    utf8_sprintf(text, comment_Text(TXT_NEEDLES_EXPECTED).c_str(), Mc.NbNeedles);
    put_MenuLine(16, 50, text);
}

static i32 ctrl_Sensor_SelCnt() {
    end_init();
    if (!Cnt.Adjusted) return tell(TXT_COUNTER_NOT_ADJUSTED);
    SensorCheck.Nb = 1;
    if (!get_Int_Value_FromHMI(TXT_NB_RUNS, &SensorCheck.Nb, 1, 9999)) return 0;
    cmd_SystCams_All(0);
    const u8 shock = Shock.Enable;
    Shock.Enable = 0;
    T_ServiceEnd end;
    do { // again when the movement has failed and the operator wants it
        SensorCheck.Done = 0;
        for (auto& board : SensorCheck.Count)
            for (auto& way : board) way[0] = way[1] = -1;
        const i32 level = get_In_Checked(CAR_INIT);
        end.Status = level;
        if (level < 0) break;
        end = run_ServiceMove(
            {Car_Speed.Vel_Adjust_Cpt, delayed_Calibrate_CarMvt, chain_Pass, chain_Pass, level == 0});
    } while (end.Status != 0 && get_UserConfirmationChoice(TXT_PRESS_OK));
    Shock.Enable = shock;
    if (end.Status != 0) return end.Status;

    if (end.Completed) exchange_Static(WAIT_OUTPUT, cmd_reset_Counters);
    clear_Menu();
    u16 key;
    do {
        display_result();
        key = wait_Key();
    } while (!ends_Page(key));
    clear_Menu();
    clear_Comment();
    return 0;
}

u16 hmi_ctrl_Sensor_SelCnt() { return hmi_Init_Device(MENU_COUNTERS, ctrl_Sensor_SelCnt, MENU_TESTS); }
