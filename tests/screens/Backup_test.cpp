// The backup that the operator takes along on a key.
#include "Process.h"
#include "common/Fixture.h"
#include "screens/Fixture.h"
#include "screens/service/Service.h"
#include <csignal>
#include <sys/resource.h>
#include <sys/stat.h>

static const std::string KEY = "/media/sda1/";

static std::string member(const std::string& archive, const std::string& name) {
    std::string text;
    EXPECT_EQ(0, run_Program({"tar", "-xOf", archive, name}, nullptr, &text)) << name;
    return text;
}
static std::string only_File() {
    EXPECT_EQ(1u, list_Files(KEY.c_str()).size());
    return KEY + list_Files(KEY.c_str()).at(0);
}
static u16 back_Up(u16 line, std::deque<u16> then = {}) {
    keys_Typed = {line, '2'}; // the second device is the key
    keys_Typed.insert(keys_Typed.end(), then.begin(), then.end());
    return hmi_Save_Load_Config(0);
}

TEST_F(Screens, BackupOnAKey) {
    write_File("/proc/scsi/usb-storage", "");
    write_File("/proc/partitions", "   8  0  1000 sda\n   8  1  1000 sda1\n");
    mkdir(KEY.c_str(), 0777);
    Check_USBMount();
    std::filesystem::create_directories("/home/user/save/exe");
    const std::string script = "#!/bin/sh\nmount -o user=k,Password=secret,rw //a/b\npass the rest\n";
    write_File("/home/user/save/exe/mount_net", script);
    load("jersey.dez");
    snprintf(Mc.McType, sizeof Mc.McType, "$(id)");
    Mc.SN = 123;

    EXPECT_EQ(KEY_ESC, back_Up('1'));
    const std::string archive = only_File();
    EXPECT_EQ(0u, archive.find(KEY + "config_$(id)12-SN00123_20")) << archive;
    EXPECT_TRUE(ends_with(archive.c_str(), ".tar.gz"));
    EXPECT_EQ(read_File(CONFIG_FILE), member(archive, "config.txt"));
    EXPECT_EQ(read_File(WORK_DIR "jersey.pms"), member(archive, "jersey.pms"));
    EXPECT_EQ("#!/bin/sh\nmount -o user=k,Password=\npass the rest\n", member(archive, "mount_net"));
    EXPECT_EQ(script, read_File("/home/user/save/exe/mount_net"));
    EXPECT_FALSE(member(archive, "meminfo").empty());
    EXPECT_FALSE(FileExists("/home/user/save/log/meminfo"));
    EXPECT_TRUE(list_Files("/home/user/kelvarn/tmp").empty());
    EXPECT_EQ(0, ctrl_mount(USB_KEY));

    // A full key: he is told, and the one he has stays.
    const std::string before = read_File(archive);
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    rlimit full = {before.size() / 2, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    back_Up('1', {KEY_OK, KEY_NONE});
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(1u, keys_Typed.size()) << "nobody asked for his OK";
    EXPECT_TRUE(before == read_File(only_File()));

    remove(archive.c_str());
    Mc.SN = 0;
    back_Up('2');
    const std::string copy = only_File();
    EXPECT_EQ(0u, copy.find(KEY + "CF_20"));
    EXPECT_TRUE(ends_with(copy.c_str(), ".tar.bz2"));
    EXPECT_EQ(script, member(copy, "save/exe/mount_net"));
    EXPECT_EQ(read_File(WORK_DIR "rib.dez"), member(copy, "save/work/rib.dez"));

    keys_Typed = {'1', KEY_ICON_MAIN};
    EXPECT_EQ(KEY_ICON_MAIN, hmi_Save_Load_Config(0));
}
