/*
 * Drives the motor units of the yarn traps. In each unit the distance between the selection and
 * the movement motor decides which trap is coupled, and moving both motors together carries that
 * trap to hold, open or cut. Outside homing, moves go by the recorded Pos_Mvt and Pos_Sel: they
 * are sent at once, or chained into the pass being calculated while the unit has a pLink. A unit
 * must be homed by init_YT_MOT before its traps are used; homing ends with an alignment of all
 * traps. A failed call makes the next immediate one align again.
 */
#include "devices/yarn/TrapUnits.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CmdLock.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/MT_Generic_Out.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/yarn/YarnTraps.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/Questions.h"
#include "records/CmdStruct.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include <algorithm>
#include <cstdlib>

constexpr i32 HARD_POINT = 4407, STEP = 637, CYCLE = 3 * STEP, MARGIN = 2 * STEP, SELECTION_MAX = 18088;
constexpr i16 FAST = 1000, SLOW = 300, TRAP_SPEED = 800, ALIGN_SPEED = 400, SEARCH_SPEED = 5;
constexpr i32 OVERSHOOT = 127;
enum : i32 { HOLD, OPEN, CUT }; // T_TrapMot::Mot_Pos

static i32 place_of(const T_TrapMot& trap, i32 position) {
    return position == OPEN ? trap.Pos_Open : position == CUT ? trap.Pos_Cut : trap.Pos_Hold;
}

u8 is_YT_Mot_R() { return component_exists(TRAP_MOT_R_MVT); }
u8 is_YT_Mot_L() { return component_exists(TRAP_MOT_L_MVT); }
// A unit that isn't fitted counts as initialised, so is_YT_Mot_Init holds on a machine without
// trap motors.
u8 is_YT_Mot_R_Init() { return !is_YT_Mot_R() || YarnTrap.Mot_R.Initialised; }
u8 is_YT_Mot_L_Init() { return !is_YT_Mot_L() || YarnTrap.Mot_L.Initialised; }
u8 is_YT_Mot_Init() { return is_YT_Mot_R_Init() && is_YT_Mot_L_Init(); }

void init_YT_Mot_Var() {
    my_assert(YarnTrap.TrapMot);
    YarnTrap.Mot_R = {TRAP_MOT_R_MVT, TRAP_MOT_R_SEL, TRAP_MOT_R_IN};
    YarnTrap.Mot_R.Is_Right = 1;
    YarnTrap.Mot_L = {TRAP_MOT_L_MVT, TRAP_MOT_L_SEL, TRAP_MOT_L_IN};
    for (i32 i = 1; i <= YarnTrap.Nb_R + YarnTrap.Nb_L; i++) {
        T_TrapMot& trap = YarnTrap.TrapMot[i];
        const bool right = i <= YarnTrap.Nb_R;
        // Numbers and table indices differ on the left: with Nb_R = 8, entry 9 gets number 129.
        // Num % 128 is then the index that is_crabote uses.
        trap.Num = right ? i : 128 + i - YarnTrap.Nb_R;
        trap.Mot_Pos = HOLD;
        trap.Unit = right ? &YarnTrap.Mot_R : &YarnTrap.Mot_L;
    }
}

void set_YT_Mot_static_mode() {
    for (T_YarnTrapUnit* unit : {&YarnTrap.Mot_R, &YarnTrap.Mot_L}) {
        unit->pLink = unit->pLink_Next = nullptr;
        unit->pChain_Tail = nullptr;
    }
}

void reset_YT_action() {
    T_YarnTrapUnit& unit = calc_Pass().DirIndexMask ? YarnTrap.Mot_R : YarnTrap.Mot_L;
    unit.ToTrap_Pending = unit.Sel_Pending = 0;
    set_YT_Mot_static_mode(); // the links point into this pass
}

// ---- Which trap is coupled

