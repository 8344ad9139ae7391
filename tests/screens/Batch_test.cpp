// Batches are loaded, counted and stored; broken ones are refused.
#include "Process.h"
#include "common/Fixture.h"
#include "hmi/HMI_Menu.h"
#include "hmi/Questions.h"
#include "program/BatchText.h"
#include "program/Cursor.h"
#include "program/Order.h"
#include "program/Package.h"
#include "program/Save.h"
#include "program/TransitionSettings.h"
#include "records/Adapt.h"
#include "records/Package.h"
#include "records/Trouble.h"
#include "records/YarnGuides.h"
#include "screens/Fixture.h"
#include "screens/production/LastWork.h"

// Reloads one panel and counts its passes. The first pass is counted before the loop, which then
// adds one for each step that succeeds, so 44 passes take 43 steps. The panel stays the loaded one
// afterwards; nothing here goes back to the panel before it.
static i32 count_Passes(i32 panel) {
    EXPECT_EQ(1, Reload_Panel(panel));
    i32 passes = 1;
    for (get_First_Traverse(); get_Next_Traverse();) passes++;
    return passes;
}

// Its parts are 40, 50 and 30 rows long, each by a parameter of its own; 4 rows of edge come before.
static void expect_Pullover() {
    // An ASSERT in a helper like this leaves only the helper; the test that called it goes on.
    ASSERT_EQ(3, Package.Nb);
    // 40 + 4, 50 + 4 and 30 + 4. The checks further down see what the reload of panel 3, the last
    // one, has left.
    EXPECT_EQ(44, count_Passes(1));
    EXPECT_EQ(54, count_Passes(2));
    EXPECT_EQ(34, count_Passes(3));
    EXPECT_STREQ("Sleeve", Package.Panel[3].ModName);
    EXPECT_EQ(2, Package.Panel[3].Counter);
    EXPECT_EQ(6, Sample.Data[2].Dir11_Max); // rows that its steps name
    EXPECT_EQ(9, ModDefParams.Nb);
    EXPECT_EQ(7, Package.Panel[2].DefParams[6]);
}

// Follows one batch through three openings: from the .bmo, from the .bma that the save writes, and
// by the start of the machine itself. What is changed after the first opening must be found again
// after the other two.
TEST_F(Screens, BatchIsLoadedAndComesBack) {
    load("jersey.dez");
    load("pullover.bmo", {KEY_ESC});
    // Loading a .bmo renames the work to .bma. The save below goes by this name, and it is the one
    // that is loaded later.
    EXPECT_STREQ("pullover.bma", Sample.Name);
    expect_Pullover();
    Package.Panel[3].Done = 7;
    // The front is needed once in each garment, so one finished piece completes it and the next
    // loading begins with panel 2.
    Package.Panel[1].Current = 1;
    // This value makes the third panel longer: it had 34 passes in expect_Pullover and must have
    // 44 after each later opening.
    ModDefParams.Param[8].Value = 20;
    ModDefParams.Modified = 1;
    Adapt.Param.Stitch_Jersey = 333;
    Adapt.Param.YGs[0] = 4;
    EXPECT_EQ(0, save_DEZ_File());
    close_DEZ_File(0);

    // Cleared in memory, so that 333 and 4 can only come back out of the stored batch.
    Adapt.Param.Stitch_Jersey = 0;
    Adapt.Param.YGs[0] = 0;
    load("pullover.bma", {KEY_ESC});
    ASSERT_EQ(3, Package.Nb);
    EXPECT_EQ(7, Package.Panel[3].Done);
    EXPECT_EQ(2, Package.Current) << "the front is there already";
    EXPECT_EQ(44, count_Passes(3));
    EXPECT_EQ(333, Adapt.Param.Stitch_Jersey);
    EXPECT_EQ(4, Adapt.Param.YGs[0]);

    close_DEZ_File(1); // switched off, and on again
    // Without the marker the start opens the last work by itself. In the next test cut_Power
    // writes the marker, and there the counts stay 0 until the program is loaded by hand.
    remove(CRASH_MARKER);
    EXPECT_EQ(0, init_Variables_Knit());
    EXPECT_STREQ("pullover.bma", Sample.Name);
    EXPECT_EQ(2, Package.Current);
    EXPECT_EQ(7, Package.Panel[3].Done);
    EXPECT_EQ(44, count_Passes(3));
}

