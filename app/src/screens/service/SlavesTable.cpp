/*
 * Builds the table of the slave boards and writes the operator's changes back.
 * read_SlavesInfoTable() takes the entries from "config.txt", lays the loader's report over them
 * by address, then sorts them and insists that no address occurs twice. The page edits the entries
 * and flags them in Changes. apply_SlaveChanges() writes the software requests first and the
 * states second, takes both back when one fails, and returns how the application must end.
 * Check_Slaves_Compatibility() decides beforehand which package a board may get.
 */
#include "screens/service/SlavesTable.h"
#include "Files.h"
#include "Log.h"
#include "config/ApplFiles.h"
#include "config/ConfigFile.h"
#include "config/LoaderFiles.h"
#include "config/Markup.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "records/Bus.h"
#include "records/McState.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <tuple>

// ---- The table

static std::string software_Text(const char* mnemo, u16 version, u16 sub, u16 comp) {
    char text[46];
    utf8_print(text, sizeof text, "%s.%hu.%hu.%hu", mnemo, version, sub, comp);
    return text;
}

// The entry in which the cursor of "config.txt" stands.
static T_SlavesInfoEntry read_Entry() {
    T_SlavesInfoEntry entry;
    char text[200];
    // Attributes read through this must exist, or the assertion fails. AdFnBN and HwSerialNum are
    // read without it and may be missing.
    const auto needed = [](i32 status) { my_assert(status == 0); };
    needed(read_AttributeContent_Int(&Config, "Index", &entry.Index));
    needed(read_AttributeContent_String(&Config, "Device", text));
    entry.Device = static_cast<u8>(get_DeviceIndex(text));
    needed(read_AttributeContent_Byte(&Config, "AdFn", &entry.AdFn));
    needed(read_AttributeContent_Byte(&Config, "State", &entry.State));
    needed(read_AttributeContent_Int(&Config, "CommentNum", &entry.CommentNum));
    read_AttributeContent_Byte(&Config, "AdFnBN", &entry.BN);
    read_AttributeContent_Dword(&Config, "HwSerialNum", &entry.HwSerialNum);
    entry.NewState = entry.State;
    // SwMnemo decides whether a version is expected: once it is there, all three numbers are
    // required. Without it the software stays empty.
    if (read_AttributeContent_String(&Config, "SwMnemo", text) == 0) {
        u16 version, sub, comp;
        needed(read_AttributeContent_Word(&Config, "SwVersion", &version));
        needed(read_AttributeContent_Word(&Config, "SwSubVer", &sub));
        needed(read_AttributeContent_Word(&Config, "SwComp", &comp));
        entry.Software = entry.InitialSoftware = software_Text(text, version, sub, comp);
    }
    return entry;
}

static bool is_At(const T_SlaveHwSwInfo& board, const T_SlavesInfoEntry& entry) {
    return board.Device == entry.Device && board.AdFn == entry.AdFn && board.AdFnBN == entry.BN;
}

static void add_Report(T_SlavesInfoEntry* entry, const T_SlaveHwSwInfo& board, u64 new_boards, u64 missing) {
    const i32 place = find_Slave(board.Device, board.AdFn, board.AdFnBN);
    // A board that is not in Slave gets mask 0 and so counts as neither new nor lacking its
    // package. With mask 4, missing 6 and new_boards 4, Info becomes 1 + 0 + 4 = 5.
    const u64 mask = place >= 0 ? Slave[place].Mask : 0;
    entry->Info = SLAVE_PRESENT | (mask & missing ? 0 : SLAVE_PACKAGE) | (mask & new_boards ? SLAVE_NEW : 0);
    // What the board reports replaces the software from "config.txt". A report without a name
    // leaves the stored one.
    if (board.SwMnemo[0])
        entry->Software = entry->InitialSoftware =
            software_Text(board.SwMnemo, board.SwVersion, board.SwSubVer, board.SwComp);
    char text[74];
    if (board.HwName[0]) {
        utf8_print(text, sizeof text, "%-16s (%s%hu%c%hu - %s)", board.HwName, board.HwPcbPrefix,
                   board.HwPcbNum, board.HwPcbRev, board.HwPcbSub, board.HwText);
        entry->Identity = text;
    }
    entry->HwSerialNum = board.HwSerialNum;
}

