#pragma once
// The menu of storage devices, and the listing of their directories. Main thread. Any other thread may call
// `hm_scandir` for the names alone: without filter and order.
#include "Files.h"
#include "Types.h"
#include <sys/stat.h>
#include <vector>

enum : i32 { // what a browser offers
    FILES_ANY,
    FILES_PROGRAMS, // and batches
    FILES_SLAVE_SW, // ".tar.gz"
    FILES_PACKAGES, // ".tar.bz2"
    FILES_TEXTS,
    FILES_CONFIG // ".tar.gz"
};
#define TMP_NAME "__tmp__" // the program that is being loaded
constexpr const char* TMP_FILE = WORK_DIR TMP_NAME ".pms";

// The running browser.
struct T_FileSorting {
    i32 Context;          // FILES_...
    char CurrentDir[129]; // ends in "/"
    char NameStart[47];   // required beginning of a file name, in any case
    u8 SortByName;        // 1 alphabetical, 0 newest first
};
inline T_FileSorting FileSorting{};

constexpr i32 ENTRY_NAME_SIZE = 256;  // names of entries on a storage, with their end
constexpr i32 FILE_NAME_SIZE = 46;    // names that the machine keeps: 45 bytes and the end
constexpr i32 DEVICE_PATH_SIZE = 128; // buffers of directories

struct T_FileEntry {
    char Name[ENTRY_NAME_SIZE];
    u32 Mode;  // as stat gives it
    i32 MTime; // seconds since 1970
};

using T_FileFilter = u8 (*)(const char* name, u32 mode);
using T_FileOrder = i32 (*)(const T_FileEntry& a, const T_FileEntry& b);

i32 hm_scandir(const char* directory, std::vector<T_FileEntry>* list, T_FileFilter filter, T_FileOrder order);
bool is_Hidden(const char* name); // programs that the machine writes itself: not listed
u8 hm_select_FileName(const char* name, u32 mode);
u8 hm_select_DirName(const char* name, u32 mode);
i32 hm_sort_FileName(const T_FileEntry& a, const T_FileEntry& b);
i32 stat_WithPath(const char* name, struct stat* status); // of an entry of `FileSorting.CurrentDir`

// Lets the operator choose. device: DEVICE_PATH_SIZE bytes. 0 none (*key ended the menu), 1 chosen,
// 2 network production.
i32 select_Device(char* device, u8 with_internal, u8 for_programs, u16* key, u8 title_save, u8 icon_mode);