// A power cut in the middle of an order of five pieces, and another one before the operator has loaded the program
// again.
TEST_F(Screens, OrdersOutliveAPowerCut) {
    const auto expect_Counted = [](i32 done, i32 to_do) {
        EXPECT_EQ(done, Work.Pieces_Done);
        EXPECT_EQ(to_do, Work.Pieces_ToDo);
    };
    // Work is wiped because a real cut loses the memory. Whatever is counted after the next
    // loading must therefore come from what keep_Order has stored.
    const auto cut_Power = [] {
        close_DEZ_File(0);
        Work = T_Work();
        write_File(CRASH_MARKER, "");
        init_Variables_Knit();
    };
    for (const std::string name : {"jersey", "pullover"}) {
        SCOPED_TRACE(name);
        const bool batch = name == "pullover";
        // A program comes as .dez and goes on as .pms, a batch comes as .bmo and goes on as .bma.
        // The loading after the cuts uses the second name of each.
        load(name + (batch ? ".bmo" : ".dez"), {KEY_ESC});
        expect_Counted(0, 0);
        Work.Pieces_Done = 2;
        Work.Pieces_ToDo = 3;
        Work.Time = 600;
        if (batch) Package.Panel[1].Current = 1;
        EXPECT_EQ(0, keep_Order());
        cut_Power();
        expect_Counted(0, 0);
        // Kept again while no program is loaded and the counts are 0. This must leave the stored
        // order alone, or the loading below would find 0 and 0 instead of 2 and 3.
        EXPECT_EQ(0, keep_Order());
        cut_Power();
        load(name + (batch ? ".bma" : ".pms"), {KEY_ESC});
        expect_Counted(2, 3);
        EXPECT_EQ(600, Work.Time);
        EXPECT_EQ(batch ? 2 : 0, Package.Current);
    }
    // Numbers that no operator can order, and none at all.
    write_File(ORDER_FILE,
               "order(done=-1, todo=1000000, time=x, min=99999999999999999999, name=\"pullover.bma\")\n"
               "work(file=2, current=-30000, cycle=30000, done=-1, total=, last=-5)\n");
    cut_Power();
    load("pullover.bma", {KEY_ESC});
    // Each bad number falls back by itself: the counts of -1 and 1000000 become 0, the time that
    // is too long for an i32 stops at its maximum, and the cycle of 30000 gives way to 1, the
    // counter of panel 2.
    expect_Counted(0, 0);
    EXPECT_EQ(INT32_MAX, Work.Minimum);
    EXPECT_EQ(0, Package.Panel[2].Current);
    EXPECT_EQ(1, Package.Panel[2].Cycle);
    EXPECT_EQ(0, Package.Panel[2].Done);
}

// A batch that was saved on a key in the middle of its order: another machine begins with an order of its own.
TEST_F(Screens, OrdersStayOnTheirMachine) {
    load("pullover.bmo", {KEY_ESC});
    Work.Pieces_Done = 2;
    Work.Pieces_ToDo = 3;
    Package.Panel[1].Current = 1;
    Package.Panel[1].Done = 3;
    ASSERT_EQ(0, save_DEZ_File());
    close_DEZ_File(0);
    Work = T_Work();
    // Stands for the other machine. Done = 3 travels inside the batch, but the pieces of the order
    // and the place in the cycle do not: Package.Current is 1 here, while the first test, which
    // leaves this file alone, comes back at panel 2.
    remove(ORDER_FILE);
    load("pullover.bma", {KEY_ESC});
    EXPECT_EQ(0, Work.Pieces_ToDo);
    EXPECT_EQ(1, Package.Current);
    EXPECT_EQ(3, Package.Panel[1].Done);
}

