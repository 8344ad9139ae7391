// Sinkers: settings, states (from the boards' answers), initialisation and the check of the loaded program.
#include "devices/knitting/Sinker.h"
#include "Clock.h"
#include "Log.h"
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "comm/Delivery.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "config/Settings.h"
#include "devices/Device.h"
#include "gui/sgr2dfb.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Texts.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include <algorithm>

// Entry 2 * system + bed (front, back): outputs for the two directions, control input.
static constexpr struct {
    // With systems counted from 0, the back bed of the second system is entry 2 * 1 + 1 = 3. Its
    // outputs go to places 6 and 7 of Sinker.ID_St_Cmd.
    u16 RL, LR, Input;
} UNITS[6] = {
    {SINKER_CMD_S1_F_RL, SINKER_CMD_S1_F_LR, SINKER_CTRL_S1_F},
    {SINKER_CMD_S1_B_RL, SINKER_CMD_S1_B_LR, SINKER_CTRL_S1_B},
    {SINKER_CMD_S2_F_RL, SINKER_CMD_S2_F_LR, SINKER_CTRL_S2_F},
    {SINKER_CMD_S2_B_RL, SINKER_CMD_S2_B_LR, SINKER_CTRL_S2_B},
    {SINKER_CMD_S3_F_RL, SINKER_CMD_S3_F_LR, SINKER_CTRL_S3_F},
    {SINKER_CMD_S3_B_RL, SINKER_CMD_S3_B_LR, SINKER_CTRL_S3_B},
};

// ---- Settings

static i32 default_OptimizationPoint() {
    // Weaving machines get 1 if the gauge is 14 and the first front sinker has no output to the
    // right, otherwise 0.
    if (!is_Weaving_Machine()) return 2;
    return Mc.Gauge == 14 && !component_exists(SINKER_CMD_S1_F_LR);
}
// OptimizationPoint has no default here because it depends on the machine; init_Variables_Sinker
// sets it between the defaults and the read.
static const T_Setting SINKER_CONF[] = {
    {"With", SET_BOOL, &Sinker.With, 0},
    {"Control", SET_BOOL, &Sinker.Control, 0},
    {"OptimizationPoint", SET_INT, &Sinker.OptimizationPoint},
};
static const T_Setting SINKER_CONST[] = {{"Enable", SET_BOOL, &Sinker.Enable}};

// Nb stays 0 when no sinkers are fitted. Loops over the entries are then empty, and
// update_Variables_Sinker can tell that the tables were not filled.
i32 init_Variables_Sinker() {
    Sinker.Nb = 0;
    set_Defaults(SINKER_CONF);
    Sinker.OptimizationPoint = static_cast<u32>(default_OptimizationPoint());
    read_Settings({"Sinker", "Conf"}, SINKER_CONF);
    // In use by default when fitted; the "Const" group read below may override it.
    Sinker.Enable = Sinker.With;
    if (!Sinker.With) return 0;
    read_Settings({"Sinker", "Const"}, SINKER_CONST);
    Sinker.Nb = static_cast<u32>(2 * System.Nb);
    for (u32 e = 0; e < Sinker.Nb; e++) {
        // The pairs keep this order so that an output's place divided by 2 gives its entry, as
        // manage_Sinker_Ctrl_State relies on.
        Sinker.ID_St_Cmd[2 * e] = UNITS[e].RL;
        Sinker.ID_St_Cmd[2 * e + 1] = UNITS[e].LR;
        Sinker.ID_St_Ctrl[e] = UNITS[e].Input;
        // Until a first state is recorded, the comparison with the control inputs stays silent.
        Sinker.State[e] = SINKER_UNKNOWN;
    }
    return 0;
}

// Numbers on the boards: usual machines; those with eight or ten cams; one output a bed. 0 = there is none.
static constexpr struct {
    // The index is the column chosen in update_Variables_Sinker. In the last column just the front
    // output to the left and the back output to the right have numbers, matching the declarations
    // made for single outputs.
    u8 Output_RL[3], Output_LR[3], Input[3];
} PINS[6] = {
    {{9, 20, 9}, {21, 22, 0}, {16, 27, 11}}, {{23, 18, 0}, {1, 16, 1}, {18, 11, 3}},
    {{5, 16, 5}, {24, 18, 0}, {19, 11, 7}},  {{24, 22, 0}, {5, 20, 5}, {19, 27, 7}},
    {{1, 1, 1}, {23, 23, 0}, {18, 0, 3}},    {{21, 21, 0}, {9, 9, 9}, {16, 0, 11}},
};

