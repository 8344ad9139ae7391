// Stop requests, the information panel and parameters that change while the machine knits.
#include "exec/Executer.h"
#include "hmi/Fixture.h"
#include "records/CmdStruct.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "screens/HMI_Stop.h"
#include "screens/run/HMI_Run.h"
#include "screens/run/HMI_RunInfo.h"
#include "screens/run/HMI_RunParams.h"
#include <cstring>

// Fills the global records by hand with passes, parameters and a program, calls the functions
// behind the running screen, and checks what they change. CmdManage.READ_CurrentIndex selects the
// pass in CmdStruct that the stop window and the information panel refer to. Stop requests collect
// as bits in Work.Stop, while parameters are reached through the index map of each panel. As these
// records outlive a test, pointers to local variables have to be taken out again at its end.
TEST_F(Hmi, StopWindowAsksForStops) {
    CmdManage.READ_CurrentIndex = 1;
    CmdStruct[1].Repeats[0].Repeat_Nb = 5;
    CmdStruct[1].Repeats[1].Repeat_Nb = 1; // has nothing left to leave
    const struct {
        const char* what;
        i32 button;
        u8 before, after;
    } cases[] = {
        {"end of the repeat", 2, 0, STOP_REPEAT_INNER},
        {"not after all", 2, STOP_REPEAT_INNER | STOP_PIECE, STOP_PIECE},
        {"no repeat around it", 3, 0, 0},
        {"end of the piece", 4, STOP_BATCH, STOP_BATCH | STOP_PIECE},
        {"end of the panel, twice", 5, STOP_BATCH, STOP_BATCH},
        {"with a restart", 1, 0, STOP_AND_RESTART},
    };
    for (const auto& c : cases) {
        Work.Stop = c.before;
        McState.AutoOff = 1;
        u16 key = static_cast<u16>(KEY_STOP_FIRST + c.button);
        Manage_Stop_Key(&key);
        EXPECT_EQ(KEY_NONE, key) << c.what;
        EXPECT_EQ(c.after, Work.Stop) << c.what;
        // Button 3 finds no repeat to leave and so keeps AutoOff. The other buttons clear it, even
        // when they take a request back.
        EXPECT_EQ(c.button == 3 ? 1 : 0, McState.AutoOff) << c.what;
    }
    CmdManage.READ_CurrentIndex = -1; // nothing knitted yet
    Work.Stop = 0;
    u16 key = KEY_STOP_FIRST + 2;
    Manage_Stop_Key(&key);
    EXPECT_EQ(0, Work.Stop);
    for (u16 other : {u16(KEY_STOP_FIRST - 1), u16(KEY_STOP_LAST + 1), u16(KEY_ENTER)}) {
        key = other;
        Manage_Stop_Key(&key);
        EXPECT_EQ(other, key);
    }
}

TEST_F(Hmi, PanelShowsThePassUnderTheCarriage) {
    T_CmdStruct& pass = CmdStruct[2];
    T_ModDefParam speed;
    System.Nb = 2;
    pass.Kind = 1;
    pass.PassNum = 12;
    pass.RowNum = 7;
    pass.pCarSpeed = &speed;
    pass.Repeats[0] = {3, 20, 9};
    pass.Racking.Value = 102;
    pass.S[1].Stitch_F.Set = 1;
    pass.S[1].Stitch_F.Value = 310;
    CmdManage.READ_CurrentIndex = 2;
    Sample.Data[0].ModParam.NbPass = 100;
    Work.RunCalc = 1;
    Work.Pieces_Done = 2;
    Work.Pieces_ToDo = 3;

    static T_Info_Panel panel;
    init_Info_Panel(&panel);
    pass.Kind = 0; // its number comes first, the pass a little later
    // This call meets a pass that is not ready and must not remember it as read. Otherwise the
    // next call, with the same index, would return 0 and leave the panel without details.
    fill_Info_Panel_Running(&panel, 0, 0);
    pass.Kind = 1;
    EXPECT_EQ(1, fill_Info_Panel_Running(&panel, 0, 0));
    EXPECT_EQ(&speed, panel.pCarSpeed);
    EXPECT_EQ(3, panel.Rep_In);
    EXPECT_EQ(9, panel.RepNb_In);
    EXPECT_EQ(102, panel.Racking);
    // -1000 stands for a stitch that is not set: only S[1], the second system, has one.
    EXPECT_EQ(-1000, panel.Stitch_F[0]);
    EXPECT_EQ(310, panel.Stitch_F[1]);
    EXPECT_EQ(12, panel.Pass_Nb);
    EXPECT_EQ(100, panel.Pass_Total);
    EXPECT_EQ(2, panel.Count_Done);
    EXPECT_EQ(5, panel.Count_Total);

    // The same pass is not read again; its counters are. Longer than foreseen: no total to compare with.
    pass.Racking.Value = 104;
    pass.PassNum = 101;
    EXPECT_EQ(0, fill_Info_Panel_Running(&panel, 0, 0));
    EXPECT_EQ(102, panel.Racking);
    EXPECT_EQ(101, panel.Pass_Nb);
    EXPECT_EQ(0, panel.Pass_Total);

    pass.Kind = 0; // a pass without a program step has no details
    EXPECT_EQ(1, fill_Info_Panel_Running(&panel, 0, 1));
    EXPECT_EQ(nullptr, panel.pCarSpeed);
    EXPECT_EQ(100, panel.Racking);
    EXPECT_EQ(101, panel.Pass_Nb);
}

