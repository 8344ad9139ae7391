/*
 * Finds markups and attributes by scanning the raw text from the shared cursor. Markup searches go
 * line by line and move the cursor behind the name found; attribute searches stay inside one start
 * tag, and the value readers put the cursor back, so several attributes can be read in any order
 * after one search. A parent that ends first is a normal result and restores the cursor. Running
 * out of text during a markup search frees the data instead, and a further search then fails its
 * assertion on the length.
 */
#include "config/Markup.h"
#include "Log.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {
bool is_Blank(u8 c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
bool ends_Tag(u8 c) { return c == '/' || c == '>'; }
bool is_Quote(u8 c) { return c == '"' || c == '\''; }

// True when `word` is at `pos` and at least one more character follows.
bool is_At(const T_RamFile* File, i32 pos, const char* word, size_t length) {
    // The comparison is strict because the callers look at the character behind the word, without
    // a check of their own, to see whether the name ends there.
    return static_cast<size_t>(pos) + length < static_cast<size_t>(File->Length) &&
           memcmp(File->Data + pos, word, length) == 0;
}

i32 skip_Blanks(const T_RamFile* File, i32 pos) {
    while (pos < File->Length && is_Blank(File->Data[pos])) ++pos;
    return pos;
}

i32 next_Char(const T_RamFile* File, i32 pos, char c) { // the end of the data when there is none
    // Keeps the length given to memchr from becoming negative, which would turn into a huge size.
    if (pos >= File->Length) return File->Length;
    auto* found =
        static_cast<const u8*>(memchr(File->Data + pos, c, static_cast<size_t>(File->Length - pos)));
    return found ? static_cast<i32>(found - File->Data) : File->Length;
}

// The text has ended in the middle of a search, so it is damaged. Frees it, so that nobody uses it or writes it over
// the stored file.
i32 release(T_RamFile* File, const char* searched) {
    LOG_ERROR("Error : the text ends while searching %s", searched);
    free(File->Data);
    File->Data = nullptr;
    File->Length = -1;
    return XML_RET_DAMAGED;
}

i32 start_Search(T_RamFile* File, const char* Name) {
    my_assert_Text(File->Length > 0, "pFile->Length > 0");
    if (strcmp(Name, CONFIG_MARKUP_ROOT) == 0 || File->CurrentPos < 0) File->CurrentPos = 0;
    return File->CurrentPos;
}

// The character behind the name must end it, so "CONF" is not taken for the end of "</CONFIG>":
// the "I" that follows rules it out.
bool is_EndTag(const T_RamFile* File, i32 pos, const char* name, size_t length) { // pos: at "</"
    return is_At(File, pos + 2, name, length) && (File->Data[pos + 2 + static_cast<i32>(length)] == ' ' ||
                                                  File->Data[pos + 2 + static_cast<i32>(length)] == '>');
}
}

i32 find_Markup(T_RamFile* File, const char* Name, const char* Parent) {
    const i32 start = start_Search(File, Name);
    const size_t name_length = strlen(Name), parent_length = strlen(Parent);
    // Only the first character of a line that is not blank is examined, so a markup behind another
    // on the same line is not seen. The first round starts at the cursor itself, which lets the
    // root be found on the very first line.
    for (i32 pos = start;; pos = next_Char(File, pos, '\n')) {
        pos = skip_Blanks(File, pos);
        if (pos >= File->Length) return release(File, Name);
        if (File->Data[pos] != '<' || pos + 1 >= File->Length) continue;
        if (File->Data[pos + 1] == '/') {
            // End tags of other markups are passed over; that is why the search also reaches
            // markups nested deeper.
            if (is_EndTag(File, pos, Parent, parent_length)) {
                File->CurrentPos = start;
                return XML_RET_MARKUP_NOT_FOUND;
            }
        } else if (File->Data[pos + 1] != '!' && is_At(File, pos + 1, Name, name_length)) {
            // A longer name with the same beginning is refused: "Const" does not match
            // "<Constant", as a "t" would have to be a blank, "/" or ">"... here it is an "a".
            const i32 end = pos + 1 + static_cast<i32>(name_length);
            if (is_Blank(File->Data[end]) || ends_Tag(File->Data[end])) {
                File->CurrentPos = end;
                return 0;
            }
        }
    }
}

