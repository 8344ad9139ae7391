#pragma once
// Changes the markup text in memory, in place. The buffer never grows: all edits between two loads share the
// 20 % of spare room that the load gave; an edit that would not fit is a broken invariant and moves nothing.
// Every change sets `Modified`. Settings of a module: use config/Settings.h instead.
#include "config/Markup.h"

// Opens a gap of Nb bytes at Pos.
void shift_DataFile(T_RamFile* File, i32 Pos, i32 Nb);

// Rewrites the value that follows the cursor (place it with find_Attribute or insert_Attribute); -499 when
// there is none. Nothing is escaped in the file: a quote, a line break or a byte 0xFF in Value becomes a
// blank.
i32 modify_AttributeContent_String(T_RamFile* File, const char* Value);
i32 modify_AttributeContent_BYTE(T_RamFile* File, u8 Value);
i32 modify_AttributeContent_Int(T_RamFile* File, i32 Value);
i32 modify_AttributeContent_DWORD(T_RamFile* File, u32 Value);

// The cursor stands in the markup's start tag, as find_Markup leaves it.
i32 insert_Attribute(T_RamFile* File, const char* Name); // the cursor then stands before the new, empty value
i32 replace_Attribute(T_RamFile* File, const char* OldName, const char* NewName); // keeps value and cursor
i32 remove_Attribute(T_RamFile* File, const char* Name);                          // keeps the cursor

// A new child of the markup at the cursor, first or last. Closed 1: <Name />, and attributes can follow at
// once; 0: <Name> and </Name>, to be searched again before use.
i32 insert_Markup(T_RamFile* File, const char* Name, u8 Closed);
i32 insert_Markup_at_end(T_RamFile* File, const char* Name, u8 Closed);
i32 remove_Markup(T_RamFile* File, const char* Name); // the markup at the cursor, with its children
