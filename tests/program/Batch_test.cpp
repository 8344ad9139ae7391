// Batches without a running machine: order of the panels, numbers of the parameters, description text.
#include "Fixture.h"
#include "common/Fixture.h"
#include "program/BatchText.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "records/Adapt.h"
#include <algorithm>
#include <filesystem>

// Panels are numbered from 1. The tests plan them with set_Counters and then let knit stand in for
// the machine, changing the plan between two calls as an operator would.
struct Batch : Program {
    void SetUp() override {
        Program::SetUp();
        Package.Batch = 1;
        std::filesystem::create_directories(PACK_DIR);
    }
    static void set_Counters(const std::vector<i32>& counters) {
        Package.Nb = i16(counters.size());
        // Counter is what a new cycle asks for; Cycle, which the tests change, holds for the
        // running cycle alone. counters[0] belongs to panel 1.
        for (size_t i = 0; i < counters.size(); i++) Package.Panel[i + 1].Counter = i16(counters[i]);
        Reset_Batch_Counters();
        Package.Current = 1;
        choose_Next_Panel();
    }
    // Counts this many panels as knitted. Returns their numbers, with a "|" after each cycle.
    static std::string knit(i32 panels) {
        std::string order;
        while (panels--) {
            order += std::to_string(Package.Current);
            // The number is noted before counting, because choose_Next_Panel may move Current on.
            // It returns nonzero when the piece just counted has completed the cycle.
            Package.Panel[Package.Current].Current++;
            if (choose_Next_Panel()) order += '|';
            EXPECT_EQ(Package.Current, Sample.Current);
        }
        return order;
    }
};

TEST_F(Batch, PanelsAreKnittedInTheirOrder) {
    set_Counters({2, 0, 1});
    // With {2, 0, 1} a cycle is 1, 1, 3. The seventh panel opens the third cycle, so the next
    // change meets a cycle in progress.
    EXPECT_EQ("113|113|1", knit(7));
    Package.Panel[3].Cycle = 3; // asked for by the operator, for this cycle
    // Panel 1 still owes one piece, then panel 3 comes three times. The cycle after that falls
    // back on Counter and knits panel 3 once.
    EXPECT_EQ("1333|113|", knit(7));
    Package.Panel[1].Cycle = 0;
    // Panel 1 had already been chosen, so the choice must be made again once its Cycle is 0.
    choose_Next_Panel();
    EXPECT_EQ("3|113|", knit(4));
    EXPECT_EQ("11", knit(2));
    Package.Panel[1].Cycle = 3; // one piece was spoiled, noticed when the next panel had begun
    // Panel 3 is current and gets finished first; panel 1 then makes up its third piece before the
    // cycle closes.
    EXPECT_EQ("31|113|", knit(5));
    for (i32 i = 1; i <= 3; i++) Package.Panel[i].Cycle = 0; // the operator removes all panels
    // Nothing is left in this cycle, so the choice opens a new one, filled from Counter.
    choose_Next_Panel();
    EXPECT_EQ("113|", knit(3));

    set_Counters({1, 0});
    Package.Current = 2;
    Package.Panel[1].Cycle = 0;
    choose_Next_Panel();
    EXPECT_EQ("1|1|", knit(2));

    knit(1);
    EXPECT_EQ(0, find_Panel_To_Execute(5));
    EXPECT_EQ(1, Package.Current);
    Package.Panel[1].Current = 1;
    EXPECT_EQ(-1, find_Panel_To_Execute(5)) << "a start in the middle begins no new cycle";
    EXPECT_EQ(1, Package.Panel[1].Current);
    // The answer is still -1, but the counts are put back, which is why the same call finds panel
    // 1 on the next line.
    EXPECT_EQ(-1, find_Panel_To_Execute(0)) << "but this one does";
    EXPECT_EQ(0, find_Panel_To_Execute(0));
}

// One panel is knitted. The operator sets the cycles to do to 0, and then leaves the other panel out.
TEST_F(Batch, NothingIsLeftToDoBelowZero) {
    set_Counters({1, 1});
    knit(1);
    Work.Pieces_ToDo = 0;
    Package.Panel[2].Cycle = 0;
    // Panel 1 is done, so leaving out panel 2 completes the cycle: one more piece is done, while
    // the number to do stays at 0 instead of becoming -1.
    choose_Panel_Left();
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(0, Work.Pieces_ToDo);
}