i32 is_crabote(i32 movement, i32 selection) {
    // d is the distance from the hard point, where all traps are coupled. Counted in steps of 637,
    // the third of each three is free: d = 1911 gives k = 3, n = 2 and trap 8, d = -1911 gives
    // trap 5, and d = 1274 gives k = 2 and no trap.
    const i32 d = selection - movement - HARD_POINT, k = std::abs(d) / STEP;
    if (d == 0) return -1;
    if (k % 3 == 2) return 0;
    const i32 n = k / 3 * 2 + k % 3;
    return d > 0 ? 6 + n : 7 - n;
}
static i32 coupled(const T_YarnTrapUnit& unit) { return is_crabote(unit.Pos_Mvt, unit.Pos_Sel); }

// Where the selection stands for a trap, from the hard point.
static i32 offset_of(i32 index) {
    // The inverse of is_crabote: index 9 gives n = 2 and 637 * 4 = 2548, which reads back as k =
    // 4, n = 3, trap 9. Index 4 gives the same distance on the other side.
    const i32 n = index > 6 ? index - 7 : 6 - index, distance = STEP * (n + (n + 1) / 2 + 1);
    return index > 6 ? distance : -distance;
}

// ---- Moves

static T_YarnTrapUnit* unit_Of(const T_CmdEntry& command) {
    const u32 motor = component_of(&command);
    for (T_YarnTrapUnit* unit : {&YarnTrap.Mot_R, &YarnTrap.Mot_L})
        if (motor == unit->ID_Mvt || motor == unit->ID_Sel) return unit;
    return nullptr;
}

// Removes the commands of trap units from a chain that is not sent yet, and from the chains that follow its answers.
static void take_Out_Units(T_CmdEntry** row) {
    while (*row && unit_Of(**row)) *row = (*row)->pCmd_AnsOK;
    // The head now belongs to another motor, but trap moves may hang further down. A trap move
    // gives way to what waited for its answer, so a chain of trap, trap, guide leaves the guide's
    // move.
    for (T_CmdEntry* command = *row; command; command = command->pCmd_Next)
        if (command->pCmd_AnsOK) take_Out_Units(&command->pCmd_AnsOK);
}

// Error answer in a pass. The positions of the motors are unknown until the unit is homed, so its other moves are not
// sent. The moves of the guides are: they must not stay over the fabric.
static i32 manage_Alarm_TrapUnit(T_CmdEntry* command) {
    unit_Of(*command)->Initialised = 0;
    stop_for_Fault();
    manage_Disp_Alarm_Ins_Msg(msg_of(command->Msg_Cmd));
    CmdLock lock;
    take_Out_Units(&command->pCmd_AnsOK);
    send_pCmd(CmdManage.READ_CurrentIndex, command->pCmd_AnsOK);
    return 0;
}

static void link(T_YarnTrapUnit& unit, T_CmdEntry* command) {
    command->pFn_AnsErr = manage_Alarm_TrapUnit;
    T_CmdEntry** tail = unit.pChain_Tail;
    const bool at_end = tail && (!*tail || !(*tail)->pCmd_Next); // checked before the command is linked
    *unit.pLink = command;
    if (at_end) *tail = command;
    // The next move hangs on this one's good answer, so a unit's moves run one after another in
    // the order of the calls.
    unit.pLink = unit.pLink_Next = &command->pCmd_AnsOK;
}

static i32 move_Selection(T_YarnTrapUnit& unit, i32 target, i16 speed) {
    if (unit.Pos_Sel == target) return 0;
    const u16 motor = static_cast<u16>(unit.ID_Sel);
    i32 status = 0;
    if (unit.pLink)
        link(unit, cmd_Move(CmdManage.CALC_CurrentIndex, motor, static_cast<i16>(target),
                            static_cast<u16>(speed), YG_MOT_RAMP, 0));
    else
        status = move_Mot_Static(motor, static_cast<i16>(target), speed, YG_MOT_RAMP, 0);
    // Recorded when the move is ordered, not when it is done. In a pass the next move is planned
    // from here; after a failed immediate move the callers must not rely on it.
    unit.Pos_Sel = target;
    return status;
}