// The pullover had four sleeves, and one front was knitted, when its order was written.
TEST_F(Screens, ABatchDesignedAnewBeginsItsCycleAnew) {
    // The file lists the counters as 1 1 4, the batch has 1 1 2. As they differ, the finished
    // front and the cycle of 4 are dropped: knitting begins at panel 1, and panel 3 takes its
    // counter of 2 as its cycle. The two finished garments still count. The name fits although a
    // .bmo is loaded, as the loading turns it into .bma.
    write_File(ORDER_FILE, "order(done=2, todo=3, name=\"pullover.bma\")\npanels( 1 1 4 )\n"
                           "work(file=1, current=1, cycle=1)\nwork(file=3, current=0, cycle=4)\n");
    load("pullover.bmo", {KEY_ESC});
    EXPECT_EQ(2, Work.Pieces_Done);
    EXPECT_EQ(1, Package.Current);
    EXPECT_EQ(2, Package.Panel[3].Cycle);
}

// The operator goes to a line and changes it, by one or to the next choice.
static void edit_Line(i32 line) {
    // These three stand in for the operator's input. The comma makes each of them return 1, for
    // something entered, after it has changed the value in place. They stay installed when
    // edit_Line returns.
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) { return ++*value, 1; };
    get_YesNo_Value_FromHMI = [](i32, u8* value) { return *value = !*value, 1; };
    get_Choice_Value_FromHMI = [](i32, i32* index, const i32*, i32 count) {
        // Goes round at the end: with three choices, index 2 is followed by 0.
        return *index = (*index + 1) % count, 1;
    };
    // Lines below 10 are reached by their digit, the others by a letter: 12 is 'C', 18 is 'I' and
    // 19 is 'J'.
    keys_Typed = {static_cast<u16>(line < 10 ? '0' + line : 'A' + line - 10)};
    hmi_Adaptation();
    // The page is opened a second time for the change, so it has to remember the line that the
    // first call went to.
    keys_Typed = {KEY_F1};
    hmi_Adaptation();
}

TEST_F(Screens, TransitionSettings) {
    // Cuts off whatever stands before the section, so that a change elsewhere in the config file
    // does not disturb the comparison.
    const auto stored = [] {
        const std::string config = read_File(CONFIG_FILE);
        return config.substr(config.find("<Adaptation>"));
    };
    // Taken before the first edit; what the edits may change in the file is put into this copy by
    // hand further down.
    std::string expected = stored();
    auto& param = Adapt.Param;
    edit_Line(6);
    EXPECT_EQ(231, param.Stitch_Adaptation);
    EXPECT_EQ(231, Adapt.Std_Params.Stitch[0].Value);
    edit_Line(19); // not there as long as there are no big transitions
    edit_Line(18);
    edit_Line(19);
    EXPECT_EQ(2, Adapt.BigAdaptOffset);
    edit_Line(12); // jersey in front, then behind
    EXPECT_EQ(1, param.With_Jersey);
    EXPECT_EQ(0, param.Jersey_Front);
    edit_Line(1);
    EXPECT_EQ(1, param.Mode);
    edit_Line(3); // only for the other mode
    EXPECT_EQ(40, param.Cycles_Interlock);
    EXPECT_EQ(0, update_ConfigFile());
    // Of the edits above only this offset may reach the config file. The old text is changed in
    // this one place and must then match completely, so a stitch value or a mode that slipped into
    // the file would show.
    const std::string none = "BigAdaptOffset=\"0\"";
    expected.replace(expected.find(none), none.size(), "BigAdaptOffset=\"2\"");
    EXPECT_EQ(expected, stored()) << "all others are the batch's";

    load("pullover.bmo", {KEY_ESC});
    ASSERT_EQ(0, param.Mode);
    EXPECT_EQ(232, param.Stitch_Adaptation) << "it brings none, and gets what the operator has set";
    edit_Line(1);
    EXPECT_EQ(0, param.Mode) << "the batch was made for it";
    // The loaded batch has brought mode 0 back, so the line that was refused above is open now and
    // 40 becomes 41. With Comb_Panel set, the same keys must change nothing again.
    edit_Line(3);
    EXPECT_EQ(41, param.Cycles_Interlock);
    Adapt.Comb_Panel = 1; // without transitions
    edit_Line(3);
    EXPECT_EQ(41, param.Cycles_Interlock);
    param.Mode = 1;
    // Static, because the lambda below captures nothing and could not reach a local variable
    // otherwise.
    static std::string shown;
    // Copies the first line of the menu before each key is handed out. The text that was on
    // display last is thus still there to compare when the page has closed.
    get_Keycode = [] {
        if (!menu_gen.Menu.Text.empty()) shown = menu_gen.Menu.Text[0].data();
        return type_Patiently();
    };
    edit_Line(1);
    EXPECT_EQ(" 1) Transition : With comb", shown);
    load("waistcoat.bmo", {KEY_ESC});
    EXPECT_EQ(40, param.Cycles_Interlock) << "the pullover has taken its settings along";
    EXPECT_EQ(232, param.Stitch_Adaptation);

    // What the file holds may have been written by hand.
    param.Nb_Systems = 9;
    param.YGs[0] = 0;
    param.YGs[1] = 99;
    param.YGs[2] = 3;
    param.Edge = 77;
    EXPECT_EQ(0, update_Adaptation_Config());
    EXPECT_EQ(0, init_Adapt_Config());
    // After the way through the file, 9 systems have become 3, guide 0 has become 1 and guide 99
    // has become 3. The third entry is emptied, although 3 alone would be a valid guide, and the
    // edge of 77 passes unchanged.
    EXPECT_EQ(3, param.Nb_Systems);
    EXPECT_EQ(1, param.YGs[0]);
    EXPECT_EQ(3, param.YGs[1]) << "systems follow each other";
    EXPECT_EQ(0, param.YGs[2]);
    EXPECT_EQ(77, param.Edge);
    // One weaving guide is enough: mode 1, set on the next line, must go back to 0 at loading.
    YG[5].Type = GUIDE_WEAVING;
    param.Mode = 1;
    EXPECT_EQ(1, load_Adaptation_Config());
    EXPECT_EQ(0, param.Mode) << "with weaving guides there is only one";
}

