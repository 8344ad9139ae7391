/*
 * Moves settings and texts between a program's image and the machine's records, section by
 * section. T_ImageReader walks the entries, and the McParams table links each setting's identifier
 * to its size, getter and setter. Reading the settings collects all values before it applies one,
 * so a damaged section changes nothing. Writing them back builds the whole section in a byte
 * vector first and touches the image only when its size is known, because the section may grow and
 * the image with it. The number of passes is overwritten in place instead.
 */
#include "program/Params.h"
#include "Log.h"
#include "hmi/Questions.h"
#include "program/Image.h"
#include "records/Knitting.h"
#include "records/Sample.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

constexpr u16 MCPARAM_TAG = 10, MCPARAM_SIGNATURE = 4699, END_TAG = 4;
constexpr i32 MCPARAM_NB = 8;

// The settings by identifier 1..8: type (1 byte, 2 word) and where the machine keeps them.
static const struct {
    u8 Type;
    // Both functions carry plain u16 values. Signed settings keep their bit pattern: an offset of
    // -5 leaves as 0xFFFB, and the i16 cast in the setter turns it back into -5.
    u16 (*get)();
    void (*set)(u16 value);
} McParams[MCPARAM_NB + 1] = {
    {},
    {1, [] { return u16(Sample.Centered); }, [](u16 v) { Sample.Centered = u8(v); }},
    {2, [] { return Sample.Offset; }, [](u16 v) { Sample.Offset = v; }},
    {2, [] { return u16(Stitch.Offset_Stitch_Global); }, [](u16 v) { Stitch.Offset_Stitch_Global = i16(v); }},
    {1, [] { return u16(Sample.Option); }, [](u16 v) { Sample.Option = u8(v); }},
    {2, [] { return u16(Sample.Cut_Start_1); }, [](u16 v) { Sample.Cut_Start_1 = i16(v); }},
    {2, [] { return u16(Sample.Cut_Length_1); }, [](u16 v) { Sample.Cut_Length_1 = i16(v); }},
    {2, [] { return u16(Sample.Cut_Start_2); }, [](u16 v) { Sample.Cut_Start_2 = i16(v); }},
    {2, [] { return u16(Sample.Cut_Length_2); }, [](u16 v) { Sample.Cut_Length_2 = i16(v); }},
};

i32 read_McParams() {
    T_ImageReader section = T_ImageReader(current_Sample().McParam_Pos, DEZ.Length).section();
    i32 nb = section.word();
    u16 signature = section.word();
    if (!section.Ok) return -1;
    // A foreign signature counts as success for the caller: 0 is returned and no setting is
    // touched, not even the cut defaults below.
    if (signature != MCPARAM_SIGNATURE) {
        get_Confirmation(TXT_SETTINGS_NOT_READABLE, ASK_OK);
        return 0;
    }
    u16 values[MCPARAM_NB + 1] = {};
    // Identifiers 5 to 8 start as given with value 0, so a section without them clears the cuts of
    // the program before. Settings 1 to 4 keep their present value when their entry is missing.
    bool given[MCPARAM_NB + 1] = {false, false, false, false, false,
                                  true,  true,  true,  true}; // defaults for missing entries: no cut
    for (i32 i = 0; i < nb; i++) {
        u16 id = section.word();
        u8 type = section.byte();
        if (id >= 1 && id <= MCPARAM_NB) {
            // The type tells how many bytes follow, so a known identifier with another type means
            // that the section can't be trusted from here on.
            if (type != McParams[id].Type) return -1;
            values[id] = type == 1 ? section.byte() : section.word();
            given[id] = true;
        } else if (!section.skip_Value(type)) {
            LOG_ERROR("Param = %hu   Type = %i", id, type);
        }
        if (!section.Ok) return -1;
    }
    for (i32 id = 1; id <= MCPARAM_NB; id++)
        if (given[id]) McParams[id].set(values[id]);
    return 0;
}

