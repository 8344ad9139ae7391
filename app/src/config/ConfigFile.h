#pragma once
// "config.txt", every setting of the machine: loaded into `Config` at the start, read and edited there by
// every module, written back whole when a run ends, settings are saved or the application ends.
#include "Atomic.h"
#include "Types.h"
#include "records/RamFile.h"
#include <ctime>
#include <mutex>

#define CONFIG_FILE "/home/user/save/config/config.txt"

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

// 1 once every setting has been read: until then nothing may be written back, it would be the start values.
inline Atomic<u8> Settings_Loaded;
inline i32 BalisePos = 0; // bookmark of a long search; main thread, start-up

i32 open_ConfigFile(T_RamFile* File, const char* Path); // 0, -500 not readable, -499 not a configuration
// A file that was cut lacks the end of its root; a search for a missing section would run off its end.
bool is_Whole(const T_RamFile& File);
i32 ctrl_Date_ConfigFile(T_RamFile* File); // 0, -498 written later than today, -499 no date
i32 update_Date_ConfigFile(time_t Time);   // stamps the root with that day
// Writes `Config` back when it was modified: 0; -500 when a step failed, -996 when the storage cannot be
// mounted. The stored file is then the old one, whole, and `Modified` stays set, as
// CONFIG_NOT_STORED until something else changes. Any thread but the CAN reader.
constexpr u8 CONFIG_NOT_STORED = 2;
i32 update_ConfigFile();

// The machine has come up with the stored one, or ends in order: a copy is kept for the day when it cannot be used. 0,
// or -500 and the copy is the earlier one.
i32 keep_ConfigFile();
// One from outside takes its place: the copy is kept, with "racking.mdp", and until a start has succeeded boards that
// don't answer speak against the new one, too: it may be another machine's. 0 or -500.
i32 install_ConfigFile(const T_RamFile& File);
bool is_Config_New();
void adopt_ConfigFile(); // somebody fits it to this machine: it stays
// "config.txt" cannot be used: it becomes "config.txt.wrong", and the kept copy takes its place. However many
// starts fail after that, both stay, and take turns. False when there is no other, or that one has failed, too.
bool replace_DamagedConfig();

// While modules and boards are told what it says, a broken invariant of that thread comes from there. What a board, a
// cable or another file does is no reason to set it aside.
inline thread_local bool Config_On_Trial;
