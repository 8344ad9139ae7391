// What the carriage does near the end of a pass. The event handlers are called directly; the bus log shows what they
// sent.
#include "carriage/Alarms.h"
#include "carriage/CarriageManage.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/HandOver.h"
#include "comm/BusLog.h"
#include "comm/CmdLock.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "machine/Machine_Fixture.h"
#include "records/Alarms.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Work.h"

// Buffer 0 runs, buffer 2 follows. 8 counts a needle, needle 1 at 1000, end of selection at 6000.
class PassEnd : public OnTheBus {
  protected:
    void SetUp() override {
        OnTheBus::SetUp();
        manage_Disp_Alarm_Init_All();
        stop_IdleMode(); // without the bus reader
        // Optional, so that the lock is taken after the base class has set up the bus and released
        // before it is taken down.
        lock.emplace();
        Mc.Gauge = 12;
        Cnt.Per_Needle = 8;
        Cnt.Pos_First = 1000;
        Cnt.Pos_Sel_End = 6000;
        Car_Speed.CarDecel_Cnt_R = -32000;
        Car_Speed.CarDecel_Cnt_L = 32000;
        YG_All.Extend_R_Cnt = YG_All.Extend_L_Cnt = 500;
        CmdManage.READ_CurrentIndex = CmdManage.READ_BuildIndex = 0;
        McState.CarMode = CAR_MODE_AUTO;
        run(0, 3000);
        follow(3000);
    }
    void TearDown() override {
        lock.reset();
        OnTheBus::TearDown();
    }
    // Directions and ends of the two passes.
    static void run(u8 Dir, i16 End) {
        // Only the end in the direction of travel gets a real value, the other lies at the 16-bit
        // limit. Direction 0 runs towards higher counts and 0x80 towards lower ones. Marks and
        // movement are reset too, so one test can run several passes.
        T_CmdStruct& pass = CmdStruct[0];
        pass.DirIndexMask = Dir;
        pass.CarPos_R = Dir ? End : i16{32767};
        pass.CarPos_L = Dir ? i16{-32768} : End;
        pass.Decel_Set = pass.Extended = 0;
        pass.Racking.Value = 100;
        CmdStruct[2].DirIndexMask = Dir ^ 0x80;
        McState.CarMvt = CAR_MVT_MOVING;
        McState.Decel_Reversal = 1;
        Car_Speed.Current = 100;
    }
    // Call it after run(), which sets the direction of buffer 2 that is read here. Racking is left
    // as it was, with no new position.
    static void follow(i16 Start) {
        T_CmdStruct& pass = CmdStruct[2];
        pass.CarPos_R = pass.DirIndexMask ? i16{32767} : Start;
        pass.CarPos_L = pass.DirIndexMask ? Start : i16{-32768};
        pass.Racking = {};
        pass.Racking.Value = 100;
        pass.Racking.NewPos = 0;
        CmdManage.READ_NextIndex = 2;
    }
    BusLog bus;
    std::optional<ExchangeLock> lock;
};
static const char* const STOP = " 4E "; // a stop; other frames set its speed
static const char* const SPEED = " 0F 81 ";
static const char* const POSITION = " 46 ";

TEST_F(PassEnd, slows_down_in_time_for_each_speed_and_ramp) {
    const struct {
        i16 Speed, RampType;
        i32 Length; // counts, 8 * 12 to an inch
    } cases[] = {{100, -1, 264}, {100, 1, 264}, {100, 2, 185}, {100, 3, 170}, {25, -1, 64}, {0, 2, 0}};
    for (const auto& c : cases) {
        Car_Speed.RampType = c.RampType;
        EXPECT_EQ(c.Length, deceleration_length_carriage(c.Speed)) << c.Speed << ' ' << c.RampType;
    }
    Car_Speed.RampType = -1;
    // This is the 264 counts of speed 100 less the 64 of speed 25, so at 25 nothing is left to
    // anticipate.
    EXPECT_EQ(200, carriage_anticipation_length(100));
    EXPECT_EQ(0, carriage_anticipation_length(25));
    Car_Speed.Anticipate = 0;
    EXPECT_EQ(0, carriage_anticipation_length(100));
}