// Whatever the steps of a delivered panel refer to gets the number of the batch; plain numbers stay.
TEST_F(Batch, PanelsTakeOverTheCommonNumbers) {
    // A value of 35536 - n refers to parameter n. OWN is 35530, entry 6 of the panel; COMMON is
    // 35534, entry 2 of the batch; UNKNOWN is 35531, entry 5, which has no counterpart in the
    // batch.
    constexpr i32 OWN = 35536 - 6, COMMON = 35536 - 2, UNKNOWN = 35536 - 5;
    init_Adaptation_Struct();
    PassType pass;
    NullPass(&pass, 0);
    pass.Speed = pass.TakeDown = pass.RackCorr = OWN;
    pass.Racking = 100;
    pass.S[1].Stitch_F = UNKNOWN;
    pass.S[2].Stitch_F = 30003;
    pass.S[2].Stitch_B = OWN;
    CodeSelection(1, 1, 1, 10, 0);
    pass.S[1].Sel_KN_F = pass.S[2].Sel_KN_F = pass.S[2].Sel_KN_B = 1;
    // Which argument is a reference depends on the directive, and for DIR_COMB_TORQUE also on its
    // first argument: with 4 the second one is translated, with 3 it is a plain number.
    // DIR_TENSION has its last argument translated and its second left alone.
    const i32 dirs[][5] = {
        {DIR_DYNAMIC_STITCH, 1, 2, 3, OWN}, {DIR_COMB_TORQUE, 4, OWN, 0, 0}, {DIR_COMB_TORQUE, 3, OWN, 0, 0},
        {DIR_TENSION_RAMP, 1, OWN, 0, 0},   {DIR_ROW, 77, 0, 1, 10},         {DIR_TENSION, 1, OWN, 0, OWN}};
    for (const auto& d : dirs) SetDir_WO_Check(&pass, d[0], d[1], d[2], d[3], d[4]);
    CodePass(&pass, 1);
    CodeCycle(OWN, 2, 1);
    code_Step(2, 1, OWN);

    delete[] ModDefParams.Param;
    Package.Synth_Panel = 1; // only looked at first
    ASSERT_EQ(0, build_and_Load());
    Package.Synth_Panel = 0;
    ModDefParams.Nb = 9;
    ModDefParams.Param = new T_ModDefParam[9];
    Package.Batch = Package.Current = 1;
    u16*& map = Package.Panel[1].DefParams;
    map = new u16[9];
    std::fill_n(map, 9, u16{65535});
    // The index is the panel's entry, the content the batch's: 35530 turns into 35534. Entries
    // left at 65535 have no counterpart, so references to them stay as they are.
    map[6] = 2;
    update_CommonParams();

    const auto& sequences = Sample.Data[0].Seq;
    std::vector<i32> triples, arguments;
    for (i32 sequence : {1, 2}) {
        T_Step step;
        // The steps begin two bytes after the position of the sequence, and the triples, a tag
        // byte and a 16-bit value, five bytes after the start of a step.
        for (i32 at = sequences.Pos[sequence] + 2; read_Step(at, &step) == 1; at = step.Next) {
            i32 pos = step.Pos + 5;
            u8 tag;
            for (u16 value; next_Triple(step, &pos, &tag, &value);)
                if (value > 30000) triples.push_back(value);
            for (i32 i = 0; i < step.Dir_Nb; i++)
                for (u16 value : read_Directive(step, i).Val)
                    if (value > 30000) arguments.push_back(value);
        }
    }
    std::sort(triples.begin(), triples.end());
    // The six COMMON are speed, take-down, racking correction and back stitch of the first pass,
    // the count of the cycle, and the speed in sequence 2. 30001 and 30003 are no references and
    // stay.
    EXPECT_EQ((std::vector<i32>{30001, 30003, UNKNOWN, COMMON, COMMON, COMMON, COMMON, COMMON, COMMON}),
              triples);
    // These are not sorted but stand in the order of dirs. The first OWN is the torque with 3, the
    // second the middle argument of DIR_TENSION.
    EXPECT_EQ((std::vector<i32>{COMMON, COMMON, OWN, COMMON, OWN, COMMON}), arguments);
    EXPECT_EQ(77, Sample.Data[0].Dir11_Max);
    EXPECT_EQ(1, DEZ.Modified);
}

