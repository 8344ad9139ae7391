// Which alarms reach the alarm line, and in which order. The line itself is replaced by a record of the calls.
#include "Log.h"
#include "carriage/Alarms.h"
#include "carriage/PowerInputs.h"
#include "carriage/SlaveErrors.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "common/Fixture.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/Zones.h"
#include "records/Bus.h"
#include "records/McState.h"
#include "records/Screen.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <string>

// The replaced functions append each number with a leading blank, so order and repeats both show.
static std::string shown;

class Alarm : public testing::Test {
  protected:
    void SetUp() override {
        init_MsgBuffers();
        init_CmdBuffers();
        init_CmdStruct_All();
        init_DelayedAction();
        Broadcast = new T_Broadcast[NB_INTERFACES];
        // Set again before each test, so a test may switch to disp_Alarm_v0 without restoring
        // anything. The record is emptied last, which drops whatever the initialisation reports.
        disp_Alarm = [](i32 n) { shown += " " + std::to_string(n); };
        disp_Comment = [](i32 n) { shown += " comment" + std::to_string(n); };
        clear_Alarm = clear_Comment = [] {};
        manage_Disp_Alarm_Init_All();
        shown = "";
    }

    // A board reports a component (function 4) or an internal error (function 9).
    static T_MsgRecord* report(u8 function, u16 number, u16 bytes_6_7 = 0) {
        // Both are static, so the returned pointer outlives the call, but the next report
        // overwrites them: use one before making another. Numbers go in high byte first, 400
        // (0x190) as 0x01 and 0x90.
        static u8 data[12];
        static T_MsgRecord msg;
        data[2] = static_cast<u8>(number >> 8);
        data[3] = static_cast<u8>(number);
        data[6] = static_cast<u8>(bytes_6_7 >> 8);
        data[7] = static_cast<u8>(bytes_6_7);
        msg.Slaves = 2;
        msg.MT = MT_ERRORS;
        msg.Function = function;
        msg.NbP = 10;
        msg.pP = data;
        return &msg;
    }
    static void raise(u16 component) { manage_Disp_Alarm_Ins_Msg(report(4, component)); }
    // Returns 1 while another alarm takes the place of the acknowledged one, and 0 once none is
    // left.
    static i32 acknowledge() {
        ErrState.Displayed = 0;
        return manage_Disp_Alarm_Rm_Diplayed();
    }
    // All alarms shown since the last call, by number. Those with details are read from the alarm line; no texts are
    // loaded here.
    static std::string take() {
        if (Screen.Alarm.Pending) shown += Screen.Alarm.Text;
        Screen.Alarm.Pending = 0;
        return std::exchange(shown, "");
    }
};

// AIR_SEC is reported last and still comes up second, with 55, ahead of the 123 that was already
// waiting. While 25 is on the line, the other two are only counted.
TEST_F(Alarm, NextOneIsTheFirstOfTheTable) {
    raise(YARN_SEC_H1);
    EXPECT_EQ(take(), " 25");
    manage_Disp_Alarm_Ins_Appl(8);
    raise(AIR_SEC);
    EXPECT_EQ(take(), "");
    EXPECT_EQ(get_Nb_Alarms_Display(), 3);
    EXPECT_EQ(acknowledge(), 1);
    EXPECT_EQ(take(), " 55");
    EXPECT_EQ(get_IDSt_Alarm_Current_Display(), AIR_SEC);
    EXPECT_EQ(acknowledge(), 1);
    EXPECT_EQ(take(), " 123");
    EXPECT_EQ(acknowledge(), 0);
    EXPECT_EQ(get_IDSt_Alarm_Current_Display(), NB_COMPONENT_NAMES);
}

// An alarm shows its own text when its turn comes, whatever was written into the alarm line meanwhile.
TEST_F(Alarm, WaitingAlarmsKeepTheirTexts) {
    disp_Alarm = disp_Alarm_v0;
    clear_Alarm = clear_Alarm_v0;
    disp_Alarm(59);
    raise(STITCH_RL_MOT_S1_F);
    disp_Alarm(78);
    raise(LOAD_UP_MOT_CMD_0);
    raise(AIR_SEC);
    disp_Alarm(9);
    hold_OwnAlarm();
    // Three components were reported, yet four alarms come up: a number written straight into the
    // line is kept as well once hold_OwnAlarm() has run. They appear in ascending order, not in
    // that of the calls.
    for (const u32 number : {9, 55, 59, 78}) {
        ASSERT_NE(nullptr, shown_Alarm());
        EXPECT_EQ(number, shown_Alarm()->Number);
        acknowledge();
    }
    EXPECT_EQ(nullptr, shown_Alarm());
}

