// The pages of the boards and of the master: what they read from the loader's files, and what they write for the
// loader.
#include "common/Fixture.h"
#include "config/LoaderFiles.h"
#include "hmi/AccessCodes.h"
#include "hmi/Questions.h"
#include "records/Bus.h"
#include "screens/Fixture.h"
#include "screens/HMI.h"
#include "screens/service/Service.h"
#include "screens/service/SlavesTable.h"
#include "start/LoaderReports.h"
#include <sys/stat.h>
#include <unistd.h>

// A macro and not a constant, so that the compiler can join it with the file name that follows.
#define EXCHANGE "/var/kelvarn/config/"
// The lines that come before the body of each loader file written here. The result line follows
// them, and after it the lists, each led by its length.
static const std::string header = "4698 #\n1767261600 #\n2.4.1 #\n0 #\n";

// Gives each test the boards of the machine and a few software packages to choose from. A test
// types its keys ahead, runs a page until it returns, and then looks at three things: how the
// application is to end, what is ordered from the loader, and the state kept in the configuration.
class Electronics : public Screens {
  protected:
    void SetUp() override {
        Screens::SetUp();
        ASSERT_EQ(0, init_Variables_Slaves());
        for (const char* package :
             {"PZE_01.1.4.2", "PZE_01.1.4.9", "PZE_01.1.6.3", "QDRT_03.1.9.3", "QDRT_03.1.9.7"})
            write_Archive(std::string("/home/user/save/slave_sw/") + package + ".tar.gz");
        McState.ExitStatus = 0;
    }
    static i32 slaves(i32 mode, std::deque<u16> typed, u64 new_boards = 0, u64 missing = 0) {
        keys_Typed = std::move(typed);
        return manage_SlavesElectronics(mode, new_boards, missing);
    }
    // Returns the orders alone, without what comes before them: 12 is the length of the line that
    // is searched for. Empty if that line is not there.
    static std::string requests() {
        const std::string text = read_File(EXCHANGE "appl.todo");
        const size_t body = text.find("File format\n");
        return body == text.npos ? "" : text.substr(body + 12);
    }
    // Walks through the boards of the configuration, where next() moves on and the two reads take
    // the attributes of the board reached. Gives -1 when no board has this index.
    static i32 state(i32 index) {
        for (SlaveDefs def; def.next();) {
            i32 its = 0, value = -1;
            read_AttributeContent_Int(&Config, "Index", &its);
            read_AttributeContent_Int(&Config, "State", &value);
            if (its == index) return value;
        }
        return -1;
    }
};
constexpr u16 INTERNAL = '1';

// Some refusals come with a message: when another package has to come first, as 3.0.1 before
// 3.0.4, or when the chosen one is older, as 1.2.3 after 1.2.5. Others are silent: a package of
// another family, or a board whose version is incomplete or unknown.
TEST_F(Electronics, APackageIsRefusedWhenAnotherMustComeFirst) {
    const struct {
        const char *found, *chosen;
        i32 accepted;
        const char* first; // what must be installed before, "" a plain refusal, null no message
    } cases[] = {{"VLM_00.2.3.5", "VLM_00.3.0.4", 0, "VLM_00.3.0.1"},
                 {"VLM_00.2.3.5", "VLM_00.3.0.1", 1, nullptr},
                 {"VLM_00.2.1.3", "VLM_00.2.1.7", 1, nullptr},
                 {"VLM_00.2.1.3", "PZE_01.2.1.7", 0, nullptr},
                 {"VLM_00", "VLM_00.2.1.7", 0, nullptr},
                 {"", "VLM_00.2.1.7", 0, nullptr},
                 {"QDRT_03.1.2.5", "QDRT_03.1.2.3", 0, ""},
                 {"QDRT_03.1.2.1", "QDRT_03.1.2.3", 0, "QDRT_03.1.2.4"},
                 {"QDRT_03.1.1.9", "QDRT_03.1.2.1", 1, nullptr},
                 {"QDRT_03.1.2.1", "QDRT_03.1.2.4", 1, nullptr}};
    for (const auto& c : cases) {
        keys_Typed = {KEY_OK, 'x'};
        EXPECT_EQ(c.accepted, Check_Slaves_Compatibility(c.found, c.chosen)) << c.found << " " << c.chosen;
        // A message takes KEY_OK and leaves the 'x'. Without a message both keys are left.
        EXPECT_EQ(c.first ? 1u : 2u, keys_Typed.size()) << c.found << " " << c.chosen;
    }
}

