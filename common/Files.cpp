/*
 * Assigns paths to mountable storages by their leading text and builds the file operations on that
 * table. Operations that mount do so through a scoped object: it looks in the mount table, mounts
 * what is missing and on leaving unmounts just what it mounted itself, so calls can nest.
 * Replacing a file works differently: the new content is written beside the target, flushed and
 * renamed over it, and then the folder is flushed. That order keeps a power cut from leaving half
 * a file.
 */
#include "Files.h"
#include "Log.h"
#include "Process.h"
#include <algorithm>
#include <cctype>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

struct T_Storage {
    const char* root;
    const char* listed;                     // the mount point in "/proc/mounts"
    std::vector<std::string> mount, umount; // commands
};

// The mountable storage that a path lies in, null = none.
static const T_Storage* storage_of(const char* path) {
    // Built on the first call and kept until the process ends, so the pointers handed out stay
    // valid. The programs for the network share lie on the internal storage, which has to be
    // mounted before they can run.
    static const T_Storage storages[] = {
        {USB_KEY, USB_KEY, {"/home/user/usbmount", USB_KEY}, {"/home/user/usbmount", USB_KEY, "umount"}},
        {INTERNAL_STORAGE, "/mnt/cf", {"ins_cf"}, {"rm_cf"}},
        {NET_SHARE, NET_SHARE, {INTERNAL_STORAGE "/exe/mount_net"}, {INTERNAL_STORAGE "/exe/umount_net"}},
    };
    for (const T_Storage& storage : storages)
        if (begins_with(path, storage.root)) return &storage;
    return nullptr;
}

// Accepts the bare root only: "/mnt/net" finds its entry, "/mnt/net/a.txt" gives null although
// storage_of finds the share for it.
static const T_Storage* storage_with_Root(const char* root) {
    const T_Storage* storage = storage_of(root);
    return storage && strcmp(root, storage->root) == 0 ? storage : nullptr;
}

bool begins_with(const char* text, const char* start) { return strncmp(text, start, strlen(start)) == 0; }

bool ends_with(const char* name, const char* ending) {
    const size_t length = strlen(name), end = strlen(ending);
    return length > end && strcasecmp(name + length - end, ending) == 0;
}

u8 FileExists(const char* path) {
    FILE* file = fopen(path, "r");
    if (!file) return 0;
    fclose(file);
    return 1;
}

u8 is_gz(const char* name) { return strlen(name) >= 8 && ends_with(name, ".gz"); }
u8 is_bz2(const char* name) { return strlen(name) >= 9 && ends_with(name, ".bz2"); }

i32 FS_Size(const char* path, u64* total, u64* available) {
    struct statvfs fs;
    if (statvfs(path, &fs) != 0) return -1;
    *total = static_cast<u64>(fs.f_blocks) * fs.f_frsize;
    *available = static_cast<u64>(fs.f_bavail) * fs.f_frsize;
    return 0;
}

// A file of 3 GB is reported as 2147483647; without the limit the cast would wrap to a negative
// number, which looks like a failure.
i32 File_Size(const char* path) {
    struct stat status;
    return stat(path, &status) == 0 ? static_cast<i32>(std::min<i64>(status.st_size, INT_MAX)) : -1;
}

i32 verify_CF_Size(i32 needed) {
    u64 total, available;
    if (FS_Size(WORK_DIR, &total, &available) != 0) return -1;
    // A negative need becomes a huge unsigned number here, so the answer is -1.
    return available > static_cast<u64>(static_cast<i64>(needed)) ? 0 : -1;
}

u8 Detect_USB_State() {
    if (!FileExists("/proc/scsi/usb-storage")) return 0;
    return grep("sda", "/proc/partitions", 1) || grep("sdb", "/proc/partitions", 1) ? 2 : 1;
}

u8 grep(const char* text, const char* path, u8 case_sensitive) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);)
        if (strstr_case(line.c_str(), text, case_sensitive)) return 1;
    return 0;
}

const char* strstr_case(const char* haystack, const char* needle, u8 case_sensitive) {
    return case_sensitive == 1 ? strstr(haystack, needle) : stristr(haystack, needle);
}

