/*
 * Walks the sequences of the current program image and handles the words in them that may refer to
 * the parameter table. Outside a batch it rebuilds the map of panel 0, in which a used entry holds
 * its own index. In a batch it looks the entries up in the current panel's map and writes the new
 * references into the image, so that map must be filled beforehand. The same walk raises the
 * sample's highest row number.
 */
#include "program/Image.h"
#include "program/Package.h"
#include "records/Package.h"
#include "records/Params.h"
#include "records/Sample.h"
#include <algorithm>

namespace {
constexpr u16 FIRST_REFERENCE = 30006, LAST_REFERENCE = 35536, NOT_USED = 65535;

bool is_Reference(u8 tag) {
    if (tag == TAG_REPEATS || tag == TAG_SPEED || tag == TAG_TAKEDOWN || tag == TAG_TAKEDOWN_LOW ||
        tag == TAG_RACKING_CORRECTION)
        return true;
    for (i32 system = 0; system < 4; system++)
        if (tag == tag_of(system, SYSTEM_STITCH_F) || tag == tag_of(system, SYSTEM_STITCH_B)) return true;
    return false;
}

// Index of the directive's argument that may be a parameter reference, -1 = none.
i32 find_Reference(const T_Directive& directive) {
    switch (directive.Kind) {
    case DIR_DYNAMIC_STITCH:
    case DIR_TENSION: return 3;
    case DIR_COMB_TORQUE: return directive.Val[0] == 4 ? 1 : -1;
    case DIR_TENSION_RAMP: return 1;
    default: return -1;
    }
}

// Corrects one reference, whose word is at `pos` in the image.
void correction_ModDefIdx_Value(u16 value, i32 pos) {
    // References count down from 35536: 35536 is entry 0, 35530 is entry 6. If the map turns entry
    // 6 into 2, the word becomes 35534.
    const i32 entry = LAST_REFERENCE - value;
    u16* map = Package.Panel[Package.Batch ? +Package.Current : 0].DefParams;
    if (value < FIRST_REFERENCE || value > LAST_REFERENCE || entry >= ModDefParams.Nb || !map) return;
    if (!Package.Batch) {
        map[entry] = static_cast<u16>(entry);
    } else if (!Package.Common_Pms && map[entry] != NOT_USED) {
        DEZ.CurrentPos = pos;
        write_Word(static_cast<u16>(LAST_REFERENCE - map[entry]));
    }
}

void correct_Word(i32 pos) {
    DEZ.CurrentPos = pos;
    correction_ModDefIdx_Value(read_Word(), pos);
}

void correct_Step(const T_Step& step) {
    i32 pos = step.Pos + 5;
    u8 tag;
    for (u16 value; step.Kind != STEP_SKIP && next_Triple(step, &pos, &tag, &value);)
        if (is_Reference(tag)) correction_ModDefIdx_Value(value, pos - 2);
    for (i32 i = 0; i < step.Dir_Nb; i++) {
        const T_Directive directive = read_Directive(step, i);
        const i32 argument = find_Reference(directive);
        // A directive takes 10 bytes, its kind and four arguments of two bytes each, so argument 3
        // of the first one is at Dir_Pos + 8.
        if (argument >= 0) correct_Word(step.Dir_Pos + 10 * i + 2 + 2 * argument);
        i32& rows = current_Sample().Dir11_Max;
        if (directive.Kind == DIR_ROW) rows = std::max<i32>(rows, directive.Val[0]);
    }
    for (i32 block = 0; block < 10; block++)
        for (i32 i = 0; i < step.Bour_Nb[block]; i++) correct_Word(step.Bour_Pos[block] + 4 * i + 2);
}

// Speeds and take-down speeds that the machine itself uses count as used, even if no step refers to them.
void mark_Standard_Params() {
    // Needs the map that clear_CommonParams(0) allocates whenever Nb is above 0; there is no check
    // for null here.
    for (i32 i = 0; i < ModDefParams.Nb; i++) {
        const T_ModDefParam& param = ModDefParams.Param[i];
        const bool speed =
            param.Type == MDP_SPEED && (param.Number == 1 || param.Number == 3 || param.Number == 5);
        if (speed || (param.Type == MDP_TAKEDOWN && param.Number == 3))
            Package.Panel[0].DefParams[i] = static_cast<u16>(i);
    }
}
}

void clear_CommonParams(i32 panel) {
    u16*& map = Package.Panel[panel].DefParams;
    delete[] map;
    map = ModDefParams.Nb ? new u16[static_cast<size_t>(ModDefParams.Nb)] : nullptr;
    if (map) std::fill_n(map, ModDefParams.Nb, NOT_USED);
}

void update_CommonParams() {
    if (!DEZ.Data) return;
    // In a batch the map holds the translation, so clearing it here would leave every reference
    // unchanged.
    if (!Package.Batch) clear_CommonParams(0);
    const auto& sequences = current_Sample().Seq;
    for (i32 i = 0; sequences.Pos && i <= sequences.NumMax; i++) {
        if (!sequences.Pos[i]) continue;
        T_Step step;
        for (i32 pos = sequences.Pos[i] + 2; read_Step(pos, &step) == 1; pos = step.Next) correct_Step(step);
    }
    if (!Package.Batch) mark_Standard_Params();
}