// The machine gets other yarn guides, sinkers or another comb.
TEST_F(Screens, WhatNoLongerFitsIsClosed) {
    for (const char* name : {"jersey.dez", "pullover.bmo"}) {
        load(name, {KEY_ESC});
        // If the loading had failed, the empty name expected below would prove nothing.
        ASSERT_STRNE("", Sample.Name);
        close_Unfit_Program(false);
        EXPECT_STREQ("", Sample.Name) << name;
        EXPECT_FALSE(Package.Batch);
    }
}

// ---- What is broken: the members of an unpacked pullover are changed, and packed again.

static const std::string MEMBERS = "/tmp/members";
// The options must end in f, since the archive's name follows them directly. The shell is there to
// expand the star, and the two dashes end the options, so a member whose name begins with dashes
// is still packed as a file. S stores holes as holes, which keeps the archive with the 1 GB member
// small.
static void pack(const std::string& options = "-Scf") {
    const std::string all = "tar " + options + " " WORK_DIR "changed.bmo -- *";
    ASSERT_EQ(0, run_Program({"sh", "-c", all}, MEMBERS.c_str()));
}
// Starts from an empty folder, so nothing that an earlier case has broken or added is left.
static void unpack(const std::string& archive) {
    remove_Tree(MEMBERS.c_str());
    std::filesystem::create_directory(MEMBERS);
    ASSERT_EQ(0, run_Program({"tar", "-xf", WORK_DIR + archive}, MEMBERS.c_str()));
}
// Replaces the first occurrence only; repeated calls with the same text therefore move on from
// panel to panel. The text must be there, or the case would try an unbroken batch.
static void replace_in_Def(const std::string& from, const std::string& to) {
    std::string text = read_File(MEMBERS + "/def.txt");
    const size_t at = text.find(from);
    ASSERT_NE(text.npos, at) << from;
    write_File(MEMBERS + "/def.txt", text.replace(at, from.size(), to));
}

