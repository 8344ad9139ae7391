// A batch of panels on the machine, from its first to its last, without a hand.
#include "Guides.h"
#include "Process.h"
#include "carriage/BatteryRun.h"
#include "devices/Device.h"
#include "exec/sequences/Bounds.h"
#include "machine/Machine_Fixture.h"
#include "program/Order.h"
#include "program/Package.h"
#include "program/Placement.h"
#include "program/Save.h"
#include "records/Fabric.h"
#include "screens/HMI.h"
#include "screens/InterfacesInternal.h"
#include <cstring>

TEST_F(Machine, KnitsTheBatchPanelAfterPanel) {
    may_Notice = KNITTED_OFF;
    load_Batch("pullover");
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(2, Work.Pieces_Done);
    EXPECT_EQ(2, Package.Panel[1].Done);
    EXPECT_EQ(2, Package.Panel[2].Done);
    EXPECT_EQ(4, Package.Panel[3].Done);
    EXPECT_EQ(1, Package.Current);
}

// Panels of 200 and 160 needles, each with a guide of its own, one from the right and one from the left. The machine
// knits from one to the next: the guide that leaves waits in its place, and the next one is out of its trap.
TEST_F(Machine, LeadsFromPanelToPanel) {
    may_Notice = KNITTED_OFF;
    load_Batch("waistcoat");
    knit_Loaded(3);
    const T_AdaptPanel& old = Adapt.Old_Panel;
    for (i32 panel : {1, 2, 1, 2, 1}) {
        const i32 next = 3 - panel, leaving = panel == 1 ? 5 : 12, coming = panel == 1 ? 12 : 5;
        ASSERT_TRUE(wait([&] { return Package.Synth_Panel && Sample.Current == Package.Nb + 1; }, 1000))
            << panel;
        ASSERT_TRUE(
            wait([&] { return !Package.Synth_Panel && Sample.Current == next && Work.Nb_Pass > 3; }, 2000));
        EXPECT_EQ(panel == 1 ? 200 : 160, old.Article_Bounds[1] - old.Article_Bounds[0] + 1);
        Sim_Access access;
        const double place = guide_X(guides_All()[static_cast<size_t>(leaving - 1)]) / x_of_Needle(1);
        EXPECT_NEAR(Adapt.Park_Pos[leaving], place, 2) << "guide " << leaving;
        EXPECT_FALSE(Adapt.Free_YGs[coming]) << "guide " << coming;
    }
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(3, Work.Pieces_Done);
}

// Needles are cut out of the panels: the way from one to the next leaves none hanging beside them.
TEST_F(Machine, LeadsFromPanelToPanelWithoutTheCutNeedles) {
    may_Notice = KNITTED_OFF;
    Comb.With = 0; // with one of type 1 nothing is cut
    load_Batch("pullover");
    Sample.Cut_Start_1 = 11;
    Sample.Cut_Length_1 = 10;
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(range(279, 338), sim_Fabric());
}

// The second panel is wider than the bed: the machine says so before it knits the first one.
TEST_F(Machine, SaysWhichPanelIsTooWide) {
    static std::string said;
    get_Keycode = [] {
        said += Screen.Comment.Text;
        return poll_Operator();
    };
    load_Batch("pullover");
    Mc.NbNeedles = 110;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("Back: ")) << said;
    EXPECT_NE(said.npos, said.find("(120 > 110)")) << said;
}

// The next panel's program is gone from the disk.
TEST_F(Machine, SaysWhichPanelCannotBeRead) {
    static std::string said;
    get_Keycode = [] {
        said += Screen.Comment.Text;
        return poll_Operator();
    };
    may_Notice = KNITTED_OFF;
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 10; }, 200));
    std::filesystem::remove(WORK_DIR ".PACK/2.pms");
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_NE(said.npos, said.find("Back: ")) << said;
}

