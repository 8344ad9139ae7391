#pragma once
// Reads the markup of "config.txt": lines that begin with <Name attribute="value"> or </Name>, searched from
// one cursor, `CurrentPos` of the file in memory. Nothing is parsed in advance.
//
//   <Clean>                                  find_Markup(&Config, "Clean", "CONFIG") leaves the cursor here ^
//    <Const Enable="1"
//           Nb="40"/>                        an attribute may stand on a line of its own
//   </Clean>
//
// A search takes the next line that begins with <name, however deep it lies, unless </parent> comes first.
// The cursor then stands after the name; the attribute readers look at this start tag only and never move it.
// Search a whole sequence under one ConfigLock (config/ConfigFile.h). Settings of a module: use
// config/Settings.h instead, which does all this from a table.
#include "RamFile.h"
#include "Types.h"
#include <cstddef>

// Status of every markup operation; 0 = found, done.
enum : i32 {
    XML_RET_ATTR_NOT_FOUND = -9,    // not in this start tag
    XML_RET_MARKUP_NOT_FOUND = -10, // the parent ended first; the cursor is back where the search began
    XML_RET_DAMAGED = -499,         // broken value, not a number, or the text ended during a search
    XML_RET_NO_FILE = -500          // missing, empty or unreadable
};

#define CONFIG_MARKUP_ROOT "CONFIG"

// The name "CONFIG" restarts at the top. When the text ends during the search it counts as damaged: the
// memory is released (Length -1) and -499 returned.
i32 find_Markup(T_RamFile* File, const char* Name, const char* Parent);
// The next markup, whatever its name. Name in: "CONFIG" restarts at the top; out: the name found (cut to
// Size).
i32 get_NextMarkup(T_RamFile* File, char* Name, i32 Size, const char* Parent);
// Text after the start tag on its line, at most Max characters (Text holds Max + 1). Their number, or -499.
i32 read_MarkupContent(T_RamFile* File, char* Text, i32 Max);

// The "/" or ">" that ends the start tag around Pos; -499 when a value is broken or the text ends.
i32 find_TagEnd(const T_RamFile* File, i32 Pos);

i32 find_Attribute(T_RamFile* File, const char* Name); // leaves the cursor after the attribute's name

// A value longer than Size - 1 is cut. Value is empty when the attribute is missing.
i32 read_AttributeContent_String(T_RamFile* File, const char* Name, char* Value, i32 Size);
template <std::size_t N>
i32 read_AttributeContent_String(T_RamFile* File, const char* Name, char (&Value)[N]) {
    return read_AttributeContent_String(File, Name, Value, static_cast<i32>(N));
}

// Numbers. A missing attribute leaves *Value alone; a text that is no number stores 0 and gives -499.
i32 read_AttributeContent_Byte(T_RamFile* File, const char* Name, u8* Value);    // asserts 0..255
i32 read_AttributeContent_Boolean(T_RamFile* File, const char* Name, u8* Value); // 1 when not 0
i32 read_AttributeContent_Int(T_RamFile* File, const char* Name, i32* Value);    // also 0x.. and octal 0..
i32 read_AttributeContent_Word(T_RamFile* File, const char* Name, u16* Value);
i32 read_AttributeContent_Short(T_RamFile* File, const char* Name, i16* Value);
i32 read_AttributeContent_Dword(T_RamFile* File, const char* Name, u32* Value);
