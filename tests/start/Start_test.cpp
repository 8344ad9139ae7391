// Starts of the program itself that end before it needs a screen.
#include "Process.h"
#include "RamFile.h"
#include "common/Fixture.h"
#include "config/ConfigFile.h"
#include "start/Application.h"
#include <cstring>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

// Macros rather than constants, because the tests join suffixes to the literal, as in CONFIG
// ".kept".
#define CONFIG "/home/user/save/config/config.txt"
#define EXCHANGE "/var/kelvarn/config/"

static std::string output;
// Runs the program as a process of its own and returns its exit status. A negative status arrives
// as its low byte: -1 as 255, -2 as 254.
static i32 start(const std::vector<std::string>& arguments) {
    std::vector<std::string> command = {"brolta_sim"};
    command.insert(command.end(), arguments.begin(), arguments.end());
    return run_Program(command, nullptr, &output);
}
static bool exists(const char* path) { return access(path, F_OK) == 0; }

TEST(Start, AnyOtherArgumentShowsTheUsage) {
    // The first argument decides: the -c behind it starts no configuration run, just as the -h
    // behind -c in the next test shows no usage. The text -cc does not pass for -c.
    for (const char* argument : {"-h", "-x", "", "-cc"}) {
        EXPECT_EQ(start({argument, "-c"}), 0);
        EXPECT_NE(output.find("Fonctionnement :  brolta [OPTION]\n\n  Sans option"), std::string::npos);
    }
    EXPECT_FALSE(exists("/home/user/save/log/appl.log"));
}

TEST(Start, ConfigurationRunWritesTheExchangeFiles) {
    write_File(EXCHANGE "appl.todo", "left by the slave page");
    const std::string config = read_File(CONFIG);
    EXPECT_EQ(start({"-c", "-h"}), 0);
    EXPECT_NE(output.find("(ExitStatus = 0) - Status = 0"), std::string::npos) << output;
    EXPECT_NE(read_File(EXCHANGE "appl.conf").find("# Number of slaves"), std::string::npos);
    EXPECT_NE(read_File(EXCHANGE "appl.protocols").find("cana "), std::string::npos);
    EXPECT_TRUE(exists(EXCHANGE "appl.todo"));
    EXPECT_FALSE(exists("/home/user/save/log/appl.log"));
    EXPECT_EQ(read_File(CONFIG), config);
}

// An unusable configuration is set aside, and the last good copy stays.
TEST(Start, DamagedConfigurationIsKept) {
    const std::string good = read_File(CONFIG);
    // The length 3 is needed because the text begins with a zero byte, which would otherwise end
    // it at once.
    for (const std::string& damaged : {std::string("<CONFIG Signature=\"1\">\n</CONFIG>\n"),
                                       std::string("\0\xff\1", 3), std::string(), good.substr(0, 9000)}) {
        write_File(CONFIG, damaged);
        EXPECT_EQ(start({}), 131);
        EXPECT_FALSE(exists(CONFIG));
        EXPECT_EQ(read_File(CONFIG ".wrong"), damaged);
        // Now there is no configuration at all. This start must fail in the same way without
        // touching the damaged text in .wrong.
        EXPECT_EQ(start({}), 131);
        EXPECT_EQ(read_File(CONFIG ".wrong"), damaged);
    }
    EXPECT_NE(read_File("/home/user/save/log/appl.log").find("Procédure de mise en route nécessaire"),
              std::string::npos);
    // The configuration run (-c) changes nothing: the start after it reports the fault.
    write_File(CONFIG, good.substr(0, 9000));
    write_File(CONFIG ".kept", good);
    EXPECT_EQ(start({"-c"}), 131);
    EXPECT_EQ(read_File(CONFIG), good.substr(0, 9000));
    // A normal start puts the kept copy in place, and then -c succeeds again.
    start({});
    EXPECT_EQ(read_File(CONFIG), good);
    EXPECT_EQ(start({"-c"}), 0);
}

TEST(Start, NeedsTheLoadersVersion) {
    write_File(EXCHANGE "loader.versions", "4698 #\n1700000000 #\n1.2.3 #\n0 1 2\n");
    // An unsuitable format shows as -496 in the output, while the process itself ends with 0. A
    // missing file ends it with 132.
    EXPECT_EQ(start({}), 0);
    EXPECT_NE(output.find("ExitStatus = -496"), std::string::npos);
    unlink(EXCHANGE "loader.versions");
    EXPECT_EQ(start({}), 132);
    EXPECT_NE(read_File("/home/user/save/log/appl.log").find("loader.versions innexistant"),
              std::string::npos);
}

