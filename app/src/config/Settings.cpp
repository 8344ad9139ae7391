/*
 * Moves values between the fields named in a table and the attributes of a markup in the
 * configuration text held in memory. The functions share one cursor, Config.CurrentPos: a path
 * search puts it behind the name of a markup, and the attribute functions then work on the markup
 * where it stands. So the search has to come first, and its status must be 0 before attributes are
 * read or written. read_Settings and write_Settings do both steps under a ConfigCursor, while the
 * smaller functions leave the cursor to their caller.
 */
#include "config/Settings.h"
#include "Log.h"
#include "config/Components.h"
#include <cstdio>
#include <cstring>

namespace {
constexpr i32 TEXT_SIZE = 250;

// The 1 is a marker that tells two failures apart. After a text that is no number the value is 0
// and is passed on together with the bad status; after a failure that leaves the 1 alone, *Value
// keeps what the caller put there.
template <class T> i32 read_Typed(i32 (*reader)(T_RamFile*, const char*, T*), const char* Name, i64* Value) {
    T value = 1; // a text that is no number makes it 0
    const i32 status = reader(&Config, Name, &value);
    if (status == 0 || value == 0) *Value = value;
    return status;
}

// The kind in the file picks the reader, not the type of the field; Field.set converts afterwards.
// Both callers deal with SET_TEXT before, so the default branch stands for SET_INT.
i32 read_Number(const char* Name, SettingKind Kind, i64* Value) {
    switch (Kind) {
    case SET_BYTE: return read_Typed(read_AttributeContent_Byte, Name, Value);
    case SET_BOOL: return read_Typed(read_AttributeContent_Boolean, Name, Value);
    case SET_WORD: return read_Typed(read_AttributeContent_Word, Name, Value);
    case SET_SHORT: return read_Typed(read_AttributeContent_Short, Name, Value);
    case SET_DWORD: return read_Typed(read_AttributeContent_Dword, Name, Value);
    default: return read_Typed(read_AttributeContent_Int, Name, Value);
    }
}

// A field with Size 0 is a number and is left alone. A longer text is cut: a char[20] takes 19
// characters and the end.
void set_Text(const T_Field& Field, const char* Text) {
    if (Field.Size) snprintf(Field.text(), static_cast<size_t>(Field.Size), "%s", Text);
}

// Moves the cursor behind the children of the markup where it is.
void skip_Children(const char* Name) {
    char end[90];
    const size_t length = static_cast<size_t>(snprintf(end, sizeof end, "</%s", Name));
    if (!has_Children()) return;
    const u8* last = Config.Data + Config.Length;
    for (const u8* p = Config.Data + Config.CurrentPos; p < last; p += length) {
        p = static_cast<const u8*>(memmem(p, static_cast<size_t>(last - p), end, length));
        if (!p) return;
        // The character after the name must end it, or "</Ramp" would also match "</Ramps>". The
        // cursor then stands on the '<' of the end tag; without a match it stays where it was.
        if (p + length < last && (p[length] == '>' || p[length] == ' ')) {
            Config.CurrentPos = static_cast<i32>(p - Config.Data);
            return;
        }
    }
}

// Finds a section, but no markup of the same name inside another section: Adaptation also has a Stitches.
i32 find_Section(const char* Name) {
    i32 status = find_Markup(&Config, CONFIG_MARKUP_ROOT, CONFIG_MARKUP_ROOT);
    if (status) return status;
    for (char name[80] = ""; (status = get_NextMarkup(&Config, name, sizeof name, CONFIG_MARKUP_ROOT)) == 0;
         name[0] = 0) { // a stray "CONFIG" would restart at the top
        // The name can come with the rest of its tag, as in "Clean/". It is cut to "Clean" and the
        // cursor goes back by the one character, so that it stands right behind the name:
        // has_Children must still see the '/', and insert_Before counts back from there.
        const size_t length = strcspn(name, "/\t\r\n");
        Config.CurrentPos -= static_cast<i32>(strlen(name) - length);
        name[length] = 0;
        if (strcmp(name, Name) == 0) return 0;
        // A name with '!' is a comment and has no end tag to look for.
        if (name[0] != '!') skip_Children(name);
    }
    return status;
}
}

// A tag whose end isn't found counts as having no children.
bool has_Children() {
    const i32 end = find_TagEnd(&Config, Config.CurrentPos);
    return end >= 0 && Config.Data[end] == '>';
}

i32 find_Child(const char* Name, const char* Parent) {
    return has_Children() ? find_Markup(&Config, Name, Parent) : XML_RET_MARKUP_NOT_FOUND;
}

void set_Defaults(T_Settings Table) {
    for (const T_Setting& setting : Table) {
        if (setting.Text) set_Text(setting.Field, setting.Text);
        // Text rows carry NO_DEFAULT. Their fields have no Store function, so set must not be
        // called for them.
        if (setting.Default != NO_DEFAULT) setting.Field.set(setting.Default);
    }
}

i32 find_Path(T_MarkupPath Path) {
    i32 status = find_Section(Path.Name[0]);
    // Names not given in the braces are null and end the path: {"Clean", "Const"} stops at the
    // third.
    for (size_t i = 1; status == 0 && i < std::size(Path.Name) && Path.Name[i]; ++i)
        status = find_Child(Path.Name[i], Path.Name[i - 1]);
    return status;
}

