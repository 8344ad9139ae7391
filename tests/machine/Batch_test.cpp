// Batches of panels on the machine, from the first panel to the last.
#include "Guides.h"
#include "Needles.h"
#include "Panel.h"
#include "Process.h"
#include "carriage/BatteryRun.h"
#include "config/Settings.h"
#include "devices/Device.h"
#include "exec/sequences/Bounds.h"
#include "machine/Machine_Fixture.h"
#include "program/Cut.h"
#include "program/Order.h"
#include "program/Package.h"
#include "program/Placement.h"
#include "program/Save.h"
#include "records/Fabric.h"
#include "screens/HMI.h"
#include "screens/InterfacesInternal.h"
#include <cstring>

// Packs "pullover" again, with another program as panel number `panel`.
static void pack_Pullover_With(const std::string& program, i32 panel, const std::string& name) {
    const std::string folder = "/tmp/" + name, pack = WORK_DIR + name + ".bmo";
    ASSERT_EQ(0, run_Program({"sh", "-c",
                              "mkdir " + folder + " && cd " + folder + " && tar -xf " WORK_DIR +
                                  "pullover.bmo && cp " WORK_DIR + program + " " + std::to_string(panel) +
                                  ".dez && tar -cf " + pack + " *"}));
}

// Collects in `said` what the machine tells the operator from now on.
static std::string said;
static void note_Comments() {
    said.clear();
    get_Keycode = [] {
        said += Screen.Comment.Text;
        return poll_Operator();
    };
}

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

// Panels of 200 and 160 needles, knitted by a right and a left guide in turn. In the transition the old guide goes to
// its waiting place, and the next one comes out of its trap.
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

// The batch has panels that end on the front or on the back bed. Between panels of equal width the fabric stays there;
// other transitions end on the front bed.
using JerseyPanels = OnMachine<const char*>;
INSTANTIATE_TEST_SUITE_P(All, JerseyPanels, testing::Values("", "one_system", "solenoid_guides"));

TEST_P(JerseyPanels, transitions_end_on_the_right_bed) {
    may_Notice = YG_All.With_Motor ? KNITTED_OFF : " system ";
    load_Batch("swatches");
    Adapt.Param.Mode = 1; // a jersey edge where the next panel is wider
    knit_Loaded(1);
    for (const char* fabric : {"front 249..368 back ", "front 229..388 back ", "front  back 229..388",
                               "front 259..358 back ", "front 239..378 back "}) {
        ASSERT_TRUE(wait([] { return Package.Synth_Panel; }, 1000));
        std::string last;
        const auto is_Over = [&] {
            if (!Package.Synth_Panel) return true;
            const Sim_Access access;
            const Needles now = needles_Now();
            last = "front " + now.ranges(Needles::FRONT) + " back " + now.ranges(Needles::BACK);
            return false;
        };
        ASSERT_TRUE(wait(is_Over, 2000));
        EXPECT_EQ(fabric, last);
    }
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// Guide 12 plates in the second panel only.
TEST_F(Machine, APanelHasItsOwnPlatingGuides) {
    may_Notice = KNITTED_OFF;
    load_Batch("waistcoat");
    Sample.Data[2].YG[12].KnitMode = 1;
    YG_All.Offset_Plating_RL = 4;
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(-4, YG[12].Offset_YarnFeeding_RL);
}

// The running screen shows them out of the number that the written program names.
TEST_F(Machine, CountsThePassesOfATransition) {
    may_Notice = KNITTED_OFF;
    load_Batch("pullover");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Package.Synth_Panel && Work.Nb_Pass > 3; }, 600));
    const i32 named = current_Sample().ModParam.NbPass;
    i32 counted = 0;
    const auto is_Over = [&] {
        if (Package.Synth_Panel) counted = Work.Nb_Pass;
        return !Package.Synth_Panel;
    };
    ASSERT_TRUE(wait(is_Over, 1000));
    EXPECT_EQ(named, counted);
}