static i32 move_Both(T_YarnTrapUnit& unit, i32 target, i16 speed) {
    if (unit.Pos_Mvt == target) return 0;
    const u16 motor = static_cast<u16>(unit.ID_Mvt), second = static_cast<u16>(unit.ID_Sel);
    i32 status = 0;
    if (unit.pLink)
        link(unit,
             cmd_MoveMot_Sync(CmdManage.CALC_CurrentIndex, boards_of(motor), ANSWER_WANTED, motor, second,
                              POS_NOW, static_cast<i16>(target), static_cast<u16>(speed), YG_MOT_RAMP, 0));
    else
        status = move_Mot_Sync_Static(motor, second, static_cast<i16>(target), speed, YG_MOT_RAMP, 0);
    // The two motors travel the same distance, so the coupling stays. Movement 1000 to 1500 takes
    // selection from 6044 to 6544: trap 7 before and after. Pos_Sel comes first because it needs
    // the old Pos_Mvt.
    unit.Pos_Sel += target - unit.Pos_Mvt;
    unit.Pos_Mvt = target;
    return status;
}

// With one trap coupled, the overshoot takes the play out of the coupling.
static i32 move_Traps(T_YarnTrapUnit& unit, i32 target, i16 speed, i32 overshoot = 0) {
    const i32 trap = coupled(unit);
    if (trap == 0) speed = TRAP_SPEED;
    // From 1000 to 1500 with an overshoot of 127 the trap goes to 1627 and back to 1500. With no
    // trap or all of them coupled there is no overshoot, and the second move_Both finds the target
    // reached and sends nothing.
    const i32 beyond = trap <= 0 ? 0 : target - unit.Pos_Mvt < 1 ? -overshoot : overshoot;
    const i32 status = move_Both(unit, target + beyond, speed);
    return status != 0 ? status : move_Both(unit, target, speed);
}

// Couples a trap, none (0) or all (-1). The hard point is crossed slowly.
static i32 couple(T_YarnTrapUnit& unit, i32 index) {
    const i32 hard = unit.Pos_Mvt + HARD_POINT;
    i32 target = hard;
    if (index > 0) {
        target += offset_of(index);
    } else if (index == 0) { // the nearest free band
        // Free bands lie 2, 5 or 8 steps from the hard point. With trap 9 coupled d = 2548, r = 4
        // and the band is 5 * 637 = 3185; trap 8 with d = 1911 has r = 3 and goes back to 1274.
        const i32 d = unit.Pos_Sel - hard, r = std::max((std::abs(d) + STEP / 2) / STEP, 1);
        const i32 band = STEP * ((r - 1) / 3 * 3 + 2);
        target += d < 0 ? -band : band;
        while (target < 1) target += CYCLE;
        while (target > SELECTION_MAX) target -= CYCLE;
    }
    // way tells in which direction the hard point is crossed, and starting or ending on it counts
    // as crossing; 0 leaves a single fast move.
    const i32 from = unit.Pos_Sel, way = from == target                   ? 0
                                         : from <= hard && hard <= target ? 1
                                         : target <= hard && hard <= from ? -1
                                                                          : 0;
    if (way != 0) {
        const i32 low = std::min(from, target), high = std::max(from, target);
        // Hard point 5000, from 1000 to 8000: fast to 3726, slowly to 6274, then fast to the
        // target. The clamp keeps both places within the way, so a start or target inside the
        // margin is not overrun.
        for (const i32 side : {-way, way}) {
            const i32 place = std::clamp(hard + side * MARGIN, low, high);
            if (const i32 status = move_Selection(unit, place, side == way ? SLOW : FAST)) return status;
        }
    }
    return move_Selection(unit, target, FAST);
}

