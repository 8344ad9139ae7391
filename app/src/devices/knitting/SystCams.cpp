// Stitch cams: which ones a machine has, their initialisation, the watch of their control inputs, and their states as
// the boards' answers tell them.
#include "devices/knitting/SystCams.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_In.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "config/Settings.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "devices/Pictures.h"
#include "gui/sgr2dfb.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Busy.h"
#include "hmi/SlaveSoftware.h"
#include "hmi/Zones.h"
#include "records/Bus.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Screen.h"
#include "records/Trouble.h"
#include <algorithm>
#include <vector>

// Sets up the stitch cams of a model, moves them all for initialisation and keeps their last known
// state. init_Variables_SystCams must run first: it sets the count, binds the pass function and
// fills the component arrays, where NONE stands for an absent input. Entries run by system, then
// front and back bed, then cam, and the index arithmetic relies on that order. SystCams.State is
// shared: initialisation and the answer handlers write 0 for in, 1 for out or NOT_KNOWN, and the
// watch during a run reads it.
constexpr u16 NONE = 0xFFFF;

// ---- Which cams there are

namespace {
struct T_CamModel {
    // Becomes SystCams.Kind unless the stored settings name another one.
    u8 Kind;
    u8 Per_System; // cams, front and back bed together
    // Both limits are inclusive; init_Variables_SystCams checks System.Nb against them.
    u8 Systems_Min, Systems_Max;
    // Bound to cmd_SystCams, which appends the cam moves of one system to a pass.
    void (*Pass)(T_CmdEntry**, i32);
};
} // namespace

// Models without a case of their own fall to the last row: one transfer cam a bed and one to three
// systems.
static T_CamModel model_of(i32 type) {
    switch (type) {
    case MODEL_FOUR_CAMS: return {2, 8, 1, 2, cmd_SystCams_MultiFn};
    case MODEL_PELV_1: return {0, 2, 1, 1, cmd_SystCams_Simple};
    case MODEL_VELKOR:
    case MODEL_VELKOR_WEAVING: return {3, 20, 2, 2, cmd_SystCams_Velkor};
    case MODEL_PELV_2: return {5, 16, 2, 2, cmd_SystCams_NewVelkor_2};
    case MODEL_PELV_2P: return {6, 16, 2, 2, cmd_SystCams_NewVelkor_2P};
    case MODEL_QUILMO: return {1, 2, 1, 3, cmd_SystCams_Quilmocc};
    case MODEL_MIRSA:
    case MODEL_MIRSA_WEAVING: return {1, 2, 1, 3, cmd_SystCams_Simple};
    default: return {0, 2, 1, 3, cmd_SystCams_Simple};
    }
}

// Writes all three component numbers each time, so an input left out becomes NONE and no older
// number stays behind.
static void set_Cam(i32 index, i32 output, i32 input = NONE, i32 input_2 = NONE) {
    SystCams.ID_St_Cmd[index] = static_cast<u16>(output);
    SystCams.ID_St_Ctrl[index] = static_cast<u16>(input);
    SystCams.ID_St_Ctrl_2[index] = static_cast<u16>(input_2);
}

