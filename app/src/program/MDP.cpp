/*
 * Reads the parameter section of a program into a table, resolves references to it and carries
 * values over to the next program. read_ModDefParams fills `ModDefParams` from the image in `DEZ`,
 * limits the entries to the machine's bounds and points the current slot's speed and torque
 * records at them. update_ModDefParams walks the same bytes again to write values back, so both
 * must agree on the layout of an entry. MDP_Save_Current has to run while the old table still
 * exists, MDP_Check_Update once the new one is read.
 */
#include "program/MDP.h"
#include "Log.h"
#include "hmi/HMI_Param.h"
#include "program/Image.h"
#include "records/Fabric.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <unistd.h>

static const char SAVED_MDP[] = "/var/kelvarn/log/save.mdp";

// References count down from 35536: with three entries, 35536 is entry 0, 35534 is entry 2, and
// 35533 gives null.
T_ModDefParam* get_MDP_Entry(u16 value) {
    i32 entry = 35536 - value;
    return entry >= 0 && entry < ModDefParams.Nb ? &ModDefParams.Param[entry] : nullptr;
}

i16 get_ParamValue(u16 value) {
    // Outside the reference range the 16 bits are reinterpreted as signed, so 65535 means -1.
    if (value < 30001 || value > 35536) return i16(value);
    const T_ModDefParam* param = get_p_ParamValue(value);
    return param ? i16(param->Value) : i16(0);
}

u16 get_MDP_Param(u16 value, char buffer[20]) {
    buffer[0] = 0;
    const T_ModDefParam* param = get_p_ParamValue(value);
    // At most 8 characters of code and 3 more fit into the 20 bytes, so the result of snprintf is
    // the true length.
    return param ? u16(std::snprintf(buffer, 20, "%.8s : ", param->Code)) : u16(0);
}

void forget_Program_Params(T_SampleData* program) {
    program->Param_Speed_1 = program->Param_Speed_3 = program->Param_Speed_5 = nullptr;
    program->Param_TkDw_Up = program->Param_Type9 = nullptr;
    // These two fall back on the machine's own torque records, whereas the ones above become null.
    program->Param_TkDw_Low = &TkDw_Low.Torque;
    program->Param_Comb = &Comb.Torque;
}

// Passes without a reference of their own use these records.
void keep_Program_Param(T_SampleData* program, T_ModDefParam* param) {
    // The slot gets the address of the entry, not a copy. It is valid only as long as the table,
    // and forget_Program_Params takes it out again. If two entries have the same type and number,
    // the later one stays.
    T_SampleData& data = *program;
    const struct {
        u8 Type;
        i32 Number;
        T_ModDefParam** Slot;
    } records[] = {{MDP_COMB, 3, &data.Param_Comb},        {MDP_SPEED, 1, &data.Param_Speed_1},
                   {MDP_SPEED, 3, &data.Param_Speed_3},    {MDP_SPEED, 5, &data.Param_Speed_5},
                   {MDP_TAKEDOWN, 3, &data.Param_TkDw_Up}, {MDP_TAKEDOWN_LOW, 3, &data.Param_TkDw_Low},
                   {MDP_LOADUP, 1, &data.Param_Type9}};
    for (const auto& record : records)
        if (record.Type == param->Type && record.Number == param->Number) *record.Slot = param;
}

