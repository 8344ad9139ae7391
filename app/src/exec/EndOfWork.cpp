// Stop requests, the end of a run, and what is counted when a piece is finished.
#include "exec/EndOfWork.h"
#include "Clock.h"
#include "carriage/Alarms.h"
#include "carriage/BatteryRun.h"
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageManage.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/CarriageState.h"
#include "carriage/GuideStates.h"
#include "carriage/HandOver.h"
#include "carriage/PieceClock.h"
#include "carriage/PowerInputs.h"
#include "carriage/Restart.h"
#include "carriage/TakeDownPull.h"
#include "comm/CmdBuffers.h"
#include "comm/CmdLock.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_Out.h"
#include "comm/Messages.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Buzzer.h"
#include "devices/Clean.h"
#include "devices/Device.h"
#include "devices/Greasing.h"
#include "devices/Relay_Z.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/Brushes.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/IntarsiaBlow.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/Hanging.h"
#include "exec/StartKnitting.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/Alarms.h"
#include "records/Bus.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <algorithm>

// ---- Stop request

static i32 stop_Standing() {
    release_ManAuto();
    Buttons.TkDw_Close = Buttons.TkDw_Open = 0;
    Buttons.Pressed = 0;
    Work.Stop_Decel = 0;
    Work.RunCalc = 0;
    Work.Stop.fetch_or(STOP_NOW);
    park_AtEnd(true);
    set_Reversal(NoReversal);
    return 0;
}

// Slows the carriage down before the end of the pass under way.
static void add_Decel_Event() {
    CmdLock lock;
    const i32 current = CmdManage.READ_CurrentIndex, build = CmdManage.READ_BuildIndex;
    if (current < 0 || build < 0) return;
    T_CmdStruct& pass = CmdStruct[current];
    if (pass.Decel_Set && pass.CarPos_R != NO_POS_R) return;
    pass.Decel_Set = 1;
    send_pCmd(build, cmd_Position(build, Car_Speed.CarDecel_Cnt_R, set_CarVel_Decel));
}

// Stops the run while the carriage is parked between two programs. False when the next one has begun just now.
static bool stop_Parked() {
    CmdLock lock; // send_First_Pass holds it while it sends the pass
    if (!is_Car_Parked()) return false;
    Work.Stop_Decel = 1;
    Work.RunCalc = 0;
    Work.Stop.fetch_or(STOP_NOW);
    return true;
}

// The run can end with this pass: the carriage runs to the init side, and no guide will wait before its trap with a
// yarn that is neither held nor cut. On battery the piece goes on later, so the pass must be one from which it can.
static bool can_Park() {
    const i32 current = CmdManage.READ_CurrentIndex;
    if (!is_Car_Moving() || !McState.DirMask || carriage_Turns() || current < 0) return false;
    return Work.RunBattery_Activated ? RunBattery_StopPass_Requested()
                                     : CmdStruct[current].Trap_Steps[3] == 0;
}

i32 ctrl_Run_Stop() {
    const T_SampleData& program = Sample.Data[Sample.Current];
    const bool combPhase =
        program.WithComb && McState.CarMvt == CAR_MVT_STOP && Work.Row_Count <= program.Comb_Pass;
    McState.Stop_Asked = 0;
    if (combPhase || McState.CarMode == CAR_MODE_STOP) {
        ErrState.Displayed = 0; // the operator has seen the alarm that stopped the carriage
        ErrState.Displayed_Esc = 0;
        return stop_Standing();
    }
    if (Work.Stop_Decel) {
        const bool again = get_Stop_And_Restart(); // the piece was given up, and begins again after this pass
        if (again) Work.RunCalc = 0;
        Work.Stop.fetch_or(again ? STOP_NOW : STOP_PIECE);
        return 0;
    }
    if (!Work.RunCalc) return 0; // another stop is under way
    if (stop_Parked()) return 0;
    if (!can_Park()) {
        McState.Stop_Asked = 1;
        return 0;
    }
    park_AtEnd(true);
    add_Decel_Event();
    Work.Stop_Decel = 1;
    Work.RunCalc = 0;
    Work.Stop.fetch_or(STOP_NOW);
    return 0;
}