struct T_FoundBoards { // what the loader found
    // Must stay before nb: members are initialised in the order of their declaration, and the call
    // that sets nb stores the array here.
    T_SlaveHwSwInfo* first = nullptr;
    i32 nb = read_Conf_FromL2aFile(&first);
    T_FoundBoards() = default;
    // The object owns the array. A copy would free it a second time.
    T_FoundBoards(const T_FoundBoards&) = delete;
    ~T_FoundBoards() { std::free(first); }
    const T_SlaveHwSwInfo* begin() const { return first; }
    // A negative nb is an error status and gives an empty range, so loops need no check of their
    // own.
    const T_SlaveHwSwInfo* end() const { return first + std::max(nb, 0); }
};

i32 read_SlavesInfoTable(T_SlavesInfoTable* table, u64 new_boards, u64 missing_packages) {
    table->clear();
    for (SlaveDefs def; def.next();) table->push_back(read_Entry());
    my_assert(static_cast<i32>(table->size()) >= NbSlaves);
    const T_FoundBoards found;
    // Leaves the table filled from "config.txt" but unsorted and without the report.
    if (found.nb < 0) return found.nb;
    for (const T_SlaveHwSwInfo& board : found) {
        const auto entry = std::find_if(table->begin(), table->end(),
                                        [&](const T_SlavesInfoEntry& e) { return is_At(board, e); });
        if (entry != table->end())
            add_Report(&*entry, board, new_boards, missing_packages);
        else // the configuration was replaced since
            LOG_ERROR("Error : no entry for board %s %i %i", DEVICE_Names[board.Device], board.AdFn,
                      board.AdFnBN);
    }
    const auto address = [](const T_SlavesInfoEntry& e) { return std::make_tuple(e.Device, e.AdFn, e.BN); };
    std::sort(table->begin(), table->end(),
              [&](const auto& a, const auto& b) { return address(a) < address(b); });
    // Finds only neighbours, so it relies on the sorting just before.
    const auto twice = std::adjacent_find(
        table->begin(), table->end(), [&](const auto& a, const auto& b) { return address(a) == address(b); });
    my_assert(twice == table->end());
    return 0;
}

// ---- Changes

static bool is_Any_Changed(const T_SlavesInfoTable& table, u8 change) {
    return std::any_of(table.begin(), table.end(), [=](const auto& e) { return (e.Changes & change) != 0; });
}

static bool write_Requests(const T_SlavesInfoTable& table) {
    if (open_ApplTodo_File() != 0) return false;
    for (const T_SlavesInfoEntry& entry : table)
        if (entry.Changes & SLAVE_SW_CHANGED)
            add_Todo2File(entry.Device, entry.AdFn, entry.BN, entry.Software.c_str());
    return close_A2l_File() == 0;
}

// The member pointer chooses the direction: NewState applies the changes, State puts the old
// values back.
static bool write_States(const T_SlavesInfoTable& table, u8 T_SlavesInfoEntry::*state) {
    for (const T_SlavesInfoEntry& entry : table)
        if (entry.Changes & SLAVE_STATE_CHANGED)
            update_SlaveState_ConfigFile(static_cast<u32>(entry.Index), entry.*state);
    adopt_ConfigFile();
    return update_ConfigFile() == 0;
}

i32 apply_SlaveChanges(const T_SlavesInfoTable& table) {
    const bool software = is_Any_Changed(table, SLAVE_SW_CHANGED),
               states = is_Any_Changed(table, SLAVE_STATE_CHANGED);
    if (!software && !states) return 0;
    // States are not written at all when the requests have failed. After either failure the
    // request files are removed and the old states are written again.
    if ((software && !write_Requests(table)) ||
        (states && !write_States(table, &T_SlavesInfoEntry::NewState))) {
        remove_A2l_Files();
        if (states) write_States(table, &T_SlavesInfoEntry::State);
        return 1;
    }
    // A reload is enough unless a board with a changed state had bit 0 of State clear: from 0 to 3
    // returns HALT_REQUEST, from 1 to 3 stays with the reload.
    i32 exit_status = EXIT_RELOAD;
    for (const T_SlavesInfoEntry& entry : table) {
        if (entry.Changes & SLAVE_SW_CHANGED)
            LOG_USER("Slave_Software_Update : %s --> %s", comment_Text(entry.CommentNum).c_str(),
                     entry.Software.c_str());
        // A board that was off needs the power to go and come.
        if ((entry.Changes & SLAVE_STATE_CHANGED) && !(entry.State & 1)) exit_status = HALT_REQUEST;
    }
    return exit_status;
}