// One bed of one system; `bed` counts system 1 front, system 1 back, system 2 front, ... Components follow
// each other in the order of config/Vocabulary.h.
static void fill_Bed(i32 bed) {
    // Nb of 40 with two systems gives 10 cams a bed, so bed 3, the back of system 2, starts at
    // entry 30.
    const i32 cams = SystCams.Nb / System.Nb / 2, first = bed * cams;
    // The numbering leaves room for 10 outputs and 8 inputs in each bed: bed 3 starts 30 outputs
    // and 24 inputs after bed 0.
    const i32 output = CAM_1_CMD_S1_F + 10 * bed, input = CAM_1_CTRL_S1_F + 8 * bed;
    switch (Mc.DEZ_Type) {
    case MODEL_FOUR_CAMS: { // knitting right, knitting left, transfer right and its input, transfer left and its input
        static constexpr i32 START[4] = {CAM_KN_R_CMD_S1_F, CAM_KN_R_CMD_S1_B, CAM_KN_R_CMD_S2_F,
                                         CAM_KN_R_CMD_S2_B};
        const i32 c = START[bed];
        // The entries are stored as transfer left, knitting left, knitting right, transfer right,
        // unlike the order of the components. cmd_SystCams_MultiFn relies on this order for its
        // mask bits and for the sequence of the moves.
        set_Cam(first, c + 4, c + 5);
        set_Cam(first + 1, c + 1);
        set_Cam(first + 2, c);
        set_Cam(first + 3, c + 2, c + 3);
        break;
    }
    case MODEL_PELV_1: set_Cam(first, output); break;
    case MODEL_VELKOR:
    case MODEL_VELKOR_WEAVING:
        // Only the first eight cams have a control input; the last two are known by the answers of
        // their outputs alone.
        for (i32 k = 0; k < 10; k++) set_Cam(first + k, output + k, k < 8 ? input + k : NONE);
        break;
    case MODEL_PELV_2:
    case MODEL_PELV_2P: {
        // Indexed by cam: the first is watched by inputs 1 and 2, the fourth by 3, the seventh by
        // 6 and 7, the eighth by 4 and 5. The empty rows are filled with 0 and so have no input.
        static constexpr i32 INPUTS[8][2] = {{1, 2}, {}, {}, {3}, {}, {}, {6, 7}, {4, 5}}; // from 1, 0 none
        const auto input_of = [&](i32 number) { return number ? input + number - 1 : NONE; };
        for (i32 k = 0; k < 8; k++)
            set_Cam(first + k, output + k, input_of(INPUTS[k][0]), input_of(INPUTS[k][1]));
        break;
    }
    default: {
        static constexpr i32 OUTPUTS[6] = {TRANSF_CMD_S1_F, TRANSF_CMD_S1_B, TRANSF_CMD_S2_F,
                                           TRANSF_CMD_S2_B, TRANSF_CMD_S3_F, TRANSF_CMD_S3_B};
        // The control input of a transfer cam is the component right after its output.
        set_Cam(first, OUTPUTS[bed], OUTPUTS[bed] + 1);
    }
    }
}

static const T_Setting CAMS_CONF[] = {{"Type", SET_BYTE, &SystCams.Kind}};

i32 init_Variables_SystCams() {
    const T_CamModel model = model_of(Mc.DEZ_Type);
    my_assert_Text(System.Nb >= model.Systems_Min && System.Nb <= model.Systems_Max, "System.Nb <= 2");
    SystCams.Kind = model.Kind;
    cmd_SystCams = model.Pass;
    // Must be set before fill_Bed, which divides it to find the cams of a bed: 20 a system and two
    // systems give 40.
    SystCams.Nb = model.Per_System * System.Nb;
    init_Variable_SystCams_Ctrl_NV2();
    for (i32 bed = 0; bed < 2 * System.Nb; bed++) fill_Bed(bed);
    std::fill_n(SystCams.State, SystCams.Nb, NOT_KNOWN);
    // Read after the model's default was set, so that a stored Type wins over it.
    read_Settings({"SystCams", "Conf"}, CAMS_CONF);
    return 0;
}

u32 kind_TransfCam() { return SystCams.Kind; }

// Plain outputs need a newer software on the boards that carry them.
static bool plain_Outputs_allowed() {
    if (is_Model(MODEL_BASIC, MODEL_HUX)) return check_Slave_Software(4, "VLM_00.1.0.71", 1, 1) == 0;
    if (is_Mc_with_Came_Simple()) return check_Slave_Software(3, "QDRT_03.1.5.0", 1, 1) == 0;
    return false;
}

// Changes only the field in memory. update_Variables_SystCams then stores it and adapts the
// components.
u32 set_TransfCam_Kind(u32 kind) {
    // This model has a fixed kind: whatever is asked for, 1 is set and no change is reported.
    if (is_Model(MODEL_QUILMO)) {
        SystCams.Kind = 1;
        return 0;
    }
    if (kind == SystCams.Kind) return 0;
    bool allowed = false;
    switch (kind) {
    case 0: allowed = !is_Model(MODEL_FOUR_CAMS); break;
    // The only kind that depends on the board software as well as on the model.
    case 1: allowed = plain_Outputs_allowed(); break;
    case 2: allowed = is_Model(MODEL_FOUR_CAMS); break;
    case 3: allowed = has_Ten_Cams(); break;
    case 4: allowed = is_Model(MODEL_PELV_1); break;
    case 5: allowed = is_Model(MODEL_PELV_2); break;
    case 6: allowed = is_Model(MODEL_PELV_2P); break;
    default: LOG_ERROR("Invalid system cam kind %i", static_cast<i32>(kind)); return 1;
    }
    if (allowed) SystCams.Kind = kind;
    return allowed;
}