TEST_F(Screens, A_broken_batch_leaves_the_loaded_one_as_it_was) {
    const struct {
        const char* What;
        std::function<void()> Break;
    } cases[] = {
        {"no description", [] { remove((MEMBERS + "/def.txt").c_str()); }},
        {"no common program", [] { remove((MEMBERS + "/common.dez").c_str()); }},
        {"a panel is missing", [] { remove((MEMBERS + "/2.dez").c_str()); }},
        {"no panels", [] { replace_in_Def("file(", "End ("); }},
        {"eleven panels",
         [] {
             // Eight lines are put before the three that are there, which makes eleven.
             std::string lines;
             for (i32 i = 0; i < 8; i++) lines += "file( file=1 )\n";
             replace_in_Def("file(", lines + "file(");
         }},
        {"a link instead of a file",
         [] {
             // The link leads to a file that exists, so it is not refused merely for pointing
             // nowhere.
             remove((MEMBERS + "/3.dez").c_str());
             std::filesystem::create_symlink(CONFIG_FILE, MEMBERS + "/3.pms");
         }},
        {"a file of 1 GB", [] { std::filesystem::resize_file(MEMBERS + "/3.dez", 1000000000); }},
        {"a folder", [] { std::filesystem::create_directory(MEMBERS + "/more"); }},
        {"panel 0",
         [] {
             replace_in_Def("file=3", "file=0");
             remove((MEMBERS + "/3.dez").c_str());
         }},
        {"panel 4000",
         [] {
             // The member 4000.dez is supplied and 3.dez is taken away, so no panel is missing and
             // none is left over.
             replace_in_Def("file=3", "file=4000");
             write_File(MEMBERS + "/4000.dez", "x");
             remove((MEMBERS + "/3.dez").c_str());
         }},
        {"a panel is no program", [] { write_File(MEMBERS + "/3.dez", "nothing"); }},
        {"a panel is for another machine",
         [] { cp("/project/tests/program/refused/gauge_14.dez", (MEMBERS + "/3.dez").c_str()); }},
        {"nothing to knit",
         [] {
             // The first call turns the counter of panel 1 into 0, so the second one finds that of
             // panel 2, and the third takes the 2 of the sleeves.
             for (const char* count : {"counter=1", "counter=1", "counter=2"})
                 replace_in_Def(count, "counter=0");
         }},
    };
    const std::string settings = read_File(CONFIG_FILE);
    load("pullover.bmo", {KEY_ESC});
    // A number that pullover.bmo does not bring along; finding it after each case shows that the
    // batch in memory was not replaced.
    Package.Panel[1].Done = 5;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        unpack("pullover.bmo");
        c.Break();
        pack();
        // KEY_OK answers the message about the refusal, and KEY_NONE has to be left over. Two keys
        // left would mean that the batch was refused without a word.
        load("changed.bmo", {KEY_OK, KEY_NONE});
        EXPECT_EQ(1u, keys_Typed.size()) << "nobody asked for his OK";
        EXPECT_STREQ("pullover.bma", Sample.Name);
        EXPECT_EQ(5, Package.Panel[1].Done);
        // Goes through the three panels again, so their programs must still be readable and not
        // just the records in memory.
        expect_Pullover();
        EXPECT_FALSE(FileExists(PACK_TEST_DIR));
        EXPECT_FALSE(FileExists(WORK_DIR "changed.bma"));
    }
}

// An archive that was cut off while somebody copied it.
TEST_F(Screens, HalfABatchIsNone) {
    // Cuts the archive at eight places, from an empty file up to its first 10000 bytes, and a
    // zipped one from nothing to seven eighths. Each piece must give 0.
    const std::string whole = read_File(WORK_DIR "pullover.bmo");
    for (const bool zipped : {false, true})
        for (size_t part = 0; part < 8; part++) {
            write_File(WORK_DIR "half.bmo", whole.substr(0, 10000 * part / 7));
            if (zipped) {
                write_File(WORK_DIR "half.bmo", whole);
                // gzip puts half.bmo.z in the place of half.bmo. The cut piece is written under
                // the old name again, and the .z is removed because gzip would not write over it
                // in the next round.
                ASSERT_EQ(0, run_Program({"gzip", "-S", ".z", WORK_DIR "half.bmo"}));
                const std::string packed = read_File(WORK_DIR "half.bmo.z");
                write_File(WORK_DIR "half.bmo", packed.substr(0, packed.size() * part / 8));
                remove(WORK_DIR "half.bmo.z");
            }
            EXPECT_EQ(0, ctrl_PACK_File(WORK_DIR "half.bmo")) << part << (zipped ? " zipped" : "");
        }
    write_File(WORK_DIR "whole.bmo", whole);
    // The counterpart to the loop: a whole batch is accepted when zipped, so the pieces are not
    // refused just for being zipped.
    ASSERT_EQ(0, run_Program({"sh", "-c", "gzip < " WORK_DIR "whole.bmo > " WORK_DIR "zipped.bmo"}));
    EXPECT_EQ(2, ctrl_PACK_File(WORK_DIR "zipped.bmo"));
}