TEST_F(PassEnd, slows_down_only) {
    set_CarVel_Decel(nullptr);
    // Asking the log also empties it, so the 0 at the end covers all calls made after this one.
    EXPECT_EQ(1u, bus.sent(SPEED).size());
    EXPECT_EQ(Car_Speed.CarDecel_Vel, Car_Speed.Current);
    set_CarVel_Decel(nullptr); // slower only, and only once
    // Back at full speed, so that only the manual mode, and after it the stop under way, can hold
    // the command back.
    Car_Speed.Current = 100;
    McState.CarMode = CAR_MODE_MANUAL;
    set_CarVel_Decel(nullptr);
    McState.CarMode = CAR_MODE_AUTO;
    McState.CarMvt = CAR_MVT_STOPPING;
    set_CarVel_Decel(nullptr);
    EXPECT_EQ(0u, bus.sent(SPEED).size());
}

TEST_F(PassEnd, counts_as_moving_until_the_motor_has_stopped) {
    abort_Work(); // the carriage parks, or was stopped before
    EXPECT_EQ(0u, bus.sent(STOP).size());
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    EXPECT_EQ(CAR_MVT_MOVING, McState.CarMvt);
    // Set again before each call, because abort_Work() leaves the mode at stop. In automatic mode
    // it sent no stop itself; in manual mode it does, unless one is already under way.
    McState.CarMode = CAR_MODE_MANUAL;
    abort_Work();
    EXPECT_EQ(1u, bus.sent(STOP).size());
    EXPECT_EQ(CAR_MVT_STOPPING, McState.CarMvt); // a start now would overtake the answer to the stop
    McState.CarMode = CAR_MODE_MANUAL;
    abort_Work();
    EXPECT_EQ(0u, bus.sent(STOP).size());
}

TEST_F(PassEnd, turns_where_the_next_pass_begins) {
    // The next pass starts at 3000, just where this one ends, so the carriage can stop and turn
    // here.
    manage_CarDecel_OtherSide(nullptr);
    EXPECT_EQ(1u, bus.sent(STOP).size());
    EXPECT_EQ(CAR_MVT_STOPPING, McState.CarMvt);
    EXPECT_EQ(WaitExtend, McState.Reversal);

    for (const u8 Dir : {0, 0x80}) { // further on first
        run(Dir, 3000);
        // Further on means 3500 when counting up and 2500 when counting down. The end of the
        // running pass is moved there, and the turn is put off.
        follow(Dir ? 2500 : 3500);
        manage_CarDecel_OtherSide(nullptr);
        EXPECT_EQ(0u, bus.sent(STOP).size());
        EXPECT_EQ(CAR_MVT_MOVING, McState.CarMvt);
        EXPECT_EQ(NoReversal, McState.Reversal);
        EXPECT_EQ(Dir ? 2500 : 3500, Dir ? CmdStruct[0].CarPos_R : CmdStruct[0].CarPos_L);
    }
}

TEST_F(PassEnd, waits_for_a_late_pass) {
    // Without a next pass the turning point is unknown: nothing is sent, and the reversal waits
    // for the buffer.
    CmdManage.READ_NextIndex = NEXT_OPEN;
    manage_CarDecel_OtherSide(nullptr);
    EXPECT_EQ(0u, bus.sent().size());
    EXPECT_EQ(WaitNextBuffer, McState.Reversal);
    // The carriage has stopped, and the late pass needs more travel: it goes on slowly.
    McState.CarMvt = CAR_MVT_STOP;
    // 3400 lies 400 counts beyond the place where the carriage stands.
    follow(3400);
    manage_CarDecel_OtherSide(nullptr);
    EXPECT_EQ(1u, bus.sent(SPEED).size());
    EXPECT_EQ(Car_Speed.Vel_Man, Car_Speed.Current);
    EXPECT_EQ(CAR_MVT_MOVING, McState.CarMvt);
}