// The output of a transfer cam is declared as bistable or plain, each with its own number on the board.
i32 update_Variables_SystCams() {
    static constexpr struct {
        u16 Component;
        // Least number of systems at which the machine has this output.
        u8 Systems;
        u8 Out[2], Bistable[2]; // on MODEL_BASIC and MODEL_HUX, on the others
    } OUTPUTS[] = {
        {TRANSF_CMD_S1_F, 1, {5, 20}, {14, 14}},  {TRANSF_CMD_S2_F, 2, {7, 18}, {15, 13}},
        {TRANSF_CMD_S3_F, 3, {16, 16}, {12, 12}}, {TRANSF_CMD_S1_B, 1, {7, 16}, {13, 12}},
        {TRANSF_CMD_S2_B, 2, {5, 18}, {14, 13}},  {TRANSF_CMD_S3_B, 3, {20, 20}, {14, 14}},
    };
    write_Settings({"SystCams", "Conf"}, CAMS_CONF, "Systems");
    // Kinds above 1 don't choose between plain and bistable, so their components stay as they are.
    if (SystCams.Kind > 1) return 0;
    // `other` also serves as index into Out and Bistable: 0 for the two named models, 1 for the
    // rest.
    const bool plain = SystCams.Kind == 1, other = !is_Model(MODEL_BASIC, MODEL_HUX);
    const char* wanted = plain ? "OUT" : "OUT_BISTABLE";
    i32 result = 0;
    ConfigCursor cursor;
    for (const auto& output : OUTPUTS) {
        if (System.Nb < output.Systems) continue;
        const char* name = COMPONENTS_TABLE_Names[output.Component];
        if (find_Path({"Components", name}) != 0) {
            LOG_ERROR("SystCams : %s missing", name);
            continue;
        }
        char group[80] = "";
        const T_Setting sub_group[] = {{"ID_SubGroup", &group, ""}};
        read_Attributes(sub_group);
        // An output that already has the wanted group isn't written, so an unchanged configuration
        // returns 0 and asks for no new start.
        if (std::string_view(group) == wanted) continue;
        write_Attribute("ID_SubGroup", wanted);
        // Group and number must change together: on the other models TRANSF_CMD_S1_F is number 20
        // as plain output and 14 as bistable.
        write_Attribute("ID_Si", SET_BYTE, plain ? output.Out[other] : output.Bistable[other]);
        result = -1;
    }
    return result;
}

// ---- All cams at once

static u32 exchange_Time() { return has_TwinSystems() ? 2 * WAIT_ROW : WAIT_TRAVEL; }

// Switches the outputs of the chosen cams, one after the other in each bed, both beds side by side. A cam
// whose board answers with an error ends its bed's chain: it has failed, and those behind it were not moved.
template <class Choose> static i32 switch_Cams(u8 state, std::vector<u8>& failed, Choose choose) {
    // Links the two steps below: the first notes the command of each cam here, the second looks up
    // its answer. A null entry is a cam that wasn't commanded, and its state is left alone.
    std::vector<T_CmdEntry*> commands(SystCams.Nb, nullptr);
    const i32 per_bed = SystCams.Nb / System.Nb / 2;
    return exchange_Static_Read(
        exchange_Time(),
        [&](i32 buffer) {
            T_Chain beds;
            T_CmdEntry* last[2] = {};
            for (i32 i = 0; i < SystCams.Nb; i++) {
                const u16 output = SystCams.ID_St_Cmd[i];
                if (!component_exists(output) || !choose(i)) continue;
                T_CmdEntry* command = cmd_Out(buffer, output, state, ANSWER_WANTED);
                commands[i] = command;
                // An even quotient is a front bed, an odd one a back bed. With 10 cams a bed, cam
                // 13 joins the back chain and cam 23 the front chain, so the same beds of all
                // systems share one chain.
                T_CmdEntry*& tail = last[i / per_bed % 2];
                tail = tail ? after(tail, command) : beds.add(command);
            }
            return beds.pFirst;
        },
        [&](i32) {
            for (i32 i = 0; i < SystCams.Nb; i++) {
                const T_CmdEntry* command = commands[i];
                if (!command) continue;
                const T_MsgRecord* answer = msg_of(command->Msg_Ans);
                const bool error = answer && answer->is_Error();
                if (error) failed[i] = 1;
                // A missing answer makes the state unknown but doesn't mark the cam as failed,
                // since it may only have stood behind a failed one. For a cam with a control input
                // a good answer changes nothing here: read_Back decides its state.
                if (error || !answer)
                    SystCams.State[i] = NOT_KNOWN;
                else if (!component_exists(SystCams.ID_St_Ctrl[i]))
                    SystCams.State[i] = state;
            }
        });
}