TEST_F(Alarm, AlarmsWhoseCauseHasGoneAreRemoved) {
    raise(COVER_SEC);
    EXPECT_EQ(ErrState.Displayed, 0);
    raise(STOP_EM);
    raise(COVER_SEC);
    // The second report of the cover does not displace the emergency stop: 15 is shown again, and
    // 11 returns only when the stop has gone.
    EXPECT_EQ(take(), " 11 15 15");
    manage_Disp_Alarm_Rm_Msg(report(4, STOP_EM));
    EXPECT_EQ(take(), " 11");
    McState.CarMode = CAR_MODE_MANUAL;
    raise(OPTICAL_UP_YARN_SEC);
    manage_Disp_Alarm_Rm_Msg(report(4, COVER_SEC));
    EXPECT_EQ(ErrState.Displayed, 0);
    // In manual mode the alarm leaves Displayed at 0. The new mode and movement count when
    // manage_Disp_Alarm() runs again.
    McState.CarMode = CAR_MODE_AUTO;
    McState.CarMvt = 1;
    manage_Disp_Alarm();
    EXPECT_EQ(ErrState.Displayed, 1);
    manage_Disp_Alarm_Rm_Msg(report(4, OPTICAL_UP_YARN_SEC)); // stays until it is acknowledged
    EXPECT_EQ(get_Nb_Alarms_Display(), 1);
}

TEST_F(Alarm, PersistingAlarmIsLoggedOnce) {
    ASSERT_GE(AlarmInit("/tmp/alarm.log"), 0);
    disp_Alarm = disp_Alarm_v0;
    const auto lines = [] {
        const std::string log = read_File("/tmp/alarm.log");
        return std::count(log.begin(), log.end(), '\n');
    };
    // The file may already hold lines, so only the increase is compared.
    const auto before = lines();
    raise(STOP_EM);
    raise(POWER_CTRL); // a consequence, with a lower priority
    raise(CAR_OVER_RUN);
    manage_Disp_Alarm_Rm_Msg(report(4, CAR_OVER_RUN));
    EXPECT_NE(std::string::npos, take().find("(15)")) << "again on screen";
    // One line for the stop and one for the overrun. The power waits behind them without a line
    // until it comes up, and the return of 15 to the screen adds nothing.
    EXPECT_EQ(before + 2, lines());
    manage_Disp_Alarm_Rm_Msg(report(4, STOP_EM));
    raise(STOP_EM);
    EXPECT_EQ(before + 4, lines()) << "the power, and the next emergency stop";
    AlarmClose();
}

// Reports of unknown errors and components, and messages without a report, raise an alarm too.
TEST_F(Alarm, UnknownReportsAreShown) {
    const struct {
        // Functions instead of records, because report() fills the same static record each time:
        // ready-made pointers would all show the last report.
        T_MsgRecord* (*message)();
        const char* text;
    } cases[] = {{[] { return report(9, 20); }, " (45) :  : 65535"},
                 {[] { return report(4, 400); }, " (46) :  : 400"},
                 {[] { return report(4, 60000); }, " (46) :  : 60000"},
                 {[]() -> T_MsgRecord* { return nullptr; }, " (98) : "}};
    // The 60000 must stay unsigned; as a signed 16-bit number it would read -5536. Emptying the
    // list after each case makes the count of 1 mean this case alone.
    for (const auto& c : cases) {
        manage_Disp_Alarm_Ins_Msg(c.message());
        EXPECT_EQ(take(), c.text);
        EXPECT_EQ(get_Nb_Alarms_Display(), 1);
        EXPECT_EQ(ErrState.Displayed, 1);
        manage_Disp_Alarm_Rm_All();
    }
    manage_Disp_Alarm_Ins_Appl(99);
    EXPECT_EQ(take(), " (N° = 65535)"); // without a screen the line has no room for a text
}