// With no trap coupled: brings the selection motor back into its range.
static i32 shift_Free(T_YarnTrapUnit& unit) {
    if (coupled(unit) != 0) return -1;
    // Moving both motors keeps their distance, so this sum is where the selection motor would
    // stand with the movement motor at 0. Selection 1000 and movement 2000 give -1000, and one
    // cycle makes it 911.
    i32 shift = 0;
    while (unit.Pos_Sel - unit.Pos_Mvt + shift < 1) shift += CYCLE;
    while (unit.Pos_Sel - unit.Pos_Mvt + shift > SELECTION_MAX) shift -= CYCLE;
    return move_Selection(unit, unit.Pos_Sel + shift, SLOW);
}

// ---- Alignment: moves all traps against both stops, then to hold

static i32 select_all_trap(T_YarnTrapUnit& unit) {
    constexpr i32 hold = 6929;
    if (unit.Pos_Mvt != hold) {
        i32 status = couple(unit, 0);
        if (status == 0) status = move_Traps(unit, hold, TRAP_SPEED);
        if (status != 0) return status;
    }
    return coupled(unit) == -1 ? 0 : couple(unit, -1);
}

static i32 align_all_trap(T_YarnTrapUnit& unit) {
    // In each step the traps are released or all coupled, then two places are visited; equal ones
    // make one move. Coupled at 20, the traps go up to 5883 and back to 5483; coupled at 9224,
    // they go down to 7975 and back to 8375.
    static constexpr struct {
        i32 Couple, Place[2];
    } STEPS[] = {{0, {20, 20}}, {-1, {5883, 5483}}, {0, {9224, 9224}}, {-1, {7975, 8375}}};
    i32 status = 0;
    for (const auto& step : STEPS) {
        status = couple(unit, step.Couple);
        // Only in the first step: no trap is coupled then, as shift_Free demands, and the long
        // travels are still to come.
        if (status == 0 && &step == STEPS) status = shift_Free(unit);
        for (const i32 place : step.Place)
            if (status == 0) status = move_Traps(unit, place, ALIGN_SPEED);
        if (status != 0) return status;
    }
    status = select_all_trap(unit);
    for (i32 i = 1; i <= YarnTrap.Nb_R + YarnTrap.Nb_L; i++)
        if (status == 0 && YarnTrap.TrapMot[i].Unit == &unit) YarnTrap.TrapMot[i].Mot_Pos = HOLD;
    return status;
}

i32 restore_YT_motors(T_YarnTrapUnit& unit, bool align) {
    const struct {
        u32 Motor;
        i32& Position;
    } motors[] = {{unit.ID_Sel, unit.Pos_Sel}, {unit.ID_Mvt, unit.Pos_Mvt}};
    for (const auto& motor : motors) {
        i16 position = 0;
        i32 status = get_Mot_Position_Static(static_cast<u16>(motor.Motor), &position);
        if (status == 0) status = init_Mot_Restore_Static(static_cast<u16>(motor.Motor), position);
        if (status != 0) return status;
        motor.Position = position;
    }
    return align ? align_all_trap(unit) : 0;
}

// ---- Homing
// The input reads 1 in a small range of the distance between selection and movement motor. The selection motor searches
// the middle of that range, and turns back when it is blocked.

static i32 find_Window(T_YarnTrapUnit& unit) {
    constexpr i32 STEPS_MAX = 1500, SEARCH_STEP = 40, BLOCKED = -128, SILENT_MAX = 5;
    const u16 input = static_cast<u16>(unit.ID_In), motor = static_cast<u16>(unit.ID_Sel);
    i32 way = 1, first = -1, silent = 0;
    bool seen_Low = false;
    for (i32 i = 0; i < STEPS_MAX && McState.Run; i++) {
        const i32 level = get_In_Static(input);
        if (level < 0) {
            if (++silent == SILENT_MAX) return level;
            continue;
        }
        silent = 0;
        // The range counts only from an edge: a search that starts inside it must first leave it
        // and come back.
        seen_Low |= level == 0;
        if (seen_Low && level != 0 && first < 0) first = i;
        // Entered at i = 10 and left at i = 16: 6 steps of 40 against the direction, halved, make
        // -120.
        if (level == 0 && first >= 0)
            return move_Mot_Static(motor, static_cast<i16>(-way * (i - first) * SEARCH_STEP / 2), 100,
                                   YG_MOT_RAMP, 1);
        const i32 status =
            move_Mot_Static(motor, static_cast<i16>(way * SEARCH_STEP), SEARCH_SPEED, YG_MOT_RAMP, 1);
        if (status == BLOCKED) {
            // Being blocked is expected here, so its alarm is removed; an edge found so far is of
            // no use in the other direction.
            clear_Alarm();
            way = -way;
            first = -1;
        } else if (status != 0) {
            return status;
        }
        sleep_ms(100);
    }
    return -1;
}

