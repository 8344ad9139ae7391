// Backup of the machine to a USB key, and restore.
#include "Process.h"
#include "common/Fixture.h"
#include "config/Statistics.h"
#include "program/TransitionSettings.h"
#include "records/Adapt.h"
#include "records/Screen.h"
#include "screens/Fixture.h"
#include "screens/service/Service.h"

static const std::string KEY = "/media/sda1/";

// Unpacks one member straight into a text, so nothing is written to disk.
static std::string member(const std::string& archive, const std::string& name) {
    std::string text;
    EXPECT_EQ(0, run_Program({"tar", "-xOf", archive, name}, nullptr, &text)) << name;
    return text;
}
// The key must hold exactly one file. Tests that make several backups therefore remove the earlier
// one first; with an empty key, at(0) throws.
static std::string only_File() {
    EXPECT_EQ(1u, list_Files(KEY.c_str()).size());
    return KEY + list_Files(KEY.c_str()).at(0);
}
// Queues the keys in the order in which the screen asks: the kind of backup, the device, then
// answers to messages. The result is the key that the screen was left with.
static u16 back_Up(u16 line, std::deque<u16> then = {}) {
    keys_Typed = {line, '2'}; // the second device is the key
    keys_Typed.insert(keys_Typed.end(), then.begin(), then.end());
    return hmi_Save_Load_Config(0);
}

TEST_F(Screens, ABackupHoldsTheSettingsButNoPassword) {
    use_SmallTar();
    insert_Key();
    std::filesystem::create_directories("/home/user/save/exe");
    const std::string script =
        "#!/bin/sh\nmount -o user=k,Password=secret,rw //a/b\npass the rest\nNET_PASS_2=x";
    write_File("/home/user/save/exe/mount_net", script);
    write_File("/home/user/save/config/ins_net", "ifconfig eth0 up\n");
    load("jersey.dez");
    // The type becomes part of the file name. Text that a shell would run must arrive there
    // unchanged.
    snprintf(Mc.McType, sizeof Mc.McType, "$(id)");
    Mc.SN = 123;

    EXPECT_EQ(KEY_ESC, back_Up(KEY_ENTER)); // as a touch of the first line
    const std::string archive = only_File();
    // The serial number is filled up to five digits, so 123 appears as 00123.
    EXPECT_EQ(0u, archive.find(KEY + "config_$(id)12-SN00123_20")) << archive;
    EXPECT_TRUE(ends_with(archive.c_str(), ".tar.gz"));
    EXPECT_EQ(read_File(CONFIG_FILE), member(archive, "config.txt"));
    EXPECT_EQ(read_File(WORK_DIR "jersey.pms"), member(archive, "jersey.pms"));
    // From the equals sign on, the rest of the line goes, along with the options behind the
    // password. Upper and lower case do not matter, and "pass the rest" stays because it assigns
    // nothing.
    const std::string harmless = "#!/bin/sh\nmount -o user=k,Password=\npass the rest\nNET_PASS_2=";
    EXPECT_EQ(harmless, member(archive, "mount_net"));
    // The password is taken out of a copy; the script that the machine uses keeps it.
    EXPECT_EQ(script, read_File("/home/user/save/exe/mount_net"));
    EXPECT_FALSE(member(archive, "meminfo").empty());
    EXPECT_FALSE(FileExists("/home/user/save/log/meminfo"));
    EXPECT_TRUE(list_Files("/home/user/kelvarn/tmp").empty());
    EXPECT_EQ(0, ctrl_mount(USB_KEY));

    // The key is full: the operator is told, and the older backup stays.
    const std::string before = read_File(archive);
    {
        const FullDisk full(before.size() / 2);
        // KEY_OK answers the message and KEY_NONE must stay unread. One key left over therefore
        // shows that exactly one message was confirmed.
        back_Up('1', {KEY_OK, KEY_NONE});
    }
    EXPECT_EQ(1u, keys_Typed.size()) << "the operator was not asked to confirm";
    EXPECT_TRUE(before == read_File(only_File()));

    remove(archive.c_str());
    Mc.SN = 0;
    // The second kind keeps the members in their folders below /home/user, unlike the flat names
    // of the first, and the script without its password is taken from the tmp folder.
    back_Up('2');
    const std::string copy = only_File();
    EXPECT_EQ(0u, copy.find(KEY + "CF_20"));
    EXPECT_TRUE(ends_with(copy.c_str(), ".tar.bz2"));
    EXPECT_EQ(harmless, member(copy, "kelvarn/tmp/mount_net"));
    EXPECT_EQ("ifconfig eth0 up\n", member(copy, "save/config/ins_net"));
    EXPECT_EQ(read_File(WORK_DIR "rib.dez"), member(copy, "save/work/rib.dez"));

    keys_Typed = {'1', KEY_ICON_MAIN};
    EXPECT_EQ(KEY_ICON_MAIN, hmi_Save_Load_Config(0));
}