// Demands a full out and in. Level 1 turns an unknown state into 1, and only from 1 does level 0
// lead to 0. A cam stuck inside reads 0 twice and stays NOT_KNOWN; one stuck outside stays at 1.
// Both therefore differ from the 0 that init_SystCams_All expects at the end.
static i32 manage_SystCams_State_Static(T_CmdEntry* command) {
    const T_MsgRecord* answer = msg_of(command->Msg_Ans);
    if (answer && !answer->is_Error()) {
        const u16 component = component_of(command);
        const u8 level = answer->pP[2];
        for (i32 i = 0; i < SystCams.Nb; i++) {
            if (SystCams.ID_St_Ctrl[i] != component) continue;
            if (level > 1) SystCams.State[i] = NOT_KNOWN;
            if (level == 1 && SystCams.State[i] == NOT_KNOWN) SystCams.State[i] = 1;
            if (level == 0 && SystCams.State[i] == 1) SystCams.State[i] = 0;
        }
    }
    // Passed on after an error too, which has left the state as it was.
    return send_CmdStruct_ToCalc_Static(command);
}

static i32 read_Back() {
    return exchange_Static(WAIT_TRAVEL, [](i32 buffer) {
        T_Chain chain;
        for (i32 i = 0; i < SystCams.Nb; i++) {
            const u16 input = SystCams.ID_St_Ctrl[i];
            if (!component_exists(input)) continue;
            T_CmdEntry* command = chain.add(cmd_getIn(buffer, boards_of(input), input, POS_NOW));
            // One handler serves both outcomes, as it tells errors apart itself.
            command->pFn_AnsOK = command->pFn_AnsErr = manage_SystCams_State_Static;
        }
        return chain.pFirst;
    });
}

static void list_Failed(const std::vector<u8>& failed) {
    end_init(); // the busy indicator stands where the list comes
    clear_Menu();
    i32 line = 0;
    for (i32 i = 0; i < SystCams.Nb; i++) {
        if (!failed[i]) continue;
        const u16 output = SystCams.ID_St_Cmd[i];
        // Held from building the text to printing it, because Screen.Alarm.Text is shared and
        // serves here only as a buffer. clear_Alarm empties it after the loop.
        DisplayLock lock(mutex_Display);
        build_Alarm_SystCams(boards_of(output), output);
        // Failures beyond the lines of the menu are not printed.
        if (line < Screen.Menu.Lines)
            SGR_PutStr(Screen.Menu.Pos[line].X, Screen.Menu.Pos[line].Y, Screen.Alarm.Text, 1);
        line++;
    }
    clear_Alarm();
}

// Moves all cams in, then those without a control input out and in, then those with one out and in. The inputs are read
// after each move: a cam has failed when its input didn't follow.
i32 init_SystCams_All() {
    // The unknown start matters: manage_SystCams_State_Static reaches 0 only by way of NOT_KNOWN
    // and 1.
    std::fill_n(SystCams.State, SystCams.Nb, NOT_KNOWN);
    std::vector<u8> failed(SystCams.Nb, 0);
    const auto watched = [](i32 i) { return component_exists(SystCams.ID_St_Ctrl[i]) != 0; };

    i32 status = switch_Cams(0, failed, [](i32) { return true; });
    // Out, then in. After a timeout none of the following exchanges is started, and the status is
    // carried down to the common exit.
    for (u8 state : {1, 0})
        if (status != ANS_ERR_TIMEOUT)
            status = switch_Cams(state, failed, [&](i32 i) { return !watched(i); });
    for (u8 state : {1, 0}) {
        if (status != ANS_ERR_TIMEOUT) status = switch_Cams(state, failed, watched);
        // Leaves before read_Back, whose own status would otherwise replace the timeout.
        if (status == ANS_ERR_TIMEOUT) break;
        // The cams need this time to travel; read at once, the inputs could still show the old
        // position.
        sleep_ms(TIME_TO_MOVE);
        status = read_Back();
    }
    if (status == ANS_ERR_TIMEOUT) {
        clear_Alarm();
        sleep_ms(500);
        return show_Timeout(status, Broadcast[CAN_A].Mask);
    }
    // A cam with an input must have been seen out and then in, which leaves 0. Those without an
    // input fail only by an error answer, noted in switch_Cams.
    for (i32 i = 0; i < SystCams.Nb; i++)
        if (watched(i) && SystCams.State[i] != 0) failed[i] = 1;
    if (std::find(failed.begin(), failed.end(), 1) == failed.end()) return 0;
    list_Failed(failed);
    return -1;
}

