/*
 * Turns a prepared run into carriage passes on the calculation thread. manage_Work waits for
 * Work.RunCalc, then lets run_Counted knit pieces or run_Uncounted drive the other kinds of run;
 * both end up in manage_Calculation. That loop takes the next buffer of a ring, has the generator
 * in FnCalc fill it, waits until the bus reader is ready, then sends and hands it over. Each
 * buffer starts from the one before it, so the ring must be reset and seeded before a first pass.
 * Between these steps the loops look at the run flags and stop requests in Work and McState.
 */
#include "exec/Executer.h"
#include "Clock.h"
#include "Log.h"
#include "carriage/BatteryRun.h"
#include "carriage/CarriageManage.h"
#include "carriage/CarriageState.h"
#include "carriage/HandOver.h"
#include "carriage/PieceClock.h"
#include "carriage/PowerInputs.h"
#include "carriage/Rack.h"
#include "carriage/Restart.h"
#include "comm/CmdBuffers.h"
#include "comm/MT_Generic_Manage.h"
#include "comm/Messages.h"
#include "comm/StaticExchange.h"
#include "config/ConfigFile.h"
#include "devices/Clean.h"
#include "devices/Device.h"
#include "devices/fabric/Comb.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/EndOfWork.h"
#include "exec/Hanging.h"
#include "exec/Knit.h"
#include "exec/Panels.h"
#include "exec/SelTransfer.h"
#include "exec/StartKnitting.h"
#include "exec/sequences/Sequences.h"
#include "network/Network.h"
#include "program/Cursor.h"
#include "program/Image.h"
#include "program/Order.h"
#include "program/Package.h"
#include "program/ParkPos.h"
#include "program/Save.h"
#include "records/Adapt.h"
#include "records/Alarms.h"
#include "records/Bus.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Screen.h"
#include "records/Trouble.h"
#include <algorithm>

bool is_Run_Going() { return Work.RunCalc && McState.Run; }

static void clear_Stop_Controls() {
    McState.Stop_Asked = 0;
    McState.Break_Reached = 0;
    McState.Break_Pending = 0;
    McState.Break_Time = 0;
    McState.Break_Row = 0;
}

void reset_Pass_Ring() {
    CmdManage.READ_CurrentIndex = 0;
    CmdManage.READ_BuildIndex = 0;
    // With the hand-over open from the start, the first calculated pass does not wait for a
    // reversal that no earlier pass could bring.
    CmdManage.READ_NextIndex = NEXT_OPEN;
    CmdManage.CALC_CurrentIndex = 0;
    clear_CmdStruct_Static();
}

void seed_First_Buffer() {
    CmdManage.CALC_CurrentIndex = 0;
    Work.Last_CalcIndex = 0;
    T_CmdStruct& seed = CmdStruct[0];
    // begin_Buffer inverts both values, so the first real pass, in buffer 1, gets mask 0 and Dir
    // 1.
    seed.DirIndexMask = 0x80;
    seed.Dir = -1;
    seed.RowNum = 0;
    seed.Row_Max = 0;
    seed.Racking.Value = 100;
    // Guides are numbered from 1, hence one element more than their count.
    std::copy_n(YG, YG_All.Nb + 1, seed.YG_Copy);
    begin_Fabric();
}

// ---- Run without a program