// Limits a parameter of the program to the bounds of the machine.
static void limit_Param(T_ModDefParam* param) {
    // The limits are applied to copies, so that the comparison at the end can tell whether
    // anything changed.
    i16 min = param->Min, value = param->Value, max = param->Max;
    auto clamp_All = [&](i16 low, i16 high) {
        for (i16* field : {&min, &value, &max}) *field = std::max(low, std::min(high, *field));
    };
    switch (param->Type) {
    case MDP_STITCH: clamp_All(Stitch.Bound_Min, Stitch.Bound_Max); break;
    case MDP_COMB: clamp_All(Comb.Torque.Min, Comb.Torque.Max); break;
    case MDP_SPEED:
        value = std::max(value, Car_Speed.Vel_Min);
        min = std::max(min, Car_Speed.Vel_Min);
        // A maximum below the lowest speed becomes the highest speed instead of being raised to
        // the lowest, which would leave no range to adjust.
        if (max < Car_Speed.Vel_Min || max > Car_Speed.Vel_Max) max = Car_Speed.Vel_Max;
        break;
    case MDP_TAKEDOWN: // a plain speed, or 1000 more for one relative to the base speed
        value = std::max<i16>(value, 0);
        // The value decides which range applies, and its bounds are then drawn into that range. A
        // value of 1050 with bounds 0 and 3000 gets 1000 and 2000; a value of 50 would get 0 and
        // 100. A value between the ranges, such as 500, keeps its bounds.
        for (i16 base : {0, 1000})
            if (value >= base && value <= (base ? 2000 : 100)) {
                min = std::max(min, base);
                max = std::min<i16>(max, base ? 2000 : 100);
                ModDefParams.Modified = 1;
            }
        break;
    }
    if (min != param->Min || value != param->Value || max != param->Max) ModDefParams.Modified = 1;
    param->Min = min;
    param->Value = value;
    param->Max = max;
}

// Skips the items behind the number, up to the byte 0 that ends the entry.
static bool skip_Further_Items(T_ImageReader* section) {
    // The marker is also the size of its item: 1 for a byte, 2 for a word. Larger markers count as
    // damage.
    for (u8 marker; (marker = section->byte()) != 0;)
        if (marker > 2 || !section->skip(marker)) return false;
    return section->Ok;
}

//  1 type   4 length text   2 min   2 max   2 value   2 number
//  [types 2 and 5: 2 word   [2: 1 offset]  ..]   0
static bool read_Param(T_ImageReader* section, T_ModDefParam* param) {
    if (section->byte() != 1) return false;
    param->Type = section->byte();
    u8 text = section->byte();
    if (text != 4 && text != 5) return false;
    size_t length = section->byte();
    // The start of the text is noted before skip moves on. The copy waits until skip has confirmed
    // that the text lies within the section.
    const u8* from = DEZ.Data + section->Pos;
    if (!section->skip(i32(length))) return false;
    // The extra byte and the zero fill terminate the text, which has no 0 of its own in the image.
    param->Descr = new char[length + 1]();
    std::memcpy(param->Descr, from, length);
    u16 words[4]; // min, max, value, number
    for (u16& word : words) {
        if (section->byte() != 2) return false;
        word = section->word();
    }
    param->Min = i16(words[0]);
    param->Max = i16(words[1]);
    param->Value = i16(words[2]);
    param->Number = i16(words[3]);
    if (param->Type == MDP_CYCLE || param->Type == MDP_MAIN_CYCLE) {
        if (section->byte() != 2) return false;
        section->word();
    }
    if (param->Type == MDP_CYCLE) {
        if (section->byte() != 1) return false;
        param->Offset = section->byte();
    }
    return skip_Further_Items(section);
}