// The bed does not go as far as the program wants it.
TEST_F(Machine, SaysWhichProgramRacksTooFar) {
    static std::string said;
    get_Keycode = [] {
        said += Screen.Comment.Text;
        return poll_Operator();
    };
    load("rib");
    Racking.Pos_Max = 4;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("(5 > 4)")) << said;
    Racking.Pos_Max = 5;
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// A batch may ask for any speed. Too fast, the carriage would run into its buffers; at none it would never arrive.
TEST_F(Machine, TransitionsKeepToTheSpeedsOfTheMachine) {
    may_Notice = KNITTED_OFF;
    for (const i16 speed : {0, 30000}) {
        load_Batch("waistcoat");
        Adapt.Param.Speed_Car = speed;
        knit_Loaded(1);
        ASSERT_TRUE(wait(is_Idle, 2000));
        EXPECT_EQ(1, Work.Pieces_Done);
        close_DEZ_File(0);
    }
}

// The power goes while a panel is knitted: the panels before it are counted for good.
TEST_F(Machine, EachPanelOfABatchIsCountedForGood) {
    may_Notice = KNITTED_OFF;
    load_Batch("pullover");
    knit_Loaded(2);
    for (i32 done : {1, 2, 3, 4, 5}) {
        const auto knitted = [] {
            return Package.Panel[1].Done + Package.Panel[2].Done + Package.Panel[3].Done;
        };
        ASSERT_TRUE(wait([&] { return knitted() == done && Work.Nb_Pass > 3; }, 1000));
        std::string text = read_File(ORDER_FILE);
        text.erase(0, text.find("work("));
        i32 stored = 0;
        for (size_t at = 0; (at = text.find("done=", at) + 5) != text.npos + 5;)
            stored += std::atoi(&text[at]);
        EXPECT_EQ(done, stored);
    }
}

// Nothing more fits on the disk. The machine knits on, and the operator learns of it: at once, and when he comes back.
TEST_F(Machine, BatchKnitsOnWithAFullDisk) {
    may_Notice = KNITTED_OFF;
    load_Batch("waistcoat");
    ASSERT_EQ(0, keep_Order());
    const std::string before = read_File(ORDER_FILE);
    {
        const FullDisk full(100);
        knit_Loaded(2);
        ASSERT_TRUE(wait([] { return Package.Panel[1].Done == 1 && Work.Nb_Pass > 3; }, 1000));
        EXPECT_TRUE(Screen.Comment.Pending && strstr(Screen.Comment.Text, "253")); // no texts are loaded here
        ASSERT_TRUE(wait(is_Idle, 4000));
        EXPECT_EQ(2, Work.Pieces_Done);
        EXPECT_EQ(before, read_File(ORDER_FILE));
    }
    keep_Changes();
    EXPECT_NE(before, read_File(ORDER_FILE));
}

// The operator lets the machine stop after a panel, and goes on later; then after the whole batch.
TEST_F(Machine, BatchStopsWhereTheOperatorWantsAndGoesOn) {
    may_Notice = KNITTED_OFF;
    load_Batch("pullover");
    knit_Loaded(5);
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_EQ(2, Package.Current);
    EXPECT_EQ(0, Work.Pieces_Done);

    start(RUN_KNIT);
    press_Auto();
    Work.Stop.fetch_or(STOP_BATCH);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_EQ(1, Package.Panel[2].Done);
    EXPECT_EQ(2, Package.Panel[3].Done);
    EXPECT_EQ(1, Package.Current);
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(4, Work.Pieces_ToDo);
}

// The comb still holds a panel at its end: the operator is called to take it off, and the next panel is due.
TEST_F(Machine, BatchWaitsWhereTheCombHoldsAPanel) {
    ASSERT_EQ(0, run_Program({"sh", "-c",
                              "mkdir /tmp/held && cd /tmp/held && tar -xf " WORK_DIR "pullover.bmo && "
                              "cp " WORK_DIR "comb.dez 1.dez && tar -cf " WORK_DIR "held.bmo *"}));
    static bool called;
    disp_Comment = [](i32 comment) { called |= comment == 279; };
    load_Batch("held");
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_TRUE(called);
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_EQ(2, Package.Current);
}