static i32 home_Motors(const T_YarnTrapUnit& unit) {
    constexpr i16 SHIFT = 20;
    const u16 movement = static_cast<u16>(unit.ID_Mvt), selection = static_cast<u16>(unit.ID_Sel);
    i16 found = 0; // the motor that reached its home
    const auto both = [&](u8 direction) {
        return init_Mot_Shifted_Sync_Static(movement, selection, direction, direction ? SHIFT : i16{-SHIFT},
                                            &found);
    };
    const auto hold = [&] { return move_Mot_Static(movement, 1, SEARCH_SPEED, YG_MOT_RAMP, 1); };
    const auto is_Movement = [&] { return static_cast<u16>(found) == movement; };

    // The movement motor must be the one that reaches its home. It is then held by a move of 1,
    // and the selection motor is homed alone.
    i32 status = both(1);
    if (status == 0 && static_cast<u16>(found) == selection) { // the wrong one: try the other direction
        status = both(0);
        if (status == 0) status = hold();
        if (status == 0 && is_Movement()) {
            status = move_Mot_Static(selection, 2 * CYCLE, SEARCH_SPEED, YG_MOT_RAMP, 1);
            if (status == 0) status = both(1);
        }
    }
    if (status == 0 && is_Movement()) {
        status = hold();
        if (status == 0) status = init_Mot_Shifted_Static(selection, 1, SHIFT, nullptr);
    }
    return status;
}

i32 init_YT_motors(T_YarnTrapUnit& unit) {
    // Stays 0 on each early return, and usable_Trap then refuses the unit's traps.
    unit.Initialised = 0;
    i32 status = find_Window(unit);
    if (status != 0) return status;
    const u16 input = static_cast<u16>(unit.ID_In);
    i32 level = get_In_Static(input);
    if (level == 0) {
        sleep_ms(100);
        level = get_In_Static(input);
        sleep_ms(100);
    }
    if (level != 1) return level < 0 ? level : -1;
    status = home_Motors(unit);
    if (status == 0) status = restore_YT_motors(unit, true);
    unit.Initialised = status == 0;
    return status;
}

// Calls `act` for both units. Result: a mask, 1 the right one failed, 2 the left one.
template <class Act> static i32 on_Units(Act act) {
    set_YT_Mot_static_mode();
    // The left unit works even if the right one failed; both failing give 3.
    const i32 right = is_YT_Mot_R() && act(YarnTrap.Mot_R) != 0,
              left = is_YT_Mot_L() && act(YarnTrap.Mot_L) != 0;
    return right + 2 * left;
}
i32 init_YT_MOT() { return on_Units(init_YT_motors); }
i32 align_YT_MOT() {
    return on_Units([](T_YarnTrapUnit& unit) { return restore_YT_motors(unit, true); });
}

// ---- Traps

static T_TrapMot* get_mot_trap(i32 trap) { // the right ones are coupled in reverse order
    my_assert_Text(find_TrapMot(trap),
                   "(i >= 1 && i <= YarnTrap.Nb_R) || (i >= 128 + 1 && i <= 128 + YarnTrap.Nb_L)");
    if (trap > 128) return is_YT_Mot_L() ? find_TrapMot(trap) : nullptr;
    // With Nb_R = 8, trap 1 is entry 8, whose Num of 8 is the index to couple.
    return is_YT_Mot_R() ? &YarnTrap.TrapMot[YarnTrap.Nb_R + 1 - trap] : nullptr;
}