// The devices are initialised before each panel but the first.
class BetweenPanels : public OnMachine<const char*> {
  protected:
    static void knit_Waistcoats(i32 pieces) {
        McState.Sec_McInit = 1;
        load_Batch("waistcoat");
        knit_Loaded(pieces);
    }
    // Waits until the devices are initialised before panel 2 or 1, and `ms` longer.
    static void await_Init(i32 panel, i32 ms) {
        ASSERT_TRUE(wait([=] { return Package.Current == panel; }, 1000));
        pause(ms);
        ASSERT_NE(0, sim_Input(CAR_INIT));
    }
    static void stop_Emergency() {
        sim_Panel("press STOP");
        pause(1000);
        sim_Panel("release STOP");
        pause(1000);
    }
    void SetUp() override {
        OnMachine::SetUp();
        may_Notice = KNITTED_OFF;
    }
};
INSTANTIATE_TEST_SUITE_P(All, BetweenPanels, testing::Values("", "three_systems"));

TEST_P(BetweenPanels, the_carriage_stays_parked_when_MAN_is_pressed) {
    knit_Waistcoats(1);
    await_Init(2, 0);
    stop_Row();
    sim_Panel("press MAN");
    pause(500);
    EXPECT_EQ(0, sim_Carriage_Speed());
    sim_Panel("release MAN");
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// While the racking, a stitch motor and the load-up are initialised. The operator is asked nothing.
TEST_P(BetweenPanels, motors_that_the_emergency_stop_has_cut_off_go_on_with_MAN) {
    knit_Waistcoats(2);
    operator_Key = KEY_NONE;
    i32 panel = 1;
    for (const i32 moment : {100, 1500, 3000}) {
        await_Init(panel = 3 - panel, moment);
        stop_Emergency();
        press_Auto();
    }
    EXPECT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(2, Work.Pieces_Done);
}

// The answer to a question that was open when the power was cut must not set the next motor in motion.
TEST_P(BetweenPanels, no_other_motor_may_move_before_MAN) {
    knit_Waistcoats(1);
    await_Init(2, 100);
    stop_Emergency();
    {
        const Sim_Access access;
        sim_After(2 * SECOND, [] { panel_Do("press MAN"); });
    }
    const i64 begin = clock_ms();
    Is_Work_Thread = true; // so that may_Move waits; the calculation thread waits for the racking meanwhile
    EXPECT_TRUE(may_Move());
    Is_Work_Thread = false;
    EXPECT_LE(2000, clock_ms() - begin);
    sim_Panel("release MAN");
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

TEST_P(BetweenPanels, a_run_can_be_stopped_while_motors_wait_for_their_power) {
    knit_Waistcoats(1);
    await_Init(2, 100);
    sim_Panel("press STOP");
    pause(60000);
    ASSERT_FALSE(is_Idle());
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 20));
    sim_Panel("release STOP");
    EXPECT_EQ(0, Work.Pieces_Done);
}

// With needles cut out of the panels, the transition leaves no loops beside them.
TEST_F(Machine, LeadsFromPanelToPanelWithoutTheCutNeedles) {
    may_Notice = KNITTED_OFF;
    Comb.With = 0; // with a comb of type 1 no needles are cut
    load_Batch("pullover");
    Sample.Cut_Start_1 = 11;
    Sample.Cut_Length_1 = 10;
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(range(279, 338), sim_Fabric());
}

// The second panel is wider than the bed: the start of the batch is refused with its name.
TEST_F(Machine, SaysWhichPanelIsTooWide) {
    note_Comments();
    load_Batch("pullover");
    Mc.NbNeedles = 110;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("Back: ")) << said;
    EXPECT_NE(said.npos, said.find("(120 > 110)")) << said;
}

// The program of the second panel disappears from the disk during the first one: the batch ends with a message.
TEST_F(Machine, SaysWhichPanelCannotBeRead) {
    note_Comments();
    may_Notice = KNITTED_OFF;
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 10; }, 200));
    std::filesystem::remove(WORK_DIR ".PACK/2.pms");
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_NE(said.npos, said.find("Back: ")) << said;
}

// The program racks farther than the bed may move: the start is refused.
TEST_F(Machine, SaysWhichProgramRacksTooFar) {
    note_Comments();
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

// A panel that racks too far is left out of the first cycle. The second one would have it again: the start is refused.
// With one piece to knit it isn't needed.
TEST_F(Machine, SaysWhichPanelRacksTooFarInTheNextCycle) {
    note_Comments();
    may_Notice = KNITTED_OFF;
    pack_Pullover_With("rib.dez", 2, "racked");
    load_Batch("racked");
    Racking.Pos_Max = 4;
    Package.Panel[2].Cycle = 0;
    Work.Pieces_ToDo = 2;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("Back:  (5 > 4)")) << said;
    knit_Loaded(1);
    Work.Pieces_ToDo = 2; // the operator wants one more: the run ends before that panel
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(0, Package.Panel[2].Done);
}

