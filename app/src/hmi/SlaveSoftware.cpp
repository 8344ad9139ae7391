/*
 * Decides whether the boards listed in the configuration run software that suits a function. A
 * caller gives a board type and one or more reference versions; `find_Board` walks the Defs,
 * builds the version text of a board of that type and hands it to a predicate, which compares it
 * number by number. The first board that fails ends the walk. Attributes are read at the shared
 * cursor of `Config`, so they must be read while the walk stands on their Def.
 */
#include "hmi/SlaveSoftware.h"
#include "Log.h"
#include "config/Markup.h"
#include "config/Slaves.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include <cstring>

static bool read_Version(const char* text, i32 (&number)[4]) {
    return std::sscanf(text, "%*[^0-9]%d.%d.%d.%d", &number[0], &number[1], &number[2], &number[3]) == 4;
}

i32 cmp_software_version(const char* a, const char* b) {
    i32 A[4], B[4];
    if (!read_Version(a, A) || !read_Version(b, B)) return -1; // a text that is no version
    bool smaller = false, same = true;
    for (i32 i = 0; i < 4; i++) {
        smaller |= A[i] < B[i];
        same &= A[i] == B[i];
    }
    return same ? 0 : smaller ? 1 : -1;
}

static bool is_Met(i32 mode, const char* reference, const char* version) {
    const i32 order = cmp_software_version(reference, version);
    return mode == 0 ? order == 0 : mode == 1 ? order != -1 : mode != -1 || order != 1;
}

// Reads the version of the board whose Def is at the configuration's cursor. False when the Def has none.
static bool read_Board(char (&version)[46]) {
    char mnemo[26];
    u16 number[3];
    read_AttributeContent_String(&Config, "SwMnemo", mnemo);
    if (read_AttributeContent_Word(&Config, "SwVersion", &number[0]) != 0) return false;
    // A Def that has SwVersion must have the other two numbers as well.
    i32 Status = read_AttributeContent_Word(&Config, "SwSubVer", &number[1]);
    my_assert(Status == 0);
    Status = read_AttributeContent_Word(&Config, "SwComp", &number[2]);
    my_assert(Status == 0);
    utf8_print(version, sizeof version, "%s.%hu.%hu.%hu", mnemo, number[0], number[1], number[2]);
    return true;
}

// Number of the comment text with the name of the first board for which `met` is false; negative = all met.
template <class Met> static i32 find_Board(u8 type, Met met) {
    for (SlaveDefs def; def.next();) {
        u8 TypeID;
        i32 name = 0;
        const i32 Status = read_AttributeContent_Byte(&Config, "TypeID", &TypeID);
        my_assert(Status == 0);
        const bool named = read_AttributeContent_Int(&Config, "CommentNum", &name) == 0;
        char version[46];
        if (TypeID != type) {
            if (!named) return -1;
        } else if (!read_Board(version)) {
            return -1;
        } else if (!met(version)) {
            return name;
        }
    }
    return -1;
}

i32 check_Slave_Software(u8 type, const char* reference, i32 mode, u8 show) {
    const i32 name = find_Board(type, [=](const char* version) { return is_Met(mode, reference, version); });
    if (name < 0) return 0;
    if (show) {
        {
            // The block ends the lock before the wait below; otherwise other threads could not
            // draw until the operator answers.
            const DisplayLock lock(mutex_Display);
            // Modes -1, 0 and 1 select three neighbouring texts, each a format for the board's
            // name and the reference.
            utf8_sprintf(Screen.Comment.Text, comment_Text(TXT_SOFTWARE_EXACTLY + mode).c_str(),
                         comment_Text(name).c_str(), reference);
        }
        get_UserConfirmation_String();
    }
    return -1;
}

bool has_Software(u8 type, std::initializer_list<const char*> references) {
    return find_Board(type, [&](const char* version) {
               const char* own = nullptr;
               // Compares only the part before the first dot, as bytes, so family numbers need
               // equally many digits. With references of families 03 and 04, a board of 05 ends
               // with 04; one of 02 finds none and fails.
               for (const char* reference : references)
                   if (std::strncmp(reference, version, std::strcspn(reference, ".")) <= 0) own = reference;
               return own && is_Met(1, own, version);
           }) < 0;
}

bool can_Boards_Count() {
    if (is_Model(MODEL_ROTKA, MODEL_ROTKA_WEAVING) || has_Wide_Carriage())
        return check_Slave_Software(3, "QDRT_03.1.9.3", 1, 0) == 0;
    if (has_Eight_Cams() || has_Ten_Cams()) return check_Slave_Software(3, "QDRT_04.1.9.3", 1, 0) == 0;
    return false;
}
