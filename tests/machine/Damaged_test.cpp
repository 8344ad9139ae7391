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

// An empty file, and a batch with half a panel.
TEST_F(Machine, Says_that_a_damaged_file_is_no_program) {
    std::filesystem::create_directory("/home/user/kelvarn/config");
    ASSERT_EQ(0, open_TextFile(1));
    std::filesystem::create_directory("/tmp/panels");
    load_Batch("pullover");
    static std::string said;
    get_Keycode = [] {
        said += Screen.Comment.Text;
        return press_Slowly();
    };
    for (const char* make :
         {": > " WORK_DIR "0.dez",
          "tar -xf " WORK_DIR "pullover.bmo && truncate -s 700 3.dez && tar -cf " WORK_DIR "0.bmo *"}) {
        SCOPED_TRACE(make);
        ASSERT_EQ(0, run_Program({"sh", "-c", make}, "/tmp/panels"));
        said.clear();
        keys_Pressed = {'1', KEY_ENTER, KEY_OK}; // the first file of the list
        hmi_Load_Knit(nullptr);
        EXPECT_NE(said.npos, said.find(comment_Text(TXT_NO_USABLE_PROGRAM))) << said;
    }
}