// The first board is the one of the inputs and outputs.
TEST_F(Electronics, ChosenSoftwareIsOrderedForTheBoard) {
    // F2 and INTERNAL open the list of packages, one step down leads from 1.4.2 to 1.4.9, F4
    // applies the choice and OK confirms it.
    EXPECT_EQ(EXIT_RELOAD, slaves(0, {KEY_F2, INTERNAL, KEY_DOWN, KEY_ENTER, KEY_F4, KEY_OK}));
    EXPECT_EQ(0, McState.Run);
    EXPECT_EQ("cana       002 000 PZE_01.1.4.9\n", requests());
}

TEST_F(Electronics, F3OrdersTheSameForTheWholeFamily) {
    // The first KEY_DOWN goes to board 003. F3 hands its choice on to board 008, so a single
    // choice gives two orders.
    EXPECT_EQ(EXIT_RELOAD,
              slaves(0, {KEY_DOWN, KEY_F2, INTERNAL, KEY_DOWN, KEY_ENTER, KEY_F3, KEY_F4, KEY_OK}));
    EXPECT_EQ("cana       003 000 QDRT_03.1.9.7\ncana       008 000 QDRT_03.1.9.7\n", requests());
}

TEST_F(Electronics, ABoardIsSwitchedOffAndOn) {
    // F1 goes round three states. After three presses nothing differs from before, so there is
    // nothing to apply and the application runs on.
    EXPECT_EQ(0, slaves(0, {KEY_DOWN, KEY_F1, KEY_F1, KEY_F1, KEY_F4, KEY_OK})); // round to where it was
    EXPECT_EQ(1, McState.Run);
    EXPECT_EQ(0, slaves(0, {KEY_DOWN, KEY_F1, KEY_F4, KEY_ESC})); // not confirmed
    EXPECT_EQ(3, state(2));
    // Two presses lead from state 3 to 0, for which a reload is enough. The single press further
    // down leads from 0 back to 3, and that takes a halt.
    EXPECT_EQ(EXIT_RELOAD, slaves(0, {KEY_DOWN, KEY_F1, KEY_F1, KEY_F4, KEY_OK}));
    EXPECT_EQ(0, state(2));
    // The reload has ended the application's run, so it is set going again before the page is
    // opened anew.
    McState.Run = 1;
    McState.ExitStatus = 0;
    EXPECT_EQ(HALT_REQUEST, slaves(0, {KEY_DOWN, KEY_F1, KEY_F4, KEY_OK})); // it needs the power to come anew
    EXPECT_EQ(3, state(2));
}

// The application must not end while the carriage runs.
TEST_F(Electronics, NothingIsAppliedWhileItKnits) {
    Work.RunCalc = 1;
    // After the refusal the page stays open, and the last KEY_ESC is what leaves it.
    EXPECT_EQ(0, slaves(0, {KEY_DOWN, KEY_F1, KEY_F4, KEY_OK, KEY_ESC}));
    EXPECT_EQ(3, state(2));
    EXPECT_EQ(1, McState.Run);
}

// A setting that needs a new start waits until the machine has knitted what it began.
TEST_F(Electronics, ASettingDoesNotCutARunOff) {
    // With a factor of 0 only the offset is left, so the access code is 5, which the handler below
    // types in.
    Conf_Code_Factor = 0;
    Conf_Code_Offset = 5;
    get_String_Value_FromHMI = [](i32, char* text, i32, u8, u8) {
        snprintf(text, 8, "5");
        return 1;
    };
    get_Int_Value_FromHMI = [](i32, i32*, i32, i32) { return 1; };
    // When the keys run out, this ends the loop, which would otherwise wait on in the round where
    // the setting is held back.
    get_Keycode = [] {
        if (keys_Typed.empty()) McState.Run = 0;
        return type_Patiently();
    };
    constexpr u16 SERVICE = 10004, MACHINE = 10006, COMPONENTS = 'H';
    for (const u8 runs : {1, 0}) {
        McState.Run = 1;
        Work.RunCalc = runs;
        keys_Typed = {MACHINE, COMPONENTS, KEY_F1,  '4',    KEY_F1,  KEY_ESC,
                      KEY_ESC, SERVICE,    SERVICE, KEY_OK, SERVICE, SERVICE};
        hmi_Manage_Loop();
        // While the machine knits, the loop goes on and reads the keys to the last one. When it
        // stands still, the setting ends the loop earlier and keys are left over.
        EXPECT_EQ(runs == 1, keys_Typed.empty());
    }
}

