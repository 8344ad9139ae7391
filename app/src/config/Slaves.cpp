/*
 * Keeps the board list in section Slaves of the configuration up to date and looks up boards in
 * the Slave table in memory. SlaveDefs walks over the Def entries and leaves the cursor at the
 * current one, where the attribute functions then read or write. Adding a board touches several
 * sections that refer to each other by number or name, so find_or_insert_board makes all its
 * checks before the first change.
 */
#include "config/Slaves.h"
#include "Files.h"
#include "Log.h"
#include "config/Components.h"
#include "config/Settings.h"
#include "records/Work.h"
#include <cstdio>
#include <cstring>

// A section without children gives "not found", so that next() ends at once and doesn't run on
// into the sections behind it.
SlaveDefs::SlaveDefs() {
    my_assert(Config.Length >= 0);
    status = find_Path({"Slaves"});
    if (status == XML_RET_MARKUP_NOT_FOUND)
        status = XML_RET_DAMAGED; // every configuration has the section
    else if (status == 0 && !has_Children())
        status = XML_RET_MARKUP_NOT_FOUND;
    pos = Config.CurrentPos;
}

// Goes on from its own position, so the body of a loop may move the cursor. That position is
// behind the name "Def" and in front of the attributes: it stays right when an attribute of this
// entry grows. Once a search has failed, the status makes further calls return false.
bool SlaveDefs::next() {
    if (status) return false;
    Config.CurrentPos = pos;
    status = find_Markup(&Config, "Def", "Slaves");
    pos = Config.CurrentPos;
    return status == 0;
}

namespace {
// Moves the cursor to the Def with this Index. 0, or the status of the search.
i32 find_Def(SlaveDefs* defs, i32 Index) {
    while (defs->next()) {
        i32 index = 0;
        const i32 Status = read_AttributeContent_Int(&Config, "Index", &index);
        my_assert(Status == 0);
        if (index == Index) return 0;
    }
    return defs->status;
}

}

// Doesn't stop at the first match: among entries of the same name the last one with a readable
// number counts. -1 when there is none.
i32 read_HwPcbNum(const char* BoardMnemo) {
    i32 result = -1;
    for (SlaveDefs def; def.next();) {
        char name[80];
        if (read_AttributeContent_String(&Config, "BoardMnemo", name) == 0 && strcmp(name, BoardMnemo) == 0) {
            i32 number = 0;
            if (read_AttributeContent_Int(&Config, "HwPcbNum", &number) == 0) result = number;
        }
    }
    return result;
}

i32 update_SlaveState_ConfigFile(u32 Index, u8 State) {
    SlaveDefs defs;
    const i32 Status = find_Def(&defs, static_cast<i32>(Index));
    my_assert(Status == 0);
    write_Attribute("State", SET_DWORD, State);
    return 0;
}

i32 update_SlaveInfo_ConfigFile(i32 SlavePos, const T_SlaveHwSwInfo* Info) {
    my_assert(SlavePos >= 0 && SlavePos < NbSlaves);
    SlaveDefs defs;
    // SlavePos is the place in the table in memory; the entry in the file is found by the Index
    // stored there, which may be another number.
    const i32 Status = find_Def(&defs, Slave[SlavePos].Index);
    my_assert(Status == 0);
    write_Attribute("HwPcbNum", SET_DWORD, Info->HwPcbNum);
    write_Attribute("HwSerialNum", SET_DWORD, Info->HwSerialNum);
    // An empty name doesn't overwrite the one in the file.
    if (Info->SwMnemo[0]) write_Attribute("SwMnemo", Info->SwMnemo);
    write_Attribute("SwVersion", SET_DWORD, Info->SwVersion);
    write_Attribute("SwSubVer", SET_DWORD, Info->SwSubVer);
    write_Attribute("SwComp", SET_DWORD, Info->SwComp);
    return 0;
}