// An alarm or a button has stopped the carriage before it could park. The stop request waits until the operator has
// seen the alarm, and has sent the carriage on if guides are on their way into their traps. A second request ends the
// run at once.
static bool is_Stop_Held() {
    return McState.CarMode == CAR_MODE_STOP && (ErrState.Displayed || read_ToTrap_Step());
}

void follow_Stop() {
    const bool home = Work.RunBattery_Activated && McState.CarMode != CAR_MODE_STOP && can_Park();
    if (home || (McState.Stop_Asked && !is_Stop_Held())) ctrl_Run_Stop();
}

// ---- After the last pass

// Lets the boards save the positions of the guide motors.
static void save_Guide_Motors() {
    auto& state = YG_All.Mot.State;
    disp_Comment(TXT_SAVING_GUIDE_POSITIONS);
    if (!Pass_Begun && state.Process == YG_MOT_SAVED)
        state.Process = YG_MOT_READY; // the guides have moved since they were saved
    for (i32 i = 0;; i++) {
        if (state.Process == YG_MOT_READY) {
            cancel_Delay(state.idxDelayedAction);
            save_YarnGuides_Mot_State();
            if (state.Process == YG_MOT_READY) break;
        }
        if (state.Process == YG_MOT_SAVED) break;
        if (i > 500) {
            get_Alarm_Confirmation(ALARM_BOARDS_SILENT, TXT_PRESS_OK, ASK_OK);
            break;
        }
        sleep_ms(10);
    }
    clear_Comment();
}

// Takes the motors' positions over into the guides' records: a stopped pass has not moved all guides as calculated.
static void note_Guide_Places() {
    if (!YG_All.With_Motor || !YG_All.Enable) return;
    for (i32 i = 0; i < 1000 && is_Device_Moving() && McState.Run; i++) sleep_ms(10);
    save_Guide_Motors();
    if (YG_All.Mot.State.Process != YG_MOT_SAVED) return;
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (is_Guide_Fitted(i) && YG[i].Mot.State == YG_MOT_INITIALISED)
            YG[i].Pos_EndOfWork = YG[i].Pos_Saved;
}

void wait_LastAnswers() {
    if (CmdManage.READ_CurrentIndex < 0) return;
    const T_CmdStruct& pass = running_Pass();
    u32 moves = Nb_Moves; // only motors need long, and one may follow the other
    for (i32 i = 0; i < 1000 && pass.NbAns_Waited > 0 && McState.Run; i++) {
        sleep_ms(10);
        const bool waits = is_CutOff(); // a motor without power waits for the operator's MAN
        if (waits && Work.Stop & STOP_NOW) break;
        if (waits || moves != Nb_Moves) i = 0;
        moves = Nb_Moves;
    }
}

// Gives up moves that a power cut has interrupted. If guides were on their way into the traps of a unit, the operator
// gets an alarm, because their yarns may be neither held nor cut.
static void give_Up_CutOff(const T_CmdStruct& pass) {
    const bool right = pass.DirIndexMask != 0;
    const auto any = [&] {
        return std::any_of(pass.Trap_Mvt, pass.Trap_Mvt + YG_MAX, [](i32 mvt) { return mvt != 0; });
    };
    if (forget_CutOff() && (right ? is_YT_Mot_R() : is_YT_Mot_L()) && any())
        get_Alarm_Confirmation(right ? ALARM_RIGHT_TRAP_MOTOR : ALARM_LEFT_TRAP_MOTOR, TXT_PRESS_OK, ASK_OK);
}

// Sets the records of the guides back to the pass that was executed last: they run ahead with the calculation, and for
// solenoid guides no motor tells the position. Guides that the run has not moved keep the state of the run before.
static void recall_Guides(const T_CmdStruct& pass, bool begun) {
    const i32 before = static_cast<i32>(&pass - CmdStruct + CmdManage.NbStruct - 1) % CmdManage.NbStruct;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!YG_All.With_Motor) {
            const T_YG& guide = (begun ? pass : CmdStruct[before]).YG_Copy[i];
            YG[i].State = guide.State;
            YG[i].Pos_EndOfPass = guide.Pos_EndOfPass;
        }
        if (YG[i].State <= YG_SIDE_L) YG[i].State = static_cast<T_YGState>(YG[i].State_Copy.load());
    }
}