TEST_F(Hmi, StitchesOfBothArticlesChangeTogether) {
    T_ModDefParam params[3];
    // Each entry is an index into params, and 65535 marks an empty one. This panel uses params[2]
    // and params[1], but not params[0].
    u16 map[] = {2, 65535, 1};
    ModDefParams.Param = params;
    ModDefParams.Nb = 3;
    ModDefParams.Counted = 1;
    Package.Panel[0].DefParams = map;
    Sample.Data[0].MultiArticle = 1;
    const struct {
        u8 type;
        i32 changed, other;
        i16 value;
    } cases[] = {
        {1, 12, 5012, 300}, {1, 5012, 12, 300}, {2, 12, 5012, 0}, {1, 12, 5013, 0}, {1, -1, 4999, 0}};
    for (const auto& c : cases) {
        params[1].Type = params[2].Type = c.type;
        params[1].Number = c.changed;
        params[2].Number = c.other;
        params[1].Value = 300;
        params[2].Value = 0;
        modify_MDP_MA(&params[1]);
        EXPECT_EQ(c.value, params[2].Value) << c.changed;
    }
    Sample.Data[0].MultiArticle = 0;
    params[1].Number = 12;
    params[2].Number = 5012;
    modify_MDP_MA(&params[1]);
    EXPECT_EQ(0, params[2].Value);
    EXPECT_EQ(nullptr, get_pParam_from_Num(1, 12, 5)); // no such panel

    // A batch: the stitch is changed for the back, and the two fronts come later.
    Package.Batch = 1;
    Package.Nb = 2;
    Package.Panel[1].DefParams = Package.Panel[2].DefParams = map;
    // The flag of entry 0 was switched off above, and the same change had no effect then. Now the
    // flag of panel 2 is enough to carry the 300 over to number 5012.
    Sample.Data[2].MultiArticle = 1;
    modify_MDP_MA(&params[1]);
    EXPECT_EQ(300, params[2].Value);
    // The fronts have a stitch 12 of their own.
    u16 own[] = {0, 2, 65535};
    params[0].Type = 1;
    params[0].Number = 12;
    // Panel 2 now finds number 12 in params[0], no longer in params[1]. A change of params[1]
    // therefore doesn't concern its partner 5012, which keeps 300 instead of taking 400.
    Package.Panel[2].DefParams = own;
    params[1].Value = 400;
    modify_MDP_MA(&params[1]);
    EXPECT_EQ(300, params[2].Value);
    // map, own and params live on the stack of this test, so the global records must not point to
    // them once it returns.
    Package.Panel[1].DefParams = Package.Panel[2].DefParams = nullptr;
    ModDefParams.Param = nullptr;
    ModDefParams.Nb = 0;
    Package.Panel[0].DefParams = nullptr;
}

// A generated press-on displaced the program: afterwards its selections point into the reloaded working copy.
TEST_F(Hmi, DamagedWorkingCopyClosesTheProgram) {
    const struct {
        const char* what;
        size_t bytes; // of the working copy, 0 = there is none
        bool loaded;
    } cases[] = {{"whole", 120, true}, {"cut", 119, false}, {"missing", 0, false}};
    mkdir("/home/user/save/work", 0755);
    for (const auto& c : cases) {
        remove(WORK_DIR "plain.pms");
        if (c.bytes > 0) write_File(WORK_DIR "plain.pms", std::string(c.bytes, 'x'));
        strcpy(Sample.Name, "plain.dez");
        T_SampleData& program = Sample.Data[0];
        strcpy(program.Name, "plain");
        program.Sel.Set = new T_SelSet[2];
        program.Sel.NumMax = 1;
        program.Sel.Set[1].Pos = 100;
        program.Sel.Set[1].NbBytes = 20;
        Sample.Current = 11; // the generated one
        Package.Synth_Panel = 1;
        u16 slot = 0;
        EXPECT_EQ(KEY_ROOT, work_Run_Knit_End(RUN_PRESSON, &slot)) << c.what;
        EXPECT_EQ(0, Sample.Current) << c.what;
        EXPECT_EQ(c.loaded, Sample.Name[0] != 0) << c.what;
        EXPECT_EQ(c.loaded, DEZ.Data != nullptr) << c.what;
        // The selection must point into the data just read, at its offset of 100. When loading
        // fails there is no data to point to, so the whole set has to be gone.
        if (c.loaded)
            EXPECT_EQ(DEZ.Data + 100, program.Sel.Set[1].pData);
        else
            EXPECT_EQ(nullptr, program.Sel.Set) << c.what;
    }
}