i32 calc_Run_Standard() {
    T_CmdStruct& pass = calc_Pass();
    const i32 inch = cnt_per_Inch();
    const i16 right = static_cast<i16>(Cnt.Pos_First), left = static_cast<i16>(Cnt.Pos_Sel_End);
    pass.pCarSpeed = &Car_Speed.Standard;
    pass.pTkDw_Up = &TkDw_Up.Standard;
    pass.Racking.Value = 100;
    pass.Racking.NewPos = 0;
    pass.Comb_With = 0;
    pass.CarPos_R = right;
    pass.CarPos_L = left;
    T_CmdEntry* tail = nullptr;
    if (pass.DirIndexMask) {
        pass.Kind = STEP_RIGHT;
        // Counts fall on the way right and rise on the way left. The hand-over is released one
        // inch inside the starting edge: with 100 counts per inch and left at 5000, at 4900.
        append_Event(&tail, left - inch, send_NextCmdStruct);
        append_Event(&tail, right, manage_CarDecel_InitSide);
        // An edge beyond the deceleration limit needs an earlier speed cut, 10 inches ahead of
        // that limit. With 100 counts per inch, a limit of 500 and an edge at 300, it comes at
        // 1500. Decel_Set records that the pass has this event.
        if (right < Car_Speed.CarDecel_Cnt_R) {
            append_Event(&tail, Car_Speed.CarDecel_Cnt_R + 10 * inch, set_CarVel_Decel);
            pass.Decel_Set = 1;
        }
    } else {
        pass.Kind = STEP_LEFT;
        append_Event(&tail, right + inch, send_NextCmdStruct);
        append_Event(&tail, left, manage_CarDecel_OtherSide);
        if (Car_Speed.CarDecel_Cnt_L < left) {
            append_Event(&tail, Car_Speed.CarDecel_Cnt_L - 10 * inch, set_CarVel_Decel);
            pass.Decel_Set = 1;
        }
    }
    append_TravelStop(&tail);
    // Another pass always follows, so this run ends through is_Run_Going and not through its
    // generator.
    return 1;
}

// ---- Pass loop of one program

void prepare_Buffer() {
    // Must be cleared before the generator runs: a value left over from an earlier pass would keep
    // manage_Calculation from ever handing this one over.
    Work.Pass_Aborted = 0;
    CmdManage.CALC_CurrentIndex = (CmdManage.CALC_CurrentIndex + 1) % CmdManage.NbStruct;
    begin_Buffer();
    for (T_Repeat& cycle : calc_Pass().Repeats) cycle = {}; // a press-off has none
}

void begin_Buffer() {
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    // Adding NbStruct - 1 instead of subtracting 1 keeps the index from going negative: with 4
    // buffers, the one before buffer 0 is (0 + 3) % 4 = 3.
    const T_CmdStruct& before = CmdStruct[(buffer + CmdManage.NbStruct - 1) % CmdManage.NbStruct];
    free_CmdStruct(buffer);
    T_CmdStruct& pass = CmdStruct[buffer];
    pass.DirIndexMask = before.DirIndexMask ^ 0x80;
    pass.Dir = -before.Dir;
    pass.Racking.Value = before.Racking.Value;
    // Copies just the T_Course part of the previous pass. It has to come after free_CmdStruct, and
    // whatever lies outside that part must be carried over by name, as the lines around do.
    static_cast<T_Course&>(pass) = before;
    pass.WithComb = before.WithComb;
    for (i32 guide = 1; guide <= YG_All.Nb; guide++) pass.YG_Out_Trap[guide] = before.YG_Out_Trap[guide];
    // The carriage starts where the last pass ended, so the position on that side is kept. The one
    // on the far side is left to the generator.
    if (pass.DirIndexMask)
        pass.CarPos_L = before.CarPos_L;
    else
        pass.CarPos_R = before.CarPos_R;
    if (Stitch.EndOfCourse_0) {
        for (i32 s = 0; s < System.Nb; s++) {
            for (T_CmdStitch* stitch : {&pass.S[s].Stitch_F, &pass.S[s].Stitch_B}) {
                stitch->Set = 1;
                stitch->Value = stitch->Next_Value = Stitch.Offset;
            }
        }
    }
}