// The carriage stands on the init side: the pass to there is done, or the next one has not begun.
static void settle_Parked(T_CmdStruct& pass) {
    const bool done = pass.DirIndexMask != 0;
    settle_Fabric(pass, done, false);
    recall_Guides(pass, done);
    if (done) {
        settle_Guides(pass, PASS_PARKED);
        update_YG_Pos_EndofWork();
        runBattery_saveState();
    }
    wait_LastAnswers();
    give_Up_CutOff(pass);
    if (Work.SavedPanel_State) note_Guide_Places();
}

// The carriage stands in the middle of the pass, or before it.
static void settle_Stopped(T_CmdStruct& pass) {
    settle_Fabric(pass, Pass_Begun, true);
    recall_Guides(pass, Pass_Begun);
    give_Up_CutOff(pass);
    if (Pass_Begun || YG_All.With_Motor) settle_Guides(pass, PASS_STOPPED);
    update_YG_Pos_EndofWork();
    note_Guide_Places();
}

void ctrl_EndOfWork() {
    while (Work.Stop_Decel == 1 && is_Parking()) sleep_ms(10);
    if (McState.CarMvt != CAR_MVT_INITIALIZED) {
        // From here on nothing would stop a carriage that is started by MAN.
        release_ManAuto();
        if (is_Car_Moving()) stop_Carriage();
    }
    // A cover or a fault may have stopped the carriage just now: it must stand before the motors lose their torque.
    await_CarStop();
    if (!McState.Run) return;
    follow_Saved_Panel();
    T_CmdStruct& pass = CmdStruct[std::max<i32>(CmdManage.READ_CurrentIndex, 0)];
    if (McState.CarMvt == CAR_MVT_INITIALIZED)
        settle_Parked(pass);
    else
        settle_Stopped(pass);
    keep_Saved_Panel();
}

// ---- Devices off

static T_CmdEntry* build_All_Off(i32 buffer) {
    T_Chain chain;
    const auto out = [&](u16 id, u8 state) { chain.add(cmd_Out(buffer, id, state)); };
    const auto analog_Off = [&](u16 id) {
        chain.add(cmd_setOut_Analog(buffer, boards_of(id), 0, id, POS_NOW, 0));
    };
    const auto torque_Off = [&](u16 id, u8 function) {
        return cmd_setMot_EnableTorque(buffer, boards_of(id), function, id, POS_NOW, 0);
    };

    chain.add(torque_Off(CAR_MOT, ANSWER_WANTED));
    T_CmdEntry* takeDown = cmd_TkDw_Up_Speed(buffer, 0, 0, ANSWER_WANTED);
    after(takeDown, torque_Off(TKDW_UP_MOT, 0));
    chain.add(takeDown);
    chain.add(torque_Off(RACK_MOT, 0));
    if (YarnPick.Enable) {
        for (u16 id : {YPICK_MOT_R_H1, YPICK_MOT_L_H1}) {
            if (!component_exists(id)) continue;
            chain.add(torque_Off(id, 0))->pFn_AnsErr = manage_Alarm_Motor;
        }
    }
    if (TkDw_Low.With) {
        out(TKDW_LOW_VAL, 1);
        analog_Off(TKDW_LOW_MOT);
    }
    if (Comb.With) {
        analog_Off(COMB_MOT_H1);
        out(COMB_DIR_H1, 0);
    }
    chain_Air(buffer, chain, 0);
    manage_IntarsiaBlow_Off(nullptr);
    manage_Clean_Off(nullptr);
    Comb.Blow_On = 0;
    YarnPick.Vac_R = 0;
    YarnPick.Vac_L = 0;
    out(AUTO_LMP, 0);
    out(STATE_LMP, 1);
    disable_cmd_brushes(&chain.pLast);
    return chain.pFirst;
}

// Calls the operator with lamp and buzzer, and shows the reason until a key is pressed.
static void call_Operator(i32 comment) {
    disp_Comment(comment);
    set_Out_Static(STATE_LMP, 3);
    if (!Buzzer.EndOfWork) set_Buzzer_On_Static();
    wait_Key_Pressed();
    set_Out_Static(STATE_LMP, 1);
    set_Buzzer_Off_Static();
}

bool is_Guide_Misplaced() {
    u8 misplaced[YG_MAX] = {};
    return Work.Sample && !Package.Batch && Work.Pieces_ToDo > 0 && find_Misplaced_Guides(misplaced);
}

