#pragma once
// Reads and changes the program image `DEZ`: big-endian 16-bit words at the cursor DEZ.CurrentPos. Program files may be
// damaged, so nothing here reads or writes outside the image. One thread at a time: the main thread outside runs, the
// calculation thread in a run.
#include "Types.h"
#include "program/Directives.h"
#include "records/Sample.h"

u16 read_Word(); // 0xFFFF, which ends every list, outside the image; the cursor moves on by 2
void write_Word(u16 value, T_RamFile* image = &DEZ); // Modified is set only when the image changes
void write_Byte(u8 value, T_RamFile* image = &DEZ);

// Reads a part of the image, usually one section, and never beyond its end. The first attempt to do so clears Ok; from
// then on every read gives 0 and the position doesn't change.
struct T_ImageReader {
    i32 Pos, End;
    const T_RamFile* Image;
    bool Ok = true;

    T_ImageReader(i32 pos, i32 end, const T_RamFile* image = &DEZ)
        : Pos(pos), End(end < image->Length ? end : image->Length), Image(image) {
        if (!image->Data || pos < 0 || pos > End) Ok = false;
    }
    bool skip(i32 bytes) {
        if (Ok && bytes >= 0 && bytes <= End - Pos) return Pos += bytes, true;
        return Ok = false;
    }
    u8 byte() { return skip(1) ? Image->Data[Pos - 1] : u8(0); }
    u16 word() { return skip(2) ? u16(Image->Data[Pos - 2] << 8 | Image->Data[Pos - 1]) : u16(0); }
    // A reader for the section whose length word is at this position; this reader moves behind the section.
    T_ImageReader section() {
        i32 length = word(), start = Pos;
        return skip(length) ? T_ImageReader(start, start + length, Image) : T_ImageReader(-1, -1, Image);
    }
    bool skip_Value(u8 type); // the value behind a type byte 1..5; false for any other type
};

// One step of a sequence with the blocks behind it. Positions are bytes in the image.
//   Pos      number
//   Pos+2    length L of what follows up to the blocks
//   Pos+4    kind, then triples (tag byte, value word) ... 0xFF
//   Pos+4+L  [0xFFFE n 10 directives] [0xFFF6-i n 4 entries] ...
//   Next     the next step
struct T_Step {
    i32 Pos = 0, Len = 0, Next = 0;
    u16 Num = 0;
    u8 Kind = 0xFF;
    u16 Dir_Nb = 0, Dir_Size = 0;
    i32 Dir_Pos = 0;                          // first directive
    u16 Bour_Nb[10] = {}, Bour_Size[10] = {}; // load-up blocks
    i32 Bour_Pos[10] = {};                    // their first entries
};
enum : u8 {
    STEP_LEFT = 1, // the carriage runs to the left
    STEP_RIGHT = 2,
    STEP_CYCLE = 3,
    STEP_SKIP = 8,
    STEP_EMPTY_LEFT = 9, // passes that do nothing
    STEP_EMPTY_RIGHT = 10
};
constexpr bool is_Pass_Step(u8 kind) {
    return kind == STEP_LEFT || kind == STEP_RIGHT || kind == STEP_EMPTY_LEFT || kind == STEP_EMPTY_RIGHT;
}

// Tags of a step's triples. A cycle names the sequence it calls and how often.
enum : u8 { TAG_CALLED = 1, TAG_REPEATS = 2, TAG_END = 0xFF };
// A pass: what holds for all of it ...
enum : u8 {
    TAG_SPEED = 5,
    TAG_RACKING = 7,
    TAG_TAKEDOWN = 13,
    TAG_TAKEDOWN_LOW = 14,
    TAG_RACKING_CORRECTION = 15,
    TAG_LOADUP = 140,
    TAG_RACKING_OVERSHOOT = 143
};
// ... and for each knitting system a block of tags.
enum T_SystemTag : u8 {
    SYSTEM_GUIDES_1 = 0, // the program's guides 1 to 10, a bit each
    SYSTEM_KNIT_F = 1,   // selections
    SYSTEM_TUCK_F = 5,
    SYSTEM_KNIT_B = 9,
    SYSTEM_TUCK_B = 13,
    SYSTEM_STITCH_F = 17,
    SYSTEM_STITCH_B = 18,
    SYSTEM_GUIDES_11 = 22, // 11 to 26
    SYSTEM_GUIDES_27 = 23, // 27 to 32
    SYSTEM_TRANSFER = 26
};
constexpr i32 TAG_SYSTEMS = 30, TAGS_A_SYSTEM = 27;
constexpr i32 tag_of(i32 system, T_SystemTag what) { return TAG_SYSTEMS + TAGS_A_SYSTEM * system + what; }
// The system 0 to 2 that a tag belongs to, -1 = none; and its meaning there.
constexpr i32 tag_System(u8 tag) {
    return tag < TAG_SYSTEMS || tag >= TAG_SYSTEMS + 3 * TAGS_A_SYSTEM ? -1
                                                                       : (tag - TAG_SYSTEMS) / TAGS_A_SYSTEM;
}
constexpr T_SystemTag tag_What(u8 tag) { return T_SystemTag((tag - TAG_SYSTEMS) % TAGS_A_SYSTEM); }

// Reads the step whose number word is at pos: 1, 0 when the sequence ends there (Next = behind its end word),
// -1 when it is damaged.
i32 read_Step(i32 pos, T_Step* step);
// Reads the next triple of a step, from *pos on (start with Pos + 5). False at the end of the triples.
bool next_Triple(const T_Step& step, i32* pos, u8* tag, u16* value);

struct T_Directive { // Directives.h
    u16 Kind, Val[4];
};
T_Directive read_Directive(const T_Step& step, i32 index);