// Settings with which the machine cannot start: the last good ones are restored, or a USB key is asked for.
TEST(Start, ConfigurationThatNoStartSurvivesIsReplaced) {
    // The started program inherits these variables. DirectFB reads DFBARGS; its dummy system needs
    // no display.
    setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
    setenv("SIM_SPEED", "50", 1);
    const std::string good = read_File(CONFIG);
    // The status is compared as one byte: -898 becomes 126, -2 becomes 254 and -100 becomes 156.
    // The last two faults end with 0, so the exchanged files alone show that they were noticed.
    const struct {
        const char *from, *to;
        i32 status;
    } cases[] = {{" Device=\"cana\"", " Device=\"nix\"", static_cast<u8>(-898)},
                 {"<Def ", "<Def2 ", static_cast<u8>(-2)},
                 {" AdFn=\"", " AdFn=\"30", static_cast<u8>(-100)},
                 {"SlaveIndex=\"", "SlaveIndex=\"77", 0},
                 {"ID_SubGroup=\"IN\"", "ID_SubGroup=\"NO\"", 0}};
    for (const auto& c : cases) {
        std::string bad = good;
        // Goes on behind the inserted text. Otherwise the AdFn case would find its own replacement
        // again and never end. There, AdFn="1" becomes AdFn="301".
        for (size_t at = 0; (at = bad.find(c.from, at)) != bad.npos; at += strlen(c.to))
            bad.replace(at, strlen(c.from), c.to);
        write_File(CONFIG, bad);
        write_File(CONFIG ".kept", good);
        EXPECT_EQ(start({}), c.status) << c.to << output;
        EXPECT_EQ(read_File(CONFIG), good) << c.to << output;
        EXPECT_EQ(read_File(CONFIG ".wrong"), bad) << c.to;
    }
    // A fault that only the boards notice. The page waits for the operator.
    std::string bad = good;
    bad.replace(bad.find(" Ramp=\""), 7, " Ramp=\"NO_");
    write_File(CONFIG, bad);
    write_File(CONFIG ".kept", good);
    // The program does not end while its page waits, so it is killed after 20 seconds and its
    // status is ignored. The good copy must be back by then.
    run_Program({"timeout", "-s", "KILL", "20", "brolta_sim"}, nullptr, &output);
    EXPECT_EQ(read_File(CONFIG), good) << output;

    // The kept copy is faulty too: the two take turns at every start.
    std::string newest = good;
    newest.replace(newest.find("<Slaves"), 7, "<Boards");
    write_File(CONFIG, newest);
    write_File(CONFIG ".kept", newest + "\n");
    // The added line end tells the two faulty texts apart. After rounds 0 and 2 it is in CONFIG,
    // after round 1 in .wrong.
    for (i32 i = 0; i < 3; i++) {
        EXPECT_EQ(start({}), static_cast<u8>(-2)) << output;
        EXPECT_EQ(read_File(i % 2 ? CONFIG ".wrong" : CONFIG), newest + "\n");
        EXPECT_EQ(read_File(i % 2 ? CONFIG : CONFIG ".wrong"), newest);
    }
    // The last round left newest in .wrong. With the other two files unusable, that text comes
    // back, although it is faulty itself.
    for (const char* damaged : {CONFIG, CONFIG ".kept"}) write_File(damaged, "<CONFIG>");
    start({});
    EXPECT_EQ(read_File(CONFIG), newest);
}

TEST(Start, LongLogsAreCutAndAStartWithoutThemEnds) {
    unlink(EXCHANGE "loader.versions"); // ends right after the logs were opened
    write_File("/home/user/save/log/appl.log", std::string(60000, 'x'));
    start({});
    const std::string log = read_File("/home/user/save/log/appl.log");
    // Of the 60000 old characters 50000 remain, and the new text follows directly.
    EXPECT_EQ(log.find_first_not_of('x'), 50000u);
    EXPECT_NE(log.find("\n\nProjet : brolta\n"), std::string::npos);
    EXPECT_NE(read_File("/home/user/save/log/alarm.log").find("Version : 1.0.0\n"), std::string::npos);
    unlink("/home/user/save/log/user.log");
    // The link leads into a directory that does not exist, so the log cannot be created, whatever
    // rights the test has.
    ASSERT_EQ(symlink("/missing/log", "/home/user/save/log/user.log"), 0);
    EXPECT_EQ(start({}), 255);
    EXPECT_NE(output.find("Opening file /home/user/save/log/user.log!"), std::string::npos);
}