// The bed may not even be racked by half a needle, as the transition needs it.
TEST_F(Machine, SaysThatATransitionRacksTooFar) {
    note_Comments();
    load_Batch("waistcoat");
    Racking.Pos_Max = 1;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("(2 > 1)")) << said;
}

// The machine has two systems, but a panel of two articles needs three to be cast on after another one: the batch is
// refused as long as this panel is in it.
TEST_F(Machine, SaysWhichPanelCannotFollow) {
    note_Comments();
    pack_Pullover_With("two_fronts.dez", 2, "mixed");
    load_Batch("mixed");
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("Back: ")) << said;
    Package.Panel[2].Cycle = 0;
    may_Notice = KNITTED_OFF;
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The speed of transitions comes from the batch and may be any number: it is limited to what the machine can do.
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

// A power cut in the middle of a panel: the panels before it stay counted.
TEST_F(Machine, FinishedPanelsStayCountedAfterAPowerCut) {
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

// The disk is full. The machine knits on, and the operator is told at once and again later.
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

// The operator stops the machine after a panel and continues later; then after the whole batch.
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
    const i64 resumed = clock_Time();
    press_Auto();
    Work.Stop.fetch_or(STOP_BATCH);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_NEAR(Package.Panel[1].Total + clock_Time() - resumed, Work.Time, 20);
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_EQ(1, Package.Panel[2].Done);
    EXPECT_EQ(2, Package.Panel[3].Done);
    EXPECT_EQ(1, Package.Current);
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(4, Work.Pieces_ToDo);
}

// The comb still holds the finished panel: the run ends so that the operator can take it off. The next panel is due.
TEST_F(Machine, BatchWaitsWhereTheCombHoldsAPanel) {
    pack_Pullover_With("comb.dez", 1, "held");
    static bool called;
    disp_Comment = [](i32 comment) { called |= comment == 279; };
    load_Batch("held");
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_TRUE(called);
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_EQ(2, Package.Current);
}

// A panel that was once loaded alone has stored settings of its own. They must not replace those of the batch.
TEST_F(Machine, ABatchKeepsItsSettings) {
    load("jersey");
    ASSERT_EQ(0, save_DEZ_File());
    close_DEZ_File(0);
    pack_Pullover_With("jersey.pms", 3, "opened");
    load_Batch("opened");
    Stitch.Offset_Stitch_Global = -7;
    ASSERT_EQ(0, save_DEZ_File());
    close_DEZ_File(0);
    snprintf(Sample.Name, sizeof Sample.Name, "opened.bma");
    ASSERT_EQ(2, ctrl_DEZ_File(Sample.Name));
    ASSERT_EQ(0, open_NewBatch());
    EXPECT_EQ(-7, Stitch.Offset_Stitch_Global);
}

// The comb still holds the piece, so the next one cannot begin.
TEST_F(Machine, ThePieceThatTheCombHoldsIsTheLast) {
    knit("comb", 2);
    ASSERT_TRUE(wait([] { return Work.Stop & STOP_PIECE; }, 600));
    Work.Stop.fetch_xor(STOP_PIECE);
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

struct ParkedBatch : Machine { // the carriage has parked between two panels
    void SetUp() override {
        Machine::SetUp();
        may_Notice = KNITTED_OFF;
        load_Batch("waistcoat");
        knit_Loaded(1);
        ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 2000));
        while (McState.CarMvt == CAR_MVT_TO_INIT) sleep_ms(1);
    }
};

// A press of MAN stops the parked carriage; MAN and AUTO send it on.
TEST_F(ParkedBatch, GoesOnAfterAPressOfMAN) {
    ASSERT_EQ(CAR_MVT_INITIALIZED, McState.CarMvt);
    sim_Panel("press MAN");
    pause(200);
    sim_Panel("release MAN");
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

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

// The stop comes when one panel is finished and the transition to the next one is not generated yet.
TEST_F(Machine, BatchStopsBetweenPanelsAndGoesOn) {
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Package.Panel[1].Done == 1; }, 2000));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 100));
    EXPECT_EQ(0, Package.Panel[2].Done);
    EXPECT_LT(0, Press_Off_Read_Bound_R()); // the bounds stay known for an automatic start
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_EQ(1, Package.Panel[2].Done);
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The supply fails at the end of a panel, and the carriage stops on battery: the next panel begins with its first row.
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

