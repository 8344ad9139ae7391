// Compares the yarn length that a pass has taken with the length that the program expects, and corrects the offset of
// the stitch motor that made the loops. Bus reader.
#include "Log.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/knitting/Stitch.h"
#include "devices/yarn/YarnFeeder.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/Trouble.h"

static constexpr i32 CORRECTION_MAX = 99;
static constexpr i32 STITCH_TO_ADJUST = 30002; // only loops knitted with this parameter are corrected

// The feeder that answered; 0 after an error, which is logged.
static i32 read_LFA_Value(const T_CmdEntry* command, i32* value) {
    const T_MsgRecord* answer = msg_of(command->Msg_Ans);
    const i32 component = component_of(command);
    const bool known = component >= YARN_FEEDER_1 && component <= YARN_FEEDER_12;
    if (answer->Function & 0x40) {
        if (known) YF[component - YARN_FEEDER_1 + 1].LFA = NO_REFERENCE;
        LOG_ERROR("Ans_Error_YF_LFA = %i", answer->Function);
        LOG_ERROR(" %i %i %i ", answer->pP[0], answer->pP[1], answer->pP[2]);
        return 0;
    }
    if (!known) {
        LOG_ERROR("Ans_YF_LFA - Id UNKNOWN = %i", component);
        return 0;
    }
    *value = static_cast<i32>(static_cast<u32>(answer->Word(2)) << 16 | answer->Word(4));
    return component - YARN_FEEDER_1 + 1;
}

i32 manage_YF_LFA_NewRef(T_CmdEntry* command) {
    i32 value = 0;
    if (const i32 feeder = read_LFA_Value(command, &value)) set_YF_LFA_Value(feeder, value);
    return 0;
}

i32 calc_DStitch_from_DLFA(i32 deviation, i32 expected) {
    struct T_Scale {
        i32 Factor, Divisor;
    };
    const auto scale = []() -> T_Scale {
        switch (Mc.Gauge) {
        case 3: return {340, 1};
        case 5: return {750, 1};
        case 7: return {220000, 320};
        case 8: return {210000, 320};
        case 10: return {10000, 24};
        case 12:
        case 14:
        case 16: return {10000, 30};
        case 18: return {10000, 37};
        default: return {500, 1};
        }
    }();
    return static_cast<i32>(-i64{scale.Factor} * deviation / scale.Divisor / expected);
}

// The motor that made the guide's loops in the pass under way, -1 when its stitch is not to be adjusted.
static i32 find_Motor(i32 guide) {
    const T_CmdStruct& pass = running_Pass();
    for (i32 s = 0; s < System.Nb; s++) {
        const T_CmdSystem& system = pass.S[s];
        for (i32 i = 0; i < system.YG_Nb; i++) {
            if (system.YG_List[i].YG != guide) continue;
            const auto adjusted = [](const T_CmdStitch& stitch) {
                return static_cast<u16>(stitch.Value) == STITCH_TO_ADJUST;
            };
            const bool back = adjusted(system.Stitch_B);
            if (!back && !adjusted(system.Stitch_F)) return -1;
            return 4 * s + 2 * back +
                   (pass.DirIndexMask != 0); // Stitch.Mot: RL front, LR front, RL back, LR back
        }
    }
    return -1;
}

i32 manage_YF_LFA_Stitch_NewRef(T_CmdEntry* command) {
    i32 value = 0;
    const i32 feeder = read_LFA_Value(command, &value);
    if (!feeder || value < 0) return -1;
    T_YF_Pass& pass = running_Pass().YF[feeder];
    pass.LFA_Measured = value;
    if (YF[feeder].LFA == NO_REFERENCE) return set_YF_LFA_Value(feeder, value), 0;
    const i64 expected = pass.LFA_Expected, deviation = i64{value} - YF[feeder].LFA - expected;
    i32 correction = 0;
    if (expected != 0 && 1000 * std::abs(deviation) / expected > 0)
        correction = calc_DStitch_from_DLFA(static_cast<i32>(deviation), pass.LFA_Expected);
    set_YF_LFA_Value(feeder, value);
    if (YF[feeder].YG < 1 || expected == 0) return 0;

    const i32 motor = find_Motor(YF[feeder].YG);
    if (motor < 0) return 0;
    if (std::abs(correction) > CORRECTION_MAX) {
        stop_Carriage();
        return manage_Disp_Alarm_Ins_Appl(APPL_YARN_CORRECTION), 0;
    }
    Stitch.Mot[motor].Offset = static_cast<i16>(Stitch.Mot[motor].Offset + correction);
    stitch_Apply_Corrections(motor);
    return 0;
}