// The table of the previous program must have been released by Reset_ModDefParams. After -1 the
// entries read so far remain, and `Nb` covers them, so the same function can free them.
i32 read_ModDefParams() {
    my_assert_Text(ModDefParams.DEZ_Pos >= Sample.Data[Sample.Current].EndHeader_Pos,
                   "ModDefParams.DEZ_Pos >= Sample.Data[Sample.Current].EndHeader_Pos");
    my_assert_Text(!ModDefParams.Param, "ModDefParams.Param == ((void *)0)");
    ModDefParams.Nb = 0;
    ModDefParams.Modified = ModDefParams.Counted = 0;
    T_ImageReader section = T_ImageReader(ModDefParams.DEZ_Pos, DEZ.Length).section();
    i32 nb = section.word();
    // The shortest entry has 2 bytes for the type, 2 for an empty text, 12 for four marked words
    // and 1 for the end, which makes 17. Checking this first keeps a damaged count from causing a
    // huge allocation.
    if (!section.Ok || 17 * nb > section.End - section.Pos) return -1; // no entry is shorter
    ModDefParams.Param = new T_ModDefParam[size_t(nb)];
    for (; ModDefParams.Nb < nb; ModDefParams.Nb++) {
        T_ModDefParam* param = &ModDefParams.Param[ModDefParams.Nb];
        if (!read_Param(&section, param)) {
            ModDefParams.Nb++; // so that its text is freed with the table
            return -1;
        }
        // The leading space reserves the place for the type's letter: number 3 gives " 3", then
        // the letter replaces the space. An unknown type keeps the space and stays in the table.
        std::snprintf(param->Code, sizeof param->Code, " %d", param->Number);
        if (param->Type >= MDP_STITCH && param->Type <= MDP_OTHER)
            param->Code[0] = " AEHGFBCDIJ"[param->Type];
        else
            LOG_ERROR("DEZ ModDefParam inconnu : %i", param->Type);
        // Limits come first, so the slot's records refer to values that have been adjusted to the
        // machine.
        limit_Param(param);
        keep_Program_Param(&current_Sample(), param);
    }
    return 0;
}

// The image must have the same entries in the same order as the one that was read, because the
// loop counts by the table. Minimum, maximum and value are overwritten in place; texts and numbers
// stay, so no length changes.
void update_ModDefParams(T_RamFile* image) {
    T_ImageReader section = T_ImageReader(ModDefParams.DEZ_Pos, image->Length, image).section();
    section.word();
    for (i32 i = 0; i < ModDefParams.Nb; i++) {
        const T_ModDefParam& param = ModDefParams.Param[i];
        // Passes the type with its marker and the marker of the text; the length byte follows.
        // With a text of 5 bytes, the marker of the minimum is at offset 9 of the entry and its
        // word at 10.
        section.skip(3);
        section.skip(section.byte());
        for (i16 value : {param.Min, param.Max, i16(param.Value)}) {
            // The write position is set behind the marker before skip moves the reader. Nothing is
            // written when the word would not fit in the section.
            image->CurrentPos = section.Pos + 1;
            if (section.skip(3)) write_Word(u16(value), image);
        }
        section.skip(3);
        // Returning here leaves `Modified` set, since the values were not all written.
        if (!skip_Further_Items(&section)) return;
    }
    ModDefParams.Modified = 0;
}

// Unlike the automatic limits, which set `Modified` alone, a change by the operator also marks the
// program as unsaved.
void note_Param_Change() { ModDefParams.Modified = Sample.Unsaved = 1; }

void Reset_ModDefParams() {
    // The texts are separate allocations and must go before the table that holds their addresses.
    // With `Nb` at 0, later references resolve to null.
    for (i32 i = 0; i < ModDefParams.Nb; i++) delete[] ModDefParams.Param[i].Descr;
    delete[] ModDefParams.Param;
    ModDefParams.Param = nullptr;
    ModDefParams.Nb = 0;
    ModDefParams.DEZ_Pos = -1;
}

// Bytes 0 to 6 hold the code, 8 the type, 10 to 15 minimum, value and maximum, and 16 to 19 the
// number; 7 and 9 stay 0. A value of 300 is stored as 2C 01 in bytes 12 and 13.
void pack_MDP_Record(const T_MDP_Record& record, u8 bytes[MDP_RECORD_SIZE]) {
    std::memset(bytes, 0, MDP_RECORD_SIZE);
    std::memcpy(bytes, record.Code, strnlen(record.Code, 7));
    bytes[8] = record.Type;
    i32 pos = 10;
    for (i16 value : {record.Min, record.Value, record.Max}) {
        bytes[pos++] = u8(value);
        bytes[pos++] = u8(value >> 8);
    }
    for (i32 i = 0; i < 4; i++) bytes[pos++] = u8(record.Number >> 8 * i);
}