i32 get_NextMarkup(T_RamFile* File, char* Name, i32 Size, const char* Parent) {
    // Must run before Name is cleared below, because the name passed in decides whether the search
    // restarts at the top.
    const i32 start = start_Search(File, Name);
    const size_t parent_length = strlen(Parent);
    Name[0] = 0;
    for (i32 pos = start;;) {
        // Moves to the next line before looking, unlike find_Markup. The markup at the cursor is
        // thus not returned again, and after a restart the first line of the text is passed over.
        pos = skip_Blanks(File, next_Char(File, pos, '\n'));
        if (pos >= File->Length) return release(File, "the next markup");
        if (File->Data[pos] != '<') continue;
        if (pos + 1 < File->Length && File->Data[pos + 1] == '/') {
            if (!is_EndTag(File, pos, Parent, parent_length)) continue;
            File->CurrentPos = start;
            return XML_RET_MARKUP_NOT_FOUND;
        }
        i32 length = 0;
        // The scan runs to the end of the name even when Name is full, so the cursor ends up
        // behind the whole name and not behind the cut one.
        for (++pos; pos < File->Length && File->Data[pos] != ' ' && File->Data[pos] != '>'; ++pos)
            if (length < Size - 1) Name[length++] = static_cast<char>(File->Data[pos]);
        Name[length] = 0;
        if (pos >= File->Length) return release(File, "the next markup");
        File->CurrentPos = pos;
        return 0;
    }
}

i32 read_MarkupContent(T_RamFile* File, char* Text, i32 Max) {
    my_assert_Text(File->Length > 0, "pFile->Length > 0");
    i32 pos = File->CurrentPos, nb = 0;
    // The cursor has to stand on the ">" for the text to begin behind the tag: with the cursor
    // there, a line "<T>abc" gives "abc" and 3.
    if (pos < File->Length && File->Data[pos] == '>') ++pos;
    for (; nb < Max && pos < File->Length && File->Data[pos] != '\n' && File->Data[pos] != '\r'; ++pos)
        Text[nb++] = static_cast<char>(File->Data[pos]);
    Text[nb] = 0;
    // Leaves the cursor on the next "<" behind the text that was read.
    pos = next_Char(File, pos, '<');
    if (pos >= File->Length) return release(File, "the next markup");
    File->CurrentPos = pos;
    return nb;
}

i32 find_TagEnd(const T_RamFile* File, i32 Pos) {
    for (i32 pos = Pos < 0 ? 0 : Pos; pos < File->Length; ++pos) {
        const u8 c = File->Data[pos];
        if (ends_Tag(c)) return pos;
        if (c == 0xFF) return XML_RET_DAMAGED;
        // Quoted values are skipped as a whole, so a "/" or ">" in a path does not end the tag. A
        // line break before the closing quote means that the quote is missing.
        if (!is_Quote(c)) continue;
        for (++pos; pos < File->Length && File->Data[pos] != c; ++pos)
            if (File->Data[pos] == 0xFF || File->Data[pos] == '\n' || File->Data[pos] == '\r')
                return XML_RET_DAMAGED;
    }
    return XML_RET_DAMAGED;
}

i32 find_Attribute(T_RamFile* File, const char* Name) {
    const size_t length = strlen(Name);
    const u8* data = File->Data;
    i32 pos = File->CurrentPos;
    if (pos < 0 || pos >= File->Length) return XML_RET_DAMAGED;
    // Must be tested before the loop, which steps over the character at the cursor and would run
    // on into the text behind the tag.
    if (ends_Tag(data[pos])) return XML_RET_ATTR_NOT_FOUND; // <Name> without any attribute
    for (++pos; pos < File->Length; ++pos) {
        const u8 c = data[pos];
        if (is_Blank(c)) continue;
        if (ends_Tag(c)) return XML_RET_ATTR_NOT_FOUND;
        // Jumping over values keeps a word inside a value from being taken for an attribute name.
        if (is_Quote(c)) {
            for (++pos; pos < File->Length && data[pos] != c; ++pos)
                if (data[pos] == 0xFF || data[pos] == '\n' || data[pos] == '\r') return XML_RET_DAMAGED;
            continue;
        }
        if (is_At(File, pos, Name, length)) {
            const i32 end = pos + static_cast<i32>(length);
            // Checks that the name is complete: a search for "Nb" passes over "NbHeads", whose
            // next character is "H".
            if (data[end] == ' ' || data[end] == '\t' || data[end] == '=') {
                File->CurrentPos = end;
                return 0;
            }
        }
        while (pos < File->Length && data[pos] != '=' && data[pos] != 0xFF && !ends_Tag(data[pos])) ++pos;
        // Another attribute was met and the scan stands on its "=". The loop steps past it and
        // then skips the value, so the next name is compared from its first character.
        if (pos >= File->Length || data[pos] == 0xFF) return XML_RET_DAMAGED;
        if (ends_Tag(data[pos])) return XML_RET_ATTR_NOT_FOUND;
    }
    return XML_RET_DAMAGED;
}

