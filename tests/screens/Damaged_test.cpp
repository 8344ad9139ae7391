// Randomly damaged programs, batches, texts and pictures, as a USB key may bring them. They are opened and shown as
// in the machine, or refused; the application must not crash.
#include "common/Damage.h"
#include "common/Fixture.h"
#include "gui/utf8.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Pictures.h"
#include "program/Cursor.h"
#include "program/Load.h"
#include "program/Package.h"
#include "program/Params.h"
#include "program/Preview.h"
#include "program/Save.h"
#include "records/CmdStruct.h"
#include "records/Knitting.h"
#include "records/Package.h"
#include "screens/Fixture.h"
#include "screens/production/LastWork.h"

// The parameter is the machine: "" the room's own.
struct Damaged : Screens, testing::WithParamInterface<const char*> {
    void SetUp() override {
        setenv("MACHINE", GetParam(), 1);
        ASSERT_EQ(0, std::system("/project/simulator/furnish /"));
        Screens::SetUp();
        CmdManage.CALC_CurrentIndex = 1;
    }
    // As at a start that finds it to be the last work. The passes are looked through, and it is stored again.
    static bool open_Work(const std::string& name, const std::string& content) {
        write_File(WORK_DIR + name, content);
        close_DEZ_File(0);
        snprintf(Sample.Name, sizeof Sample.Name, "%s", name.c_str());
        update_Variables_Knit();
        remove(CRASH_MARKER);
        init_Variables_Knit();
        hmi_Display_Sample();
        if (!Sample.Name[0]) return false;
        for (i16 panel = 1; panel <= std::max<i16>(Package.Nb, 1); panel++) {
            if (Package.Batch) Reload_Panel(panel);
            get_First_Traverse();
            for (i32 pass = 0; pass < 300 && get_Next_Traverse(); pass++) Read_DEZ_Next_Stitch_Value();
        }
        save_DEZ_File();
        return true;
    }
};
INSTANTIATE_TEST_SUITE_P(, Damaged, testing::Values("", "solenoid_guides"));

TEST_P(Damaged, Programs) {
    for (const char* name : {"jersey", "stripes", "transfer"}) {
        const std::string program = read_File(WORK_DIR + std::string(name) + ".dez");
        const auto open = [](const std::string& bytes) { return open_Work("damaged.pms", bytes); };
        EXPECT_TRUE(open(program));
        open_Damaged(program, 200, open);
    }
}

// One member of the archive is damaged; the archive itself is valid.
TEST_P(Damaged, Batches) {
    const char* const folder = "/tmp/batch";
    std::filesystem::create_directory(folder);
    ASSERT_EQ(0, run_Program({"tar", "-xf", WORK_DIR "waistcoat.bmo"}, folder));
    write_File("/tmp/batch/sample1.png", "no picture");
    const auto open = [&] {
        run_Program({"tar", "-cf", "../batch.tar", "."}, folder);
        return open_Work("damaged.bma", read_File("/tmp/batch.tar"));
    };
    EXPECT_TRUE(open());
    EXPECT_NE("no picture", read_File(PACK_DIR "/sample1.png"));
    for (const std::string& name : list_Files(folder)) {
        const std::string path = folder + ("/" + name), member = read_File(path);
        open_Damaged(member, 20, [&](const std::string& bytes) {
            write_File(path, bytes);
            return open();
        });
        write_File(path, member);
    }
}

// In English only, so that most of it is read.
TEST_F(Screens, DamagedTextsDoNoHarm) {
    std::ifstream file("/project/simulator/room/home/user/save/config/texts.csv");
    std::string texts;
    for (std::string line; std::getline(file, line);)
        if (line.find(" en ") < 6 || line[0] == '[' || texts.empty()) texts += line + "\n";
    const auto open = [](const std::string& bytes) {
        close_TextFile();
        remove("/home/user/kelvarn/config/.struct-texts");
        write_File("/home/user/kelvarn/config/texts.csv", bytes);
        if (open_TextFile(1) != 0) return false;
        char line[TEXT_SIZE];
        for (i32 n = 0; n < 800; n++) {
            utf8_sprintf(line, comment_Text(n).c_str(), n, "text");
            menu_Text(n);
            function_Text(n);
            build_AlarmString(n);
        }
        return true;
    };
    EXPECT_TRUE(open(texts));
    EXPECT_GT(open_Damaged(texts, 100, open), 10);
}

// The checksums of the blocks are made valid again, as an attacker would do.
TEST_F(Screens, DamagedPicturesDoNoHarm) {
    const auto show = [](std::string bytes) {
        const auto long_At = [&](size_t pos) {
            u32 value = 0;
            for (size_t i = pos; i < pos + 4; i++) value = value << 8 | static_cast<u8>(bytes[i]);
            return size_t{value};
        };
        for (size_t pos = 8; pos + 12 <= bytes.size();) {
            const size_t end = pos + 8 + long_At(pos);
            if (end + 4 > bytes.size()) break;
            const u32 sum =
                check_Sum(reinterpret_cast<const u8*>(&bytes[pos + 4]), static_cast<u32>(end - pos - 4));
            for (size_t i = 0; i < 4; i++) bytes[end + i] = static_cast<char>(sum >> (24 - 8 * i));
            pos = end + 4;
        }
        if (!is_Picture_Sound(reinterpret_cast<const u8*>(bytes.data()), static_cast<i32>(bytes.size())))
            return false;
        write_File(PREVIEW_FILE, bytes);
        hmi_Display_Sample();
        return true;
    };
    load("jersey.dez");
    const std::string picture = read_File(PREVIEW_FILE);
    EXPECT_TRUE(show(picture));
    open_Damaged(picture, 1000, show);
}
