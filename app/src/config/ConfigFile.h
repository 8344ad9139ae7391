#pragma once
// "config.txt", every setting of the machine: loaded into `Config` at the start, read and edited there by
// every module, written back whole when a run ends, settings are saved or the application ends.
#include "Atomic.h"
#include "RamFile.h"
#include "Types.h"
#include <ctime>
#include <mutex>

#define CONFIG_FILE "/home/user/save/config/config.txt"

inline T_RamFile Config; // its text; under mutex_Config

// The text in memory has one cursor for all threads: the main thread's pages, the calculation thread and the
// CAN reader (yarn length control) all use it. Hold the lock over the whole sequence: find, edit, restore the
// cursor.
inline std::recursive_mutex mutex_Config;
using ConfigLock = std::lock_guard<std::recursive_mutex>; // ConfigLock lock(mutex_Config);

// The lock, and the cursor put back at the end of the block.
//
//   ConfigCursor section;           // here: just inside the section
//   while (...) {
//       section.restore();          // every child is searched from the section's start
//       find_Markup(&Config, ...);
//   }
class ConfigCursor {
  public:
    ConfigCursor() : lock(mutex_Config), pos(Config.CurrentPos) {}
    ~ConfigCursor() { restore(); }
    ConfigCursor(const ConfigCursor&) = delete;
    ConfigCursor& operator=(const ConfigCursor&) = delete;
    void restore() const {
        if (Config.Data) Config.CurrentPos = pos;
    }

  private:
    ConfigLock lock;
    i32 pos;
};

// 1 once every setting has been read. Before, the fields hold their defaults and must not be written to the file.
inline Atomic<u8> Settings_Loaded;

i32 open_ConfigFile(T_RamFile* File, const char* Path); // 0, -500 not readable, -499 not a configuration
// False when the end tag of the root is missing: the file was cut off.
bool is_Whole(const T_RamFile& File);
i32 ctrl_Date_ConfigFile(T_RamFile* File); // 0, -498 written later than today, -499 no date
i32 update_Date_ConfigFile(time_t Time);   // stamps the root with that day
// Writes `Config` to its file when it was modified: 0; -500 when a step failed, -996 when the storage cannot be
// mounted. After a failure the old file is still there, and `Modified` stays set: CONFIG_NOT_STORED until the next
// change. Any thread but the bus reader.
constexpr u8 CONFIG_NOT_STORED = 2;
i32 update_ConfigFile();

// ---- The backup copy "config.txt.kept"
// Makes the copy. Called when "config.txt" has proved good: after a successful start and at an orderly end. 0, or -500
// and the earlier copy stays.
i32 keep_ConfigFile();
// Replaces "config.txt" by a file from outside, after making the copy, also of "racking.mdp". The new file may belong
// to another machine: until a start has succeeded with it (is_Config_New), silent boards count as a fault of the file
// and the copy comes back. 0 or -500.
i32 install_ConfigFile(const T_RamFile& File);
bool is_Config_New();
void adopt_ConfigFile(); // the operator adapts the new file to this machine: silent boards don't undo it any more
// For a "config.txt" that cannot be used: renames it to "config.txt.wrong" and puts the copy in its place. When the
// copy fails as well, the two are exchanged, at each failed start again. False when there is no other usable file, or
// when both have failed.
bool replace_DamagedConfig();

// True while this thread sets up modules and boards from "config.txt": a broken invariant is then a fault of the file,
// which is replaced. A fault of a board, a cable or another file is no reason to replace it.
inline thread_local bool Config_On_Trial;
