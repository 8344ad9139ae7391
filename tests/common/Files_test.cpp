/*
 * Checks the file helpers on real files and devices, from telling packed names apart to mounting,
 * copying and loading into memory. The tests write the files they need with write_File, call a
 * helper, then compare both its return code and what is left on the disk. Names such as "f" and
 * "copy" are used again and again, so a step may rest on the content that an earlier one left. The
 * mount test depends most on its order, since each call starts from the mount state left by the
 * one before.
 */
#include "Files.h"
#include "RamFile.h"
#include "common/Fixture.h"
#include <climits>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

// The name must be long enough as well as end rightly: a.gz with 4 characters and abcd.bz2 with 8
// are refused, while abcde.GZ with 8 and abcde.bz2 with 9 are accepted. An empty name must not be
// read before its start.
TEST(Files, TellsPackedFilesByTheirEnding) {
    const struct {
        const char* name;
        u8 gz, bz2;
    } cases[] = {{"a.gz", 0, 0},      {"abcde.GZ", 1, 0}, {"abcd.bz2", 0, 0},
                 {"abcde.bz2", 0, 1}, {"abcdefgh", 0, 0}, {"", 0, 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(is_gz(c.name), c.gz) << c.name;
        EXPECT_EQ(is_bz2(c.name), c.bz2) << c.name;
    }
}

TEST(Files, FindsTextInStringsAndFiles) {
    EXPECT_STREQ(stristr("The Needle", "needle"), "Needle");
    // The search has to start again at the second letter: from the first one, "aa" fits and the
    // third letter does not.
    EXPECT_STREQ(stristr("aaab", "AAB"), "aab");
    EXPECT_STREQ(stristr("text", ""), "text");
    EXPECT_EQ(stristr("text", "texts"), nullptr);
    // The text begins at offset 150 of a single line of 238 characters, so a search that works on
    // short pieces must not lose it.
    write_File("f", std::string(150, 'x') + "/mnt/net" + std::string(80, 'x'));
    // The last argument decides about case: with 1 the capitals do not match, with 0 they do.
    EXPECT_EQ(grep("/mnt/net", "f", 1), 1);
    EXPECT_EQ(grep("/MNT/NET", "f", 1), 0);
    EXPECT_EQ(grep("/MNT/NET", "f", 0), 1);
    EXPECT_EQ(grep("x", "missing", 0), 0);
}

// File names come from USB keys and network shares: none may act as an option or a command.
TEST(Files, CopiesWhateverTheNameIs) {
    for (const char* name :
         {"plain", "with blank", "-rf", "a\"b$(touch hacked)`touch hacked`", "semi;colon'"}) {
        // The content is the name itself, so a copy taken from another file would show.
        write_File(name, name);
        EXPECT_EQ(copy_File(name, "copy"), 0) << name;
        EXPECT_EQ(read_File("copy"), name);
    }
    // The fourth name creates this file if a shell ever expands it.
    EXPECT_FALSE(FileExists("hacked"));
    EXPECT_EQ(copy_File("copy", "copy"), 0);
    EXPECT_EQ(copy_File("missing", "copy"), FILE_ERR_NO_SOURCE);
    EXPECT_EQ(copy_File("copy", "/no/such/folder"), FILE_ERR_COPY);
    EXPECT_EQ(cp("copy", "copy"), 0);
    // The copies onto itself and the failed ones must leave the content of the last name. Emptying
    // the target before the source is known to be readable would lose it.
    EXPECT_EQ(read_File("copy"), "semi;colon'");
    // This device can be opened, but refuses what is written to it, so the error appears only at
    // the write or the close.
    EXPECT_EQ(cp("copy", "/dev/full"), -1);
    EXPECT_EQ(cp("/", "copy"), -1); // opens, but cannot be read
    EXPECT_EQ(cp("missing", "copy"), -1);
}

TEST(Files, MountsForTheTimeOfTheCall) {
    write_File("/home/user/usbmount", ""); // left by a power cut in the first start
    Check_USBMount();
    EXPECT_TRUE(grep("  mount -t vfat $USBDEV $1 -o utf8", "/home/user/usbmount", 1));
    // The scripts of some boards don't begin with "#!/bin/sh".
    const std::string script = read_File("/home/user/usbmount");
    // Cuts the first line off, so the script has to run without its interpreter line.
    write_File("/home/user/usbmount", script.substr(script.find('\n') + 1));
    EXPECT_EQ(Detect_USB_State(), 0);
    EXPECT_EQ(ctrl_FilePresence("/mnt/removable/file"), FILE_ERR_MOUNT);
    EXPECT_EQ(make_Dir("/mnt/removable/new"), FILE_ERR_MOUNT);
    insert_Key();
    write_File("/media/sda1/file", "on the key");
    EXPECT_EQ(Detect_USB_State(), 2);
    // The call mounts the key for itself. The check of ctrl_mount below shows that it and the copy
    // have taken the mount away again.
    EXPECT_EQ(ctrl_FilePresence("/mnt/removable/file"), 1);
    EXPECT_EQ(copy_File("/mnt/removable/file", "/home/user/save/work"), 0);
    EXPECT_EQ(read_File(WORK_DIR "file"), "on the key");
    EXPECT_EQ(ctrl_mount("/mnt/removable"), 0);

    EXPECT_EQ(storage::mount("/mnt/removable/folder"), 0); // not a mount point: nothing to do
    EXPECT_EQ(ctrl_mount("/mnt/removable"), 0);
    EXPECT_EQ(storage::mount("/mnt/removable"), 0);
    // The key was mounted before this call, so the call must leave it mounted. A missing file is
    // 0, unlike the error for a key that cannot be mounted.
    EXPECT_EQ(ctrl_FilePresence("/mnt/removable/other"), 0);
    EXPECT_EQ(ctrl_mount("/mnt/removable"), 1);
    // Unlike mount, umount accepts a folder inside the mount point and releases the whole of it.
    EXPECT_EQ(storage::umount("/mnt/removable/folder"), 0);
    EXPECT_EQ(ctrl_mount("/mnt/removable"), 0);
    EXPECT_EQ(storage::umount("/mnt/removable"), FILE_ERR_UMOUNT);

    EXPECT_EQ(ctrl_mount("/home/user/save"), 1);
    EXPECT_EQ(storage::umount("/home/user/save/work"), 0);
    EXPECT_EQ(ctrl_mount("/home/user/save"), 0);
    EXPECT_EQ(make_Dir("/home/user/save/new"), 0);
    // A folder that exists already counts as success, but a file of that name does not.
    EXPECT_EQ(make_Dir("/home/user/save/new"), 0);
    EXPECT_EQ(make_Dir(WORK_DIR "file"), FILE_ERR_MKDIR);
    EXPECT_EQ(ctrl_mount("/home/user/save"), 0);
}

TEST(Files, AMissingFolderHasNoFreeSpace) {
    EXPECT_EQ(verify_CF_Size(1), 0);
    EXPECT_EQ(verify_CF_Size(-1), -1);
    u64 total = 7, available = 7;
    EXPECT_EQ(FS_Size("/missing", &total, &available), -1);
    // 7 + 7 = 14: after a failure both results still hold what the caller put there.
    EXPECT_EQ(total + available, 14u);
}

TEST(Files, AFileOverFourGigabytesIsNotTakenForASmallOne) {
    write_File("huge", "");
    // The low 32 bits of this size are just 100, which is what a plain cast would return. The size
    // is held at INT_MAX instead.
    std::filesystem::resize_file("huge", (u64{1} << 32) + 100); // takes no room on the disk
    EXPECT_EQ(File_Size("huge"), INT_MAX);
    std::filesystem::remove("huge");
}

// The capacity is the size plus a fifth of it, rounded down: 100 gives 120 and 5 gives 6, but 3
// and 4 get no extra room.
TEST(RamFile, LoadsWithRoomForEdits) {
    const struct {
        size_t size;
        i32 capacity;
    } cases[] = {{100, 120}, {3, 3}, {4, 4}, {5, 6}};
    for (const auto& c : cases) {
        write_File("f", std::string(c.size, 'x'));
        T_RamFile file;
        // Set before the call to show that opening keeps the version.
        file.Version = 5;
        EXPECT_EQ(open_RamFile(&file, "f"), 0);
        EXPECT_EQ(file.Length, static_cast<i32>(c.size));
        EXPECT_EQ(file.MaxLength, c.capacity);
        EXPECT_EQ(file.CurrentPos, 0);
        EXPECT_EQ(file.Version, 5);
        close_RamFile(&file);
        EXPECT_EQ(file.Length, -1);
    }
    T_RamFile file;
    EXPECT_EQ(open_RamFile(&file, "missing"), -500);
    EXPECT_EQ(file.Length, -1);
    EXPECT_EQ(open_RamFile(&file, "/"), -500); // a directory
    write_File("f", "");
    EXPECT_EQ(open_RamFile(&file, "f"), -500);
    // An empty file has the same return code as a missing one; only the length, 0 instead of -1,
    // tells them apart.
    EXPECT_EQ(file.Length, 0);
    EXPECT_EQ(file.Data, nullptr);
}

TEST(Process, EndsAProgramThatPrintsWithoutEnd) {
    std::string output;
    EXPECT_NE(0, run_Program({"cat", "/dev/zero"}, nullptr, &output));
    // The output never ends by itself, so run_Program must stop the program and keep less than 17
    // MiB of it.
    EXPECT_LT(output.size(), 17u << 20);
}
