/*
 * Derives the scale of the needle counter from the gauge and keeps the settings of the needle bed
 * and the racking check. Loading sets defaults, reads the file over them and computes the
 * counter's values once. Storing writes the settings back, then tells both carriage boards how far
 * to count and fits the comb torque to the number of needles, so it also has to follow a change of
 * that number.
 */
#include "config/NeedleBed.h"
#include "Log.h"
#include "config/Settings.h"
#include "records/Fabric.h"
#include "records/Racking.h"
#include "records/YarnDevices.h"
#include <algorithm>

namespace {
constexpr i32 GAUGE_DEFAULT = 12, NEEDLES_DEFAULT = 616;

const T_Setting CONF[] = {
    {"Gauge", SET_BYTE, &Mc.Gauge, GAUGE_DEFAULT},
    {"NbNeedles", SET_WORD, &Mc.NbNeedles, NEEDLES_DEFAULT},
};
// Has no default here, because its starting value is computed from the gauge before it is read.
const T_Setting BITS[] = {{"Mantisse_NbBits", SET_BYTE, &Cnt.Mantisse_NbBits}};
const T_Setting CHECK[] = {
    {"Enable", SET_BOOL, &Racking.Check_Enable, 0, SET_DIRECT},
    {"Checking_Offset", &Racking.Checking_Offset, -32768, SET_DIRECT},
    {"Checking_Den", &Racking.Checking_Den, 1, SET_DIRECT},
    {"Checking_Num", &Racking.Checking_Num, 1, SET_DIRECT},
    {"Checking_Hysteresis_RL", &Racking.Checking_Hysteresis_RL, 0, SET_DIRECT},
    {"Checking_Hysteresis_LR", &Racking.Checking_Hysteresis_LR, 0, SET_DIRECT},
    {"Offset_Init", &Racking.Offset_Init, -32768, SET_DIRECT},
};

u16 get_NbBits(i32 gauge) { return gauge <= 2 ? 5 : gauge <= 5 ? 4 : gauge <= 10 ? 3 : 2; }

constexpr u16 BITS_MAX = 15; // of a 16-bit counter
// With 0 bits the half needle is asked for with -1; the result is then 0 instead of an invalid
// shift.
u16 power_2(i32 bits) { return bits < 0 ? 0 : static_cast<u16>(1u << bits); }

void reset_Check() {
    set_Defaults(CHECK);
    Racking.Mot_Fitted = 0;
    Racking.Rack_Div = Racking.Rack_Mul = 1;
    Racking.Delta_Pos_Max = Racking.Delta_Rack_Max_max = 1;
    for (Atomic<i32>* counter :
         {&Racking.Num_Tot_Pass, &Racking.Front_1_LR_Rx, &Racking.Front_1_LR_NotOK, &Racking.Front_1_RL_Rx,
          &Racking.Front_1_RL_NotOK, &Racking.Front_2_LR_Rx, &Racking.Front_2_LR_NotOK,
          &Racking.Front_2_RL_Rx, &Racking.Front_2_RL_NotOK, &Racking.Back_1_LR_Rx, &Racking.Back_1_LR_NotOK,
          &Racking.Back_1_RL_Rx, &Racking.Back_1_RL_NotOK, &Racking.Back_2_LR_Rx, &Racking.Back_2_LR_NotOK,
          &Racking.Back_2_RL_Rx, &Racking.Back_2_RL_NotOK})
        *counter = 0;
}

// Writes how far the counter of a carriage board must count. with_traps: on this bed's side, traps on the bed come on
// top; that is the bed that does not rack.
void write_Range(const char* board, bool with_traps) {
    const i32 Status = find_Path({board, "Conf"});
    my_assert(Status == 0);
    u16 range = static_cast<u16>(Mc.NbNeedles + Sel_All.SelCnt_Dist);
    if (YarnTrap.With_OnBed && with_traps) range = static_cast<u16>(range + YarnTrap.Nb_R + YarnTrap.Nb_L);
    write_Attribute("MaxCount", SET_WORD, range);
    // Half of the range, rounded down: 701 gives 350.
    write_Attribute("MagnetoSwitchCount", SET_WORD, range >> 1);
}
}

i32 init_Variables_NeedleBed() {
    set_Defaults(CONF);
    reset_Check();
    my_assert(Config.Length >= 0);
    i32 status = read_Settings({"NeedleBed", "Conf"}, CONF);
    if (Mc.Gauge == 0) Mc.Gauge = GAUGE_DEFAULT; // every position would be divided by them
    if (Mc.NbNeedles == 0) Mc.NbNeedles = NEEDLES_DEFAULT;
    // Comes before the file is read, so the scale is also defined when the section is missing.
    Cnt.Mantisse_NbBits = get_NbBits(Mc.Gauge);
    if (status == 0) {
        read_Settings({"NeedleBed", "Conf"}, BITS);
        // A shift by 16 would give 0 once cut to 16 bits, so a number of bits that is too large
        // falls back to the gauge's own.
        if (Cnt.Mantisse_NbBits > BITS_MAX) Cnt.Mantisse_NbBits = get_NbBits(Mc.Gauge);
        status = read_Settings({"NeedleBed", "Const"}, CHECK);
    }

    const i32 bits = Cnt.Mantisse_NbBits;
    Cnt.Adjusted = 0;
    // Gauge 12 gives 2 bits: 4 counts per needle, mask 3 and half a needle 2.
    Cnt.Per_Needle = power_2(bits);
    Cnt.Mask = static_cast<u16>(Cnt.Per_Needle - 1);
    Cnt.Half_Needle = power_2(bits - 1);
    Cnt.Offset = 0;
    return status;
}

i32 update_Variables_NeedleBed() {
    ConfigCursor cursor;
    const i32 Status = find_Path({"NeedleBed", "Conf"});
    my_assert(Status == 0);
    Cnt.Mantisse_NbBits = get_NbBits(Mc.Gauge); // the rest of the scale follows at the next start
    write_Attributes(CONF);
    write_Attributes(BITS);
    write_Settings({"NeedleBed", "Const"}, CHECK);
    // The two conditions are opposite, so exactly one board gets the traps added.
    write_Range("CAR_Front", !Racking.Front);
    write_Range("CAR_Back", Racking.Front);
    limit_Comb_Torque(Comb.Torque, 2);
    return 0;
}

void limit_Comb_Torque(T_ModDefParam& torque, i32 part) {
    // The divisor is at least 1, so 0 needles cannot divide by zero, and the cap at 32767 keeps
    // the result within an i16.
    torque.Max = static_cast<i16>(std::min(100 * COMB_TORQUE_MAX / std::max(Mc.NbNeedles, 1), 32767));
    // A torque above the limit drops to a part of it, not to the limit itself: with Max 300 and
    // part 2 it becomes 150. The part must not be 0.
    if (torque.Value > torque.Max) torque.Value = static_cast<i16>(torque.Max / part);
}