// Archives from a USB key that would fill the storage, or leave files that cannot be removed.
TEST_F(Batch, HostileArchivesLeaveNothing) {
    const std::string folder = "/tmp/batch/", bulk = folder + "bulk";
    std::filesystem::create_directory(folder);
    ASSERT_EQ(0, run_Program({"tar", "-xf", WORK_DIR "waistcoat.bmo"}, folder.c_str()));
    const auto pack = [&](std::vector<std::string> more) {
        // A file named several times would go in as links without data; --hard-dereference stores
        // it in full each time. -S keeps the holes of bulk from being written out.
        more.insert(more.begin(), {"tar", "--hard-dereference", "-cSzf", "../hostile.bmo", "."});
        EXPECT_EQ(0, run_Program(more, folder.c_str()));
        return ctrl_PACK_File("/tmp/hostile.bmo");
    };
    EXPECT_EQ(2, pack({}));
    EXPECT_EQ(2, pack({"--owner=Jo Doe:1000", "--group=Domain Users:513"})); // packed on a PC
    write_File(bulk, "");
    std::filesystem::resize_file(bulk, 50000000); // takes no place itself
    EXPECT_EQ(2, pack({}));
    u64 total, available;
    ASSERT_EQ(0, FS_Size(WORK_DIR, &total, &available));
    // One copy more than fits: with 200000000 bytes free, 200000000 / 50000000 + 1 = 5 copies ask
    // for 250000000. The archive itself stays small.
    EXPECT_EQ(-500, pack(std::vector<std::string>(available / 50000000 + 1, "bulk")));
    EXPECT_FALSE(std::filesystem::exists(PACK_TEST_DIR));

    std::filesystem::create_directories(folder + "locked/inside");
    // The mode goes into the archive only, so the folders are unpacked without any permissions and
    // must still be cleared away.
    EXPECT_EQ(0, pack({"--mode=0"}));
    EXPECT_FALSE(std::filesystem::exists(PACK_TEST_DIR));
}

TEST(BatchText, ValuesAreReadFromALine) {
    i16 number = 7;
    u8 flag = 7;
    char text[10] = "old";
    const char* line =
        "file( File=3, jersey_stitch=5, stitch=-12x, a=70000, b=x, with=true, name=\"Slee ve\", "
        "list=[1,2], open=\"no end )";
    // Upper and lower case are not told apart: the value comes from "File=3".
    EXPECT_EQ(1, get_def_int_param(line, "file=", &number));
    EXPECT_EQ(3, number);
    // The key must begin a word, or jersey_stitch would answer with 5. Reading stops at the x
    // behind -12.
    EXPECT_EQ(1, get_def_int_param(line, "stitch=", &number));
    EXPECT_EQ(-12, number);
    EXPECT_EQ(1, get_def_int_param(line, "a=", &number));
    // The value is cut to 16 bits, not refused: 70000 becomes 4464.
    EXPECT_EQ(70000 - 65536, number);
    EXPECT_EQ(0, get_def_int_param(line, "b=", &number));
    EXPECT_EQ(0, get_def_int_param(line, "le=", &number)); // the end of another key
    EXPECT_EQ(0, get_def_bool_param(line, "a=", &flag));
    EXPECT_EQ(1, get_def_bool_param(line, "with=", &flag));
    EXPECT_EQ(1, flag);
    EXPECT_EQ(1, get_def_str_param(line, "name=", text, 8));
    EXPECT_STREQ("Slee ve", text);
    // Seven characters need eight bytes with the closing zero. A text that does not fit is not
    // shortened: the result is 0 and the buffer is emptied.
    EXPECT_EQ(0, get_def_str_param(line, "name=", text, 7));
    EXPECT_STREQ("", text);
    // Brackets delimit a text as quotes do, but remain part of it. A bare value such as that of
    // "a=" is no text.
    EXPECT_EQ(1, get_def_str_param(line, "list=", text, 10));
    EXPECT_STREQ("[1,2]", text);
    EXPECT_EQ(0, get_def_str_param(line, "open=", text, 10));
    EXPECT_EQ(0, get_def_str_param(line, "a=", text, 10));
}

// The settings of the transitions stand in the description once, where they are read.
TEST_F(Batch, DescriptionIsWrittenBack) {
    const std::string settings = write_adapt_params();
    const std::string long_Line = "title( info=\"" + std::string(300, 'x') + "\" )\n";
    // The first adaptation line before the end line is replaced in place and later ones go.
    // Without one the settings are put before the end line, or at the end of the text if there is
    // none. Of two end lines the last stays, and a line of over 300 characters comes through
    // whole.
    const struct {
        std::string Before, After;
    } cases[] = {
        {"a\nadaptation( x )\nb\nadaptation( y )\nEnd\n", "a\n" + settings + "b\nEnd\n"},
        {"a\nEnd\nadaptation( x )\n", "a\n" + settings + "\nEnd\n"},
        {"a\nend\n", "a\n" + settings + "\nend\n"},
        {"adaptation( x )\nend\nEnd\n", settings + "End\n"},
        {"a", "a\n" + settings + "\n"},
        {long_Line + "End", long_Line + settings + "\nEnd"},
    };
    for (const auto& c : cases) {
        write_File(PACK_DIR "/def.txt", c.Before);
        EXPECT_EQ(0, save_DEF_File());
        // The global read_File is meant; the one inherited from Program returns a vector of bytes.
        EXPECT_EQ(c.After, ::read_File(PACK_DIR "/def.txt")) << c.Before;
    }
    remove(PACK_DIR "/def.txt");
    EXPECT_EQ(-1, save_DEF_File());
}