const char* stristr(const char* haystack, const char* needle) {
    const auto upper = [](char c) { return std::toupper(static_cast<u8>(c)); };
    // The inner loop cannot run past the end of the haystack, because the terminator there differs
    // from any character left in the needle. An empty needle matches at once, even in an empty
    // haystack.
    for (;; haystack++) {
        size_t n = 0;
        while (needle[n] && upper(haystack[n]) == upper(needle[n])) n++;
        if (!needle[n]) return haystack;
        if (!*haystack) return nullptr;
    }
}

const char* get_DeviceName(const char* path) {
    const T_Storage* storage = storage_of(path);
    return storage ? storage->root : nullptr;
}

// Null is what get_DeviceName gives for a path outside the storages; counting it as mounted makes
// Mounted leave such a path alone. The internal storage is searched under its listed name,
// "/mnt/cf".
u8 ctrl_mount(const char* root) {
    if (!root || strcmp(root, "/home/user/kelvarn") == 0) return 1;
    const T_Storage* storage = storage_with_Root(root);
    return grep(storage ? storage->listed : root, "/proc/mounts", 0);
}

i32 storage::mount(const char* root) {
    const T_Storage* storage = storage_with_Root(root);
    return !storage || run_Program(storage->mount) == 0 ? 0 : FILE_ERR_MOUNT;
}

i32 storage::umount(const char* path) {
    const T_Storage* storage = storage_of(path);
    return !storage || run_Program(storage->umount) == 0 ? 0 : FILE_ERR_UMOUNT;
}

// The member `root` is set only after a mount made here, and so marks who has to unmount. With
// source and target on one USB key, the first object mounts it, the second finds it mounted and
// keeps null.
storage::Mounted::Mounted(const char* path, const char* error_word)
    : status(0), root(nullptr), word(error_word) {
    const char* device = get_DeviceName(path);
    if (ctrl_mount(device)) return;
    status = mount(device);
    if (status == 0)
        root = device;
    else
        LOG_ERROR("%s : mount", word);
}

storage::Mounted::~Mounted() {
    if (root && umount(root) != 0) LOG_ERROR("%s : umount", word);
}

bool copy_Rest(FILE* from, FILE* to) {
    bool good = to != nullptr;
    char block[512];
    for (size_t n; good && (n = fread(block, 1, sizeof block, from)) > 0;)
        good = fwrite(block, 1, n, to) == n;
    if (ferror(from)) good = false;
    fclose(from);
    // Buffered bytes may be written only at fclose, so a full disk can show up here for the first
    // time.
    if (to && fclose(to) != 0) good = false;
    return good;
}

i32 cp(const char* source, const char* target) {
    std::error_code ignored;
    // Two names can lead to one file, through a link for instance. Opening the target with "w"
    // would then empty the source before it is read.
    if (std::filesystem::equivalent(source, target, ignored)) return 0;
    FILE* from = fopen(source, "r");
    return from && copy_Rest(from, fopen(target, "w")) ? 0 : -1;
}

i32 copy_File(const char* source, const char* target) {
    if (strcmp(source, target) == 0) return 0;
    const storage::Mounted source_storage(source, "Erreur");
    if (source_storage.status != 0 || !FileExists(source)) {
        LOG_ERROR("Erreur : Source n'existe pas (\"%s\")", source);
        return FILE_ERR_NO_SOURCE;
    }
    const storage::Mounted target_storage(target, "Erreur");
    if (target_storage.status != 0) return FILE_ERR_MOUNT;
    const i32 status = run_Program({"cp", safe_Argument(source), safe_Argument(target)});
    if (status == 0) {
        // Written out while the target is still mounted; the destructors unmount after this.
        sync();
        return 0;
    }
    perror("cp");
    LOG_ERROR("Erreur : cp \"%s\" \"%s\" (Status = %i)", source, target, status << 8);
    return FILE_ERR_COPY;
}

// A failed mount gives -997, which is not zero: compare the result with 1 instead of testing it
// for truth.
i32 ctrl_FilePresence(const char* path) {
    if (!path) {
        LOG_ERROR("Erreur : pas de nom de fichier");
        return 0;
    }
    const storage::Mounted device(path, "Error");
    return device.status != 0 ? FILE_ERR_MOUNT : FileExists(path);
}