// Decides which generated program, if one is needed, comes before the panel. In a batch a previous
// panel is enough, unless Adapt.Comb_Panel is set; outside a batch it takes NC adaptation with a
// valid old state, and oldPanel becomes -1. Returns -1 when the rack or the yarn guides cannot be
// initialised.
static i32 choose_Transition(i16* oldPanel) {
    const bool fromPanel = Package.Batch
                               ? !Adapt.Comb_Panel && (*oldPanel || (NC_Adaptation() && Adapt.Old_Valid))
                               : NC_Adaptation() && Adapt.Old_Valid;
    i32 transition = fromPanel ? TRANSITION_PANELS : TRANSITION_NONE;
    if (!Package.Batch) *oldPanel = -1;
    if (is_AutoStartB4Run_2B_Done()) {
        if (!transition) {
            transition = TRANSITION_START;
        } else {
            // Another transition already leads to the panel, so no start program is chosen. The
            // request is used up here, and rack and guides are initialised directly instead.
            set_AutoStartB4Run_2B_Done(0);
            if (init_Rack(nullptr) || init_YarnGuides_All(2)) return -1;
        }
    }
    // Tested last because a pending end panel overrides both earlier choices.
    if (McState.AutoStartEndPanel_2B_Done && !McState.AutoStartEndPanel_Done)
        transition = TRANSITION_END_PANEL;
    return transition;
}

// A generated program is knitted; the panel's own program comes next.
static void end_Transition(i32* transition, i16 newPanel) {
    drop_Generated(newPanel);
    *transition = TRANSITION_NONE;
}

// After the pass loop of a counted run: loads the panel's own program again, if a generated one has replaced it.
static void restore_Panel(i32 transition, i16 newPanel) {
    // Done for a batch even when no generated program is loaded, hence before the early return.
    if (Package.Batch) Reset_DEZ();
    if (!transition) return;
    restore_Program(newPanel);
    if (Work.Stop & STOP_NOW) {
        McState.AutoStartEndPanel_2B_Done = 0;
        McState.AutoStartEndPanel_Done = 0;
    }
}

static void begin_Program() {
    Work.Stop_Decel = 0;
    park_AtEnd(false);
    // Clears the two repeat bits in one atomic step, so other stop requests, even one arriving at
    // this moment, are kept.
    Work.Stop.fetch_and(static_cast<u8>(~(STOP_REPEAT_INNER | STOP_REPEAT_OUTER)));
    init_YG_Mot_Plating();
    init_YG_Mot_Release();
    if (Work.First_Run) Clean_Init_NbPassTodo();

    seed_First_Buffer();
    CmdStruct[0].MultiArticle = 0;
    // Set in the seed buffer because begin_Buffer copies WithComb from pass to pass; it must
    // follow seed_First_Buffer.
    if (Work.Sample && Sample.Data[Sample.Current].WithComb) CmdStruct[0].WithComb = 1;
    if (!Comb.With || (TkDw_Up.Closed && TkDw_Up.Speed_State != -1)) {
        TkDw_Up.Closed = 1;
        TkDw_Up.Speed_State = 0;
    }
}

// Loads the next program of a counted run and sets its cursor to the first step. 1 done, 0 there is none, -1 the run
// ends.
static i32 select_Program(i32* transition, i16 oldPanel, i16 newPanel) {
    // Read once, before Select_Panel, so that all the tests below agree. When the end panel is
    // done, Select_Panel still runs, but the result is 0 and the pass loop ends.
    const bool endPanelDone = McState.AutoStartEndPanel_Done;
    if (endPanelDone) *transition = TRANSITION_NONE;
    u8 abort = 0;
    const bool selected = Select_Panel(transition, oldPanel, newPanel, &abort);
    if (abort) return -1;
    if (endPanelDone && NC_Production_Enabled()) NC_set_PanelDone_2_NbFiles();
    if (endPanelDone || !selected) return 0;
    pSelSet = Sample.Data[Sample.Current].Sel.Set;
    get_First_Traverse();
    return 1;
}

// After a power failure: the passes knitted before it count for the piece, or its progress would be shown wrongly.
static void count_Passes_On() {
    // Called once the first pass is calculated and before it is sent, so its number already
    // includes the saved ones: Nb_Pass 1 with 120 saved passes gives 121.
    Work.Nb_Pass += static_cast<i32>(Work.Saved_Course.PassNum);
    CmdStruct[Work.Last_CalcIndex].PassNum = static_cast<u32>(Work.Nb_Pass);
}