// A panel that was once opened alone has settings of its own. What the operator sets for the batch outlasts them.
TEST_F(Machine, ABatchKeepsItsSettings) {
    load("jersey");
    ASSERT_EQ(0, save_DEZ_File());
    close_DEZ_File(0);
    ASSERT_EQ(0, run_Program({"sh", "-c",
                              "mkdir /tmp/opened && cd /tmp/opened && tar -xf " WORK_DIR "pullover.bmo && "
                              "cp " WORK_DIR "jersey.pms 3.dez && tar -cf " WORK_DIR "opened.bmo *"}));
    load_Batch("opened");
    Stitch.Offset_Stitch_Global = -7;
    ASSERT_EQ(0, save_DEZ_File());
    close_DEZ_File(0);
    snprintf(Sample.Name, sizeof Sample.Name, "opened.bma");
    ASSERT_EQ(2, ctrl_DEZ_File(Sample.Name));
    ASSERT_EQ(0, open_NewBatch());
    EXPECT_EQ(-7, Stitch.Offset_Stitch_Global);
}

// Nobody can have the next piece begin there.
TEST_F(Machine, ThePieceThatTheCombHoldsIsTheLast) {
    knit("comb", 2);
    ASSERT_TRUE(wait([] { return Work.Stop & STOP_PIECE; }, 600));
    Work.Stop.fetch_xor(STOP_PIECE);
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

struct ParkedBatch : Machine { // the carriage stands in its place between two panels
    void SetUp() override {
        Machine::SetUp();
        may_Notice = KNITTED_OFF;
        load_Batch("waistcoat");
        knit_Loaded(1);
        ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 2000));
        while (McState.CarMvt == CAR_MVT_TO_INIT) sleep_ms(1);
    }
};

// MAN is pressed there. It goes on to the left from there.
TEST_F(ParkedBatch, IsHalted) {
    ASSERT_EQ(CAR_MVT_INITIALIZED, McState.CarMvt);
    sim_Panel("press MAN");
    pause(200);
    sim_Panel("release MAN");
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// So does it when a cover was opened meanwhile.
TEST_F(ParkedBatch, GoesOnAfterACover) {
    sim_Panel("cover open");
    pause(2000);
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    sim_Panel("cover closed");
    pause(2000);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// And when a device failed there, or a board reported what nobody answers for.
TEST_F(ParkedBatch, GoesOnAfterAFaultOfADevice) {
    stop_for_Fault();
    pause(2000);
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
}
TEST_F(ParkedBatch, GoesOnAfterARefusedCommand) {
    sim_Panel("fail AUTO_LMP 1 2");
    stop_for_Fault();
    pause(2000);
    EXPECT_EQ(1, get_Nb_Alarms_Display());
    EXPECT_EQ(CAR_MVT_INITIALIZED, McState.CarMvt);
    reset_AlarmConfirmation();
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
}
TEST_F(ParkedBatch, GoesOnAfterAnUnknownReport) {
    Component[COVER_SEC].Callback = nullptr;
    sim_Panel("cover open");
    pause(2000);
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    sim_Panel("cover closed");
    reset_AlarmConfirmation();
    pause(2000);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The operator stops it at the very moment when one panel is done and the way to the next not written yet.
TEST_F(Machine, BatchStopsBetweenPanelsAndGoesOn) {
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Package.Panel[1].Done == 1; }, 2000));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 100));
    EXPECT_EQ(0, Package.Panel[2].Done);
    EXPECT_LT(0, Press_Off_Read_Bound_R()); // an automatic start needs them
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_EQ(1, Package.Panel[2].Done);
    EXPECT_EQ(1, Work.Pieces_Done);
}

// On battery the carriage stops in the way from one panel to the next: the next one begins from its first row.
TEST_F(Machine, BatchGoesOnAfterASupplyFaultBetweenPanels) {
    set_RunBattery_With(1);
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Package.Panel[1].Done == 1; }, 2000));
    sim_Panel("supply fault");
    ASSERT_TRUE(wait(is_Idle, 100));
    EXPECT_EQ(0, get_SavedPanel_State());
    sim_Panel("supply ok");
    pause(2000);
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(24, Package.Panel[2].NbPass);
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The supply fails in the way itself. Nobody is there: the machine stands until it is back, or the battery warns.
struct SupplyFaultInTheWay : Machine {
    void SetUp() override {
        Machine::SetUp();
        may_Notice = KNITTED_OFF;
        McState.Battery_With = 1;
        set_RunBattery_With(1);
        ALIM_FAULT_Ctrl = 1;
        load_Batch("waistcoat");
        knit_Loaded(1);
        ASSERT_TRUE(wait([] { return Package.Synth_Panel && Work.Nb_Pass > 5; }, 2000));
        sim_Panel("supply fault");
        ASSERT_TRUE(wait(stands, 10));
        pause(300000);
        EXPECT_EQ(1, Work.RunCalc);
    }
};
TEST_F(SupplyFaultInTheWay, GoesOnWhenItIsBack) {
    sim_Panel("supply ok");
    reset_AlarmConfirmation();
    pause(2000);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Work.Pieces_Done);
}
TEST_F(SupplyFaultInTheWay, EndsInOrderWhenTheBatteryWarns) {
    sim_Panel("supply warning");
    EXPECT_TRUE(wait([] { return !McState.Run; }, 10));
}