i32 make_Dir(const char* path) {
    my_assert_Text(path, "dir");
    const storage::Mounted device(path, "Erreur");
    if (device.status != 0) return FILE_ERR_MOUNT;
    struct stat status;
    // An existing directory is looked for first because mkdir fails on it. Only the last folder of
    // the path is created; a missing parent ends in FILE_ERR_MKDIR.
    if ((stat(path, &status) == 0 && S_ISDIR(status.st_mode)) || mkdir(path, 0777) == 0) return 0;
    perror("mkdir");
    LOG_ERROR("Erreur : test -d \"%s\"", path);
    return FILE_ERR_MKDIR;
}

std::vector<std::string> list_Files(const char* directory) {
    std::vector<std::string> names;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(directory, error), end; !error && entry != end;
         entry.increment(error))
        if (const std::string name = entry->path().filename(); name[0] != '.') names.push_back(name);
    std::sort(names.begin(), names.end());
    return names;
}

void remove_Tree(const char* path) {
    std::error_code error;
    std::filesystem::remove_all(path, error);
    // An unpacked archive may contain folders without write permission for their owner.
    if (error && run_Program({"chmod", "-R", "u+rwx", path}) == 0) std::filesystem::remove_all(path, error);
}

// Names with a leading dot are removed too, although list_Files leaves them out.
void remove_DirContent(const char* path) {
    std::error_code error;
    for (std::filesystem::directory_iterator entry(path, error), end; !error && entry != end;
         entry.increment(error))
        remove_Tree(entry->path().c_str());
}

// The board's script mounts USB keys without a character set; the copy asks for file names in UTF-8.
void Check_USBMount() {
    const char* own = "/home/user/usbmount";
    const std::string command = "  mount -t vfat $USBDEV $1";
    if (File_Size(own) > 0) return; // a power cut may have left it empty
    std::ifstream source("/bin/usbmount");
    if (!source) return;
    std::string text;
    for (std::string line; std::getline(source, line);)
        text += (line.find(command) != std::string::npos ? command + " -o utf8" : line) + "\n";
    replace_File(own, reinterpret_cast<const u8*>(text.data()), static_cast<i32>(text.size()), 0777);
}

// ---- Replacing

static bool write_All(int file, const u8* data, i32 length) {
    while (length > 0) {
        // One call may take only part of the data: with 600 of 1000 bytes written, the next round
        // sends the remaining 400.
        const ssize_t nb = write(file, data, static_cast<size_t>(length));
        if (nb < 0 && errno == EINTR) continue;
        if (nb <= 0) return false;
        data += nb;
        length -= static_cast<i32>(nb);
    }
    return true;
}

// Logs a step that has failed, with its errno; returns `good`.
static bool done(bool good, const char* step) {
    if (!good) LOG_ERROR("%s : %s", step, strerror(errno));
    return good;
}
static bool flush(const char* path) {
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    const bool good = file >= 0 && fsync(file) == 0;
    if (file >= 0) close(file);
    return good;
}

static void flush_Folder(const char* path) { // a rename or removal is only on the disk after this
    const std::string target = path;
    flush(target.substr(0, target.rfind('/') + 1).c_str());
}

i32 put_in_Place(const char* part, const char* path) {
    // The content must be on the disk before the new name is; the other way round, a power cut
    // could leave the name on incomplete data. Both paths must be on one file system, or rename
    // fails.
    if (!done(flush(part), "fsync") || !done(rename(part, path) == 0, "rename")) {
        unlink(part);
        return -500;
    }
    flush_Folder(path);
    return 0;
}

i32 remove_File(const char* path) {
    if (unlink(path) != 0) return -1;
    flush_Folder(path);
    return 0;
}

i32 replace_File(const char* path, const u8* data, i32 length, u32 mode) {
    const std::string target = path;
    const size_t name = target.rfind('/') + 1;
    // For "/home/user/usbmount" this is "/home/user/.usbmount.part": the same folder, so that the
    // rename stays within one file system, and a leading dot, so that list_Files passes over a
    // leftover.
    const std::string part = target.substr(0, name) + "." + target.substr(name) + ".part";
    const int file = open(part.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0777);
    if (!done(file >= 0, "open")) return -500;
    bool good =
        (mode == 0 || done(fchmod(file, mode) == 0, "chmod")) && done(write_All(file, data, length), "write");
    // The close stands on the left so that it also runs after a failed write. If it fails itself,
    // the old file stays in place.
    good = done(close(file) == 0, "close") && good;
    if (good) return put_in_Place(part.c_str(), path);
    unlink(part.c_str());
    return -500;
}