static i32 select_trap(T_TrapMot& trap) {
    T_YarnTrapUnit& unit = *trap.Unit;
    // The motors must stand where the trap was left before they can couple it, hence the order:
    // release, travel empty, couple.
    const i32 index = trap.Num % 128, place = place_of(trap, trap.Mot_Pos);
    if (coupled(unit) == index && unit.Pos_Mvt == place) return 0;
    i32 status = couple(unit, 0);
    if (status == 0) status = move_Traps(unit, place, TRAP_SPEED);
    return status != 0 ? status : couple(unit, index);
}

static i32 move_To(T_TrapMot& trap, i32 position) {
    if (trap.Mot_Pos == position) return 0;
    i32 status = select_trap(trap);
    if (status == 0)
        status =
            move_Traps(*trap.Unit, place_of(trap, position), TRAP_SPEED, position == CUT ? 0 : OVERSHOOT);
    if (status == 0) trap.Mot_Pos = position;
    return status;
}

// Null when the trap's unit can't be used; the operator is told when it isn't homed.
static T_TrapMot* usable_Trap(i32 number) {
    T_TrapMot* trap = get_mot_trap(number);
    if (!trap || trap->Unit->Initialised) return trap;
    if (Is_Work_Thread)
        disp_Alarm(trap->Unit->Is_Right ? ALARM_RIGHT_TRAP_MOTOR : ALARM_LEFT_TRAP_MOTOR);
    else
        get_Msg_Confirmation(TXT_TRAP_MOTORS_NOT_READY, TXT_PRESS_OK, ASK_OK);
    return nullptr;
}

// Before a unit works at once: a stopped run, a failure or a test of one motor may have left the motors at other
// positions than recorded, and a trap half way. Then all traps are aligned.
static i32 find_Motors(T_YarnTrapUnit& unit) {
    const i32 movement = unit.Pos_Mvt, selection = unit.Pos_Sel;
    const i32 status = restore_YT_motors(unit, false);
    const bool there = unit.Pos_Mvt == movement && unit.Pos_Sel == selection;
    return status != 0 || there ? status : align_all_trap(unit);
}

template <class Act> static i32 work(i32 number, Act act) {
    T_TrapMot* trap = usable_Trap(number);
    if (!trap) return -1;
    T_YarnTrapUnit& unit = *trap->Unit;
    // In a pass the places are those planned by the earlier moves, so the motors aren't asked;
    // only immediate work compares them.
    i32 status = unit.pLink ? 0 : find_Motors(unit);
    if (status == 0) status = act(*trap);
    if (status != 0) unit.Pos_Mvt = -1; // no valid position: the next call aligns all traps
    return status;
}
i32 open_mot_trap(i32 number) {
    return work(number, [](T_TrapMot& trap) { return move_To(trap, OPEN); });
}
i32 close_mot_trap(i32 number) {
    return work(number, [](T_TrapMot& trap) { return move_To(trap, HOLD); });
}
i32 cut_mot_trap(i32 number) {
    return work(number, [](T_TrapMot& trap) {
        const i32 status = move_To(trap, CUT);
        return status != 0 ? status : move_To(trap, HOLD);
    });
}

i32 YarnTrap_Loop() {
    return on_Units([](const T_YarnTrapUnit& unit) {
        const i32 before = unit.Is_Right ? 0 : 128, nb = unit.Is_Right ? YarnTrap.Nb_R : YarnTrap.Nb_L;
        i32 status = 0;
        // A stop of the machine ends the loop with status 0, so it is not reported as a failure.
        for (i32 i = 1; i <= nb && status == 0 && McState.Run; i++) {
            status = open_mot_trap(before + i);
            if (status == 0) status = cut_mot_trap(before + i);
        }
        return status;
    });
}
