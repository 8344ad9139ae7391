#pragma once
// The boards as the pages of the electronics show them: each entry of section Slaves in "config.txt", with what
// the loader found at its address. Main thread.
#include "config/Slaves.h"
#include <string>
#include <vector>

constexpr u8 SLAVE_PRESENT = 1; // the loader found the board
constexpr u8 SLAVE_PACKAGE = 2; // it answered, and the master has its software
constexpr u8 SLAVE_NEW = 4;     // it is another one than before

constexpr u8 SLAVE_STATE_CHANGED = 1, SLAVE_SW_CHANGED = 2;

struct T_SlavesInfoEntry {
    i32 Index = 0;
    u8 Device = 0, AdFn = 0, BN = 0;
    u8 State = 0, NewState = 0; // 3 in use, 1 off, 0 not used
    u8 Info = 0, Changes = 0;
    i32 CommentNum = 0;                    // names it
    std::string Software, InitialSoftware; // to run, and found: "QDRT_03.1.2.4"
    std::string Identity;                  // of its hardware, empty when the loader did not tell
    u32 HwSerialNum = 0;

    bool is_Updatable() const {
        return State != 0 && (Info & SLAVE_PRESENT) && (Info & (SLAVE_NEW | SLAVE_PACKAGE));
    }
    std::string family() const { return Software.substr(0, Software.find('.')); }
};
using T_SlavesInfoTable = std::vector<T_SlavesInfoEntry>;

// By address. The masks name boards of the table `Slave`. 0, or the status of a report that cannot be read.
i32 read_SlavesInfoTable(T_SlavesInfoTable* table, u64 new_boards, u64 missing_packages);

// Writes the changes: software requests for the loader, states into "config.txt". Returns the exit code with which the
// application must end to apply them, 0 when there are none, 1 when writing has failed: then nothing is changed.
i32 apply_SlaveChanges(const T_SlavesInfoTable& table);
// Stores the identity of new boards that are in use in "config.txt".
void accept_NewSlaves(const T_SlavesInfoTable& table);

// 1 when a package may be installed over the software found, else 0. The operator is told why, unless the package
// belongs to another family. Some versions must be installed step by step.
i32 Check_Slaves_Compatibility(const char* found, const char* chosen);