bool insert_Before(T_MarkupPath Path, const char* Text, i32 Length) {
    if (find_Path(Path)) return false;
    size_t last = 0;
    while (last + 1 < std::size(Path.Name) && Path.Name[last + 1]) ++last;
    // From behind the name back to its '<'. With the '<' of "<Ramps" at 100 the cursor is at 106,
    // and 106 - 5 - 1 = 100.
    const i32 pos = Config.CurrentPos - static_cast<i32>(strlen(Path.Name[last])) - 1;
    my_assert_Text(Config.Length + Length < Config.MaxLength, "Config.Length + len < Config.MaxLength");
    shift_DataFile(&Config, pos, Length);
    memcpy(Config.Data + pos, Text, static_cast<size_t>(Length));
    Config.CurrentPos = pos;
    return true;
}

i32 find_or_insert_Path(T_MarkupPath Path, const char* Anchor) {
    i32 status = find_Section(Path.Name[0]);
    if (status == XML_RET_MARKUP_NOT_FOUND && Anchor && insert_Main_Markup(Path.Name[0], Anchor) == 0)
        status = find_Section(Path.Name[0]);
    for (size_t i = 1; status == 0 && i < std::size(Path.Name) && Path.Name[i]; ++i) {
        const i32 parent = Config.CurrentPos;
        status = find_Child(Path.Name[i], Path.Name[i - 1]);
        // Taken when the child was found, and also for other errors, which then end the loop by
        // its condition.
        if (status != XML_RET_MARKUP_NOT_FOUND) continue;
        const bool last = i + 1 == std::size(Path.Name) || !Path.Name[i + 1];
        status = insert_Markup(&Config, Path.Name[i], last);
        my_assert_Text(status == 0, "_Status == 0");
        if (last) break;
        // A new markup that isn't the last of the path has to be entered before its child can be
        // made, so the search starts again from the parent.
        Config.CurrentPos = parent;
        status = find_Markup(&Config, Path.Name[i], Path.Name[i - 1]);
    }
    return status;
}

i32 read_Attribute(const char* Name, SettingKind Kind, T_Field Field) {
    if (Kind == SET_TEXT) {
        char text[TEXT_SIZE];
        const i32 status = read_AttributeContent_String(&Config, Name, text);
        set_Text(Field, text);
        return status;
    }
    i64 value = 1;
    const i32 status = read_Number(Name, Kind, &value);
    // Stores 0 for a text that is no number, by the same marker 1 as in read_Typed.
    if (status == 0 || value == 0) Field.set(value);
    return status;
}

void read_Attributes(T_Settings Table) {
    for (const T_Setting& setting : Table) {
        if (setting.How & SET_WRITE_ONLY) continue;
        // Offset="abc" has this flag in SAMPLE_SETTINGS and becomes 0; Pieces_Done="abc" hasn't,
        // and the field keeps its value.
        if (setting.How & SET_DIRECT) {
            read_Attribute(setting.Name, setting.Kind, setting.Field);
        } else if (setting.Kind == SET_TEXT) {
            char text[TEXT_SIZE];
            if (read_AttributeContent_String(&Config, setting.Name, text) == 0) set_Text(setting.Field, text);
        } else {
            i64 value = 0;
            if (read_Number(setting.Name, setting.Kind, &value) == 0) setting.Field.set(value);
        }
    }
}

void write_Attribute(const char* Name, const char* Text) {
    // Puts the cursor back behind the markup's name, so that the next attribute of a table goes to
    // the same markup.
    ConfigCursor cursor;
    i32 _Status = find_Attribute(&Config, Name);
    if (_Status == XML_RET_ATTR_NOT_FOUND) _Status = insert_Attribute(&Config, Name);
    my_assert(_Status == 0);
    _Status = modify_AttributeContent_String(&Config, Text);
    my_assert(_Status != XML_RET_ATTR_NOT_FOUND);
    my_assert(_Status == 0);
}

// The value is narrowed to its kind before printing, so the text stays in the range of that kind:
// 300 as SET_BYTE gives "44", 65535 as SET_SHORT gives "-1".
void write_Attribute(const char* Name, SettingKind Kind, i64 Value) {
    char text[24];
    switch (Kind) {
    case SET_BYTE:
    case SET_BOOL: snprintf(text, sizeof text, "%u", static_cast<u8>(Value)); break;
    case SET_WORD: snprintf(text, sizeof text, "%u", static_cast<u16>(Value)); break;
    case SET_SHORT: snprintf(text, sizeof text, "%i", static_cast<i16>(Value)); break;
    case SET_DWORD: snprintf(text, sizeof text, "%u", static_cast<u32>(Value)); break;
    default: snprintf(text, sizeof text, "%i", static_cast<i32>(Value)); break;
    }
    write_Attribute(Name, text);
}

void write_Attributes(T_Settings Table) {
    for (const T_Setting& setting : Table) {
        if (setting.How & SET_READ_ONLY) continue;
        if (setting.Kind == SET_TEXT)
            write_Attribute(setting.Name, setting.Field.text());
        else
            write_Attribute(setting.Name, setting.Kind, setting.Field.get());
    }
}

i32 read_Settings(T_MarkupPath Path, T_Settings Table) {
    ConfigCursor cursor;
    const i32 status = find_Path(Path);
    // The status tells whether the markup was found; an attribute that can't be read doesn't
    // change it.
    if (status == 0) read_Attributes(Table);
    return status;
}

i32 write_Settings(T_MarkupPath Path, T_Settings Table, const char* Anchor) {
    ConfigCursor cursor;
    const i32 status = find_or_insert_Path(Path, Anchor);
    if (status == 0) write_Attributes(Table);
    return status;
}
