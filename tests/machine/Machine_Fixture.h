#pragma once
// The application on the simulated machine of the room, without a screen, in free time, in two sizes:
//   OnTheBus  settings of the machine and bus reader: for what goes over the bus
//   Machine   everything, boards configured, calculation thread at work; the operator is
//             a function that gives the next key
#include "Carriage.h"
#include "Clock.h"
#include "Files.h"
#include "FreeTime.h"
#include "Inputs.h"
#include "Log.h"
#include "Machine.h"
#include "Simulation.h"
#include "carriage/Alarms.h"
#include "carriage/BatteryRun.h"
#include "carriage/Reader.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include "comm/Download.h"
#include "comm/MT_Conf.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "common/Fixture.h"
#include "config/Components.h"
#include "config/ConfigFile.h"
#include "config/Machine.h"
#include "config/NeedleBed.h"
#include "config/Vocabulary.h"
#include "devices/knitting/Selections.h"
#include "devices/yarn/YarnGuides.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "program/Load.h"
#include "records/Alarms.h"
#include "records/Bus.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Sides.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "screens/InterfacesInternal.h"
#include "screens/production/Production.h"
#include "screens/run/HMI_Run.h"
#include "start/Application.h"
#include "start/BusTables.h"
#include "start/Start.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <string>

// Gives the room the settings and programs of another machine; to be called before anything reads them. "" keeps
// those of the room. 0 = done.
inline i32 change_Machine(const std::string& machine) {
    if (machine.empty()) return 0;
    return std::system(("MACHINE=" + machine + " /project/simulator/furnish /").c_str());
}

// Answers a question like "Yarn guides not parked 3R 4R": pushes these guides to their traps.
inline void park_Guides() {
    std::string question;
    {
        DisplayLock lock(mutex_Display);
        if (Screen.Comment.Pending) question = std::string(Screen.Comment.Text) + ' ';
    }
    if (question.find(comment_Text(TXT_GUIDES_NOT_PARKED) + ' ') != 0) return;
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (const std::string name = YG[i].Name; question.find(' ' + name + ' ') != question.npos)
            sim_Panel("guide " + name + ' ' + std::to_string(pos_Needle(trap_Middle(YG[i].Trap.Num))));
}

// The usual operator, as `get_Keycode`: serves questions from other threads as the real key poll does, and answers
// all with `operator_Key`. Every second poll gives no key, for pages that wait until the key is released.
inline Atomic<u16> operator_Key = KEY_OK;
inline u16 poll_Operator() {
    static bool pressed;
    serve_Questions();
    follow_Stop();
    if (!YG_All.With_Motor) park_Guides();
    sleep_ms(10);
    pressed = !pressed;
    return pressed ? operator_Key.load() : u16{KEY_NONE};
}
inline void pause(i64 milliseconds) {
    for (const i64 end = clock_ms() + milliseconds; clock_ms() < end;) poll_Operator();
}

// Gives the keys of the list, one per poll, then ESC.
inline std::deque<u16> keys_Pressed;
inline u16 press_Next() {
    sleep_ms(10);
    if (keys_Pressed.empty()) return KEY_ESC;
    const u16 key = keys_Pressed.front();
    keys_Pressed.pop_front();
    return key;
}
// The same for pages that drop keys pressed too early.
inline u16 press_Slowly() {
    static i32 polls = 0;
    return ++polls % 4 ? u16{KEY_NONE} : press_Next();
}

// Sets what the service page would measure by two runs over the bed: the place of the needles in carriage counts.
inline void place_Needles() {
    const i32 p = Cnt.Per_Needle;
    Cnt.Offset = static_cast<u16>(p * Mc.Gauge * 25);
    Cnt.Pos_First = static_cast<u16>(Cnt.Offset + p);
    Cnt.Pos_Last = static_cast<u16>(Cnt.Offset + Mc.NbNeedles * p);
    Cnt.Pos_Sel_End = static_cast<u16>(Cnt.Pos_Last + Sel_All.SelCnt_Dist * p);
    Car_Speed.CarDecel_Cnt_R = static_cast<i16>(Car_Speed.CarDecel_Pos_R * p + Cnt.Offset);
    Car_Speed.CarDecel_Cnt_L = static_cast<i16>(Car_Speed.CarDecel_Pos_L * p + Cnt.Offset);
    Cnt.Adjusted = 1;
}