i32 manage_Calculation(i16 oldPanel, i16 newPanel) {
    begin_Program();
    i32 transition = choose_Transition(&oldPanel);
    if (transition < 0) return -1;

    bool first = true;
    u8 restored = 0;
    while (is_Run_Going()) {
        if (Work.Sample && first) {
            const i32 status = select_Program(&transition, oldPanel, newPanel);
            if (status < 0) return -1;
            if (status == 0) break;
            restored = get_restorePanel_Traverse();
        }
        if (first) {
            begin_Comb_Run();
            begin_Fabric();
            Work.Nb_Pass = 0; // loading has changed it
        }
        prepare_Buffer();
        Work.Last_CalcIndex = CmdManage.CALC_CurrentIndex;
        // Zero marks this pass as the last one. It must still be sent and handed over, so the
        // value is not looked at until after that.
        const bool goesOn = FnCalc() != 0;
        follow_Fabric(calc_Pass());
        // The pass keeps its own copy of the guide and feeder states, because calculating the next
        // pass can change the shared tables while this one is still waiting or being knitted.
        std::copy_n(YG, YG_All.Nb + 1, calc_Pass().YG_Copy);
        std::copy_n(YF, std::size(YF), calc_Pass().YF_Copy);
        // An aborted pass is not handed over: this waits until the operator has seen the alarm, which ends the run.
        while (is_Run_Going() && (CmdManage.READ_NextIndex != NEXT_OPEN || Work.Pass_Aborted)) {
            follow_Saved_Panel();
            sleep_ms(20);
        }
        if (!is_Run_Going()) break;

        if (first) {
            if (restored) count_Passes_On();
            const i32 status = send_First_Pass(restored);
            if (status) return status;
            first = false;
        } else {
            if (Sel_All.Enable) send_Sel_2Can();
            send_pCmd(Work.Last_CalcIndex, CmdStruct[Work.Last_CalcIndex].CmdTable);
            // Set after the commands are sent: from here on the reader may take this buffer at the
            // reversal.
            CmdManage.READ_NextIndex = Work.Last_CalcIndex;
        }
        if (goesOn) continue;
        if (!is_Run_Going()) break;
        // With no generated program in front, the end of the program is the end of the panel.
        // Otherwise the loop goes round again and loads the panel's own program.
        if (!Work.Sample || !transition) {
            Work.Stop_Decel = 1;
            break;
        }
        Wait_Adapt_to_Panel(transition);
        if (!is_Run_Going()) break; // the panel's own program is loaded again below
        end_Transition(&transition, newPanel);
        // Makes the next round select a program, restart the pass count and use send_First_Pass.
        // The ring is not seeded again, so the direction keeps alternating from the last generated
        // pass.
        first = true;
    }

    if (Work.Sample) restore_Panel(transition, newPanel);
    return 0;
}

// ---- The thread

static void manage_Work_Init() {
    if (Work.Sample && Work.Pieces_ToDo < 1) Work.Pieces_ToDo = 1;
    Work.First_Run = 1;
    Work.Stop = 0;
    TkDw_Up.Standard.Value = TkDw_Up.Speed.Value;
    clear_Stop_Controls();
    stop_IdleMode();
    for (u8 direction : {0x80, 0}) {
        exchange_Static(
            WAIT_INPUT,
            [](i32 buffer) {
                return cmd_setDir(buffer, Broadcast[CAN_A].Mask, ANSWER_WANTED, POS_NOW,
                                  CmdStruct[buffer].DirIndexMask);
            },
            nullptr, direction);
    }
    stop_IdleMode();
    CmdManage.CALC_CurrentIndex = -1; // also when the exchange could not be sent
    init_CmdStruct_All();
    // A negative index tells the wait in run_Uncounted that there are no answers to wait for.
    CmdManage.READ_BuildIndex = -1;
    CmdManage.CALC_CurrentIndex = 0;
    Work.Last_CalcIndex = 0;
    McState.DirMask = 0;
}