// Even entries belong to the front board, odd ones to the back board. The result tells the caller
// whether a restart is needed.
static bool declare(u16 component, i32 entry, const char* group, u8 pin) {
    return declare_Component(component, STITCH_RL_MOT_S1_B, entry % 2 == 0 ? "CAR_Front" : "CAR_Back", group,
                             pin, 0);
}

// Returns -1 if the change takes effect only after a restart, else 0. The settings are written
// before the test of With, so that switching the sinkers off is saved too.
i32 update_Variables_Sinker() {
    write_Settings({"Sinker", "Conf"}, SINKER_CONF, "Systems");
    if (!Sinker.With) return 0;
    bool restart = Sinker.Nb == 0; // switched on since the start: init_Variables_Sinker must fill the tables
    const bool single = is_Machine_uses_sinker_with_EV1(), watched = Sinker.Enable && Sinker.Control;
    // Eight cams also count as single output, so the cams must be tested first: such a machine
    // takes column 1, while one of gauge 8 without eight or ten cams takes column 2.
    const i32 column = has_Eight_Cams() || has_Ten_Cams() ? 1 : single ? 2 : 0;
    // PINS holds for machines with guide motors.
    for (i32 system = 0; YG_All.With_Motor && system < System.Nb; system++) {
        const i32 front = 2 * system, back = front + 1;
        // The |= form runs each declaration; a short-circuit || would skip the later ones once a
        // restart is due.
        restart |= declare(UNITS[front].RL, front, "OUT", PINS[front].Output_RL[column]);
        // With one output per bed, the front one is declared under its left name and the back one
        // under its right name.
        if (!single) {
            restart |= declare(UNITS[back].RL, back, "OUT", PINS[back].Output_RL[column]);
            restart |= declare(UNITS[front].LR, front, "OUT", PINS[front].Output_LR[column]);
        }
        restart |= declare(UNITS[back].LR, back, "OUT", PINS[back].Output_LR[column]);
        for (i32 entry : {front, back})
            if (watched && PINS[entry].Input[column])
                restart |= declare(UNITS[entry].Input, entry, "IN", PINS[entry].Input[column]);
    }
    return restart ? -1 : 0;
}

u8 is_Sinker_with() { return Sinker.With; }
u8 is_Sinker_Sec_With() { return is_Sinker_active() && Sinker.Control; }
// Leaves Nb and the tables alone. If they are still empty, update_Variables_Sinker asks for a
// restart.
void activate_sinker(u8 value) { Sinker.With = Sinker.Enable = value; }
void activate_sinker_sec(u8 value) { Sinker.Control = value; }
void set_Sinker_optimization(u32 point) { Sinker.OptimizationPoint = point; }
u32 get_Sinker_optimization() { return Sinker.OptimizationPoint; }
u8 is_Machine_uses_sinker_with_EV1() { return Mc.Gauge < 11 || has_Eight_Cams(); }

// Also true when the sinkers were switched on since the start, as there are no entries yet to
// contradict it.
static u8 is_Sinker_State(u32 state) {
    return !Sinker.With || std::all_of(Sinker.State, Sinker.State + Sinker.Nb,
                                       [state](const Atomic<u32>& s) { return s == state; });
}
u8 is_Sinker_StateOFF() { return is_Sinker_State(SINKER_OFF); }

// ---- Control inputs and answers

static i32 entry_of_Input(u16 component) {
    // Searches just the entries in use; the rest of the array isn't filled for this machine.
    u16* end = Sinker.ID_St_Ctrl + Sinker.Nb;
    const u16* found = std::find(Sinker.ID_St_Ctrl, end, component);
    return found == end ? -1 : static_cast<i32>(found - Sinker.ID_St_Ctrl);
}
// A sinker at work in either direction should give a level other than 0. State SINKER_RL with
// level 0 returns 1; SINKER_OFF with level 0 returns 0. Inputs that aren't in the table and
// unknown states return 0.
u8 is_ID_St_Sinker_With_Diff_State(u16 component, u8 level) {
    const i32 entry = entry_of_Input(component);
    if (entry < 0 || Sinker.State[entry] == SINKER_UNKNOWN) return 0;
    // Switching by hand bypasses the recorded state, so a difference says nothing here. Either
    // direction's output is enough.
    if (is_Switched_By_Hand(Sinker.ID_St_Cmd[2 * entry]) ||
        is_Switched_By_Hand(Sinker.ID_St_Cmd[2 * entry + 1]))
        return 0;
    return (Sinker.State[entry] != SINKER_OFF) != (level != 0);
}
static u8 is_Sinker_ID_St_Front(u16 component) {
    return component == SINKER_CTRL_S1_F || component == SINKER_CTRL_S2_F || component == SINKER_CTRL_S3_F;
}
static i32 num_Syst_Sinker(u16 component) {
    // Entries 0 to 3 cover the first two systems; whatever isn't found there is reported as system
    // 3.
    for (i32 e = 0; e < 4; e++)
        if (UNITS[e].Input == component) return e / 2 + 1;
    return 3;
}

