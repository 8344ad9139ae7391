/*
 * Lets the operator change one parameter of the running program from the running screen. An editor
 * takes the parameter from the pass being executed, or from a reference number for a stitch, and
 * edit_Param asks for a value within its bounds. An accepted value is written in place first;
 * store_Param then either saves it as a machine setting or reports a program change. A changed
 * stitch is also copied to its partner in the other article.
 */
#include "screens/run/HMI_RunParams.h"
#include "config/Settings.h"
#include "devices/fabric/TakeDown.h"
#include "hmi/DFB_Modal.h"
#include "hmi/Questions.h"
#include "program/MDP.h"
#include "program/Package.h"
#include "records/Adapt.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"
#include "records/KeyCodes.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "screens/production/Production.h"

static T_CmdStruct* executed_Pass() {
    const i32 current = CmdManage.READ_CurrentIndex;
    return current < 0 ? nullptr : &CmdStruct[current];
}

// The parameter is recognised by its address, so a copy with the same number would count as a
// program parameter. The table points at the live values, which must therefore be set before this
// call.
void store_Param(const T_ModDefParam* param) {
    static const struct {
        T_ModDefParam* Param;
        const char* Device;
        T_Setting Setting[1];
    } OWN[] = {{&Comb.Torque, "Comb", {{"Torque_Default", &Comb.Torque.Value}}},
               {&Comb_Pos_2.Torque, "Comb", {{"Torque_Wait", &Comb_Pos_2.Torque.Value}}},
               {&TkDw_Low.Torque, "TkDw_Low", {{"Torque_Default", &TkDw_Low.Torque.Value}}},
               {&Car_Speed.Trap, "YarnTraps", {{"Car_Speed", &Car_Speed.Trap.Value}}}};
    for (const auto& own : OWN)
        if (param == own.Param) {
            write_Settings({own.Device, "Const"}, own.Setting);
            return;
        }
    note_Param_Change();
}

// A null parameter, or one whose bounds leave no choice, opens no question. KEY_NONE comes back in
// each case, so callers can't tell a refusal from a change.
static u16 edit_Param(T_ModDefParam* param) {
    if (param && param->Min < param->Max && get_MDP_Value_FromHMI(param)) store_Param(param);
    return KEY_NONE;
}

u16 change_Param_Dyn_V_CAR_Modal() {
    const T_CmdStruct* pass = executed_Pass();
    return edit_Param(pass ? pass->pCarSpeed : nullptr);
}

u16 change_Param_Dyn_V_TKDWUP_Modal() {
    const T_CmdStruct* pass = executed_Pass();
    if (!pass || !pass->TkDw_Open) return edit_Param(pass ? pass->pTkDw_Up : nullptr);
    get_Confirmation(TXT_TAKE_DOWN_SPEED_FIXED, ASK_OK); // the rollers are open: there is no speed
    return KEY_NONE;
}

static u16 change_Param_Dyn_TKDWLOW_TORK_Modal() {
    const T_CmdStruct* pass = executed_Pass();
    return edit_Param(pass ? pass->pTkDw_Low : nullptr);
}

static u16 change_Param_Dyn_COMB_TORK_Modal() {
    const T_CmdStruct* pass = executed_Pass();
    return edit_Param(pass ? pass->pComb : nullptr);
}

u16 change_Param_Dyn_MOTLOW_TORK_Modal() {
    return TkDw_Low.With ? change_Param_Dyn_TKDWLOW_TORK_Modal() : change_Param_Dyn_COMB_TORK_Modal();
}

u16 change_Param_Dyn_Stitch_Modal(i32 reference) {
    T_ModDefParam* param = nullptr;
    // 30003 picks Stitch[2] of the standard stitches; numbers above 30005 go to get_MDP_Entry, and
    // lower ones give no parameter.
    if (reference >= 30001 && reference <= 30005)
        param = &Adapt.Std_Params.Stitch[reference - 30001];
    else if (reference > 30005 && reference <= 35536)
        param = get_MDP_Entry(static_cast<u16>(reference));
    if (!param) return KEY_NONE;
    const i16 before = param->Value;
    edit_Param(param);
    if (param->Value != before) modify_MDP_MA(param);
    return KEY_NONE;
}

void modify_MDP_MA(const T_ModDefParam* param) {
    if (!param || param->Type != MDP_STITCH || param->Number < 0) return;
    const i32 partner = param->Number + (param->Number < SECOND_ARTICLE ? SECOND_ARTICLE : -SECOND_ARTICLE);
    for (i32 panel = Package.Batch; panel <= Package.Nb; panel++) { // from 1; only 0 without a batch
        if (!is_Sample_MultiArticle(panel)) continue;
        T_ModDefParam* other = get_pParam_from_Num(MDP_STITCH, partner, panel);
        // A panel may map the number to a parameter of its own; only a panel that resolves it to
        // this very object passes the value on.
        if (other && get_pParam_from_Num(MDP_STITCH, param->Number, panel) == param)
            other->Value = param->Value;
    }
}

T_ModDefParam* get_pParam_from_Num(i32 type, i32 number, i32 panel) {
    if (panel < 0 || panel > Package.Nb || number < 0) return nullptr;
    if (!ModDefParams.Counted) MDParam_Update_Nb_Types();
    const u16* map = Package.Panel[panel].DefParams;
    for (i32 i = 0; map && i < ModDefParams.Nb; i++) {
        if (map[i] >= ModDefParams.Nb) continue; // the panel does not have it
        T_ModDefParam& param = ModDefParams.Param[map[i]];
        if (param.Type == type && param.Number == number) return &param;
    }
    return nullptr;
}

i32 get_MDP_Value_FromHMI(T_ModDefParam* param) {
    T_ValueRequest request;
    request.Min = param->Min;
    request.Value = param->Value;
    request.Max = param->Max;
    request.Title = param->Descr;
    if (!dfb_show_modal_MDP(&request, 0)) return 0;
    const i16 value = static_cast<i16>(request.Value);
    // The take-down check runs before the write, so a refused value leaves the old one in force.
    if (param->Type == MDP_TAKEDOWN && !check_HD_TkDn_value(param, value)) return 0;
    param->Value = value;
    return 1;
}
