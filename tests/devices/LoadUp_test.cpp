// The commands of the load-up in a pass, as text: "81+1496" output on at a place, "81-" off, "80!" input watched,
// "80." no longer watched, "87=20@" motor moved.
#include "Pass.h"
#include "comm/Messages.h"
#include "devices/fabric/LoadUp.h"
#include "program/Image.h"
#include "records/Fabric.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <array>
#include <cstring>
#include <gtest/gtest.h>

// Runs calc_LoadUp on a prepared pass and compares the commands it chains with text. turn()
// rebuilds the pass and sets the records to a known bed, the test changes a setting or two, calc()
// appends commands behind pass.Tail, and sent() walks the chain from pass.Head to print them. The
// records are globals that outlive a test, so several cases in one test need SetUp() between them.
class LoadUpPass : public testing::Test {
  protected:
    T_TestPass pass;

    void SetUp() override { turn(0); }
    void turn(u8 direction) {
        // Built again in place, because T_TestPass holds a reference and a pointer into itself and
        // cannot be assigned. Its constructor also writes Cnt and the carriage positions, so the
        // values below must come after it.
        new (&pass) T_TestPass(direction);
        Mc.NbNeedles = 1000;
        Cnt.Per_Needle = 8;
        Cnt.Offset = 200;
        Cnt.Pos_First = 208;
        Cnt.Pos_Last = 8200;
        LoadUp = {};
        LoadUp.Disable_Cnt = 96;
        LoadUp.Min_Cnt = 48;
        LoadUp.Pos_R_Cnt = 400;
        LoadUp.Move = 1;
        LoadUp.Range = {1000, 5000, 1};
        pass.Pass.CarPos_R = 900;
        pass.Pass.CarPos_L = 6000;
        // Static, since the global YG goes on pointing here when the fixture is gone.
        static T_YG guides[2];
        YG = guides;
        YG_All.Enable = 1;
        YG_All.Nb = 1;
        YG_All.Selvedge_First = 10;
        YG[1].Pos_StartOfPass = YG[1].Pos_EndOfKnit = 3000;
        YarnTrap.Offset_First_R_Cnt = YarnTrap.Offset_First_L_Cnt = 600;
        YarnTrap.Offset_Next_Cnt = 100;
        YarnPick.Offset_R_Cnt = YarnPick.Offset_L_Cnt = 300;
    }
    // Of one component and its input, or of all.
    std::string sent(i32 from = 0, i32 to = 1000) const {
        std::string text;
        for (const T_CmdEntry* command = pass.Head.pCmd_Next; command; command = command->pCmd_Next) {
            const T_MsgRecord* message = msg_of(command->Msg_Cmd);
            const i32 component = message->Word(2), position = message->Word(4),
                      function = message->Function & 0x3F;
            if (component < from || component > to) continue;
            text += text.empty() ? "" : " ";
            text += std::to_string(component);
            if (message->MT == MT_ERRORS)
                text += function == 3 ? "!" : ".";
            else if (function == 0)
                text += message->pP[6] ? "+" : "-";
            else
                text += "=" + std::to_string(static_cast<i16>(message->Word(6))) + "@";
            text += position == POS_REVERSAL ? "start" : std::to_string(static_cast<i16>(position));
        }
        return text;
    }
    std::string calc(i32 kind = STEP_LEFT) {
        calc_LoadUp(kind, &pass.Tail);
        return sent();
    }
};

// Places are shifted by the 400 of Pos_R_Cnt. Work begins at 1000 + 96 + 400 = 1496 and stops 80
// counts before the guide at 3000, so at 2920 + 400 = 3320. Behind the guide it begins again at
// 3000 + 96 + 400 = 3496 and ends with the range at 5400.
TEST_F(LoadUpPass, WorksBetweenTheGuides) {
    calc();
    EXPECT_EQ("81+1496 81-3320 80!1496 80.3320 81+3496 81-5400 80!3496 80.5400 80.8600 81-8900",
              sent(80, 81));
    SetUp();
    YG[1].Pos_EndOfKnit = 1150; // grows together with the edge
    calc();
    EXPECT_EQ("81+1646 81-5400 80!1646 80.5400 80.8600 81-8900", sent(80, 81));
    SetUp();
    // Before the guide work could go from 1096 to 1190 - 80 = 1110. These 14 counts are less than
    // Min_Cnt, so it begins behind the guide at 1190 + 96 + 400 = 1686.
    YG[1].Pos_EndOfKnit = 1190; // what is left before it is too short
    calc();
    EXPECT_EQ("81+1686 81-5400 80!1686 80.5400 80.8600 81-8900", sent(80, 81));
    SetUp();
    LoadUp.Range.Last = 1140; // a guide stands over all that is left
    YG[1].Pos_EndOfKnit = 1090;
    calc();
    EXPECT_EQ("80.8600 81-8900", sent(80, 81));
    turn(0x80);
    YG[1].Pos_StartOfPass = 3000;
    calc(STEP_RIGHT);
    EXPECT_EQ("81+5304 81-3480 80!5304 80.3480 81+3304 81-1400 80!3304 80.1400 80.608 81-300", sent(80, 81));
}