// For runs without Work.Sample, which never reach select_Program: the selection sets and the first
// traverse must be ready before the pass loop starts.
static void start_Program(i32 (*generator)()) {
    init_YarnFeeder_4_Knitting();
    pSelSet = Sample.Data[Sample.Current].Sel.Set;
    get_First_Traverse();
    FnCalc = generator;
}

// A run that counts no pieces: start and end sequences, the carriage without a program.
static void run_Uncounted() {
    while (ErrState.Displayed && McState.Run) sleep_ms(50);
    my_assert_Text(McState.CarMode == CAR_MODE_STOP || McState.CarMvt == CAR_MVT_INITIALIZED,
                   "(McState.CarMode == CAR_MODE_STOP) || (McState.CarMvt == CAR_MVT_INITIALIZED)");
    Buzzer.EndOfWork = 0;
    if (Work.PressOn)
        start_Program(calc_Knit);
    else if (Work.PressOff)
        FnCalc = calc_PressOff;
    else if (Work.Mode_Run)
        start_Program(calc_Knit);
    else
        FnCalc = calc_Run_Standard;

    // RunCalc may have been cleared while the alarm was still displayed.
    if (Work.RunCalc) {
        reset_Pass_Ring();
        manage_Calculation(0, Sample.Current);
        ctrl_EndOfWork();
        return;
    }
    // Stopped before it began: waits for the answers to commands that were sent already.
    for (i32 i = 0; i < 500 && McState.Run; i++) {
        // Read again in each round, since the reader may move on. 500 rounds of 20 ms limit the
        // wait to about 10 s.
        const i32 buffer = CmdManage.READ_BuildIndex;
        if (buffer < 0 || CmdStruct[buffer].NbAns_Waited == 0) break;
        sleep_ms(20);
    }
}

static void begin_Piece_Time() {
    begin_PieceClock();
    const bool begun = Work.SavedPanel_State || is_Cycle_Begun();
    // For a resumed piece the start is moved back by the time already knitted: at clock 1000 with
    // 300 begun it becomes 700, so the elapsed time goes on from 300.
    Work.Time_Start = static_cast<i32>(clock_Time()) - (begun ? +Work.Time_Begun : 0);
}

// No further piece begins after a stop request, on battery, or while the comb still holds the fabric.
static bool is_Last_Piece() {
    return (Work.Stop & STOP_PIECE) || get_RunBattery_Activated() || Work.Comb_Holds;
}

// One piece: the program, or a run through the panels of a batch. False when the whole run ends here.
static bool run_Piece(i16* oldPanel) {
    bool listEnd = !Package.Batch;
    i32 result = 0;
    for (;;) {
        update_ConfigFile();
        NC_Set_Panel_State(-2);
        result = Manage_Panel(*oldPanel, Sample.Current);
        // A restart is not carried out on battery; the run ends instead.
        if (get_Stop_And_Restart() && get_RunBattery_Activated()) result = -1;
        if ((Work.Stop & STOP_NOW) || result == -1) {
            NC_Set_Done_Panels(-1);
            break;
        }
        // Knits the same panel again as if none came before it. The flag set here makes
        // choose_Transition pick the start program or initialise rack and guides.
        if (get_Stop_And_Restart()) {
            set_Stop_And_Restart(0);
            set_AutoStartB4Run_2B_Done(1);
            *oldPanel = 0;
            Work.Stop_Decel = 0; // run_Counted says why
            if (!Package.Batch) begin_Piece_Time();
            continue;
        }
        if (!Package.Batch) break;
        // The end panel closes the batch: the list goes back to its beginning, and the piece is
        // reported as complete so that run_Counted reaches its own test of this flag.
        if (McState.AutoStartEndPanel_Done) {
            Package.Current = 1;
            choose_Next_Panel();
            listEnd = true;
            break;
        }
        *oldPanel = Sample.Current;
        // oldPanel is noted before choose_Next_Panel selects another one, so the next Manage_Panel
        // gets both the panel just knitted and the one to come.
        count_Panel();
        listEnd = choose_Next_Panel();
        if (!listEnd) {
            Work.Time_Begun = knitting_Time();
            keep_Order();
        }
        Work.Stop_Decel = 0; // run_Counted says why
        if (listEnd || is_Last_Piece()) break;
    }
    if ((Work.Stop & STOP_NOW) || !is_Run_Going() || result == -1) return false;
    // A batch left between two panels gives false here, so an unfinished piece is not counted.
    return listEnd;
}