// Writes the section anew: its own entries in their order, with the present values, then the missing ones. Only the end
// tag follows this section.
void update_McParams(T_SampleData* program, T_RamFile* image) {
    T_SampleData& data = *program;
    // McParam_Pos is at the length word; the tag word lies two bytes before it.
    i32 start = data.McParam_Pos - 2;
    T_ImageReader tag(start, image->Length, image);
    bool exists = data.McParam_Pos >= 0 && tag.word() == MCPARAM_TAG;
    // Without a section, the new one starts on the end tag, which is written again behind it.
    if (data.McParam_Pos < 0) start = data.EndDEZ_Pos - 2;
    if (start < data.EndHeader_Pos || start > image->Length) return;

    std::vector<u8> bytes;
    // Words are stored high byte first: 4699 becomes 0x12, 0x5B.
    auto put = [&](u16 value) {
        bytes.push_back(u8(value >> 8));
        bytes.push_back(u8(value));
    };
    auto put_Param = [&](u16 id) {
        put(id);
        bytes.push_back(McParams[id].Type);
        if (McParams[id].Type == 2)
            put(McParams[id].get());
        else
            bytes.push_back(u8(McParams[id].get()));
    };
    // Tag, length, count, signature. Length and count are still unknown and are filled in as bytes
    // 2 to 5 below.
    for (u16 value : {MCPARAM_TAG, u16(0), u16(0), MCPARAM_SIGNATURE}) put(value);
    u16 nb = 0;
    bool written[MCPARAM_NB + 1] = {};
    if (exists) {
        T_ImageReader section = T_ImageReader(data.McParam_Pos, image->Length, image).section();
        u16 old_nb = section.word();
        section.word();
        for (u16 i = 0; i < old_nb; i++) {
            i32 entry = section.Pos;
            u16 id = section.word();
            if (!section.skip_Value(section.byte())) break; // damaged from here on
            if (id >= 1 && id <= MCPARAM_NB && !written[id]) {
                put_Param(id);
                written[id] = true;
            } else {
                // Entries with identifiers outside the table are kept byte for byte, from
                // identifier to value.
                bytes.insert(bytes.end(), image->Data + entry, image->Data + section.Pos);
            }
            nb++;
        }
    }
    for (u16 id = 1; id <= MCPARAM_NB; id++)
        if (!written[id]) {
            put_Param(id);
            nb++;
        }
    // The length leaves out the tag and itself. A new section has 8 header bytes, two entries of 4
    // and six of 5, so 46 bytes and a length of 42.
    i32 length = i32(bytes.size()) - 4;
    if (length > 0xFFFF) return;
    bytes[2] = u8(length >> 8);
    bytes[3] = u8(length);
    bytes[4] = u8(nb >> 8);
    bytes[5] = u8(nb);
    // Added after the length was taken, so that the end tag doesn't count as part of the section.
    put(END_TAG);

    i32 end = start + i32(bytes.size());
    if (end > image->MaxLength) { // a generated program has little room
        u8* grown = static_cast<u8*>(std::realloc(image->Data, size_t(end)));
        // After a failed realloc the old block is still valid, and the image hasn't been changed
        // yet.
        if (!grown) return;
        image->Data = grown;
        image->MaxLength = end;
        // realloc may move the block, so the selection pointers into DEZ are computed again from
        // their positions. Null ones stay null.
        for (i32 i = 0; image == &DEZ && data.Sel.Set && i <= data.Sel.NumMax; i++)
            if (data.Sel.Set[i].pData) data.Sel.Set[i].pData = DEZ.Data + data.Sel.Set[i].Pos;
    }
    std::memcpy(image->Data + start, bytes.data(), bytes.size());
    data.McParam_Pos = start + 2;
    data.EndDEZ_Pos = image->Length = end;
    image->Modified = 1;
}

void update_ModParam(T_SampleData* program, T_RamFile* image) {
    T_ImageReader section = T_ImageReader(program->ModParam.DEZ_Pos, image->Length, image).section();
    for (i32 nb = section.word(); nb > 0 && section.Ok; nb--) {
        u8 tag = section.byte(), type = section.byte();
        // Remembers where the value begins before the reader skips it; the new word replaces the
        // old one and the size stays.
        image->CurrentPos = section.Pos;
        if (section.skip_Value(type) && tag == 13 && type == 2)
            write_Word(u16(program->ModParam.NbPass), image);
    }
    program->ModParam.Modified = 0;
}

i32 read_ModInfo() {
    auto& info = current_Sample().ModInfo;
    const T_ImageReader start = T_ImageReader(info.DEZ_Pos, DEZ.Length).section();
    info.NbLines = info.LineSize = 0;
    i32 nb = 0, width = 0;
    // The first round checks the entries and finds the longest text, the second copies into the
    // buffer sized from it. Both start from the same reader position.
    for (bool copy : {false, true}) {
        T_ImageReader section = start;
        nb = section.word();
        for (i32 i = 0; i < nb; i++) {
            if (i) section.skip(1); // the byte behind each text
            u8 kind = section.byte(), length = section.byte();
            i32 text = section.Pos;
            if ((kind != 4 && kind != 5) || !section.skip(length)) return -1;
            if (copy)
                std::memcpy(info.Text + i * info.LineSize, DEZ.Data + text, length);
            else
                width = std::max<i32>(width, length);
        }
        if (!section.Ok) return -1;
        if (copy) break;
        // Leaves room for at least one zero: a width of 5 gives 6, a width of 6 gives 8.
        info.LineSize = (width + 2) & ~1; // with the end of the text, even
        // The parentheses zero the buffer, which ends each copied text.
        info.Text = new char[size_t(nb * info.LineSize)]();
    }
    // Set last, so damaged text leaves the count at 0.
    info.NbLines = nb;
    return 0;
}