class OnTheBus : public testing::Test {
  protected:
    void SetUp() override {
        setenv("SIM_SPEED", "free", 0);
        ErrorInit("/var/log/errors.log");
        ASSERT_EQ(0, init_Variables());
        ASSERT_EQ(0, init_Config());
        ASSERT_EQ(0, init_Variables_Master());
        ASSERT_EQ(0, init_Variables_Slaves());
        init_Variables_Broadcasts();
        read_Settings();
        ASSERT_EQ(0, open_Can(CAN_A));
        update_DeviceFile();
    }
    static void hide_Menu() { // gives pages a menu zone to draw into, without a screen
        for (T_ZonePos& line : Screen.Menu.Pos) line = {};
        Screen.Menu.Lines = MENU_LINES_MAX;
    }
    virtual void read_Settings() {
        // Alarms and comments are only stored in `Screen`.
        hide_Menu();
        init_Variables_Machine();
        init_Variables_NeedleBed();
        init_Variables_Components();
    }
    void TearDown() override { close_Can(CAN_A); }
};

// What the simulated machine notices when needles lose their loops on purpose, as where a panel gets narrower.
constexpr char KNITTED_OFF[] = "forms stitches without yarn";

class Machine : public OnTheBus {
  protected:
    void SetUp() override {
        OnTheBus::SetUp();
        if (HasFatalFailure()) return;
        ASSERT_EQ(0, init_Config_Slaves());
        adjust_Counter();
        manage_Disp_Alarm_Init_All();
        ErrState.Power_On = 1;
    }
    void read_Settings() override {
        init_HMI_v0();
        get_Keycode = poll_Operator;
        hide_Menu();
        ASSERT_EQ(0, init_Config_Master());
        init_Threads();
    }
    void TearDown() override {
        if (HasFailure()) std::system("tail -n 30 /var/log/errors.log; tail -n 40 /var/log/bus.log");
        sim_Noticed(); // checks what the last run has left behind
        McState.Run = 0;
        pthread_join(thread_Calc, nullptr);
        OnTheBus::TearDown();
        // Nothing may have been noticed but what the test allows. Not with a paced clock: on a busy PC it can be late.
        if (!free_Time()) return;
        for (const std::string& line : sim_Noticed())
            if (!may_Be(line)) ADD_FAILURE() << "noticed: " << line;
    }
    std::string may_Notice; // parts of allowed lines, separated by |

  private:
    virtual bool may_Be(const std::string& line) const {
        std::istringstream parts(may_Notice);
        for (std::string part; std::getline(parts, part, '|');)
            if (!part.empty() && line.find(part) != line.npos) return true;
        return false;
    }

  protected:
    // Places the needles (place_Needles), and gives the boards the scale of the counter.
    static void adjust_Counter() {
        place_Needles();
        Racking.Check_Enable = 0; // needs values that only the service page measures
        const double perMm = Cnt.Per_Needle * Mc.Gauge / 25.4;
        double x;
        {
            Sim_Access access;
            x = carriage_X();
        }
        const i32 reference = static_cast<i32>(std::lround(Cnt.Offset + x * perMm));
        const i32 factor = static_cast<i32>(std::lround(512 * 5 / perMm)); // five encoder counts a millimetre
        exchange_Static(1000000, [&](i32 buffer) {
            return cmd_setActCnt_Ref_Value(buffer, Broadcast[CAN_A].Mask, static_cast<u16>(reference),
                                           static_cast<u16>(factor), 9);
        });
        calc_YG_PosPark();
    }