i32 cmd_SystCams_All(u8 state) {
    my_assert(Mc.NbHeads <= 1);
    for (i32 i = 0; i < SystCams.Nb; i++) {
        const u16 output = SystCams.ID_St_Cmd[i];
        if (!component_exists(output)) continue;
        // Only a timeout ends the sequence; after another error the next cam is still switched.
        if (set_Out_Checked(output, state) == ANS_ERR_TIMEOUT) return ANS_ERR_TIMEOUT;
        sleep_ms(50);
    }
    return 0;
}

// ---- Watch during a run

void cmd_InsSecurity_Run_SystCams(i32 buffer, T_Chain& chain) {
    for (i32 i = SystCams.Nb - 1; i >= 0; i--) {
        for (u16 input : {SystCams.ID_St_Ctrl[i], SystCams.ID_St_Ctrl_2[i]}) {
            if (!component_exists(input)) continue;
            const u8 state = SystCams.State[i];
            // The watch gets the level that contradicts the state: a cam that is in, state 0, is
            // watched for level 1. With an unknown state there is nothing to compare with, so no
            // watch is started.
            if (state <= 1) chain.add(cmd_Watch(buffer, input, state == 0, 0));
            // Set even where no watch starts now, because a later pass can start one on the same
            // input.
            Component[input].Callback = manage_Run_SecurityIn;
        }
    }
}

void restore_SystCams() {
    for (i32 i = 0; i < SystCams.Nb; i++) restore_Output(SystCams.ID_St_Cmd[i], SystCams.State[i]);
}

// `from` lets the caller go on behind the last hit, as more than one entry may name the same
// input. NONE is refused because it would match the entries without an input.
static i32 cam_of_Input(u16 component, i32 from = 0) {
    for (i32 i = from; i < SystCams.Nb; i++)
        if (component != NONE &&
            (SystCams.ID_St_Ctrl[i] == component || SystCams.ID_St_Ctrl_2[i] == component))
            return i;
    return -1;
}
// A cam in state 1 whose input reads 0 gives 1. Cams with an unknown state can't contradict, and
// those switched by hand are left out because their position differs on purpose.
u8 is_ID_St_SystCams_With_Diff_State(u16 component, u8 level) {
    for (i32 i = cam_of_Input(component); i >= 0; i = cam_of_Input(component, i + 1))
        if (SystCams.State[i] <= 1 && SystCams.State[i] != level &&
            !is_Switched_By_Hand(SystCams.ID_St_Cmd[i]))
            return 1;
    return 0;
}

// ---- Answers

static i32 record_State(const T_CmdEntry* command, const u16* table, u8 state) {
    // Both tables run parallel to State, so the place found in either is the index of the cam.
    // Second control inputs are not searched.
    const u16* end = table + SystCams.Nb;
    const u16* found = std::find(table, end, component_of(command));
    // A component outside the table changes nothing and is no error.
    if (found == end) return 0;
    SystCams.State[found - table] = state;
    disp_Update_State_SystCams_NV2();
    return 0;
}
// For the command that ends the watch before a move: until the watch starts again, the position
// counts as unknown.
i32 manage_SystCams_Ctrl_Disable(T_CmdEntry* command) {
    return record_State(command, SystCams.ID_St_Ctrl, NOT_KNOWN);
}
// For the command that starts the watch again after a move out; its counterpart below serves a
// move in.
i32 manage_SystCams_Ctrl_Out(T_CmdEntry* command) { return record_State(command, SystCams.ID_St_Ctrl, 1); }
i32 manage_SystCams_Ctrl_In(T_CmdEntry* command) { return record_State(command, SystCams.ID_St_Ctrl, 0); }
// For cams without a control input, where the answer of the output is all there is to go by.
i32 manage_SystCams_Cmd_Out(T_CmdEntry* command) { return record_State(command, SystCams.ID_St_Cmd, 1); }
i32 manage_SystCams_Cmd_In(T_CmdEntry* command) { return record_State(command, SystCams.ID_St_Cmd, 0); }