namespace {
// Position of the character in front of the comment above `pos`; -1 when there is no comment.
i32 above_Comment(const T_RamFile* File, i32 pos) {
    while (pos > 0 && !(File->Data[pos] == '<' && File->Data[pos + 1] == '!')) --pos;
    // For a comment that starts at 500 this is 499, so the character in front of it moves behind
    // the inserted text. A comment at 0 gives -1 too, as if there were none.
    return pos - 1;
}

void insert_Text(T_RamFile* File, i32 pos, const char* text, i32 length) {
    // Has to come before the shift, which moves the rest of the file up by this length.
    my_assert_Text(File->Length + length < File->MaxLength, "pFile->Length + len < pFile->MaxLength");
    shift_DataFile(File, pos, length);
    memcpy(File->Data + pos, text, static_cast<size_t>(length));
}

// Makes room for a new board: screen and keys, which come last, get the next higher number. Both are returned.
bool renumber_Internals(i32* Screen, i32* Keys) {
    *Screen = *Keys = -1;
    SlaveDefs def;
    // Both start at -1, so the walk ends as soon as the two are found. If one is missing, the
    // result is false.
    while ((*Screen < 0 || *Keys < 0) && def.next()) {
        char device[200];
        i32 Status = read_AttributeContent_String(&Config, "Device", device);
        my_assert(Status == 0);
        const i32 kind = get_DeviceIndex(device);
        i32* number = kind == 6 ? Screen : kind == 7 ? Keys : nullptr;
        if (!number) continue;
        Status = read_AttributeContent_Int(&Config, "Index", number);
        my_assert(Status == 0);
        // Writes the raised number and returns it. Screen 12 and keys 13 become 13 and 14, and 12
        // is free for the new board. This needs the screen to have the number just below that of
        // the keys.
        write_Attribute("Index", SET_DWORD, ++*number);
    }
    return *Screen >= 0 && *Keys >= 0;
}

// Inserts the section that names the board's counter, in front of the comment above section Machine.
bool insert_BoardSection(T_RamFile* File, const char* BoardMnemo, const char* Counter) {
    const i32 Status = find_Path({"Machine"});
    my_assert(Status == 0);
    // Searches upwards from the name of the section, where find_Path has left the cursor.
    const i32 pos = above_Comment(File, File->CurrentPos);
    if (pos < 0) return false;
    char text[300];
    const i32 length = snprintf(text, sizeof text, "\n\n<%s>\n  <Conf ActCnt_Ref=\"%s\"/>\n</%s>\n",
                                BoardMnemo, Counter, BoardMnemo);
    my_assert(length < static_cast<i32>(sizeof text));
    insert_Text(File, pos, text, length);
    return true;
}
}