// Notes the knitting times of the piece and the panel under way, for a saved panel. One that has not begun in this run
// keeps its time.
static void note_Begun() {
    if (!Work.SavedPanel_State) return; // a panel that is given up doesn't count
    const T_PackagePanel& panel = Package.Panel[Package.Current];
    if (Work.Time_Start) Work.Time_Begun = knitting_Time();
    if (panel.Start_Time) Work.Panel_Begun = knitting_Time(panel);
}

static void run_Counted() {
    i16 oldPanel = 0;
    Buzzer.EndOfWork = Buzzer.Enable_1;
    while ((Work.Pieces_ToDo > 0 || McState.AutoStartEndPanel_2B_Done) && is_Run_Going()) {
        keep_Order();
        if (Package.Batch && Prepare_GFs_Pos()) break;
        if (NC_Adaptation() && !Sample.Data[Sample.Current].WithComb && Prepare_GFs_Pos()) break;
        begin_Piece_Time();
        if (!run_Piece(&oldPanel)) break;
        // Reads and clears the flag in one step, and leaves before count_Piece, so the end panel
        // does not count as a piece.
        if (McState.AutoStartEndPanel_Done.exchange(0)) break;
        count_Piece();
        // While the carriage parks, a stop request means "after this piece". From here on it means "now": the
        // next piece has not begun.
        Work.Stop_Decel = 0;
        // A pending end panel skips the stop tests below and is knitted even when no pieces are
        // left.
        if (McState.AutoStartEndPanel_2B_Done) continue;
        if (is_Last_Piece()) break;
        if (Package.Batch && (Work.Stop & STOP_BATCH)) break;
        if (is_Guide_Misplaced()) break;
    }
    // Must come before Time_Start is zeroed, because note_Begun takes zero to mean that no piece
    // has begun. keep_Order follows, so that it finds the updated times.
    note_Begun();
    Work.Time_Start = 0;
    keep_Order();
}

void clear_Work_Kind() {
    for (Atomic<u8>* kind :
         {&Work.PressOff, &Work.Sample, &Work.WithComb, &Work.PressOn, &Work.PressOff_Mode})
        *kind = 0;
    Work.Mode_Run = 0;
}

void* manage_Work(void*) {
    Is_Work_Thread = true;
    while (McState.Run) { // 0 already when the start-up fails right after this thread was made
        // Cleared before the wait, not after it: the main thread fills in the kind of run first
        // and sets RunCalc last, so clearing later would wipe a prepared run.
        clear_Work_Kind();
        Work.RunCalc = 0;
        Work.Comb_Holds = 0;
        while (!Work.RunCalc && McState.Run) sleep_ms(50);
        if (!McState.Run) break;

        McState.isWorking = 1;
        if (NC_Machine_Init()) manage_Work_Init();
        if (Work.Sample)
            run_Counted();
        else
            run_Uncounted();
        if (!NC_Production_Started()) manage_Work_End();
        Screen.GoRoot = 1;
        clear_Stop_Controls();
        if (!NC_Production_Enabled()) Work.Stop.fetch_and(STOP_NOW); // the other requests were for this run
        forget_Stop_And_Restart();
        McState.isWorking = 0;
    }
    return nullptr;
}