TEST_F(Electronics, AFullDiskChangesNothing) {
    // Writing to /dev/full fails for lack of space, so the order cannot be stored.
    ASSERT_EQ(0, symlink("/dev/full", EXCHANGE "appl.todo"));
    EXPECT_EQ(0, slaves(0, {KEY_F1, KEY_F2, INTERNAL, KEY_DOWN, KEY_ENTER, KEY_F4, KEY_OK, KEY_OK, KEY_ESC}));
    EXPECT_EQ(1, McState.Run);
    // F1 had changed the state of this board on the page. Since the order failed, the
    // configuration must keep the old state, and no order may be left for the loader.
    EXPECT_EQ(3, state(1));
    EXPECT_FALSE(FileExists(EXCHANGE "appl.todo"));
}

// Another board stands where the loader had found one before, and the master has no software for it.
TEST_F(Electronics, AReplacedBoardGetsTheSoftwareThatIsChosen) {
    // Two lists of one entry each, and board 008 stands in both. Ten steps down lead to it on the
    // page.
    write_File(EXCHANGE "loader.todo", header + "000  OK\n1 #\ncana 008 000\n1 #\ncana 008 000\n");
    keys_Typed = {KEY_ESC,  KEY_DOWN, KEY_DOWN, KEY_DOWN, KEY_DOWN, KEY_DOWN,  KEY_DOWN, KEY_DOWN, KEY_DOWN,
                  KEY_DOWN, KEY_DOWN, KEY_F2,   INTERNAL, KEY_DOWN, KEY_ENTER, KEY_F4,   KEY_OK};
    EXPECT_EQ(EXIT_RELOAD, read_Todo_FromL2aFile());
    EXPECT_EQ("cana       008 000 QDRT_03.1.9.7\n", requests());
}

TEST_F(Electronics, ASilentBoardStopsTheStart) {
    // Three lists follow the result, and only the second has an entry: board 003. The first F6 is
    // taken back with KEY_ESC; the second one, confirmed with KEY_OK, halts the machine.
    write_File(EXCHANGE "loader.errors", header + "000  OK\n0 #\n1 #\ncana 003 000\n0 #\n");
    keys_Typed = {KEY_ESC, KEY_F2, KEY_F6, KEY_ESC, KEY_F6, KEY_OK};
    EXPECT_EQ(HALT_REQUEST, read_Errors_FromL2aFile());
    EXPECT_TRUE(keys_Typed.empty());
    EXPECT_EQ(HALT_REQUEST, McState.ExitStatus);
}

TEST_F(Electronics, BoardsWithTheSameAddressStopTheStart) {
    write_File(EXCHANGE "loader.errors", header + "000  OK\n2 #\ncana 003 000\nnothing 1 2\n0 #\n0 #\n");
    keys_Typed = {KEY_ESC, KEY_OK};
    EXPECT_EQ(HALT_REQUEST, read_Errors_FromL2aFile());
    EXPECT_TRUE(keys_Typed.empty());
    McState.ExitStatus = 0;
    // The entry lacks its last number and gives a read error. With three empty lists the start
    // goes on, and a result other than 000 halts it before any list is needed.
    write_File(EXCHANGE "loader.errors", header + "000  OK\n0 #\n0 #\n1 #\ncana 003\n");
    EXPECT_EQ(ERR_READ, read_Errors_FromL2aFile());
    write_File(EXCHANGE "loader.errors", header + "000  OK\n0 #\n0 #\n0 #\n");
    EXPECT_EQ(0, read_Errors_FromL2aFile());
    write_File(EXCHANGE "loader.errors", header + "501  Master board\n");
    EXPECT_EQ(HALT_REQUEST, read_Errors_FromL2aFile());
}

// Adds the two programs of the master and packages of them. The programs are written first,
// because pack takes them from that folder.
class MasterUpdate : public Electronics {
  protected:
    void SetUp() override {
        Electronics::SetUp();
        for (const char* program : {"brolta", "fenwo"}) write_File(std::string(EXE) + program, "x");
        for (const char* package : {"appl.1.0.7", "appl.1.1.2", "appl.1.2.1", "loader.2.5.0"})
            pack(package, package[0] == 'a' ? "brolta" : "fenwo");
    }
    static void pack(const std::string& package, const char* program) {
        run_Program({"tar", "-cjf", "/home/user/save/exe/" + package + ".tar.bz2", program}, EXE);
    }
    // Opens the list, goes down the given number of steps, takes the package there and then types
    // the test's own keys.
    static i32 install(u16 steps, std::deque<u16> then) { // the application's package behind so many others
        keys_Typed = {KEY_F2, INTERNAL};
        keys_Typed.insert(keys_Typed.end(), steps, KEY_DOWN);
        keys_Typed.push_back(KEY_ENTER);
        keys_Typed.insert(keys_Typed.end(), then.begin(), then.end());
        return manage_MasterElectronics(0);
    }
    static bool has(const char* program) { return FileExists((std::string(EXE) + program).c_str()); }
    static constexpr const char* EXE = "/home/user/kelvarn/exe/";
};