// The first pass of that way waits for him, too.
TEST_F(Machine, BatchStandsAfterAnEmergencyStopBetweenPanels) {
    may_Notice = KNITTED_OFF;
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Package.Synth_Panel != 0; }, 2000));
    sim_Panel("press STOP");
    pause(200);
    sim_Panel("release STOP");
    pause(4000);
    EXPECT_TRUE(stands());
    reset_AlarmConfirmation();
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The operator takes the last panel out of the cycle while it is knitted, and the power goes: the cycle is done.
TEST_F(Machine, BatchCountsACycleWhoseLastPanelIsTakenOut) {
    load_Batch("waistcoat");
    Work.Pieces_ToDo = 2;
    Package.Panel[1].Current = 1;
    Package.Panel[2].Cycle = 0;
    ASSERT_EQ(0, keep_Order());
    Reset_Batch_Counters();
    Work.Pieces_ToDo = Work.Pieces_Done = 0;
    ASSERT_TRUE(take_Order());
    for (i32 i = 0; i < 2; ++i) choose_First_Panel();
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(1, Work.Pieces_ToDo);
    EXPECT_EQ(1, Package.Panel[2].Cycle);
}

// A panel that was saved on battery is not taken for the one with its number in another batch.
TEST_F(Machine, SavedPanelBelongsToItsBatch) {
    set_RunBattery_With(1);
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 10; }, 200));
    sim_Panel("supply fault");
    ASSERT_TRUE(wait(is_Idle, 100));
    ASSERT_EQ(1, get_SavedPanel_State());
    sim_Panel("supply ok");
    ASSERT_TRUE(wait([] { return sim_Input(POWER_CTRL) == 1; }, 10));
    close_DEZ_File(1);
    load_Batch("pullover");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Package.Panel[1].Done == 1; }, 2000));
    EXPECT_EQ(44, Package.Panel[1].NbPass);
}

// The supply fails twice, for ten minutes: they are no time of the panel, nor of the piece.
TEST_F(Machine, TimesGoOnAfterASupplyFault) {
    may_Notice = KNITTED_OFF;
    set_RunBattery_With(1);
    load_Batch("waistcoat");
    knit_Loaded(1);
    i64 begun = clock_Time();
    for (i32 fault = 0; fault < 2; fault++) {
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 20; }, 200));
        sim_Panel("supply fault");
        ASSERT_TRUE(wait(is_Idle, 100));
        ASSERT_EQ(1, get_SavedPanel_State());
        const i64 knitted = clock_Time() - begun;
        sim_Panel("supply ok");
        sleep_ms(600000);
        Work.Time_Begun = Work.Panel_Begun = 0; // as after the next start
        Package.Panel[1].Start_Time = 0;
        ASSERT_TRUE(take_Order());
        static u16 slot; // he starts, and stops at once
        ASSERT_EQ(KEY_NONE, work_Run_Knit_Start(RUN_KNIT, &slot));
        ASSERT_TRUE(wait([] { return McState.isWorking == 1; }, 5));
        ctrl_Run_Stop();
        ASSERT_TRUE(wait(is_Idle, 100));
        start(RUN_KNIT);
        press_Auto();
        begun = clock_Time() - knitted;
    }
    ASSERT_TRUE(wait([] { return Package.Panel[1].Done == 1; }, 2000));
    EXPECT_NEAR(clock_Time() - begun, Package.Panel[1].Last, 20);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_NEAR(clock_Time() - begun, Work.Time_Last, 20);
    EXPECT_EQ(log().npos, log().find("sans commande")); // no event of one panel comes in the next
}