// Shared by the four answer handlers. A command without a message is ignored, and the result is 0
// in every case.
static i32 manage_Sinker_Ctrl_State(T_CmdEntry* command, u32 state) {
    const T_MsgRecord* message = command ? msg_of(command->Msg_Cmd) : nullptr;
    if (!message) return 0;
    const u16 component = component_of(command);
    // While the inputs are watched, the command may name a control input, so those are searched
    // first. Otherwise, or if that fails, the outputs are searched: place 7 belongs to entry 7 / 2
    // = 3.
    i32 entry = is_Sinker_Sec_With() ? entry_of_Input(component) : -1;
    if (entry < 0) {
        u16* end = Sinker.ID_St_Cmd + 2 * Sinker.Nb;
        const u16* found = std::find(Sinker.ID_St_Cmd, end, component);
        if (found != end) entry = static_cast<i32>(found - Sinker.ID_St_Cmd) / 2;
    }
    if (entry >= 0)
        Sinker.State[entry] = state;
    else
        LOG_ERROR("manage_Sinker_Ctrl_State_IDSt inconnu");
    return 0;
}
i32 manage_Sinker_Ctrl_OFF(T_CmdEntry* command) { return manage_Sinker_Ctrl_State(command, SINKER_OFF); }
i32 manage_Sinker_Ctrl_RL(T_CmdEntry* command) { return manage_Sinker_Ctrl_State(command, SINKER_RL); }
i32 manage_Sinker_Ctrl_LR(T_CmdEntry* command) { return manage_Sinker_Ctrl_State(command, SINKER_LR); }
// Afterwards is_ID_St_Sinker_With_Diff_State reports nothing for this sinker until a known state
// is recorded.
i32 manage_Sinker_Ctrl_UNKWN(T_CmdEntry* command) {
    return manage_Sinker_Ctrl_State(command, SINKER_UNKNOWN);
}

static void build_Alarm_Sinker(u16 component) {
    char system[TEXT_SIZE], side[TEXT_SIZE];
    get_TextMenu(MENU_SYSTEM, system);
    get_TextMenu(is_Sinker_ID_St_Front(component) ? MENU_FRONT : MENU_BACK, side);
    DisplayLock lock(mutex_Display);
    build_AlarmString(ALARM_SINKERS_NOT_IN_POSITION);
    append_AlarmString("%s %d %s", system, num_Syst_Sinker(component), side);
}
i32 disp_Alarm_Sinker(u16 component) {
    // Held over building and display, so that no other thread changes the alarm text in between.
    // build_Alarm_Sinker locks again, so the mutex must let its owner do that.
    DisplayLock lock(mutex_Display);
    build_Alarm_Sinker(component);
    disp_AlarmText();
    return 0;
}

// ---- At once

// Boards that don't answer are added to `silent`, and get no further commands.
static i32 set_Outputs(i32 sys, i32 code, u8 direction, u64& silent) {
    // Systems count from 1 here, but from 0 in UNITS.
    my_assert((sys > 0) && (sys <= System.Nb));
    const T_Sinker_Out out = fill_Sinker_Out(code, direction);
    i32 status = 0;
    // The order is front left, front right, back left, back right. For system 2, step 3 has bed 1
    // and takes the right output of UNITS[3].
    for (i32 i = 0; i < 4; i++) {
        const i32 bed = i / 2;
        const auto& unit = UNITS[2 * (sys - 1) + bed];
        const u16 output = i % 2 == 0 ? unit.RL : unit.LR;
        status = 0;
        // Skipping a silent board avoids waiting for another timeout on each of its outputs.
        if (!component_exists(output) || (boards_of(output) & silent)) continue;
        status = set_Out_General(output, i % 2 == 0 ? out.RL[bed] : out.LR[bed]);
        if (status == ANS_ERR_TIMEOUT) silent |= boards_of(output);
    }
    return silent ? ANS_ERR_TIMEOUT : status;
}
i32 set_Sinker_Out_General(i32 sys, i32 code, u8 direction) {
    u64 silent = 0;
    return set_Outputs(sys, code, direction, silent);
}
i32 set_Sinker_Out_All_General(i32 code, u8 direction) {
    // Shared by all systems, so a board that fails in the first isn't asked again in the next.
    u64 silent = 0;
    for (i32 system = 1; system <= System.Nb; system++) set_Outputs(system, code, direction, silent);
    return silent ? ANS_ERR_TIMEOUT : 0;
}