// A complete start: all boards configured, all devices initialised; then the machine is switched off.
TEST(Start, MachineComesUpAndGoesDown) {
    setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
    setenv("SIM_SPEED", "10", 1);
    const auto panel = [](const std::string& command) {
        std::string answer;
        run_Program({"sh", "-c", "/project/simulator/panel / " + command + " 2>&1"}, nullptr, &answer);
        return answer;
    };
    i32 status = -1;
    std::thread machine([&] { status = start({}); });
    const auto is_Up = [&] {
        return panel("state").find("POWER_VAL=1 STATE_LMP=1 MAIN_LIGHT=1") != std::string::npos;
    };
    for (int i = 0; i < 600 && !is_Up(); i++) usleep(100000);
    // Not an ASSERT: leaving here would destroy a thread that can still be joined, which
    // terminates the whole test program.
    EXPECT_TRUE(is_Up()) << panel("state");
    usleep(500000); // the devices
    EXPECT_TRUE(exists(CONFIG ".kept"));
    panel("machine off");
    machine.join();
    EXPECT_EQ(read_File(CONFIG ".kept"), read_File(CONFIG));
    EXPECT_EQ(status, 0) << output;
    EXPECT_NE(read_File("/home/user/save/log/alarm.log").find("Alarm (14)"), std::string::npos);
    EXPECT_EQ(read_File("/home/user/save/log/appl.log").find("Error"), std::string::npos)
        << read_File("/home/user/save/log/appl.log");
}

TEST(Start, NamesTheBoardThatCannotBeConfigured) {
    setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
    setenv("SIM_SPEED", "10", 1);
    setenv("SIM_PANEL", "silent CAR_Front", 1);
    start({});
    // The bracket is part of the search, as -1 alone would also match -100.
    EXPECT_NE(output.find("ExitStatus = -1)"), std::string::npos) << output;
    const std::string alarms = read_File("/home/user/save/log/alarm.log");
    EXPECT_NE(alarms.find("No answer from board "), std::string::npos) << alarms;
}

// With a loose cable or a defective board the settings are not at fault, and the kept copy must not replace them.
TEST(Start, BoardsThatFailLeaveTheSettingsAlone) {
    setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
    setenv("SIM_SPEED", "50", 1);
    // This text is only a marker. Restoring it would remove TUESDAY from CONFIG, and renewing the
    // copy would remove the marker, so either would be noticed.
    write_File(CONFIG ".kept", "earlier");
    std::string own = read_File(CONFIG);
    write_File(CONFIG, own.replace(own.find("Name=\"KELVARN"), 13, "Name=\"TUESDAY"));
    for (const char* fault : {"fail CAR_Front 5", "silent all -1", "refuse all"}) {
        setenv("SIM_PANEL", fault, 1);
        for (i32 i = 0; i < 2; i++) start({});
        EXPECT_NE(read_File(CONFIG).find("Name=\"TUESDAY"), own.npos) << fault << output;
        EXPECT_EQ(read_File(CONFIG ".kept"), "earlier") << fault << output;
    }
    // Except for a restored configuration, which may belong to another machine with other boards.
    write_File("/tmp/foreign", own.replace(own.find("TUESDAY"), 7, "FOREIGN"));
    T_RamFile foreign;
    ASSERT_EQ(open_RamFile(&foreign, "/tmp/foreign"), 0);
    constexpr char RACKING[] = "/home/user/save/config/racking.mdp";
    // The racking file is overwritten after the installation. Finding "own" in it at the end shows
    // that it is kept and restored together with the configuration.
    write_File(RACKING, "own");
    ASSERT_EQ(install_ConfigFile(foreign), 0);
    write_File(RACKING, "foreign");
    // SIM_PANEL still says "refuse all" from the last round, and the restored settings stay. Once
    // CAR_Front alone is silent, the earlier ones return.
    start({}); // a loose cable is no proof
    EXPECT_NE(read_File(CONFIG).find("Name=\"FOREIGN"), own.npos) << output;
    setenv("SIM_PANEL", "silent CAR_Front", 1);
    start({});
    EXPECT_NE(read_File(CONFIG).find("Name=\"TUESDAY"), own.npos) << output;
    EXPECT_EQ(read_File(RACKING), "own");
}

TEST(Start, ExitCodesTellTheSupervisorWhatComesNext) {
    // The codes -95 to -98 have numbers of their own; -99 just beyond them gives 0, like 0 and
    // -499.
    const i32 cases[][2] = {{-98, 2}, {-97, 1}, {-96, 3}, {-95, 4}, {-99, 0}, {0, 0}, {-499, 0}};
    for (const auto& c : cases) EXPECT_EQ(get_ProcessStatus(c[0]), c[1]);
}