// Without the setting Move both feet stay down over the whole bed, and only their inputs are switched for the guides.
TEST_F(LoadUpPass, StaysDownOverTheBed) {
    // 82 and 83 get the places of 80 and 81 without the shift of 400: 82 is watched from 1096
    // where 80 is from 1496, and 83 goes on at -292 where 81 does at 108.
    LoadUp.Move = 0;
    LoadUp.Range.Set = 0;
    EXPECT_EQ("82!1096 82.5000 80!1496 80.5400 82.8200 80.8600 83+-292 81+108 81-8608", calc());
    SetUp();
    LoadUp.Move = 0;
    EXPECT_EQ("80.start 82.start 82.8200 80.8600 83+-292 81+108 81-8608", calc(STEP_EMPTY_LEFT));
}

TEST_F(LoadUpPass, RestsWhereItCannotWork) {
    const std::string rest = "80.start 82.start 81-start 83-start";
    // Recalc alone puts a pass to rest that would otherwise work, and the calculation clears it
    // again.
    LoadUp.Recalc = 1;
    EXPECT_EQ(rest, calc());
    EXPECT_EQ(0, LoadUp.Recalc);
    SetUp();
    // The range now ends at 1000 + 96, just where work would begin.
    LoadUp.Range.Last = 1096;
    EXPECT_EQ(rest, calc());
    SetUp();
    pass.Pass.CarPos_R = NO_POS_R;
    EXPECT_EQ(rest, calc());
    SetUp();
    pass.Tail->pCmd_Next = disable_LoadUp();
    EXPECT_EQ(rest, sent());
    LoadUp.Enable = 0;
    EXPECT_EQ(nullptr, disable_LoadUp());
}

// Motor 0 shows as components 86 and 87 with a shift of 100, motor 1 as 89 and 90 with 300. Call
// it after SetUp(), which clears LoadUp.
static void fit_Motors() {
    LoadUp.With_Motor = 1;
    for (T_LoadUpMot& motor : LoadUp.Mot) motor.With = motor.Enable = 1;
    LoadUp.Mot[0].Type = 1;
    LoadUp.Mot[0].Pos_Cnt = 100;
    LoadUp.Mot[1].Type = 2;
    LoadUp.Mot[1].Pos_Cnt = 300;
}

TEST_F(LoadUpPass, MotorsWorkBetweenTheGuidesToo) {
    fit_Motors();
    LoadUp.Mot[0].Enable = 0;
    calc();
    EXPECT_EQ("89!1396 90=20@1396 89.3220 90=0@3220 89!3396 90=20@3396 89.5300 90=0@5300 89.8500 90=0@9000",
              sent());
    SetUp();
    fit_Motors(); // one follows the first system: the guide is away, or still where it was
    // The guide blocks both of its places: the first stretch stops at 3000 - 80 + 100 = 3020, the
    // second at 5040 - 80 + 100 = 5060, short of the range's end at 5100.
    YG[1].Pos_EndOfKnit = 5040;
    calc();
    EXPECT_EQ("86!1196 87=20@1196 86.3020 87=0@3020 86!3196 87=20@3196 86.5060 87=0@5060 86.8300 87=0@8800",
              sent(86, 87));
    SetUp();
    fit_Motors(); // the first system leaves the guide where the second one takes it
    // Pos_EndOfKnit is 3000 again, so the 5060 below now comes from the 5040 of this zone.
    pass.Pass.YGSync[1].Zone[0] = {1, 1000, 5040};
    calc();
    EXPECT_EQ("86!1196 87=20@1196 86.3020 87=0@3020 86!3196 87=20@3196 86.5060 87=0@5060 86.8300 87=0@8800",
              sent(86, 87));
    SetUp();
    fit_Motors();
    System.Nb = 1; // one on each side of it
    LoadUp.Mot[0].Type = 0;
    LoadUp.Mot[1].Type = 1;
    calc();
    EXPECT_NE(std::string::npos, sent(86, 87).find("87=20"));
    EXPECT_NE(std::string::npos, sent(89, 90).find("90=20"));
    LoadUp.Bound_Min = 100; // above the upper bound: that one holds
    LoadUp.Bound_Max = 50;
    EXPECT_EQ(50, bound_Pos_LoadUp_Mot(1900, 0));
    LoadUp.Bound_Min = -2000;
    LoadUp.Bound_Max = 2000;
    // The second argument shifts both bounds: 1900 + 150 is held at 2000, which leaves 1850, and
    // -2200 + 150 is held at -2000, which leaves -2150.
    EXPECT_EQ(1850, bound_Pos_LoadUp_Mot(1900, 150));
    EXPECT_EQ(-2150, bound_Pos_LoadUp_Mot(-2200, 150));
}