// The supply fails during the transition, or when it has just ended: the machine stops and waits until the supply is back,
// or until the battery warns.
struct SupplyFaultInTransition : Machine {
    void SetUp() override {
        Machine::SetUp();
        may_Notice = KNITTED_OFF;
        McState.Battery_With = 1;
        set_RunBattery_With(1);
        ALIM_FAULT_Ctrl = 1;
        load_Batch("waistcoat");
        knit_Loaded(1);
        ASSERT_TRUE(wait([] { return Package.Synth_Panel && Work.Nb_Pass > 5; }, 2000));
    }
    static void fail_Supply() {
        sim_Panel("supply fault");
        ASSERT_TRUE(wait(stands, 10));
        pause(300000);
        EXPECT_EQ(1, Work.RunCalc);
    }
    static void go_On() {
        sim_Panel("supply ok");
        reset_AlarmConfirmation();
        pause(2000);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 2000));
        EXPECT_EQ(1, Work.Pieces_Done);
    }
};
TEST_F(SupplyFaultInTransition, GoesOnWhenTheSupplyIsBack) {
    fail_Supply();
    go_On();
}
TEST_F(SupplyFaultInTransition, GoesOnWhenTheTransitionHadJustEnded) {
    ASSERT_TRUE(wait([] { return !Package.Synth_Panel; }, 2000));
    fail_Supply();
    go_On();
}
TEST_F(SupplyFaultInTransition, SwitchesOffWhenTheBatteryWarns) {
    fail_Supply();
    sim_Panel("supply warning");
    EXPECT_TRUE(wait([] { return !McState.Run; }, 10));
}
TEST_F(SupplyFaultInTransition, SwitchesOffWhenTheTransitionHadJustEnded) {
    ASSERT_TRUE(wait([] { return !Package.Synth_Panel; }, 2000));
    fail_Supply();
    sim_Panel("supply warning");
    EXPECT_TRUE(wait([] { return !McState.Run; }, 10));
}

// An emergency stop just before the first pass of the transition: the machine waits for the operator.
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

// The operator takes the last panel out of the cycle while it is knitted; then the power is cut. The cycle is
// complete.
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

// A panel saved at a supply failure is not continued in another batch, though the panel number is the same.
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

// Two supply failures of ten minutes: they don't count as knitting time of the panel or the piece.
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
        static u16 slot; // a start that is stopped at once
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
    EXPECT_EQ(log().npos, log().find("sans commande")); // no late event of the panel before
}

// The counters page is open while a press-on ends, and the operator has taken out the first panel: the batch continues
// with the second one.
TEST_F(Machine, PressOnEndsWhileTheCountersAreOpen) {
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

// Two pieces can't be cast on while the bed is racked. When the devices are initialised before each panel, it isn't.
TEST_F(ThreeSystems, KnitTwoPiecesAfterARackedPanel) {
    note_Comments();
    may_Notice = KNITTED_OFF;
    load_Batch("cardigan");
    Sample.Data[1].Racking_End = 102;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("Fronts: ")) << said;
    McState.Sec_McInit = 1;
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

TEST_F(ThreeSystems, RefuseTwoPiecesWithoutAGuideForTheirTransition) {
    note_Comments();
    load_Batch("cardigan");
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Enabled = 0;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("Fronts: ")) << said;
}

static std::string panel_Needles(i32 panel) {
    i32 first = 0, last = 0, first_2 = 0, last_2 = 0;
    calc_Bounds_MultiArticle_CurrentSample(&first, &last, &first_2, &last_2, panel);
    return range(first, last) + (first_2 ? " " + range(first_2, last_2) : "");
}
// "wrap" has pieces of unequal width. In "jacket" guides of one side knit both pieces, and their partners stay away.
class SideBySide : public ThreeSystems, public testing::WithParamInterface<const char*> {};
TEST_P(SideBySide, LeaveNothingOfThePanelBefore) {
    may_Notice = KNITTED_OFF;
    load_Batch(GetParam());
    knit_Loaded(2);
    for (i32 piece : {1, 2})
        for (i32 panel : {1, 2, 3}) {
            for (i32 s = 0; s < 1000 && Package.Panel[panel].Done < piece; s++) pause(1000);
            EXPECT_EQ(panel_Needles(panel), sim_Fabric()) << panel;
        }
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(2, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(All, SideBySide, testing::Values("wrap", "jacket"));

// The second panel's pieces are narrower: loops of the first one's stay beside them, and none hang between.
TEST_F(ThreeSystems, CastOnTwoPiecesWhereTwoWiderOnesHang) {
    load_Batch("jacket");
    PressOn.SampleBased = PressOff.SampleBased = 1;
    for (const i16 panel : {1, 2}) {
        Package.Current = Sample.Current = panel;
        start_Menu(RUN_PRESSON);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 600));
        work_Run_End(RUN_PRESSON);
    }
    EXPECT_EQ(panel_Needles(1), sim_Fabric());
    EXPECT_EQ(0, check_Bounds_PressOff()); // the operator can press off both
}