// Returns -1 when the board was inserted, 1 when its name is in the list already and 0 when
// nothing was done. File must be the configuration itself: SlaveDefs and find_Path move the cursor
// of Config, and the positions are read from File.
i32 find_or_insert_board(T_RamFile* File, const T_NewBoard& Board, u32 ID_St_Counter, u32 ID_St_In) {
    ConfigCursor cursor;
    i32 before_last = -1, last = -1;
    for (SlaveDefs def; def.next();) {
        char name[80];
        before_last = last;
        last = File->CurrentPos;
        read_AttributeContent_String(File, "BoardMnemo", name);
        // Its HwPcbNum may differ: it is that of the board that the loader has found.
        if (strcmp(name, Board.BoardMnemo) == 0) return 1;
    }
    // Check everything before the first change: with half a board inserted the next start would fail.
    if (is_Machine_Running()) return 0;
    // The new entry goes in front of the last two, screen and keys, so at least two entries are
    // needed and a comment above the first of them.
    const i32 place = before_last < 0 ? -1 : above_Comment(File, before_last);
    // The order matters: find_Path puts the cursor at Machine, and above_Comment then starts from
    // there.
    if (place < 0 || find_Path({"Machine"}) || above_Comment(File, File->CurrentPos) < 0) {
        LOG_ERROR("Error : no place for the board %s", Board.BoardMnemo);
        return 0;
    }

    i32 screen = 0, keys = 0;
    const bool renumbered = renumber_Internals(&screen, &keys);
    my_assert(renumbered);

    // Renumbering may have lengthened the entries: search the place again.
    SlaveDefs def;
    // Ends with the last entry but one. For A, B, C, before_last becomes -1, A and then B.
    for (last = -1; def.next(); last = File->CurrentPos) before_last = last;
    char text[600];
    const i32 length =
        snprintf(text, sizeof text,
                 "\n\n  <!--  %s --> \n  <%s Index=\"%i\" State=\"3\" BoardMnemo=\"%s\" "
                 "CommentNum=\"%s\"\n\t Device=\"%s\" "
                 "TypeID=\"%s\" \n\t AdPhys=\"%s\" AdPhysBN=\"%s\" AdFn=\"%s\" AdFnBN=\"%s\"\n\t "
                 "HwPcbNum=\"%i\" HwSerialNum=\"%s\" "
                 "\n\t SwMnemo=\"%s\" SwVersion=\"%s\" SwSubVer=\"%s\" SwComp=\"%s\"/>\n",
                 Board.Description, "Def", screen - 1, Board.BoardMnemo, Board.CommentNum, Board.Device,
                 Board.TypeID, Board.AdPhys, Board.AdPhysBN, Board.AdFn, Board.AdFnBN, Board.HwPcbNum,
                 Board.HwSerialNum, Board.SwMnemo, Board.SwVersion, Board.SwSubVer, Board.SwComp);
    // snprintf returns the length the whole text needs, so this notices a text that was cut.
    my_assert(length < static_cast<i32>(sizeof text));
    insert_Text(File, above_Comment(File, before_last), text, length);

    // Screen and keyboard refer to their entries by number and must follow the renumbering.
    i32 Status = find_Path({"HMI", "Screen"});
    my_assert(Status == 0);
    write_Attribute("SlaveIndex", SET_DWORD, screen);
    Status = find_Path({"HMI", "Keyboard"});
    my_assert(Status == 0);
    write_Attribute("SlaveIndex", SET_DWORD, keys);

    char counter[100];
    // The counter's name links the board's own section to it: a board "B1" gets
    // ActCnt_Ref="B1_ENC".
    snprintf(counter, sizeof counter, "%s_ENC", Board.BoardMnemo);
    insert_BoardSection(File, Board.BoardMnemo, counter);

    // Invert is written only after the result -1; otherwise the component keeps its own setting.
    if (insert_Component(ID_St_In, CAR_BOARD_ENC_F, Board.BoardMnemo, "IN", 0) == -1 &&
        find_or_insert_Path({"Components", COMPONENTS_TABLE_Names[ID_St_In], "Conf"}) == 0)
        write_Attribute("Invert", SET_BYTE, 0);
    insert_Component_Form(ID_St_Counter, CAR_BOARD_ENC_F, Board.BoardMnemo, "COUNTER", 0, 1);
    return -1;
}

// The first entry that agrees in all three values counts; -1 when there is none.
i32 find_Slave(u8 device, u8 AdFn, u8 AdFnBN) {
    for (i32 i = 0; i < NbSlaves; i++)
        if (Slave[i].Device == device && Slave[i].AdFn == AdFn && Slave[i].AdFnBN == AdFnBN) return i;
    return -1;
}

// Compares only the beginning of the name, and the first match counts, so the order of
// DEVICE_Names matters where one name begins with another. Entry 0 isn't tried. The negative
// result for an unknown device matches no index, so renumber_Internals passes over such a board.
i32 get_DeviceIndex(const char* pName) {
    for (i32 i = 1; i < NB_INTERFACES; ++i)
        if (begins_with(pName, DEVICE_Names[i])) return i;
    LOG_ERROR("Erreur : Device inconnu : %s", pName);
    return -898;
}