    // Waits until `isSo`, and answers questions as the main thread does. False after this time.
    static bool wait(const std::function<bool()>& isSo, i64 seconds) {
        const i64 end = clock_ms() + seconds * 1000;
        while (!isSo()) {
            if (clock_ms() > end) return false;
            poll_Operator();
        }
        return true;
    }
    // Starts the carriage: holds MAN until it moves, then AUTO too. False when it does not run by itself.
    static bool hold_ManAuto() {
        const auto reaches = [](i32 mode) { return wait([=] { return McState.CarMode == mode; }, 30); };
        sim_Panel("press MAN");
        bool runs = reaches(CAR_MODE_MANUAL);
        if (runs) {
            sim_Panel("press AUTO");
            runs = reaches(CAR_MODE_AUTO);
        }
        sim_Panel("release AUTO");
        sim_Panel("release MAN");
        return runs;
    }
    static void press_Auto() {
        const auto watched = [] {
            const Sim_Access access;
            return watch_Armed(MAN_BUTTON, 1) && watch_Armed(AUTO_BUTTON, 1);
        };
        EXPECT_TRUE(wait(watched, 60));
        ASSERT_TRUE(hold_ManAuto());
    }
    // Stops the running carriage by AUTO, in the middle of a row.
    static void stop_Row() {
        sim_Panel("press AUTO");
        ASSERT_TRUE(wait(stands, 5));
        sim_Panel("release AUTO");
    }
    // Loads a program of the work folder as the load screen does.
    static void load(const std::string& name) {
        const std::string work = WORK_DIR + name;
        std::filesystem::copy_file(work + ".dez", work + ".pms",
                                   std::filesystem::copy_options::overwrite_existing);
        Sample.Current = 0;
        snprintf(Sample.Data[0].Name, sizeof Sample.Data[0].Name, "%s", name.c_str());
        snprintf(Sample.Name, sizeof Sample.Name, "%s.dez", name.c_str());
        ASSERT_EQ(1, verify_DEZ_Header((work + ".pms").c_str()));
        ASSERT_EQ(0, open_DEZ_File());
    }
    static void load_Batch(const std::string& name) {
        std::filesystem::copy_file(WORK_DIR + name + ".bmo", WORK_DIR + name + ".bma",
                                   std::filesystem::copy_options::overwrite_existing);
        snprintf(Sample.Name, sizeof Sample.Name, "%s.bma", name.c_str());
        ASSERT_EQ(2, ctrl_DEZ_File(Sample.Name));
        ASSERT_EQ(0, open_NewBatch());
    }
    static void start(u32 mode) {
        static u16 slot;
        if (!sim_Input(CAR_INIT)) sim_Panel("operator on"); // the carriage must be brought to its place first
        ASSERT_EQ(KEY_NONE, work_Run_Knit_Start(mode, &slot));
        sim_Panel("operator off");
        ASSERT_TRUE(wait([] { return McState.isWorking && !Work.First_Run; }, 60));
    }
    // Starts any run of the work menu.
    static void start_Menu(u32 mode) {
        if (!sim_Input(CAR_INIT)) sim_Panel("operator on");
        ASSERT_NE(KEY_ROOT, work_Run_Start(mode));
        sim_Panel("operator off");
        ASSERT_TRUE(wait([] { return McState.isWorking && !Work.First_Run; }, 60));
    }
    // Loads a program and starts an order of this many pieces; returns when the carriage runs.
    static void knit(const std::string& program, i32 pieces = 1) {
        load(program);
        knit_Loaded(pieces);
    }
    static void knit_Loaded(i32 pieces) {
        Work.Pieces_ToDo = pieces;
        Work.Pieces_Done = 0;
        start(RUN_KNIT);
        press_Auto();
    }
    // After an alarm that came when MAN was pressed: its cause is mended, and the piece is knitted to its end.
    static void mend_And_Finish() {
        sim_Panel("release MAN");
        sim_Panel("mend");
        reset_AlarmConfirmation();
        press_Auto();
        EXPECT_TRUE(wait(is_Idle, 600));
        EXPECT_EQ(1, Work.Pieces_Done);
    }
    static std::string log() { return read_File("/var/log/errors.log"); }
    static bool stands() { return sim_Carriage_Speed() == 0 && McState.CarMode == CAR_MODE_STOP; }
    static bool is_Idle() {
        if (is_Machine_Running()) return false;
        sim_Noticed(); // checks what this run has left behind, before the next one begins
        return true;
    }
};

inline std::string range(i32 first, i32 last) { return std::to_string(first) + ".." + std::to_string(last); }

// All passes in which needles were selected.
inline std::vector<Sim_Pass> knitted_Passes() {
    std::vector<Sim_Pass> passes = sim_Passes();
    passes.erase(std::remove_if(passes.begin(), passes.end(),
                                [](const Sim_Pass& pass) { return pass.selections.empty(); }),
                 passes.end());
    return passes;
}

// The targets of a motor in all passes, without the moves to 0 of its homing.
inline std::vector<i32> moves_of(u16 motor) {
    std::vector<i32> targets;
    for (const Sim_Pass& pass : sim_Passes())
        for (const Sim_Switching& move : pass.moves)
            if (move.id == motor && (move.level || !targets.empty())) targets.push_back(move.level);
    return targets;
}

// Tests with parameters on other machines. The parameter is the name of the machine, or has a field `Machine`.
template <class Case, class Fixture = Machine>
class OnMachine : public Fixture, public testing::WithParamInterface<Case> {
  protected:
    void SetUp() override {
        if constexpr (std::is_convertible_v<Case, std::string>)
            ASSERT_EQ(0, change_Machine(this->GetParam()));
        else
            ASSERT_EQ(0, change_Machine(this->GetParam().Machine));
        Fixture::SetUp();
    }
};
