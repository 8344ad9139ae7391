// The places that the comb's reports give, on its way up and down.
#include "Pass.h"
#include "comm/DelayedActions.h"
#include "devices/fabric/Comb_Move.h"
#include "records/Sample.h"
#include <array>
#include <gtest/gtest.h>
#include <sstream>

// Reports as "I0 P1 P0 S1": home, position, second position input, and its level.
static std::string places_of(const char* reports) {
    std::istringstream words(reports);
    std::string places;
    static u8 command[2]; // each report answers its own
    T_MsgRecord message{1, MT_ERRORS, ERR_IN_FN, 2, command};
    for (std::string word; words >> word;) {
        ++command[1];
        const u16 id = word[0] == 'I' ? COMB_INIT_H1 : word[0] == 'P' ? COMB_POS_H1 : COMB_POS_2_H1;
        Component[id].Callback.load()(1, id, static_cast<u16>(word[1] - '0'), &message);
        places += static_cast<char>('0' + Comb.State);
    }
    return places;
}

TEST(Comb, EveryTypeKnowsItsMarks) {
    struct {
        i32 Type;
        T_Model Model;
        const char *Up, *Places_Up, *Down, *Places_Down;
    } cases[] = {
        {1, MODEL_ROTKAI_TRAPS, "I0 P1 P0 P1 P0", "12345", "P1 P0 P1 P0 I1", "43210"},
        {2, MODEL_ROTKAI_TRAPS, "I0 P0 P1 P1", "1345", "P1 P0 P0 I1", "4310"}, // edges that pass unseen
        {3, MODEL_VELKOR, "I0 P1 P0 P1 P0", "01235", "P1 P0 P1 I1", "4310"},
        {3, MODEL_VELKOR, "I0 P1 P1 P0", "0135", "P1 P0 P0 I1", "4310"},
        {3, MODEL_PELV_1, "I0 P1 P0 P1 P0 P1 P0", "0001235", "P1 P0 P1 P0 P1 I1", "433310"}, // one mark more
        {4, MODEL_ROTKAI_TRAPS, "I0 S1 S0 P1", "1234", "P0 S1 S1 S0 I1", "32210"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "type " << c.Type << " " << c.Up);
        T_TestPass pass(0, c.Model);
        static T_Broadcast nobody[NB_INTERFACES]; // commands go nowhere
        Broadcast = nobody;
        init_DelayedAction();
        CmdManage.READ_BuildIndex = CmdManage.READ_CurrentIndex = 0;
        Comb.Type = static_cast<u8>(c.Type);
        Comb.State = 0;
        Comb.PressOff_Nb = 0;
        begin_Comb_Rise(nullptr);
        EXPECT_EQ(c.Places_Up, places_of(c.Up));
        Comb.State = 5; // type 4: a second later
        cmd_Comb_Down(0, pass.Pass);
        EXPECT_EQ(c.Places_Down, places_of(c.Down));
    }
}

// Torque of the way down: so much per hundred needles, between the lowest and the highest.
TEST(Comb, TorqueFollowsTheWidth) {
    T_TestPass pass;
    Comb.Tork_Min = 50;
    pass.Pass.Needle_R = 1;
    for (const auto& [width, value, torque] : {std::array{300, 20, 60}, {100, 30, 50}, {500, 1000, 4000}}) {
        pass.Pass.Needle_L = static_cast<i16>(width);
        Comb.Torque.Value = static_cast<i16>(value);
        const T_CmdEntry* drive = cmd_Comb_Down(0, pass.Pass)->pCmd_AnsOK;
        EXPECT_EQ(torque, msg_of(drive->pCmd_AnsOK->Msg_Cmd)->Word(6));
    }
}

// The load-up works from the first pass of a piece on, unless a comb of type 1 is over the bed.
TEST(Comb, OnlyTypeOneKeepsTheLoadUpAwayFromTheFirstPass) {
    T_TestPass pass;
    for (const u8 kind : {0, 1, 2, 3}) {
        current_Sample().WithComb = kind;
        LoadUp.Recalc = 0;
        begin_Comb_Run();
        EXPECT_EQ(kind == 1, LoadUp.Recalc) << +kind;
    }
}
