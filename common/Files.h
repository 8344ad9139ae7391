#pragma once
// Files and the storages that hold them. Any thread may call these; no locks are taken.
//
//   root                    storage                mounted when "/proc/mounts" holds
//   /home/user/save         internal compact flash /mnt/cf
//   /mnt/removable          USB key                /mnt/removable
//   /mnt/net                network share          /mnt/net
//   /home/user/kelvarn      root file system       always
//
// A path belongs to a root when it begins with the root's text. Functions that are said to mount do so for the
// time of the call only; a storage that was mounted before stays mounted.
#include "Types.h"
#include <cstdio>
#include <string>
#include <vector>

#define INTERNAL_STORAGE "/home/user/save"
#define WORK_FOLDER "/work" // the working copies of programs and batches
#define WORK_DIR INTERNAL_STORAGE WORK_FOLDER "/"
#define USB_KEY "/mnt/removable"
#define NET_SHARE "/mnt/net"

constexpr i32 FILE_ERR_NO_SOURCE = -892, FILE_ERR_MKDIR = -994, FILE_ERR_UMOUNT = -996, FILE_ERR_MOUNT = -997,
              FILE_ERR_COPY = -998;

u8 FileExists(const char* path); // 1 when it opens for reading (a directory does)
u8 is_gz(const char* name);      // at least 8 characters, ending in ".gz" in any case
u8 is_bz2(const char* name);     // at least 9 characters, ending in ".bz2" in any case

// Bytes of the file system that holds the path. 0, or -1 (outputs untouched).
i32 FS_Size(const char* path, u64* total, u64* available);
i32 File_Size(const char* path); // bytes, at most INT_MAX; -1 when it cannot be queried
i32 verify_CF_Size(i32 needed);  // 0 when the work storage has more free bytes than needed, else -1

u8 Detect_USB_State(); // 0 no USB storage driver, 1 no disk, 2 a disk is there

// 1 when a line of the file contains the text. case_sensitive: 1, any other value = any case.
u8 grep(const char* text, const char* path, u8 case_sensitive);
const char* strstr_case(const char* haystack, const char* needle, u8 case_sensitive);
const char* stristr(const char* haystack, const char* needle); // any case; null when not found
bool begins_with(const char* text, const char* start);
bool ends_with(const char* name, const char* ending); // any case; a name that is only the ending does not

const char* get_DeviceName(const char* path); // the mountable root the path begins with, or null
u8 ctrl_mount(const char* root);              // 1 mounted (null and the root file system always are)

namespace storage {           // the C library has functions of these names
i32 mount(const char* root);  // 0 or -997; anything but a mountable root does nothing
i32 umount(const char* path); // 0 or -996; any path inside a root will do

// Mounts the storage of a path while the object lives. A storage that was mounted before stays mounted.
class Mounted {
  public:
    explicit Mounted(const char* path, const char* error_word = "Error"); // first word of its log lines
    ~Mounted();
    Mounted(const Mounted&) = delete;
    Mounted& operator=(const Mounted&) = delete;
    i32 status; // 0, or -997 when it could not be mounted

  private:
    const char* root; // null when there is nothing to unmount
    const char* word;
};
}

// Replaces a file. A power failure at any moment leaves either the old or the new content: a temporary file in the
// same folder is written first, then renamed. mode: permissions of the new file, 0 = default. 0 or -500.
i32 replace_File(const char* path, const u8* data, i32 length, u32 mode = 0);
// The second half of replace_File, for a caller that has written the temporary file `part` itself. 0, or -500 and
// `part` is removed.
i32 put_in_Place(const char* part, const char* path);
i32 remove_File(const char* path); // 0 = removed, and the folder flushed to the disk; else -1

// Copies what is left of a stream and closes both. False when a step failed; `to` may be null.
bool copy_Rest(std::FILE* from, std::FILE* to);
i32 cp(const char* source, const char* target); // plain copy, mounts nothing: 0 or -1
// These mount what they need.
i32 copy_File(const char* source, const char* target); // target: file or directory. 0, -892, -997, -998
i32 ctrl_FilePresence(const char* path);               // 1 there, 0 not, -997
i32 make_Dir(const char* path);                        // 0 (also when it is there), -997, -994

std::vector<std::string> list_Files(const char* directory); // names as a shell's "*" gives them, in order
void remove_Tree(const char* path);       // a file, or a directory with its content; it may be missing
void remove_DirContent(const char* path); // the content of a directory; the directory stays

void Check_USBMount(); // makes the mount script "/home/user/usbmount" from the board's own, if it is missing or empty
