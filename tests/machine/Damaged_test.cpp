// Damaged programs that can still be loaded are knitted. They may end in an alarm, a refusal or a strange piece, but
// must not crash the application.
#include "Process.h"
#include "common/Damage.h"
#include "machine/Machine_Fixture.h"
#include "program/MDP.h"
#include "program/Save.h"

static void end_Run() {
    ctrl_Run_Stop();
    ctrl_Run_Stop();
}

TEST_F(Machine, KnitsDamagedPrograms) {
    may_Notice = ":";
    sim_Panel("operator on");
    const auto knit_Damaged = [](const std::string& program) {
        close_DEZ_File(0);
        write_File(WORK_DIR "damaged.pms", program);
        snprintf(Sample.Data[0].Name, sizeof Sample.Data[0].Name, "damaged");
        snprintf(Sample.Name, sizeof Sample.Name, "damaged.pms");
        if (verify_DEZ_Header(WORK_DIR "damaged.pms") != 1 || open_DEZ_File() != 0 || ModDefParams.Nb == 0)
            return false;
        Work.Pieces_ToDo = 1;
        Work.Pieces_Done = 0;
        u16 slot = 0;
        if (work_Run_Knit_Start(RUN_KNIT, &slot) != KEY_NONE) return false;
        if (!wait(is_Idle, 120)) end_Run();
        EXPECT_TRUE(wait(is_Idle, 120)) << "the run does not end";
        return true;
    };
    i32 knitted = 0;
    for (const char* name : {"jersey", "stripes", "intarsia"})
        knitted += open_Damaged(read_File(WORK_DIR + std::string(name) + ".dez"), 20, knit_Damaged);
    EXPECT_GT(knitted, 0);
}

// The loaded program or batch is closed while the new file is read, and opened again when that turns out damaged.
TEST_F(Machine, Knits_the_loaded_program_after_another_was_refused) {
    may_Notice = KNITTED_OFF;
    cp("/project/tests/program/refused/damaged_section_14.dez",
       WORK_DIR "0.dez"); // the first file of the list
    for (const bool batch : {false, true}) {
        batch ? load_Batch("pullover") : load("jersey");
        const std::string loaded = Sample.Name;
        keys_Pressed = {'1', KEY_ENTER, KEY_OK};
        const auto usual = get_Keycode.exchange(press_Slowly);
        hmi_Load_Knit(nullptr);
        get_Keycode = usual;
        EXPECT_EQ(loaded, Sample.Name);
        knit_Loaded(1);
        ASSERT_TRUE(wait(is_Idle, 4000));
        EXPECT_EQ(1, Work.Pieces_Done);
        close_DEZ_File(0);
    }
}

// Whatever is wrong with it, the loaded batch stays.
TEST_F(Machine, Says_why_a_file_is_refused) {
    std::filesystem::create_directory("/home/user/kelvarn/config");
    ASSERT_EQ(0, open_TextFile(1));
    load_Batch("pullover");
    static std::string said;
    get_Keycode = [] {
        if (Screen.Comment.Pending) said = Screen.Comment.Text;
        return press_Slowly();
    };
    const struct {
        const char* make; // the file, in a folder with the members of a batch
        i32 comment;
    } cases[] = {
        {": > $0.dez", TXT_NO_USABLE_PROGRAM},
        {"head -c 700 1.dez > $0.dez", TXT_NO_USABLE_PROGRAM},
        {"cp /project/tests/program/refused/gauge_14.dez $0.dez", TXT_PROGRAM_OF_OTHER_MACHINE},
        {"truncate -s 5G $0.dez", TXT_COPYING_FAILED},
        {"truncate -s 700 3.dez; tar -cf $0.bmo *", TXT_NO_USABLE_PROGRAM},
        {"sed -i /^file/d def.txt; tar -cf $0.bmo *", TXT_NO_USABLE_PROGRAM},
        {"tar -cPf $0.bmo * $PWD/1.dez", TXT_NO_USABLE_PROGRAM},
    };
    for (const auto& [make, comment] : cases) {
        SCOPED_TRACE(make);
        const std::string unpack =
            "rm -rf /tmp/batch $0.*; mkdir /tmp/batch; cd /tmp/batch; tar -xf " WORK_DIR "pullover.bmo; ";
        ASSERT_EQ(0, run_Program({"sh", "-c", unpack + make, WORK_DIR "0"}));
        said.clear();
        keys_Pressed = {'1', KEY_ENTER, KEY_OK}; // the first file of the list
        hmi_Load_Knit(nullptr);
        EXPECT_EQ(0u, said.find(comment_Text(comment))) << said;
        EXPECT_STREQ("pullover.bma", Sample.Name);
        EXPECT_EQ(3, Package.Nb);
    }
}