i32 read_AttributeContent_String(T_RamFile* File, const char* Name, char* Text, i32 Size) {
    my_assert_Text(File->Length >= 0, "pFile->Length >= 0");
    Text[0] = 0;
    const i32 start = File->CurrentPos;
    const i32 status = find_Attribute(File, Name);
    if (status) return status;
    i32 pos = File->CurrentPos;
    // Restored before the value is examined, so the cursor is back on the start tag even when the
    // value turns out damaged.
    File->CurrentPos = start;

    while (pos < File->Length && (is_Blank(File->Data[pos]) || File->Data[pos] == '=')) ++pos;
    if (pos >= File->Length || !is_Quote(File->Data[pos])) return XML_RET_DAMAGED;
    const u8 quote = File->Data[pos];
    i32 length = 0;
    for (++pos; pos < File->Length && File->Data[pos] != quote; ++pos) {
        if (File->Data[pos] == '\n' || File->Data[pos] == '\r') return XML_RET_DAMAGED;
        // A value that is too long is cut, but the scan continues to the closing quote, and the
        // result is still 0.
        if (length < Size - 1) Text[length++] = static_cast<char>(File->Data[pos]);
        Text[length] = 0;
    }
    return pos < File->Length ? 0 : XML_RET_DAMAGED;
}

namespace {
// The format must fit T exactly, since sscanf writes through the pointer. A failed string read
// returns before *Value is touched; a text that starts with no number stores 0.
template <class T> i32 read_Number(T_RamFile* File, const char* Name, const char* format, T* Value) {
    char text[80];
    const i32 status = read_AttributeContent_String(File, Name, text);
    if (status) return status;
    T value = 0;
    const bool ok = sscanf(text, format, &value) == 1;
    *Value = ok ? value : T{0};
    return ok ? 0 : XML_RET_DAMAGED;
}
}

i32 read_AttributeContent_Byte(T_RamFile* File, const char* Name, u8* Value) {
    // The -1 tells two failures apart: it survives when no text could be read, whereas a text that
    // is no number turns it into 0.
    i32 i = -1;
    const i32 status = read_Number(File, Name, "%d", &i);
    if (status) {
        if (i == 0) *Value = 0; // a value, but no number
        return status;
    }
    my_assert((i >= 0) && (i < 256));
    *Value = static_cast<u8>(i);
    return 0;
}

i32 read_AttributeContent_Boolean(T_RamFile* File, const char* Name, u8* Value) {
    const i32 status = read_AttributeContent_Byte(File, Name, Value);
    // Any number the byte reader accepts is reduced to 0 or 1, so 7 becomes 1.
    if (status == 0) *Value = *Value != 0;
    return status;
}

i32 read_AttributeContent_Int(T_RamFile* File, const char* Name, i32* Value) {
    return read_Number(File, Name, "%i", Value);
}

i32 read_AttributeContent_Word(T_RamFile* File, const char* Name, u16* Value) {
    return read_Number(File, Name, "%hu", Value);
}

i32 read_AttributeContent_Short(T_RamFile* File, const char* Name, i16* Value) {
    return read_Number(File, Name, "%hd", Value);
}

i32 read_AttributeContent_Dword(T_RamFile* File, const char* Name, u32* Value) {
    return read_Number(File, Name, "%u", Value);
}