// The operator looks at the counters while a press-on runs, and takes the first panel out.
TEST_F(Machine, BatchOutlivesAPressOnThatEndsUnderItsCounters) {
    load_Batch("waistcoat");
    PressOn.SampleBased = 0;
    PressOn.FirstNeedle = 101;
    PressOn.LastNeedle = 300;
    start_Menu(RUN_PRESSON);
    press_Auto();
    Package.Panel[1].Cycle = 0;
    operator_Key = KEY_NONE;
    hmi_Pieces_Manage(); // until the run ends
    operator_Key = KEY_OK;
    ASSERT_TRUE(wait(is_Idle, 10));
    work_Run_End(RUN_PRESSON);
    EXPECT_EQ(2, Package.Current);
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(0, Package.Panel[1].Done);
    EXPECT_EQ(1, Package.Panel[2].Done);
}

class ThreeSystems : public Machine {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("three_systems"));
        Machine::SetUp();
    }
};
TEST_F(ThreeSystems, KnitABatchWithTwoPiecesSideBySide) {
    may_Notice = KNITTED_OFF;
    load_Batch("cardigan");
    knit_Loaded(2);
    bool written = false; // a program that leads from one panel to the other
    ASSERT_TRUE(wait([&] { return (written |= Package.Synth_Panel != 0, is_Idle()); }, 4000));
    EXPECT_TRUE(written);
    EXPECT_EQ(2, Package.Panel[1].Done);
    EXPECT_EQ(2, Package.Panel[2].Done);
}

static std::string panel_Needles(i32 panel) {
    i32 first = 0, last = 0, first_2 = 0, last_2 = 0;
    calc_Bounds_MultiArticle_CurrentSample(&first, &last, &first_2, &last_2, panel);
    return range(first, last) + (first_2 ? " " + range(first_2, last_2) : "");
}
TEST_F(ThreeSystems, KnitPiecesOfUnequalWidthSideBySide) {
    may_Notice = KNITTED_OFF;
    load_Batch("wrap");
    knit_Loaded(2);
    for (i32 piece : {1, 2})
        for (i32 panel : {1, 2, 3}) { // nothing of the one before is left
            for (i32 s = 0; s < 1000 && Package.Panel[panel].Done < piece; s++) pause(1000);
            EXPECT_EQ(panel_Needles(panel), sim_Fabric()) << panel;
        }
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(2, Work.Pieces_Done);
}

// The operator stops the machine in the first passes from one panel to the next, which only move guides. It knows what
// hangs on its needles, and an automatic start leads to the next panel.
TEST_F(Machine, AutomaticStartGoesOnFromBetweenPanels) {
    may_Notice = KNITTED_OFF;
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Package.Synth_Panel && Work.Nb_Pass == 2; }, 2000));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 100));
    work_Run_End(RUN_KNIT);
    EXPECT_EQ(sim_Fabric(), range(Press_Off_Read_Bound_R(), Press_Off_Read_Bound_L()));
    start_Menu(RUN_AUTOSTART_7);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(panel_Needles(2), sim_Fabric());
}