// Fabric hangs on the whole bed after a press-on, so the guides have no place beside it between the first two panels.
// An automatic start removes it.
TEST_F(ThreeSystems, RefuseABatchWhileOldFabricIsInTheWay) {
    note_Comments();
    std::filesystem::create_directories("/home/user/kelvarn/config");
    ASSERT_EQ(0, open_TextFile(1));
    may_Notice = KNITTED_OFF;
    load_Batch("wrap");
    PressOn.SampleBased = 0;
    PressOn.FirstNeedle = 1;
    PressOn.LastNeedle = static_cast<i16>(Mc.NbNeedles);
    start_Menu(RUN_PRESSON);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 1000));
    work_Run_End(RUN_PRESSON);
    EXPECT_EQ(KEY_ROOT, work_Run_Start(RUN_KNIT));
    EXPECT_NE(said.npos, said.find("Wide right: Not enough room")) << said;
    EXPECT_NE(said.npos, said.find(comment_Text(TXT_AUTOMATIC_START_FIRST))) << said;

    start_Menu(RUN_AUTOSTART_7);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 1000));
    work_Run_End(RUN_AUTOSTART_7);
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// Older fabric hangs beside both pieces of the first panel, so the record has one range. Both are knitted off before the
// next panel; with more fabric the guides would have no room for that, and the start is refused.
TEST_F(ThreeSystems, KnitOffBothPiecesBesideOldFabric) {
    note_Comments();
    may_Notice = KNITTED_OFF;
    load_Batch("cardigan");
    YG_All.Selvedge_First = 11;
    YG_All.Selvedge_Next = 20;
    Adapt.Param.Nb_Systems = 3;
    Adapt.Param.YGs[1] = 2;
    Adapt.Param.YGs[2] = 5;
    Package.Panel[1].Current = 1;
    choose_Panel_Left();
    ASSERT_EQ(2, Package.Current);
    Press_Off_Set_Bounds(588, 157, 0);
    Work.Pieces_ToDo = 2;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("Back: ")) << said;
    Press_Off_Set_Bounds(470, 157, 0);
    knit_Loaded(2);
    ASSERT_TRUE(wait([] { return Package.Panel[1].Done || is_Idle(); }, 4000));
    EXPECT_EQ(panel_Needles(1), sim_Fabric());
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 100));
}

// Needles can't be cut out of a panel with two pieces. The other panels of its batch then keep theirs, too.
TEST_F(ThreeSystems, CutNoNeedlesOutOfABatchWithTwoPieces) {
    load_Batch("cardigan");
    Sample.Cut_Start_1 = 11;
    Sample.Cut_Length_1 = 10;
    EXPECT_EQ(0, is_cut_enabled());
    EXPECT_EQ(0, Sample.Cut_Start_1);
}

// Guides without motors can't lead from one piece to two.
using SolenoidGuides = OnMachine<const char*>;
TEST_P(SolenoidGuides, RefuseABatchWithTwoPiecesSideBySide) {
    note_Comments();
    load_Batch("waistcoat");
    T_SampleData& back = Sample.Data[2];
    back.MultiArticle = 1;
    back.Article1_Right = 60;
    back.Article2_Left = 101;
    back.Article2_Right = 160;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_NE(said.npos, said.find("Back: ")) << said;
}

// Without motors a system takes guides aside, with their yarn.
static const std::string ASIDE = KNITTED_OFF + std::string("|which does not knit");