// However full the disk is, the stored batch stays whole: the old one, or the new one.
TEST_F(Screens, FullDiskLosesNoBatch) {
    unpack("pullover.bmo");
    write_File(MEMBERS + "/--checkpoint=1", "a name that tar would take for an option");
    write_File(MEMBERS + "/--checkpoint-action=exec=touch ..%owned", "");
    pack();
    load("changed.bmo", {KEY_ESC});
    ASSERT_STREQ("changed.bma", Sample.Name);
    Package.Panel[1].Done = 1;
    ASSERT_EQ(0, save_DEZ_File());
    EXPECT_FALSE(FileExists(WORK_DIR "owned"));

    // Looks into the archive on the disk with tar and not through the application, whose memory
    // holds the new number even when a save has failed.
    const auto stored = [] {
        std::string text;
        EXPECT_EQ(0, run_Program({"tar", "-xOf", WORK_DIR "changed.bma", "work.txt"}, nullptr, &text));
        i32 done = -1;
        get_def_int_param(text.c_str(), "done=", &done);
        return done;
    };
    i32 failures = 0, saves = 0;
    // Twenty saves with 0 to 28500 bytes of room. Done is room + 2, so each round stores a number
    // that no round before it had: 2, 1502, 3002 and so on.
    for (rlim_t room = 0; room < 30000; room += 1500) {
        const i32 before = stored();
        Package.Panel[1].Done = static_cast<i32>(room) + 2;
        keys_Typed = {KEY_OK};
        i32 status;
        {
            // The disk is full for the save alone; the block ends before stored() reads the
            // archive.
            const FullDisk full(room);
            status = save_DEZ_File();
        }
        // A save that reports a failure must have left the number from before, one that reports 0
        // must have stored the new one.
        EXPECT_EQ(status ? before : +Package.Panel[1].Done, stored()) << room;
        (status ? failures : saves)++;
    }
    // Both outcomes must occur several times, or the steps of room would have missed the point
    // where the disk becomes large enough.
    EXPECT_GT(failures, 3);
    EXPECT_GT(saves, 3);
}

// The machine is switched off during a generated press-on. Changes of the operator's program are stored all the same.
static void go_Off_In_Generated() {
    // Changes a parameter of the operator's program, then makes a panel behind the last one the
    // current one and marks it as generated. exit_Variables has to store the change although the
    // program it belongs to is not the current one.
    ModDefParams.Param[0].Value = 444;
    ModDefParams.Modified = 1;
    Sample.Current = static_cast<i16>(Package.Nb + 1);
    Package.Synth_Panel = 1;
    McState.Run = 0;
    exit_Variables();
}
TEST_F(Screens, ProgramIsStoredWhenAPressOnGoesOff) {
    load("jersey.dez");
    const std::string before = read_File(WORK_DIR "jersey.pms");
    go_Off_In_Generated();
    EXPECT_FALSE(before == read_File(WORK_DIR "jersey.pms"));
}
TEST_F(Screens, BatchIsStoredWhenAPressOnGoesOff) {
    use_SmallTar();
    load("pullover.bmo", {KEY_ESC});
    // Saved once beforehand, so that there is a .bma to compare with. Only common.pms is compared;
    // a change in another member would not count as the parameter being stored.
    ASSERT_EQ(0, save_DEZ_File());
    const auto common = [] {
        std::string text;
        EXPECT_EQ(0, run_Program({"tar", "-xOf", WORK_DIR "pullover.bma", "common.pms"}, nullptr, &text));
        return text;
    };
    const std::string before = common();
    go_Off_In_Generated();
    EXPECT_FALSE(before == common());
}