// The operator's other ways from panel to panel, with one guide or two.
struct T_Way {
    i16 Mode, Big, Guides;
    u8 Jersey;
    bool Track = false; // both panels have a left guide, on the track of the one that leads over
};
void PrintTo(const T_Way& way, std::ostream* out) {
    *out << (way.Mode ? "jersey" : "interlock") << (way.Big ? " step by step" : "") << " with " << way.Guides
         << (way.Jersey ? " and jersey" : "") << (way.Track ? " on one track" : "");
}
struct Ways : Machine, testing::WithParamInterface<T_Way> {};
TEST_P(Ways, LeadFromPanelToPanel) {
    may_Notice = KNITTED_OFF;
    const T_Way& way = GetParam();
    load_Batch(way.Track ? "vest" : "waistcoat");
    for (i32 panel : {1, 2})
        Adapt.Slot_Panel[panel].End_Kind = 1; // else a jersey edge has nothing to begin with
    Adapt.Param.Mode = way.Mode;
    Adapt.BigAdaptOffset = way.Big;
    Adapt.Param.With_Jersey = way.Jersey;
    Adapt.Param.Nb_Systems = way.Guides;
    Adapt.Param.YGs[0] = way.Track ? 4 : 1;
    Adapt.Param.YGs[1] = way.Guides == 2 ? 2 : 0;
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(2, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(All, Ways,
                         testing::Values(T_Way{1, 0, 1, 1}, T_Way{1, 0, 2, 1}, T_Way{0, 10, 1, 1},
                                         T_Way{0, 10, 2, 0}, T_Way{0, 0, 2, 0}, T_Way{0, 0, 1, 1, true},
                                         T_Way{1, 0, 1, 1, true}, T_Way{0, 10, 1, 1, true},
                                         T_Way{0, 10, 2, 0, true}));

// A much narrower panel, whose guide runs on the track of the old one's. Two guides knit the way there.
TEST_F(Machine, LeadsToAMuchNarrowerPanel) {
    may_Notice = KNITTED_OFF;
    load_Batch("poncho");
    Adapt.BigAdaptOffset = 50;
    Adapt.Param.Nb_Systems = 2;
    Adapt.Param.YGs[1] = 2;
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(2, Work.Pieces_Done);
}

// The guide of the first panel comes out of its trap again in the third one. The second is wider: it makes way for it.
TEST_F(Machine, AGuideWaitsBesideAWiderPanel) {
    may_Notice = KNITTED_OFF;
    load_Batch("dress");
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// However far beside the fabric the owner wants the guides: at both ends of the bed others are in their traps.
using EndsOfTheBed = OnMachine<const char*>;
TEST_P(EndsOfTheBed, LeadFromPanelToPanel) {
    may_Notice = KNITTED_OFF + std::string("|the machine believes"); // the first piece still hangs there
    load_Batch("waistcoat");
    YG_All.Selvedge_First = YG_All.Selvedge_Next = 20;
    Adapt.Param.Nb_Systems = 2;
    Adapt.Param.YGs[1] = 2;
    Sample.Centered = 0;
    for (const i32 place : {0, Mc.NbNeedles - 200}) {
        Sample.Offset = static_cast<u16>(place);
        knit_Loaded(1);
        ASSERT_TRUE(wait(is_Idle, 4000));
        EXPECT_EQ(1, Work.Pieces_Done) << place;
    }
}
INSTANTIATE_TEST_SUITE_P(All, EndsOfTheBed, testing::Values("", "gauge_5"));

// Every kind of machine gets there.
using AnyMachine = OnMachine<const char*>;
TEST_P(AnyMachine, LeadsFromPanelToPanel) {
    const std::string machine = GetParam();
    // Guides without motors go aside with a system that does not knit: all that is noticed has to do with a system.
    may_Notice = machine.find("solenoid") == 0 ? " system " : KNITTED_OFF;
    load_Batch(machine.find("weaving") == 0 ? "blanket" : "waistcoat");
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(2, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(All, AnyMachine,
                         testing::Values("four_cams", "ten_cams", "eight_cams", "eight_cams_2",
                                         "three_systems", "trap_selectors", "weaving_guides", "weaving_units",
                                         "solenoid_guides", "solenoid_comb"));

// What the operator changes while it knits is stored at once, and the run reads on in its program.
TEST_F(Machine, ProgramsAreSavedWhileTheyKnit) {
    may_Notice = KNITTED_OFF;
    for (const bool batch : {false, true}) {
        SCOPED_TRACE(batch);
        batch ? load_Batch("pullover") : load("jersey");
        knit_Loaded(batch ? 1 : 3);
        i32 value = ModDefParams.Param[0].Value;
        const auto stored = [] {
            return read_File((WORK_DIR + std::string(Sample.Data[0].Name) + ".pms").c_str());
        };
        while (!is_Idle()) {
            const std::string before = stored();
            ModDefParams.Param[0].Value = static_cast<i16>(value ^= 1);
            ModDefParams.Modified = 1;
            ASSERT_EQ(0, save_DEZ_File());
            EXPECT_NE(before, stored());
            pause(7100);
        }
        EXPECT_EQ(batch ? 1 : 3, Work.Pieces_Done);
        const std::string last = stored();
        ASSERT_EQ(0, save_DEZ_File()); // from memory again
        EXPECT_EQ(last, stored());
        close_DEZ_File(0);
    }
}