T_MDP_Record unpack_MDP_Record(const u8 bytes[MDP_RECORD_SIZE]) {
    auto word = [&](i32 pos) { return i16(bytes[pos] | bytes[pos + 1] << 8); };
    T_MDP_Record record;
    // The eighth character keeps its initial 0, so the code is terminated whatever the file
    // contains.
    std::memcpy(record.Code, bytes, 7);
    record.Type = bytes[8];
    record.Min = word(10);
    record.Value = word(12);
    record.Max = word(14);
    // The lower half goes through u16 because a negative i16 would spread its sign over the upper
    // half.
    record.Number = i32(u16(word(16)) | u32(u16(word(18))) << 16);
    return record;
}

void MDP_Save_Current() {
    // Without parameters an existing file is left as it is.
    if (ModDefParams.Nb <= 0) return;
    FILE* file = std::fopen(SAVED_MDP, "w");
    if (!file) {
        LOG_ERROR("Could not write save.mdp\n");
        return;
    }
    // Written from the last entry to the first. If a code occurs twice, MDP_Check_Update applies
    // the value of the earlier entry last, so that one wins.
    for (i32 i = ModDefParams.Nb - 1; i >= 0; i--) {
        const T_ModDefParam& param = ModDefParams.Param[i];
        T_MDP_Record record;
        std::memcpy(record.Code, param.Code, sizeof record.Code);
        record.Type = param.Type;
        record.Min = param.Min;
        record.Value = param.Value;
        record.Max = param.Max;
        record.Number = param.Number;
        u8 bytes[MDP_RECORD_SIZE];
        pack_MDP_Record(record, bytes);
        std::fwrite(bytes, sizeof bytes, 1, file);
    }
    std::fclose(file);
}

i32 MDP_Remove_Current() { return unlink(SAVED_MDP); }

i32 MDP_Files_Compatible(const char* old_name, const char* new_name) {
    size_t old_length = std::strlen(old_name), length = FileManage.Keep_MDP_Len;
    // An old name needs at least one character before its extension of four; otherwise the
    // comparison below would cover nothing and fit every name.
    if (old_length < 5) return 0;
    if (FileManage.Keep_MDP_Mode == CARRY_ALWAYS) return 1;
    if (FileManage.Keep_MDP_Mode != CARRY_BY_NAME) return 0;
    // The new name may continue after the old stem: "sock.dez" fits "sock2.dez". Failing that, the
    // first `Keep_MDP_Len` characters decide: with 4, "rib_a.dez" fits "rib_b.dez".
    if (!std::strncmp(new_name, old_name, old_length - 4)) return 1;
    return std::strlen(new_name) >= length && !std::strncmp(new_name, old_name, length);
}

// The percentage refers to the records in the file, not to the table: 3 matches for 4 records give
// 75. A missing or empty file gives 0.
i32 MDP_Check_Update(i32 copy, i32* count) {
    *count = 0;
    FILE* file = ModDefParams.Nb < 1 ? nullptr : std::fopen(SAVED_MDP, "r");
    if (!file) return 0;
    i32 records = 0, matches = 0;
    for (u8 bytes[MDP_RECORD_SIZE]; std::fread(bytes, sizeof bytes, 1, file) == 1; records++) {
        T_MDP_Record record = unpack_MDP_Record(bytes);
        for (i32 i = 0; i < ModDefParams.Nb; i++) {
            T_ModDefParam& param = ModDefParams.Param[i];
            // Entries are matched by code, so their position in the two programs may differ.
            if (std::strcmp(param.Code, record.Code)) continue;
            matches++;
            // Equal values count as found but not as different, and the entry keeps its own bounds
            // even if the kept ones differ.
            if (param.Value == record.Value) continue;
            ++*count;
            if (copy != 1) continue;
            param.Value = record.Value;
            param.Min = record.Min;
            param.Max = record.Max;
            note_Param_Change();
        }
    }
    std::fclose(file);
    return records ? matches * 100 / records : 0;
}