TEST_F(MasterUpdate, BothProgramsAreRemovedForTheNextStart) {
    EXPECT_EQ(0, install(1, {KEY_F4, KEY_OK, KEY_ESC})); // 1.1.2: its line begins with 1.1.1
    EXPECT_TRUE(has("brolta"));
    // Two steps down is appl.1.2.1; KEY_UP then goes to the other program, whose list begins with
    // loader.2.5.0. Both choices are written down and both programs removed, so the next start has
    // to unpack the chosen packages.
    EXPECT_EQ(EXIT_REBOOT, install(2, {KEY_UP, KEY_F2, INTERNAL, KEY_ENTER, KEY_F4, KEY_OK}));
    EXPECT_EQ("appl.1.2.1\n", read_File("/home/user/save/exe/appl.txt"));
    EXPECT_EQ("loader.2.5.0\n", read_File("/home/user/save/exe/loader.txt"));
    EXPECT_FALSE(has("brolta") || has("fenwo"));
    EXPECT_EQ(0, McState.Run);
}

// With a damaged report of the loader the page of the boards leads here. What is chosen then is what happens.
TEST_F(MasterUpdate, ADamagedReportOfTheLoaderLeadsToTheUpdate) {
    write_File(EXCHANGE "loader.conf", "x");
    // Each way out clears Run, so both fields are set back before the page is opened again.
    const auto open = [](std::deque<u16> typed) {
        McState.Run = 1;
        McState.ExitStatus = 0;
        return slaves(0, std::move(typed));
    };
    // While the machine knits, the page can only be left, and the application keeps running.
    Work.RunCalc = 1;
    EXPECT_EQ(0, open({KEY_OK}));
    EXPECT_EQ(1, McState.Run);
    Work.RunCalc = 0;
    EXPECT_EQ(EXIT_RELOAD, open({KEY_ICON_MAIN}));
    EXPECT_EQ(0, McState.Run);
    EXPECT_EQ(HALT_REQUEST, open({KEY_F6, KEY_OK}));
    EXPECT_EQ(EXIT_REBOOT, open({KEY_F2, INTERNAL, KEY_ENTER, KEY_F4, KEY_OK}));
    EXPECT_FALSE(has("brolta"));
}

// The next start could not unpack the package, and no program would be left.
TEST_F(MasterUpdate, ADamagedPackageIsNotChosen) {
    write_File("/home/user/save/exe/appl.1.0.7.tar.bz2", "x");
    EXPECT_EQ(0, install(0, {KEY_OK, KEY_F4, KEY_OK, KEY_ESC}));
    // These folders bear the program's name, or contain it, but they lie below help. The package
    // may pass only if it holds the program itself, not for a name that looks like it.
    std::filesystem::create_directories(std::string(EXE) + "help/brolta/old_brolta");
    for (const char* other : {"fenwo", "help"}) { // sound, but without the program
        pack("appl.1.0.7", other);
        EXPECT_EQ(0, install(0, {KEY_OK, KEY_F4, KEY_OK, KEY_ESC}));
    }
    EXPECT_TRUE(has("brolta"));
}

// The choice cannot be stored: the next start would unpack any package that it finds.
TEST_F(MasterUpdate, AChoiceThatCannotBeWrittenRemovesNothing) {
    // A folder stands where the file should be written, which makes the writing fail whatever
    // rights the test runs with.
    mkdir("/home/user/save/exe/appl.txt", 0777);
    EXPECT_EQ(0, install(0, {KEY_F4, KEY_OK, KEY_OK, KEY_ESC}));
    EXPECT_TRUE(has("brolta"));
    EXPECT_EQ(1, McState.Run);
}

TEST_F(MasterUpdate, TheMemoryIsToldInItsUsualSizes) {
    // The pairs lie on both sides of each limit: 100001 gives 128, but 100000 still 16; 9001 gives
    // 16 and 9000 gives 8. At 4000 and below, the number is handed back as it was read.
    const struct {
        i32 kB, MB;
    } cases[] = {{100001, 128}, {100000, 16}, {9001, 16}, {9000, 8}, {4001, 8}, {4000, 4000}};
    for (const auto& c : cases) {
        // MemFree comes first, so the right line has to be found by its name; the first number in
        // the file would be 1.
        write_File("meminfo", "MemFree: 1 kB\nMemTotal:  " + std::to_string(c.kB) + " kB\n");
        EXPECT_EQ(c.MB, MemInfo("meminfo")) << c.kB;
    }
    EXPECT_EQ(0, MemInfo("missing"));
}