// The copy without the password cannot be written: the operator is told, and there is no archive on the key, with or
// without the password.
TEST_F(Screens, ABackupWithoutRoomForANetworkScriptFails) {
    insert_Key();
    std::filesystem::create_directories("/home/user/save/exe");
    // The script is twice as large as the room given below, so its copy already fails, before any
    // archive can be made.
    write_File("/home/user/save/exe/mount_net", "password=secret\n" + std::string(2000000, '#'));
    for (const u16 kind : {'1', '2'}) {
        const FullDisk full(1000000);
        back_Up(kind, {KEY_OK, KEY_NONE});
        EXPECT_EQ(1u, keys_Typed.size()) << "the operator was not asked to confirm";
        EXPECT_TRUE(list_Files(KEY.c_str()).empty());
    }
}

// The operator is told, and no incomplete archive is left on the key.
TEST_F(Screens, AKeyPulledDuringTheBackupGetsNoArchive) {
    insert_Key();
    keys_Typed = {'2', KEY_OK, KEY_NONE};
    // The writer reports success although the key is gone, so save_on_Device has to notice the
    // loss by itself.
    save_on_Device("", "config_1.tar.gz", [](const std::string& archive) {
        write_File(archive, "the first half");
        sim_Panel("usb out");
        return 0;
    });
    EXPECT_EQ(1u, keys_Typed.size()) << "the operator was not asked to confirm";
    insert_Key();
    // The data was written under a provisional name, and without the key it never got the final
    // one.
    EXPECT_TRUE(ends_with(only_File().c_str(), ".part"));
}

// Restore on another machine. Damaged archives, or archives without a configuration, change nothing.
TEST_F(Screens, BackupRestoresAMachine) {
    insert_Key();
    Adapt.Param.Edge = 77;
    update_Adaptation_Config();
    back_Up('1');
    const std::string archive = only_File();
    // Both names sort ahead of the real backup, so each restore below meets the next file once the
    // one before is removed: first a damaged archive, then one that unpacks but holds a
    // configuration cut off at 9000 characters.
    write_File(KEY + "config_0.tar.gz", "damaged");
    write_File("/tmp/config.txt", read_File(CONFIG_FILE).substr(0, 9000));
    ASSERT_EQ(0, run_Program({"tar", "-czf", KEY + "config_1.tar.gz", "config.txt"}, "/tmp"));
    // 55 is the machine's present setting, which the failed restores must keep, and 77 the one in
    // the backup.
    Adapt.Param.Edge = 55;
    update_Adaptation_Config();
    update_ConfigFile();

    const std::string before = read_File(CONFIG_FILE);
    Screen.Conf_Unlocked = 1;
    const auto restore = [](std::deque<u16> answers) {
        // The keys change to restoring, choose the key as the device and take the first file. The
        // queue must be empty afterwards, so the number of answers also checks how many questions
        // came.
        keys_Typed = {KEY_F2, '2', KEY_ENTER}; // the first file
        keys_Typed.insert(keys_Typed.end(), answers.begin(), answers.end());
        hmi_Save_Load_Config(0);
        EXPECT_TRUE(keys_Typed.empty());
    };
    // The damaged archive takes one confirmation, the incomplete configuration two. The real
    // backup is declined with KEY_ESC, so it changes nothing either.
    restore({KEY_OK});
    remove((KEY + "config_0.tar.gz").c_str());
    restore({KEY_OK, KEY_OK});
    remove((KEY + "config_1.tar.gz").c_str());
    restore({KEY_ESC});
    EXPECT_TRUE(before == read_File(CONFIG_FILE));
    EXPECT_EQ(1, McState.Run);

    const std::string saved = member(archive, "config.txt");
    restore({KEY_OK, KEY_OK});
    EXPECT_EQ(0, McState.Run) << "it begins anew with them";
    EXPECT_TRUE(before == read_File(CONFIG_FILE ".kept")) << "and with these, should it not";
    // The running program still has the old settings in memory. What it writes on its way out must
    // not replace the restored file, which is compared with the backup's own copy right after.
    McState.Stat_CarMove = 5000 * 3600; // of the machine that gets them
    update_Statistics_ConfigFile();     // the last that it writes
    update_ConfigFile();
    EXPECT_TRUE(saved == read_File(CONFIG_FILE));
    // Reading the settings again from the file brings 77 back in place of 55.
    init_Adapt_Config();
    EXPECT_EQ(77, Adapt.Param.Edge);
}
