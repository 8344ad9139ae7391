// A power cut at each file operation while another batch is loaded: afterwards the old batch with its order is there,
// or the new one, but never a part of one.
#include "Process.h"
#include "machine/Seeds.h"
#include "program/Order.h"
#include "program/Save.h"
#include "records/Package.h"
#include "screens/Fixture.h"
#include "screens/production/Storage.h"
#include <sys/syscall.h>

// Ends a separate process at its first file operation, then at its second and so on, and examines
// the files after each cut until one run gets through. The functions rename, remove and fsync are
// replaced here, so that the program's own calls count changes_Left down. Played.Load does its
// work only when the variable CHANGES is set: it saves the old batch, starts the count and loads
// the new one. The file /tmp/loaded, written last, ends the loop.
static i32 changes_Left = -1; // file operations until the power cut
static void change_File() {
    // With 2, two operations pass and the third ends the process before it is carried out. _exit
    // flushes no buffers and runs no destructors, much like a power cut.
    if (changes_Left >= 0 && changes_Left-- == 0) _exit(0);
}
extern "C" int rename(const char* from, const char* to) noexcept {
    change_File();
    return renameat(AT_FDCWD, from, AT_FDCWD, to);
}
extern "C" int remove(const char* path) noexcept {
    change_File();
    return unlinkat(AT_FDCWD, path, 0) == 0 ? 0 : unlinkat(AT_FDCWD, path, AT_REMOVEDIR);
}
extern "C" int fsync(int file) {
    change_File();
    return static_cast<int>(syscall(SYS_fsync, file));
}

static const char* const CHANGES = "CHANGES";
static const std::string OLD = WORK_DIR "pullover.bma", NEW = WORK_DIR "waistcoat.bma";

struct Played : Screens {};
TEST_F(Played, Load) {
    const char* changes = std::getenv(CHANGES);
    if (!changes) return;
    load("pullover.bmo", {KEY_ESC});
    ASSERT_STREQ("pullover.bma", Sample.Name);
    Work.Pieces_Done = 2;
    Work.Pieces_ToDo = 3;
    Package.Panel[1].Current = 1;
    Package.Panel[1].Done = 3;
    ASSERT_EQ(0, save_DEZ_File());
    // Set only now, so that loading and saving the old batch is not counted and a cut can only
    // fall into the second load.
    changes_Left = std::atoi(changes);
    load("waistcoat.bmo", {KEY_ESC});
    ASSERT_STREQ("waistcoat.bma", Sample.Name);
    write_File("/tmp/loaded", "");
}

static std::string member(const std::string& archive, const char* name) {
    std::string text;
    run_Program({"tar", "-xOf", archive, name}, nullptr, &text);
    return text;
}
TEST(PowerCut, LeavesTheOldBatchOrTheNewOne) {
    const std::string delivered = read_File(WORK_DIR "waistcoat.bmo");
    for (i32 changes = 0; !FileExists("/tmp/loaded"); changes++) {
        SCOPED_TRACE(changes);
        for (const std::string& path : {NEW, OLD, std::string(TMP_FILE), std::string(WORK_DIR "pack.tar")})
            remove(path.c_str());
        play_Seed(CHANGES, changes, "Played.Load");
        ASSERT_FALSE(HasFailure());
        ASSERT_LT(changes, 200);
        const bool there = FileExists(NEW.c_str());
        if (there) {
            EXPECT_EQ(delivered, read_File(NEW));
            continue;
        }
        EXPECT_NE(std::string::npos, member(OLD, "work.txt").find("done=3"));
        const std::string order = read_File(ORDER_FILE);
        EXPECT_NE(std::string::npos, order.find("done=2, todo=3"));
        EXPECT_NE(std::string::npos, order.find("file=1, current=1, cycle=1, done=3"));
    }
}