// A panel's left guide is on the track of the transition's guide, and the panels differ much in width. The second run
// begins where the first one has left the guides: the transition's guide is in nobody's way.
TEST_P(SolenoidGuides, ShareATrackWithTheTransition) {
    note_Comments();
    may_Notice = ASIDE;
    for (const char* batch : {"tunic", "vest"}) {
        SCOPED_TRACE(batch);
        load_Batch(batch);
        const i32 named = Sample.Data[2].ModParam.NbPass; // the running screen shows it as the total
        Adapt.BigAdaptOffset = 10;
        for (i32 run = 0; run < 2; run++) {
            knit_Loaded(1);
            ASSERT_TRUE(wait(is_Idle, 2000));
            work_Run_End(RUN_KNIT);
            EXPECT_EQ(panel_Needles(2), sim_Fabric());
            EXPECT_EQ(named, Package.Panel[2].NbPass);
        }
        close_DEZ_File(0);
    }
    EXPECT_EQ(said.npos, said.find(" 1R")) << said;
}

// The first batch leaves guide 1L beside the fabric. The second one doesn't use it, but 1R of the same track knits its
// transition.
TEST_P(SolenoidGuides, AreParkedWhereATransitionWouldMeetThem) {
    note_Comments();
    may_Notice = ASIDE;
    for (const char* batch : {"tunic", "waistcoat"}) {
        load_Batch(batch);
        EXPECT_EQ(said.npos, said.find(" 1L")) << said;
        knit_Loaded(1);
        u8 state = 0;
        const T_Setting kept[] = {{"State", &state}};
        EXPECT_EQ(0, ::read_Settings({"YarnGuides", "YG1"}, kept));
        EXPECT_EQ(YG_BROKEN_OFF, state) << "after a power cut 1R may stand anywhere";
        ASSERT_TRUE(wait(is_Idle, 1000));
        work_Run_End(RUN_KNIT);
        close_DEZ_File(0);
    }
    EXPECT_NE(said.npos, said.find(" 1L")) << said;
}

// The first piece has no second panel: the guide of that one is still in its trap when the second piece needs it.
TEST_P(SolenoidGuides, KnitAPanelThatTheFirstPieceLeavesOut) {
    may_Notice = ASIDE;
    load_Batch("tunic");
    Package.Panel[2].Current = 1;
    knit_Loaded(2);
    ASSERT_TRUE(wait([] { return Work.Pieces_Done == 1 && Work.Nb_Pass > 3; }, 1000));
    EXPECT_TRUE(Adapt.Free_YGs[7]);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Package.Panel[2].Done);
    EXPECT_EQ(panel_Needles(2), sim_Fabric());
}
INSTANTIATE_TEST_SUITE_P(All, SolenoidGuides, testing::Values("solenoid_guides"));

// The machine is stopped in the first passes of a transition, which only move guides. It knows what hangs on its
// needles, and an automatic start leads to the next panel.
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

// Transitions with other settings, and with one or two guides.
struct T_Way {
    i16 Mode, Big, Guides;
    u8 Jersey;
    bool Track = false; // both panels have a left guide on the track of the transition's guide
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
    for (i32 panel : {1, 2}) Adapt.Slot_Panel[panel].End_Kind = 1; // needed for a jersey edge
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

// The next panel is much narrower, and its guide shares a track with the old one. Two guides knit the transition.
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

// The guide of the first and third panel makes way for the second one, which is wider.
TEST_F(Machine, AGuideWaitsBesideAWiderPanel) {
    may_Notice = KNITTED_OFF;
    load_Batch("dress");
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The distance of the guides from the fabric is set to its maximum: at both ends of the bed the traps limit it. The
// second run begins with the guides where the first one has left them, at the other end.
using EndsOfTheBed = OnMachine<const char*>;
TEST_P(EndsOfTheBed, LeadFromPanelToPanel) {
    may_Notice = ASIDE + "|the machine believes"; // the first piece still hangs there
    load_Batch(std::string(GetParam()) == "weaving_guides" ? "blanket" : "waistcoat");
    YG_All.Selvedge_First = YG_All.Selvedge_Next = 20;
    Adapt.Param.Nb_Systems = 2;
    Adapt.Param.YGs[1] = 2;
    Sample.Centered = 0;
    for (const i32 place : {0, Mc.NbNeedles - 200}) {
        Sample.Offset = static_cast<u16>(place);
        knit_Loaded(2);
        ASSERT_TRUE(wait(is_Idle, 4000));
        EXPECT_EQ(2, Work.Pieces_Done) << place;
    }
}
INSTANTIATE_TEST_SUITE_P(All, EndsOfTheBed,
                         testing::Values("", "gauge_5", "weaving_guides", "solenoid_guides"));

// The same on every kind of machine.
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

// Changes made during the run are stored at once, while the run goes on reading the program.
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