TEST_F(Alarm, TrapMotorsHaveTheirOwnText) {
    // Static because YG keeps pointing here after the test. Guides are counted from 1, so three of
    // them need four entries.
    static T_YG guides[4];
    YG = guides;
    YG_All.Nb = 3;
    guides[3].Mot.ID_St = 5;
    std::strcpy(guides[3].Name, "3R");
    YarnTrap.Mot_R.ID_Mvt = TRAP_MOT_R_MVT;
    YarnTrap.Mot_R.ID_Sel = TRAP_MOT_R_SEL;
    NbComponents = NB_COMPONENT_NAMES;
    Component[TRAP_MOT_R_MVT].Mask = Component[TRAP_MOT_R_SEL].Mask = 1;
    ASSERT_TRUE(is_ID_St_YT_Mot(TRAP_MOT_R_SEL));
    // Bytes 6 and 7 carry the motor's component. Component 5 belongs to guide 3, whose name ends
    // the text; the trap motor is not one of the guides, and that place stays empty.
    manage_Disp_Alarm_Ins_Msg(report(9, 18, TRAP_MOT_R_SEL));
    EXPECT_EQ(take(), " (56) :  : ");
    acknowledge();
    manage_Disp_Alarm_Ins_Msg(report(9, 18, 5));
    EXPECT_EQ(take(), " (56) :  : 3R");
}

TEST_F(Alarm, ManButtonAcknowledgesSomeAlarms) {
    raise(AIR_SEC);
    // The button leaves the air alarm alone, so acknowledge() has to remove it. The yarn alarm
    // does go, but only when the argument is 1.
    EXPECT_EQ(manage_Disp_Alarm_Rm_Diplayed_From_MAN_Button(1), 0);
    acknowledge();
    raise(YARN_SEC_H1);
    EXPECT_EQ(manage_Disp_Alarm_Rm_Diplayed_From_MAN_Button(0), 0);
    EXPECT_EQ(manage_Disp_Alarm_Rm_Diplayed_From_MAN_Button(1), 1);
    EXPECT_EQ(ErrState.Key, 275);
    EXPECT_EQ(get_Nb_Alarms_Display(), 0);
}

TEST_F(Alarm, BoardErrorsReachTheirHandler) {
    static std::string called;
    static const auto handler = [](u64 slaves, u16 id, u16 state, T_MsgRecord*) {
        called = std::to_string(slaves) + "/" + std::to_string(id) + "/" + std::to_string(state);
        return 0;
    };
    Slaves_IntErr[16] = handler;
    manage_Msg_Error(report(9, 16, 0x1234));
    EXPECT_EQ(called, "2/16/4660");
    Component[COVER_SEC].Callback = handler;
    manage_Msg_Error(report(0x44, COVER_SEC, 1)); // not among the configured components
    // The old record still standing shows that the callback was not run; alarm 24 is raised
    // instead.
    EXPECT_EQ(called, "2/16/4660");
    EXPECT_EQ(take(), " 24");
    EXPECT_EQ(ErrState.Displayed, 1);
    manage_Msg_Error(report(9, 40));
    EXPECT_EQ(take(), " (9) :  : 40");
    manage_Msg_Error(report(4, MAN_BUTTON));
    EXPECT_EQ(take(), "");
}

TEST_F(Alarm, SupplyFaultStopsUnlessItReturns) {
    const auto nb_Actions = [] {
        i32 nb = 0;
        for (i32 i = 0; i < NB_DELAYED_ACTIONS; i++) nb += DelayedAction.Table[i].pFn != nullptr;
        return nb;
    };
    manage_AlimCtrl_Static(1, ALIM_FAULT, 1, nullptr);
    manage_AlimCtrl_Static(1, ALIM_FAULT, 1, nullptr); // a second report must not leave a stop behind
    EXPECT_EQ(nb_Actions(), 1);
    EXPECT_EQ(take(), " 7 comment220");
    manage_AlimCtrl_Static(1, ALIM_FAULT, 0, nullptr);
    EXPECT_EQ(nb_Actions(), 0);
    EXPECT_EQ(McState.Run, 1);
    // Set beforehand, so that the 0 from boards_of() below can be put down to the switching off.
    Component[POWER_VAL].Mask = 1;
    manage_MachineOff_SecurityIn(1, MACHINE_ON, 0, nullptr);
    EXPECT_EQ(take(), " 14");
    EXPECT_EQ(McState.Run, 0);
    EXPECT_EQ(boards_of(POWER_VAL), 0u);
}