// A step with a block for the motor between systems 1 and 2: needle and value of each entry.
class LoadUpProgram : public LoadUpPass {
  protected:
    std::vector<u8> image;
    T_ModDefParam params[2];
    void SetUp() override {
        LoadUpPass::SetUp();
        fit_Motors();
        LoadUp.Mot[1].With = 0;
        LoadUp.Mot[0].Pos_Cnt = 100;
        pass.Pass.CarPos_R = 300;
        pass.Pass.CarPos_L = 5000;
        params[1].Type = 9;
        params[1].Value = 70;
        strcpy(params[0].Code, "L1");
        params[0].Value = 11;
        ModDefParams.Param = params;
        ModDefParams.Nb = 2;
        Sample.Data[0].Param_Type9 = &params[1];
    }
    // The globals point into image and params, which go away with the fixture.
    void TearDown() override {
        Sample.Data[0].Param_Type9 = nullptr;
        ModDefParams.Param = nullptr;
        ModDefParams.Nb = 0;
        DEZ.Data = nullptr;
        DEZ.Length = 0;
    }
    // Writes an image of one step in words, high byte first, and calculates the pass from it.
    // 0xFFF6 - block selects the motor. LoadUp keeps its settings from one call to the next.
    std::string follow(std::vector<std::array<i32, 2>> entries, i32 block = 1) {
        image.clear();
        const auto word = [&](i32 value) {
            image.push_back(static_cast<u8>(value >> 8));
            image.push_back(static_cast<u8>(value));
        };
        for (i32 value : {1, 2, STEP_LEFT << 8 | 0xFF, 0xFFF6 - block, static_cast<i32>(entries.size()), 4})
            word(value);
        for (const auto& entry : entries) {
            word(entry[0]);
            word(entry[1]);
        }
        word(0xFFFF);
        // Taken when the image is complete, since push_back may move the buffer.
        DEZ.Data = image.data();
        DEZ.Length = static_cast<i32>(image.size());
        Work.CurrentLevel = 0;
        Work.Level[0].Step_Pos = 0;
        pass.Tail = &pass.Head;
        pass.Head.pCmd_Next = nullptr;
        return calc();
    }
};

TEST_F(LoadUpProgram, GoesWhereTheStepSays) {
    const std::string start = "87=70@8 ", end = " 87=0@8750"; // before the bed, and behind it up
    // An entry lies at 200 + 8 * needle: 25 gives 400, 88 gives 904. Needle -6 (152) comes before
    // the carriage's start at 300 and is moved in to 309. Needle 625 (5200) is beyond 5000, so its
    // 9 is not sent and the way ends at 4999. The value 35536 fetches the 11 of parameter L1.
    EXPECT_EQ(start + "86!309 87=5@309 86!400 87=11@400 86!904 87=7@904 86.4999 87=70@4999" + end,
              follow({{-6, 5}, {25, 35536}, {88, 7}, {625, 9}}));
    // From 309 to 400 there are 91 counts, enough for the former 48 but not for 120.
    LoadUp.Min_Cnt = 120; // the first way is too short
    EXPECT_EQ(start + "86!400 87=11@400 86!904 87=7@904 86.4999 87=70@4999" + end,
              follow({{-6, 5}, {25, 35536}, {88, 7}, {625, 9}}));
    // 35535 ends the way at 200 + 8 * 225 = 2000 and brings back the 70.
    EXPECT_EQ(start + "86!904 87=11@904 86.2000 87=70@2000" + end, follow({{88, 35536}, {225, 35535}}));
    EXPECT_STREQ("L1", pass.Pass.S[1].LoadUp_Name);                     // for the screen
    EXPECT_EQ(start + "87=0@8750", follow({{88, 7}, {225, 35535}}, 2)); // another motor's
}