TEST_F(Batch, DescriptionAsksForNoEndlessTransition) {
    write_File(PACK_DIR "/def.txt",
               "file( file=1 )\nadaptation( interlock_nbcyclelen=30000, protection_nbcyclelen=-1, "
               "jersey_edge=0 )\n");
    EXPECT_EQ(0, read_DEF_File());
    // Values outside the limits are brought to the nearest one instead of being refused: 30000 to
    // 200, -1 to 0, and the edge from 0 to 1.
    EXPECT_EQ(200, Adapt.Param.Cycles_Interlock);
    EXPECT_EQ(0, Adapt.Param.Cycles_ProtLock);
    EXPECT_EQ(1, Adapt.Param.Edge);
}

TEST_F(Batch, TransitionGuidesAreThoseOfThePanelsOnAMachineWithMoreGuides) {
    set_Guides(16, 16);
    ASSERT_EQ(0, run_Program({"tar", "-xf", WORK_DIR "pullover.bmo"}, PACK_DIR)); // made for 8 a side
    ASSERT_EQ(0, open_PACK_Files());
    // The list counts in the program's guides, YGs in the machine's. Guide 1 of the program is the
    // fifth right one here, and is written back as 1.
    EXPECT_STREQ("5R", YG[Adapt.Param.YGs[0]].Name);
    EXPECT_NE(std::string::npos, write_adapt_params().find("adaptygs=[1]"));
}

// Its numbers are those of the program, which may have fewer guides than the machine.
TEST_F(Batch, TransitionGuidesKeepTheirPlace) {
    Sample.Data[0].NbYG = 8;
    Sample.Data[0].NbYG_Right = 4;
    const auto& param = Adapt.Param;
    const auto read = [](const std::string& list) {
        write_File(PACK_DIR "/def.txt", "adaptation( adaptygs=" + list + " )\nfile( file=1 )\n");
        read_Transition_Guides();
    };
    read("[1,4]");
    EXPECT_EQ(2, param.Nb_Systems);
    EXPECT_EQ(get_yg_model_to_motor(1), param.YGs[0]);
    EXPECT_NE(1, param.YGs[0]);
    Sample.Data[2].NbYG = 16; // of a transition, which has all guides of the machine
    Sample.Data[2].NbYG_Right = 8;
    // Saving turns machine numbers into program numbers and reading turns them back, so the guides
    // must stay the same whichever slot is current.
    for (i16 slot : {0, 2, 0}) {
        Sample.Current = slot;
        save_DEF_File();
        read_Transition_Guides();
    }
    EXPECT_EQ(get_yg_model_to_motor(1), param.YGs[0]);
    EXPECT_EQ(get_yg_model_to_motor(4), param.YGs[1]);
    // An entry that cannot be used does not move the others up: guide 1 fills the first place and
    // 3 keeps the second.
    read("[0,3]");
    EXPECT_EQ(get_yg_model_to_motor(1), param.YGs[0]);
    EXPECT_EQ(get_yg_model_to_motor(3), param.YGs[1]);
    // The program has 4 right guides, so its guide 6 is on the left.
    read("[6,3]"); // a left one
    EXPECT_EQ(2, param.Nb_Systems);
    EXPECT_EQ(get_yg_model_to_motor(1), param.YGs[0]);
    // The third entry does not even fit into 32 bits. Guide 1 again takes the place of 77.
    read("[77,2,-9999999999,3,4]");
    EXPECT_EQ(3, param.Nb_Systems);
    EXPECT_EQ(get_yg_model_to_motor(1), param.YGs[0]);
    EXPECT_EQ(get_yg_model_to_motor(2), param.YGs[1]);
    EXPECT_EQ(get_yg_model_to_motor(3), param.YGs[2]);
    const i32 weaver = get_yg_model_to_motor(1), partner = get_yg_model_to_motor(3);
    YG[weaver].Type = GUIDE_WEAVING;
    YG[get_yg_model_to_motor(2)].SameTrack = partner;
    // Guide 1 weaves and guide 3 shares the track of guide 2, which leaves 2 and 4.
    read("[2,1,3,4]"); // they could not knit beside the others
    EXPECT_EQ(2, param.Nb_Systems);
    EXPECT_EQ(get_yg_model_to_motor(2), param.YGs[0]);
    EXPECT_EQ(get_yg_model_to_motor(4), param.YGs[1]);
    read("[1]");
    EXPECT_EQ(get_yg_model_to_motor(2), param.YGs[0]);
    Adapt.Param.Nb_Systems = 1;
    Adapt.Param.YGs[0] = 1; // the program has no such guide
    EXPECT_NE(std::string::npos, write_adapt_params().find("adaptygs=[0]"));
}