void accept_NewSlaves(const T_SlavesInfoTable& table) {
    constexpr u8 WANTED = SLAVE_PRESENT | SLAVE_NEW;
    const T_FoundBoards found;
    for (const T_SlavesInfoEntry& entry : table) {
        // Takes only boards in use, present and new, without a pending change: Info 5 or 7 passes,
        // 3 does not.
        if (entry.Changes || (entry.NewState & 3) != 3 || (entry.Info & WANTED) != WANTED) continue;
        const i32 place = find_Slave(entry.Device, entry.AdFn, entry.BN);
        for (const T_SlaveHwSwInfo& board : found)
            if (place >= 0 && is_At(board, entry)) update_SlaveInfo_ConfigFile(place, &board);
    }
    update_ConfigFile();
}

// ---- Compatibility

static i32 mult_n_version(i32 major, i32 minor, i32 patch) { return 100000 * major + 1000 * minor + patch; }

struct T_SwVersion {
    i32 major = 0, minor = 0, patch = 0;
    i32 number() const { return mult_n_version(major, minor, patch); }
};

static bool read_Version(const std::string& mnemo, const char* text, T_SwVersion* version) {
    // The name must match and all three numbers must follow, so a package of another family fails
    // here.
    return begins_with(text, mnemo.c_str()) && std::sscanf(text + mnemo.size(), ".%i.%i.%i", &version->major,
                                                           &version->minor, &version->patch) == 3;
}

static i32 refuse_Before(const std::string& mnemo, const T_SwVersion& first) {
    char text[TEXT_SIZE];
    utf8_print(text, sizeof text, "%s%s.%i.%i.%i", comment_Text(TXT_INSTALL_FIRST).c_str(), mnemo.c_str(),
               first.major, first.minor, first.patch);
    get_Str_Confirmation(text, TXT_CHANGE_NOT_POSSIBLE, ASK_OK | ASK_ALARM);
    return 0;
}

i32 Check_Slaves_Compatibility(const char* found, const char* chosen) {
    const char* point = std::strchr(found, '.');
    if (!point || point - found >= 36) return 0;
    const std::string mnemo(found, point);
    T_SwVersion from, to;
    if (!read_Version(mnemo, found, &from) || !read_Version(mnemo, chosen, &to)) return 0;
    // A change of major or minor must go through patch 0 or 1 of the new line: from 1.1.5 to 1.2.4
    // the operator is told to install 1.2.1 first.
    if ((to.major != from.major || to.minor != from.minor) && to.patch > 1)
        return refuse_Before(mnemo, {to.major, to.minor, 1});
    if (mnemo != "QDRT_03") return 1;

    const T_SwVersion v121{1, 2, 1}, v124{1, 2, 4};
    const i32 a = from.number(), b = to.number();
    // From 1.2.4 on there is no way back below it.
    if (a >= v124.number() && b < v124.number()) {
        get_Confirmation(TXT_CHANGE_NOT_POSSIBLE, ASK_OK);
        return 0;
    }
    // From exactly 1.2.1 only 1.2.4 is a step forward; 1.2.1 itself may be loaded again.
    if (a == v121.number() && b != v121.number() && b != v124.number()) return refuse_Before(mnemo, v124);
    if (a >= v121.number() || b <= v121.number()) return 1;
    // Left are versions before 1.2.1 that would jump past it: 1.1.5 to 1.3.1 passes the general
    // rule above, but 103001 is more than 102001.
    return refuse_Before(mnemo, v121);
}
