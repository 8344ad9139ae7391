/*
 * Gives the tests a configuration text without a file and turns a failed assertion into an
 * exception. set_Text and set_Config fill a T_RamFile, the code under test works on it, and
 * get_Text with get_Difference show what became of it.
 */
#pragma once
// Texts as "config.txt" in memory, and broken invariants as exceptions.
#include "Log.h"
#include "RamFile.h"
#include "common/Fixture.h"
#include "config/ConfigFile.h"
#include "config/Markup.h"
#include "config/MarkupEdit.h"
#include <cstdlib>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <sstream>
#include <string>

// Carries no data, as its type alone tells a failed assertion from other exceptions.
struct Broken {};

// Installs the hook before the statement, so a test need not do it, and once more afterwards for
// the statements that follow.
#define EXPECT_BROKEN(statement)                                                                             \
    do {                                                                                                     \
        catch_Asserts();                                                                                     \
        EXPECT_THROW(statement, Broken);                                                                     \
        catch_Asserts();                                                                                     \
    } while (0)

inline void catch_Asserts() {
    _assert_enabled = 1;
    // The throw leaves the code under test at the failed assertion, so nothing behind it runs.
    assert_alarm = []() -> i32 { throw Broken(); };
}

// Releases the old text first. Without a room the text can grow by 2000 characters; with a room of
// 3, a text of 10 gets a MaxLength of 13.
inline void set_Text(T_RamFile* file, const std::string& text, i32 room = -1) {
    close_RamFile(file);
    file->Length = static_cast<i32>(text.size());
    file->MaxLength = room < 0 ? file->Length + 2000 : file->Length + room;
    file->Data = static_cast<u8*>(malloc(static_cast<size_t>(file->MaxLength) + 1));
    memcpy(file->Data, text.data(), text.size());
    file->CurrentPos = 0;
}

inline std::string get_Text(const T_RamFile& file) {
    // A released file has a Length of -1, which must not become a size.
    return file.Data ? std::string(reinterpret_cast<const char*>(file.Data), static_cast<size_t>(file.Length))
                     : "";
}

// A section in a whole file.
inline void set_Config(const std::string& sections) {
    // The sections must end with a line break, since the search goes by lines.
    set_Text(&Config,
             "<CONFIG Signature=\"4699\" Version=\"3\" Date=\"20200101\">\n" + sections + "</CONFIG>\n");
}

// The first line that differs, as "old | new"; empty when the texts are equal.
inline std::string get_Difference(const std::string& old_text, const std::string& new_text) {
    std::istringstream a(old_text), b(new_text);
    for (std::string x, y;;) {
        const bool more_a = static_cast<bool>(std::getline(a, x)),
                   more_b = static_cast<bool>(std::getline(b, y));
        // Equal lines can still hide a difference, such as a missing last line break.
        if (!more_a && !more_b) return old_text == new_text ? "" : "end of the text";
        // A text that ends early differs even if the other one goes on with an empty line.
        if (more_a != more_b || x != y) return x + " | " + y;
    }
}