TEST_F(PassEnd, lengthens_the_travel_within_the_bed) {
    // 80 counts are ten needles, which moves the end from 3000 to 3080. The first call sends the
    // new position instead of a stop, and the second one stops.
    Car_Extend.Lengthening_Cnt = 80;
    manage_CarDecel_OtherSide(nullptr);
    EXPECT_EQ(3080, CmdStruct[0].CarPos_L);
    EXPECT_EQ(1u, bus.sent(POSITION).size());
    manage_CarDecel_OtherSide(nullptr); // once
    EXPECT_EQ(1u, bus.sent(STOP).size());
    // 5950 + 80 = 6030 would pass the end of selection at 6000. The end is not cut to 6000 but
    // left alone. run() has cleared the mark of the earlier lengthening, so that is not the
    // reason.
    run(0, 5950); // beyond the bed: not at all
    follow(5950);
    manage_CarDecel_OtherSide(nullptr);
    EXPECT_EQ(5950, CmdStruct[0].CarPos_L);
}

TEST_F(PassEnd, is_not_confused_by_an_early_report) {
    send_NextCmdStruct(nullptr); // the next pass was released long ago
    EXPECT_EQ(2, CmdManage.READ_NextIndex);
}

TEST_F(PassEnd, refuses_a_pass_beyond_the_travel) {
    Work.RunCalc = 1;
    // Needle 1 at 1000 less the extension of 500 puts the limit at 500, and a start at 400 lies
    // beyond it.
    run(0x80, 1100);
    follow(400);
    manage_CarDecel_OtherSide(nullptr);
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    EXPECT_EQ(1, get_Nb_Alarms_Display());
    EXPECT_EQ(NoReversal, McState.Reversal);
    // Work is global and would carry the value into later tests.
    Work.RunCalc = 0;
}

TEST_F(PassEnd, racks_on_the_way) {
    // The steps are given in sixteenths, so a half needle is 20 motor steps.
    Racking.Steps_HalfNeedle = 16 * 20;
    Racking.Offset = 5;
    Racking.StopOn_NbHalfNeedle = 4;
    Racking.MotPos = 5;
    // The target is (Value - 100) * 20 plus the offset 5, plus the overshoot in the direction of
    // the move. 102 gives 45 (0x2D), 101 with 10 gives 20 + 5 + 10 = 35 (0x23), and 98 with 10
    // gives -40 + 5 - 10 = -45 (0xFFD3). In the last case 2280 of the 9000 are left: 125 + 2280 =
    // 2405 (0x965). Two half needles stay below the limit of 4 and go on the way; six, or any
    // overshoot in these cases, make the carriage wait.
    const struct {
        i32 Value;
        i16 Overshoot;
        const char *Function, *Target; // of the first move
    } cases[] = {
        {102, 0, " 0C ", " 00 2D "}, // small: on the way
        {106, 0, " 4C ", " 00 7D "}, // the carriage waits
        {101, 10, " 4C ", " 00 23 "},   {98, 10, " 4C ", " FF D3 "},
        {106, 9000, " 4C ", " 09 65 "}, // no farther than 30 mm
    };
    for (const auto& c : cases) {
        run(0, 3000);
        CmdStruct[0].Racking.Value = 100;
        follow(3000);
        CmdStruct[2].Racking.Value = c.Value;
        CmdStruct[2].Racking.Overshoot = c.Overshoot;
        CmdStruct[2].Racking.NewPos = 1;
        manage_CarDecel_OtherSide(nullptr);
        const auto frames = bus.sent();
        // The function stands at column 8 of its frame, and the target is in the frame after it.
        // Later frames, such as the way back from an overshoot, are not looked at.
        const auto first = std::find_if(frames.begin(), frames.end(),
                                        [&](const std::string& f) { return f.find(c.Function) == 8; });
        ASSERT_NE(frames.end(), first) << c.Value;
        EXPECT_NE(std::string::npos, (first + 1)->find(c.Target)) << c.Value << *(first + 1);
        // Cleared, so that the same racking is not started a second time.
        EXPECT_EQ(0, CmdStruct[2].Racking.NewPos);
        EXPECT_EQ(c.Value, Racking.Pos);
    }
}
