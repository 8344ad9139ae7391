/*
 * Edits the markup text inside its fixed buffer. Nearly every change is reduced to replacing a run
 * of bytes, which checks the room, moves the rest of the text, corrects the length and marks the
 * file as modified. Attribute edits rely on the cursor that a search has left in a start tag; a
 * new attribute is inserted empty and gets its value in a second step. Positions behind an edit
 * are out of date afterwards, so each function decides where the cursor goes.
 */
#include "config/MarkupEdit.h"
#include "Log.h"
#include <cstdio>
#include <cstring>

namespace {
// Bounds the blanks written, so that an indented line fits the 200-byte buffers below.
constexpr i32 MAX_INDENT = 100;

bool is_Blank(u8 c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
bool is_Break(u8 c) { return c == '\n' || c == '\r'; }
bool is_Quote(u8 c) { return c == '"' || c == '\''; }

// These texts only say which condition was broken; the test itself is made in replace_Bytes.
constexpr const char* ROOM_INSERT = "pFile->Length < pFile->MaxLength";
constexpr const char* ROOM_REPLACE = "pFile->Length - LengthOld + LengthNew < pFile->MaxLength";

// Replaces `nb_old` bytes at `pos` by the text.
void replace_Bytes(T_RamFile* File, i32 pos, i32 nb_old, const char* text, i32 nb_new,
                   const char* room = ROOM_INSERT) {
    // Shrinking is accepted even in a full buffer; growth must leave at least one byte spare. With
    // Length 90 and MaxLength 100, replacing 2 bytes by 11 gives 99 and passes, by 12 gives 100
    // and fails.
    my_assert_Text(nb_new <= nb_old || File->Length - nb_old + nb_new < File->MaxLength, room);
    u8* gap = File->Data + pos;
    // The rest of the text moves before the new bytes are copied, otherwise longer text would
    // overwrite it. The two areas can overlap, hence memmove.
    memmove(gap + nb_new, gap + nb_old, static_cast<size_t>(File->Length - pos - nb_old));
    if (nb_new) memcpy(gap, text, static_cast<size_t>(nb_new));
    File->Length += nb_new - nb_old;
    File->Modified = 1;
}

i32 line_Start(const T_RamFile* File, i32 pos) {
    while (pos > 0 && !is_Break(File->Data[pos - 1])) --pos;
    return pos;
}

bool has_Cursor(const T_RamFile* File) {
    // A cursor equal to Length is refused too, because the callers read the byte at the cursor.
    return File->Data && File->CurrentPos >= 0 && File->CurrentPos < File->Length;
}
}

void shift_DataFile(T_RamFile* File, i32 Pos, i32 Nb) {
    my_assert_Text(File->Length + Nb < File->MaxLength, ROOM_INSERT);
    // The gap still holds old bytes; the caller has to fill it.
    memmove(File->Data + Pos + Nb, File->Data + Pos, static_cast<size_t>(File->Length - Pos));
    File->Length += Nb;
    File->Modified = 1;
}

i32 modify_AttributeContent_String(T_RamFile* File, const char* Value) {
    my_assert_Text(File->Length >= 0, "Config.Length >= 0");
    // The search for a quote does not stop at the end of the tag. The cursor must therefore stand
    // between the attribute's name and its value, or the next quoted value would be rewritten.
    i32 first = File->CurrentPos;
    while (first < File->Length && !is_Quote(File->Data[first])) ++first;
    if (first >= File->Length) return XML_RET_DAMAGED;
    const u8 quote = File->Data[first++];
    i32 last = first;
    while (last < File->Length && File->Data[last] != quote) ++last;
    if (last >= File->Length) {
        File->CurrentPos = first - 1;
        return XML_RET_DAMAGED;
    }
    const i32 length = static_cast<i32>(strlen(Value));
    // The quotes stay and only the text between them is exchanged: changing "40" to "7" replaces 2
    // bytes by 1, and Length drops by 1.
    replace_Bytes(File, first, last - first, Value, length, ROOM_REPLACE);
    // Nothing is escaped in the file: these characters would end the value or damage the file.
    for (i32 i = first; i < first + length; ++i)
        if (File->Data[i] == quote || is_Break(File->Data[i]) || File->Data[i] == 0xFF) File->Data[i] = ' ';
    File->CurrentPos = last;
    return 0;
}

namespace {
template <class T> i32 modify_Number(T_RamFile* File, const char* format, T value) {
    char text[80];
    snprintf(text, sizeof text, format, value);
    return modify_AttributeContent_String(File, text);
}
}

i32 modify_AttributeContent_BYTE(T_RamFile* File, u8 Value) { return modify_Number(File, "%u", Value); }
i32 modify_AttributeContent_Int(T_RamFile* File, i32 Value) { return modify_Number(File, "%i", Value); }
i32 modify_AttributeContent_DWORD(T_RamFile* File, u32 Value) { return modify_Number(File, "%u", Value); }

// <Name />         becomes   <Name a=""/>
// <Name a="1"/>    becomes   <Name a="1"
//                                  b=""/>
i32 insert_Attribute(T_RamFile* File, const char* Name) {
    if (!has_Cursor(File)) return XML_RET_DAMAGED;
    const i32 end = find_TagEnd(File, File->CurrentPos);
    if (end < 0) return end;

    // Finds the column for the new attribute from the cursor's line. If it begins with a tag, this
    // is the column of the first attribute; on a continuation line it is that of the attribute
    // there, so repeated insertions stay aligned. For " <Const Enable="1"/>" the column is 8.
    const i32 start = line_Start(File, File->CurrentPos);
    i32 pos = start, blanks = 0;
    while (is_Blank(File->Data[pos])) ++pos; // stops at `end` at the latest
    bool first = false;
    if (File->Data[pos] == '<') {
        while (!is_Blank(File->Data[pos]) && File->Data[pos] != '/' && File->Data[pos] != '>') ++pos;
        for (; is_Blank(File->Data[pos]); ++pos) ++blanks;
        first = pos == end;
    }
    const i32 column = pos - start < MAX_INDENT ? pos - start : MAX_INDENT;

    char text[200];
    const i32 length = first ? snprintf(text, sizeof text, " %s=\"\"", Name)
                             : snprintf(text, sizeof text, "\n%*s%s=\"\"", column, "", Name);
    // snprintf returns the length it would have needed, so a text that was cut is caught here
    // before it reaches the file. At column 100 there is room for a name of 95 characters.
    my_assert(length < static_cast<i32>(sizeof text));
    // For a first attribute the blanks before the tag end are replaced along with it, as the text
    // brings its own.
    const i32 gap = first ? end - blanks : end;
    replace_Bytes(File, gap, end - gap, text, length);
    // In front of the new quotes in both layouts: on the "=" for a first attribute, possibly still
    // in the indentation otherwise. That is enough, since the value is written at the next quote.
    File->CurrentPos = gap + 1 + static_cast<i32>(strlen(Name));
    return 0;
}

i32 replace_Attribute(T_RamFile* File, const char* OldName, const char* NewName) {
    const i32 start = File->CurrentPos;
    const i32 status = find_Attribute(File, OldName);
    if (status) return status;
    const i32 length = static_cast<i32>(strlen(OldName));
    // find_Attribute leaves the cursor right behind the name, so the old name is the run of bytes
    // just before it.
    replace_Bytes(File, File->CurrentPos - length, length, NewName, static_cast<i32>(strlen(NewName)),
                  ROOM_REPLACE);
    // Still valid after the edit, because it lies before the bytes that moved.
    File->CurrentPos = start;
    return 0;
}

// Removes the text from the "=" at the cursor to the end of the value.
static i32 remove_AttributeContent_String(T_RamFile* File) {
    if (!has_Cursor(File)) return XML_RET_DAMAGED;
    const i32 start = File->CurrentPos;
    i32 pos = start;
    while (pos < File->Length && !is_Quote(File->Data[pos])) ++pos;
    if (pos >= File->Length) return XML_RET_DAMAGED;
    const u8 quote = File->Data[pos++];
    while (pos < File->Length && File->Data[pos] != quote) ++pos;
    if (pos >= File->Length) return XML_RET_DAMAGED;
    // Blanks and line breaks behind the value go as well, which leaves the cursor on the next
    // attribute or on the end of the tag.
    while (pos < File->Length &&
           (File->Data[pos] == quote || File->Data[pos] == ' ' || is_Break(File->Data[pos])))
        ++pos;
    replace_Bytes(File, start, pos - start, "", 0);
    return 0;
}

i32 remove_Attribute(T_RamFile* File, const char* Name) {
    const i32 start = File->CurrentPos;
    i32 status = find_Attribute(File, Name);
    if (status) return status;
    status = remove_AttributeContent_String(File);
    if (status) {
        File->CurrentPos = start;
        return status;
    }
    const i32 end = File->CurrentPos;
    i32 first = end - static_cast<i32>(strlen(Name));
    while (first > start && (File->Data[first - 1] == ' ' || is_Break(File->Data[first - 1]))) --first;
    const bool last = end < File->Length && File->Data[end] == '/';
    // One blank replaces the name and the blanks before it, unless "/" follows. Removing a from <N
    // a="1" b="2"/> gives <N b="2"/>, and removing b gives <N a="1"/>.
    replace_Bytes(File, first, end - first, " ", last ? 0 : 1);
    File->CurrentPos = start;
    return 0;
}

namespace {
// The child is indented by one column more than its parent. A parent without children gets an end tag first:
//   <P a="1" />   becomes     <P a="1">
//                              <Name />
//                            </P>
i32 insert_Child(T_RamFile* File, const char* Name, u8 Closed, bool at_end) {
    if (!has_Cursor(File)) return XML_RET_DAMAGED;
    i32 pos = line_Start(File, File->CurrentPos), width = 0;
    for (; pos < File->Length && (File->Data[pos] == ' ' || File->Data[pos] == '\t'); ++pos)
        width += File->Data[pos] == '\t' ? 2 : 1;
    // The cursor must be on the line where the start tag begins; on a continuation line that holds
    // only attributes, nothing is inserted.
    if (pos >= File->Length || File->Data[pos] != '<') return XML_RET_DAMAGED;
    // One column less than the parent: the end tag gets this indent and the child two more. A
    // parent at column 4 gives 3 and 5; one at column 0 gives -1, which is raised to 0 for the end
    // tag and leaves 1 for the child.
    const i32 indent = (width < MAX_INDENT ? width : MAX_INDENT) - 1;

    char parent[30];
    i32 length = 0;
    for (++pos; pos < File->Length && is_Blank(File->Data[pos]);) ++pos;
    for (;
         pos < File->Length && !is_Blank(File->Data[pos]) && File->Data[pos] != '/' && File->Data[pos] != '>';
         ++pos)
        if (length < static_cast<i32>(sizeof parent) - 1)
            parent[length++] = static_cast<char>(File->Data[pos]);
    parent[length] = 0;

    char text[200];
    const i32 end = find_TagEnd(File, File->CurrentPos);
    if (end < 0) return end;
    i32 line; // the line break behind which the child is inserted
    if (File->Data[end] == '/') {
        i32 gap = end;
        while (gap > 0 && is_Blank(File->Data[gap - 1])) --gap;
        // The text lacks its last ">" because only the "/" is replaced: the ">" that followed it
        // now closes the new end tag.
        length = snprintf(text, sizeof text, ">\n%*s</%s", indent > 0 ? indent : 0, "", parent);
        replace_Bytes(File, gap, end + 1 - gap, text, length);
        line = gap + 1;
    } else if (at_end) {
        length = snprintf(text, sizeof text, "</%s>", parent);
        auto* found = static_cast<const u8*>(memmem(File->Data + end, static_cast<size_t>(File->Length - end),
                                                    text, static_cast<size_t>(length)));
        if (!found) return XML_RET_DAMAGED;
        line = line_Start(File, static_cast<i32>(found - File->Data)) - 1;
        // The start and end tags stand on the same line, so there is no line break between them to
        // insert behind.
        if (line < end) return XML_RET_DAMAGED;
    } else {
        line = end;
        while (line < File->Length && File->Data[line] != '\n') ++line;
        if (line >= File->Length) return XML_RET_DAMAGED;
    }

    length = Closed ? snprintf(text, sizeof text, "%*s<%s />\n", indent + 2, "", Name)
                    : snprintf(text, sizeof text, "%*s<%s>\n</%s>\n", indent + 2, "", Name, Name);
    my_assert(length < static_cast<i32>(sizeof text));
    replace_Bytes(File, line + 1, 0, text, length);
    // A closed child ends with " />" and a line break, 4 characters, so the cursor lands right
    // behind its name, where insert_Attribute expects it.
    File->CurrentPos = line + 1 + length - 4;
    return 0;
}
}

i32 insert_Markup(T_RamFile* File, const char* Name, u8 Closed) {
    return insert_Child(File, Name, Closed, false);
}
i32 insert_Markup_at_end(T_RamFile* File, const char* Name, u8 Closed) {
    return insert_Child(File, Name, Closed, true);
}

i32 remove_Markup(T_RamFile* File, const char* Name) {
    if (!has_Cursor(File)) return 0;
    // The cursor stands behind the name, so the "<" is looked for backwards. When another name
    // follows it, nothing is removed and the result is still 0.
    i32 first = File->CurrentPos;
    while (first > 0 && File->Data[first] != '<') --first;
    const i32 length = static_cast<i32>(strlen(Name));
    if (first + 1 + length >= File->Length ||
        memcmp(File->Data + first + 1, Name, static_cast<size_t>(length)) != 0)
        return 0;

    i32 depth = 1, pos = first + 1;
    for (; pos < File->Length && depth > 0; ++pos) {
        const u8 c = File->Data[pos];
        if (is_Quote(c)) {
            while (++pos < File->Length && File->Data[pos] != c)
                ;
        } else if (c == '<') {
            ++depth;
        } else if (c == '/') {
            // The "<" of an end tag has already added 1, so its "/" takes 2 away, while "/>" takes
            // 1. For <A><B/></A> the depth runs 1, 2, 1, 2, 0. Values are skipped, so a "/" in a
            // path does not count.
            depth -= File->Data[pos - 1] == '<' ? 2 : 1;
        }
    }
    while (pos < File->Length && File->Data[pos] != '>') ++pos;
    if (pos >= File->Length) return XML_RET_DAMAGED;
    i32 end = pos + 1;
    while (end < File->Length && is_Break(File->Data[end])) ++end;
    if (end > pos + 1) --end; // one line break stays
    const i32 cursor = File->CurrentPos;
    replace_Bytes(File, first, end - first, "", 0);
    // The text may now end before the old cursor, so it is held to Length.
    File->CurrentPos = cursor < File->Length ? cursor : File->Length;
    return 0;
}
