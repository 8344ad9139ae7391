/*
 * Turns a ramp entry of the configuration into the byte block for a motor board, and adds new
 * entries as text. get_Mot_Ramp_Params works at the shared cursor, finds the type by its name and
 * leaves the steps to a reader for that type, which returns the length of the block. The two
 * public insert functions format their attributes and leave the checks and the insertion to
 * insert_Ramp.
 */
#include "config/Ramps.h"
#include "Log.h"
#include "config/Components.h"
#include "records/Work.h"
#include <cstdio>
#include <cstring>

namespace {
// 3 + 4 * 190 = 763 of the 765 bytes; one more step would need 767.
constexpr i32 MAX_STEPS = 190; // as many as the block holds
constexpr u8 MAX_SHAPE_STEPS = 10;

i32 read_Word(const char* Name, u8* bytes) {
    u16 value = 0;
    const i32 status = read_AttributeContent_Word(&Config, Name, &value);
    put_Word(bytes, value);
    return status;
}

// Hands the status back so that a caller can log and leave in one statement. The number is the
// ramp type or, inside the loops over the steps, the step.
i32 log_Ramp(i32 number, i32 status) {
    LOG_ERROR("Erreur : Sur le Ramp_Type %i", number);
    return status;
}

i32 read_Steps(u8 type, u8* Params) {
    const i32 status = read_AttributeContent_Byte(&Config, "NbSteps", &Params[1]);
    Params[2] = 0;
    return status ? log_Ramp(type, status) : 0;
}

i32 read_StepRamp(u8* Params) {
    i32 status = read_Steps(STEP_RAMP_0, Params);
    if (status) return status;
    // Must stand before the loop: NbSteps is a byte, and 255 steps would need 1023 bytes.
    if (Params[1] > MAX_STEPS) return log_Ramp(STEP_RAMP_0, XML_RET_DAMAGED);
    for (i32 k = 0; k < Params[1]; ++k) {
        char name[32];
        snprintf(name, sizeof name, "Delta_Velocity_%i", k);
        status = read_Word(name, &Params[3 + 4 * k]);
        snprintf(name, sizeof name, "Delta_Time_%i", k);
        if (status == 0) status = read_Word(name, &Params[5 + 4 * k]);
        if (status) return log_Ramp(k, status);
    }
    return 3 + 4 * Params[1];
}

// With "4 10 20 10 10 40" and two steps the first scan takes 7 characters, the second goes on at "
// 10 10 40", and the block has 3 + 6 * 2 = 15 bytes.
i32 read_ShapeRamp(u8* Params) {
    i32 status = read_Steps(S_SHAPE_RAMP_0, Params);
    if (status) return status;
    const u8 tmpByte = Params[1];
    my_assert_Text(tmpByte <= MAX_SHAPE_STEPS, "tmpByte <= (BYTE) 10");
    char text[80];
    status = read_AttributeContent_String(&Config, "Ramp_Values", text);
    if (status) return log_Ramp(S_SHAPE_RAMP_0, status);
    const char* p = text;
    for (i32 k = 0; k < tmpByte; ++k) {
        u16 value[3];
        int length = 0;
        // sscanf doesn't count %n in its result, so a complete step gives 3.
        if (sscanf(p, "%hu %hu %hu%n", &value[0], &value[1], &value[2], &length) != 3)
            return log_Ramp(k, XML_RET_DAMAGED);
        for (i32 i = 0; i < 3; ++i) put_Word(&Params[3 + 6 * k + 2 * i], value[i]);
        p += length;
    }
    return 3 + 6 * tmpByte;
}

i32 insert_Ramp(u32 Ramp, u32 Anchor, const char* Type, const char* First, const char* Last) {
    ConfigLock lock(mutex_Config);
    const char* name = MOT_RAMP_TABLE_Names[Ramp];
    if (find_Path({"Ramps"}) || is_Machine_Running()) return 0;
    // Any status but "not found" counts as present, so a failed search never leads to a second
    // entry.
    if (find_Path({"Ramps", name}) != XML_RET_MARKUP_NOT_FOUND) return 1;
    Config.Modified = 1;
    char text[400];
    const i32 length =
        snprintf(text, sizeof text, "  <%s Ramp_Type=\"%s\" %s\n%22s%s/>\n", name, Type, First, "", Last);
    my_assert(length < static_cast<i32>(sizeof text));
    return insert_Before({"Ramps", MOT_RAMP_TABLE_Names[Anchor]}, text, length) ? -1 : 0;
}
}

i32 get_Mot_Ramp_Params(T_MotRampParams& Params) {
    char text[80];
    const i32 status = read_AttributeContent_String(&Config, "Ramp_Type", text);
    if (status) return status;
    u8 type = 0;
    while (type < NB_MOT_RAMP_TYPES && strcmp(text, MOT_RAMP_TYPE_TABLE_Names[type]) != 0) ++type;
    if (type == NB_MOT_RAMP_TYPES) {
        LOG_ERROR("Erreur : Ramp_Type %i inconnu", NB_MOT_RAMP_TYPES);
        return 0;
    }
    // The position in the name table is the type byte in the block, so the order of the names is
    // part of the format.
    Params[0] = type;
    switch (type) {
    case CONST_ACCEL_RAMP:
        read_Word("Delta_Velocity", &Params[1]);
        read_Word("Delta_Time", &Params[3]);
        return 5;
    case STEP_RAMP_0: return read_StepRamp(Params);
    case S_SHAPE_RAMP_0: return read_ShapeRamp(Params);
    default: return 1;
    }
}

i32 insert_const_ramp(u32 Ramp, u32 Anchor, i32 Delta_Velocity, i32 Delta_Time) {
    char first[40], last[40];
    snprintf(first, sizeof first, "Delta_Velocity=\"%i\"", Delta_Velocity);
    snprintf(last, sizeof last, "Delta_Time=\"%i\"", Delta_Time);
    return insert_Ramp(Ramp, Anchor, "CONST_ACCEL_RAMP", first, last);
}

// Ramp_Values needs three numbers per step; get_Mot_Ramp_Params rejects an entry with fewer.
i32 insert_shape_ramp(u32 Ramp, u32 Anchor, i32 NbSteps, const char* Ramp_Values) {
    char first[40], last[200];
    snprintf(first, sizeof first, "NbSteps=\"%i\"", NbSteps);
    snprintf(last, sizeof last, "Ramp_Values=\"%s\"", Ramp_Values);
    return insert_Ramp(Ramp, Anchor, "S_SHAPE_RAMP_0", first, last);
}
