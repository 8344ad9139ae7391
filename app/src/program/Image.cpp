/*
 * Moves through the program image with a limit on each access, so that damaged data give a failure
 * value instead of a stray read or write. The plain word and byte functions share the image's
 * cursor, while steps, triples and directives are read through a T_ImageReader of their own and
 * leave it alone. read_Step checks a step and notes where its parts lie; next_Triple and
 * read_Directive then rely on those positions.
 */
#include "program/Image.h"

u16 read_Word() {
    i32 pos = DEZ.CurrentPos;
    DEZ.CurrentPos += 2;
    if (!DEZ.Data || pos < 0 || pos > DEZ.Length - 2) return 0xFFFF;
    return u16(DEZ.Data[pos] << 8 | DEZ.Data[pos + 1]);
}

void write_Byte(u8 value, T_RamFile* image) {
    i32 pos = image->CurrentPos++;
    // An equal byte is left alone, so rewriting the same value doesn't set Modified.
    if (!image->Data || pos < 0 || pos >= image->Length || image->Data[pos] == value) return;
    image->Data[pos] = value;
    image->Modified = 1;
}

void write_Word(u16 value, T_RamFile* image) {
    write_Byte(u8(value >> 8), image);
    write_Byte(u8(value), image);
}

bool T_ImageReader::skip_Value(u8 type) {
    switch (type) {
    case 1: return skip(1);
    case 2: return skip(2);
    // A length byte comes first; type 4 counts words, hence the doubling there.
    case 3:
    case 5: return skip(byte());
    case 4: return skip(2 * byte());
    default: return Ok = false;
    }
}

i32 read_Step(i32 pos, T_Step* step) {
    T_ImageReader image(pos, DEZ.Length);
    *step = T_Step();
    step->Pos = pos;
    step->Num = image.word();
    step->Next = image.Pos;
    if (!image.Ok) return -1;
    if (step->Num == 0xFFFF) return 0;
    if (step->Num >= 0xFFED) return -1; // a block without its step
    step->Len = image.word();
    step->Kind = image.byte();
    // Len includes the kind byte, which is already read.
    if (step->Len < 1 || !image.skip(step->Len - 1)) return -1;

    // Its blocks: directives first, then the load-up blocks in any order.
    for (;;) {
        step->Next = image.Pos;
        u16 tag = image.word();
        if (!image.Ok) return -1; // at least the end of the sequence must follow
        bool directives = tag == 0xFFFE;
        // Any other word is the next step's number or the end word; Next was set before it, so the
        // following call reads it again.
        if (!directives && (tag < 0xFFED || tag > 0xFFF6)) return 1;
        u16 nb = image.word(), size = image.word();
        if (directives) {
            // The position test holds only for the first block: Pos + 4 + Len, plus its three
            // header words.
            if (size != 10 || step->Dir_Pos || image.Pos != step->Pos + step->Len + 10) return -1;
            step->Dir_Nb = nb;
            step->Dir_Size = size;
            step->Dir_Pos = image.Pos;
        } else {
            // 0xFFF6 gives 0, 0xFFED gives 9. A size already set means a repeated block.
            i32 i = 0xFFF6 - tag;
            if (size != 4 || step->Bour_Size[i]) return -1;
            step->Bour_Nb[i] = nb;
            step->Bour_Size[i] = size;
            step->Bour_Pos[i] = image.Pos;
        }
        if (!image.skip(nb * size)) return -1;
    }
}

bool next_Triple(const T_Step& step, i32* pos, u8* tag, u16* value) {
    T_ImageReader triples(*pos, step.Pos + 4 + step.Len);
    *tag = triples.byte();
    if (!triples.Ok || *tag == TAG_END) return false;
    *value = triples.word();
    *pos = triples.Pos;
    return triples.Ok;
}

T_Directive read_Directive(const T_Step& step, i32 index) {
    T_ImageReader image(step.Dir_Pos + 10 * index, DEZ.Length);
    T_Directive directive;
    directive.Kind = image.word();
    for (u16& value : directive.Val) value = image.word();
    return directive;
}