void manage_Work_End() {
    end_Drive();
    const bool failed = Work.RunBattery_Activated.exchange(0); // here: the supply may fail between two pieces
    stop_IdleMode();
    CmdManage.CALC_CurrentIndex = 0;

    cancel_Tir();
    cancel_DelayedAction_D29();
    forget_Comb_Mvt();
    send_DisabledError_All(Broadcast[CAN_A].Mask);
    ErrState.Motors_Stand = 0; // after the end of all watches: until then an input could set it again
    if (ALIM_WARN_Ctrl && get_In_Static(ALIM_FAULT) == 0) { // failed and back, but not acknowledged yet
        set_Out_Static(POWER_VAL, 1);
        ALIM_WARN_Ctrl = 0;
    }
    if (YG_All.With_Motor && YG_All.Enable) {
        cancel_Delay(YG_All.Mot.State.idxDelayedAction);
        YG_All.Mot.State.Process = YG_MOT_READY;
        YG_All.Mot.State.NbWait = 0;
    }

    clear_CmdStruct_Static();
    exchange_Static(WAIT_OUTPUT, build_All_Off);
    if (Buzzer.EndOfWork == 1)
        set_Buzzer_On_Static();
    else
        set_Buzzer_Off_Static();

    if (get_In_Static(CAR_INIT) == 1) cmd_SystCams_All(0);
    if (is_Sinker_active()) set_Sinker_Out_All_General(0, 0);
    set_Relay_Z_Out_All_General(0);
    set_Greasing_Out_All_General(0);
    init_YarnFeeder(0, 0);
    if (YG_All.With_Motor)
        disable_Tork_YarnGuides_Mot_All();
    else
        cmd_YarnGuides_Out_All(0);
    // When the application ends during the run, ctrl_EndOfWork has not found out where the guides stand: the places that
    // were stored when the run began stay.
    if (McState.Run) keep_Guide_Places([](i32) { return false; });
    end_Alarms();

    if (failed) {
        if (get_SavedPanel_State() && !is_File_BatteryRun_Exist())
            disp_Alarm(ALARM_STORAGE_FULL); // no room for it
        call_Operator(TXT_POWER_FAILURE);
    }
    if (Work.Comb_Holds && !(Work.Stop & STOP_NOW)) call_Operator(TXT_COMB_HOLDS_FABRIC);
    if (!Work.Stop && is_Guide_Misplaced()) call_Operator(TXT_GUIDES_NOT_PARKED);
    clear_Comment();
    disp_SupplyFault();
}

// ---- Counters

static i32 seconds_Since(i64 start) { return static_cast<i32>(clock_Time() - start); }

void count_Panel() {
    T_PackagePanel& panel = Package.Panel[Package.Current];
    const i32 time = seconds_Since(panel.Start_Time);
    panel.Done++;
    panel.Total += time;
    if (time <= panel.Min) panel.Min = time;
    panel.Last = time;
    panel.Last_Unstop = knitting_Time(panel);
    Sample.Data[Sample.Current].ModParam.NbPass = panel.NbPass = Work.Nb_Pass;
    panel.Current++;
}

void count_Piece() {
    Work.Pieces_ToDo--;
    Work.Pieces_Done++;
    NC_Set_Done_Panels(Work.Pieces_Done);
    auto& program = Sample.Data[Sample.Current].ModParam;
    if (!Package.Batch && program.NbPass != Work.Nb_Pass) {
        program.NbPass = Work.Nb_Pass;
        program.Modified = 1;
    }
    const i32 time = seconds_Since(Work.Time_Start);
    Work.Time += time;
    if (time <= Work.Minimum) Work.Minimum = time;
    Work.Time_Last_UnStop = knitting_Time();
    Work.Time_Last = time;
    // Before the machine switches itself off the guides go to their traps.
    if (YG_All.ToTrap_End && McState.AutoOff && !get_RunBattery_Activated() &&
        (!NC_Production_Enabled() || (Work.Stop & STOP_PIECE)))
        McState.AutoStartEndPanel_2B_Done =
            Work.Pieces_ToDo == 0 || (Work.Stop & ~STOP_AND_RESTART) == STOP_PIECE;
}