// Level of a control input. The operator learns which board failed, or which sinker stands wrong.
static i32 check_Input(u16 input, i32 expected) {
    const i32 level = show_Timeout(get_In_Static(input), boards_of(input));
    // Returned early because show_Timeout has already informed the operator. Other negative values
    // carry the error number with its sign reversed.
    if (level == ANS_ERR_TIMEOUT) return level;
    if (level < 0)
        disp_Alarm_Generic(static_cast<u16>(-level), boards_of(input));
    else if (level != expected)
        disp_Alarm_Sinker(input);
    return level;
}

// Bit 0 of `beds` expects the front sinkers at work, bit 1 the back ones; 3 expects both. Gives 0
// if the inputs agree, a negative failure, or the number of the first input that doesn't.
static i32 check_State_Sinker_All_Static(i32 beds) {
    if (!is_Sinker_Sec_With()) return 0;
    for (u32 e = 0; e < Sinker.Nb; e++) {
        const u16 input = Sinker.ID_St_Ctrl[e];
        if (!component_exists(input)) continue;
        const i32 expected = (beds & (is_Sinker_ID_St_Front(input) ? 1 : 2)) != 0;
        const i32 level = check_Input(input, expected);
        if (level < 0) return level;
        if (level != expected) return input;
    }
    return 0;
}

// Checks that all sinkers are off; ends at the first one that isn't, and returns -1.
static i32 verify_Off() {
    // Any state but off would do: is_Sinker_StateOFF must not be true before the check is through.
    // After an early end, the entries not yet confirmed keep this state.
    for (u32 e = 0; e < Sinker.Nb; e++) Sinker.State[e] = SINKER_LR;
    for (u32 e = 0; e < Sinker.Nb; e++) {
        const u16 input = Sinker.ID_St_Ctrl[e];
        // Without a watched input, the command to switch off is taken as sufficient. A failed
        // reading ends the check just as a wrong level does.
        if (is_Sinker_Sec_With() && component_exists(input) && check_Input(input, 0) != 0) return -1;
        Sinker.State[e] = SINKER_OFF;
    }
    return 0;
}

// Starts from off, moves both beds once per direction, and ends with off.
i32 init_Sinker_Out_All() {
    if (!Sinker.With) return 0;
    if (set_Sinker_Out_All_General(0, 0) != 0) return -1;
    for (u8 direction : {0, 0x80}) {
        // Leaves the loop rather than the function, so that the sinkers are still switched off
        // below.
        if (set_Sinker_Out_All_General(3, direction) != 0) break;
        // Gives the sinkers time to move before their inputs are read.
        sleep_ms(20);
        if (check_State_Sinker_All_Static(3) != 0) break;
    }
    if (set_Sinker_Out_All_General(0, 0x80) != 0) return -1;
    sleep_ms(20);
    return verify_Off();
}

// The shorter form of init_Sinker_Out_All: nothing is switched on, and the outputs get 100 ms
// before the check.
i32 init_Sinker_OFF_All() {
    if (!Sinker.With) return 0;
    if (set_Sinker_Out_All_General(0, 0) != 0) return -1;
    sleep_ms(100);
    return verify_Off();
}

// Sinker_Req 0 = the program fits machines with and without sinkers.
u8 Sinker_Check() {
    if (is_Weaving_Machine()) return 1;
    // A reference to the shared record, so the compared values remain there after the return; on a
    // mismatch, Program holds the requirement that failed.
    T_Header_Pair& pair = DEZ_Header_Verify.Sinker;
    pair.Machine = is_Sinker_active();
    pair.Program = 0;
    const auto fits = [&pair](i32 slot) {
        pair.Program = static_cast<u32>(Sample.Data[slot].Sinker_Req);
        return pair.Program == 0 || pair.Program == pair.Machine;
    };
    // Outside batch 1 the current sample alone counts. Otherwise panels 1 to Package.Nb must all
    // fit, and the first that doesn't ends the check.
    if (Package.Batch != 1) return fits(Sample.Current);
    for (i32 panel = 1; panel <= Package.Nb; panel++)
        if (!fits(panel)) return 0;
    return 1;
}
