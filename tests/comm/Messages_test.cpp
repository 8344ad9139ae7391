// What the message builders write, byte for byte.
#include "comm/CanDecode.h"
#include "comm/CmdBuffers.h"
#include "comm/Download.h"
#include "comm/MT_BoardState.h"
#include "comm/MT_Conf.h"
#include "comm/MT_Errors.h"
#include "comm/MT_Generic_Event.h"
#include "comm/MT_Generic_In.h"
#include "comm/MT_Generic_Manage.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MT_Selection_Based.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/YarnGuides.h"
#include "start/Start.h"
#include <cstring>
#include <functional>
#include <gtest/gtest.h>

// "MT function: data", hexadecimal, the command index left out.
static std::string text(const T_CmdEntry* pCmd) {
    const T_MsgRecord* pMsg = msg_of(pCmd->Msg_Cmd);
    char item[8];
    std::snprintf(item, sizeof item, "%d %02X:", pMsg->MT, pMsg->Function);
    std::string all = item;
    for (i32 i = 2; i < pMsg->NbP; ++i) {
        std::snprintf(item, sizeof item, " %02X", pMsg->pP[i]);
        all += item;
    }
    return all;
}

class Messages : public testing::Test {
  protected:
    void SetUp() override {
        init_Variables();
        // Each ramp gets a number different from its place in the table, so a builder that forgot
        // to translate would show: ramp 2 has to appear as 22 and ramp 13 as 2D.
        for (u8 i = 0; i < NB_MOT_RAMPS; ++i) MotRamps[i] = static_cast<u8>(0x20 + i);
    }
};

TEST_F(Messages, every_command_has_its_bytes) {
    static const u8 bytes[] = {9, 8, 7};
    // These end up in the shock message below: the delay 24 as 18, then the type, then four values
    // with the 5 in last place.
    Shock.SelCnt_Delay = 24;
    Shock.Type = 0;
    Shock.NbValues = 4;
    Shock.Values[3] = 5;
    // The autophasing command gets no board from its caller, so its two components need a mask of
    // their own.
    Component[CAR_MOT].Mask = Component[TKDW_UP_MOT].Mask = 1;
// The first two arguments of most builders: command buffer 0 and the board with mask 1.
#define P                                                                                                    \
    0, u64 { 1 }
    // Numbers have the high byte first and negative ones are in two's complement: -5 is FF FB,
    // 5000 is 13 88. An argument of 0x40 asks for an answer and is added to the function, so a
    // move is 0C without and 4C with it. A position counted from the reversal has 0x4000 added, as
    // in 40 A0 for 160, and POS_NOW is 80 00.
    const struct {
        const char* expected;
        std::function<T_CmdEntry*()> build;
    } cases[] = {
        {"0 41: 02 09 08 07", [] { return cmd_setConf_Gravity(P, 0x40, 2, bytes, 3); }},
        {"0 03: 00 21 40 00 01 80", [] { return cmd_EnableErr_In(P, 0, MAN_BUTTON, 0x4000, 1, 0x80); }},
        {"0 47: 00 21 80 00", [] { return cmd_DisableErr(P, 0x40, MAN_BUTTON, POS_NOW); }},
        {"0 48:", [] { return cmd_DisableErr_All(P, 0x40); }},
        {"0 0A:", [] { return cmd_ResetErr_Internal(P, 0); }},
        {"1 40: 00 18 80 00", [] { return cmd_getIn(P, CAR_INIT, POS_NOW); }},
        {"1 41: 00 17 80 00", [] { return cmd_getIn_Analog(P, CAR_ENC, POS_NOW); }},
        {"1 46: 00 17 00 00 12 34", [] { return cmd_setIn_Analog(P, CAR_ENC, 0x40, 0x1234); }},
        {"2 46: 00 00 40 C8", [] { return cmd_getEvent_Count(P, 0x4000 + 200); }},
        {"3 40: 00 26 40 A0 01 00", [] { return cmd_setOut(P, 0x40, CLEAN, 0x4000 + 160, 1, 0); }},
        {"3 02: 00 27 80 00 0F A0", [] { return cmd_setOut_Analog(P, 0, COMB_MOT_H1, POS_NOW, 4000); }},
        {"3 45: 03 09 08 07", [] { return cmd_setConf_MotRamp(P, 0x40, 3, bytes, 3); }},
        {"3 08: 00 1C 80 00 01", [] { return cmd_setMot_EnableTorque(P, 0, RACK_MOT, POS_NOW, 5); }},
        {"3 49: 01 B4 80 00 01 01 B5",
         [] { return cmd_Init_Mot_Sync(P, 0x40, TRAP_MOT_R_MVT, TRAP_MOT_R_SEL, POS_NOW, 1); }},
        {"3 4D: 01 B4 80 00 01 FF FE 01 B5",
         [] { return cmd_Init_Mot_Shifted_Sync(P, 0x40, TRAP_MOT_R_MVT, TRAP_MOT_R_SEL, POS_NOW, 1, -2); }},
        {"3 4B: 00 1C FF FB", [] { return cmd_setMot_Position(P, 0x40, RACK_MOT, -5); }},
        {"3 4C: 00 1C 80 00 FF FB 13 88 27 01",
         [] { return cmd_MoveMot(P, 0x40, RACK_MOT, POS_NOW, -5, 5000, RACK_MOT_RAMP, 1); }},
        {"3 0C: 00 57 80 00 00 14 07 D0 FF 00", // no such ramp
         [] { return cmd_MoveMot(P, 0, LOAD_UP_MOT_CMD_0, POS_NOW, 20, 2000, 14, 0); }},
        {"3 0C: 01 B4 80 00 00 14 07 D0 2D 00 01 B5",
         [] { return cmd_MoveMot_Sync(P, 0, TRAP_MOT_R_MVT, TRAP_MOT_R_SEL, POS_NOW, 20, 2000, 13, 0); }},
        {"3 4E: 00 16 80 00 26", [] { return cmd_StopMot(P, 0x40, CAR_MOT, POS_NOW, 6); }},
        {"3 0F: 00 16 80 00 01 00 50 22", [] { return cmd_setMot_Vel(P, 0, CAR_MOT, POS_NOW, 1, 80, 2); }},
        {"3 52: 00 16 80 00 80 02 00 32 80 02 00 32 80 02 00 32 80 02 00 32 93 88 07 D0 00 00",
         [] { return cmd_Mot_Autophasing(0, CAR_MOT); }},
        {"3 52: 00 1F 80 00 00 00", [] { return cmd_Mot_Autophasing(0, TKDW_UP_MOT); }},
        {"3 13: 01 33 01 00 02 00 03 00 04 00 FF FF 0D 00",
         [] { return cmd_Move_Mot_Sync_2(P, 0, YG1_MOT, 0x100, 0x200, 0x300, 0x400, -1, 13, 1); }},
        {"3 54: 01 33 80 00 01", [] { return cmd_saveMot_State(P, 0x40, YG1_MOT, POS_NOW, 1); }},
        {"4 00: 00 00 80 00 01", [] { return cmd_setDir(P, 0, POS_NOW, 0x80); }},
        {"4 02: 00 00 00 00 01", [] { return cmd_CancelCmdBuffer(P, 0, 8); }},
        {"4 02: 00 00 00 00 00", [] { return cmd_CancelCmdBuffer(P, 0, 7); }},
        {"7 40: 00 4C 80 00 00 18", [] { return cmd_getActCnt_OnSelCnt(P, SEL_COUNT_F, POS_NOW, 24); }},
        {"7 02: 00 03 01 00 01", [] { return cmd_setOut_Sel(P, 0, 3, 0x100, 2); }},
        {"7 45: 00 0F 03 36 18 00 00 00 00 05", [] { return cmd_setConf_Shock(P, 0x40, 15, 822); }},
        {"7 07: 00 4C 00 00 0B B8", [] { return cmd_get_SelCnt(P, SEL_COUNT_F, 0, 3000); }},
        {"23 40: 01 02 09 08 07", [] { return cmd_setConf(P, 0x102, bytes, 3); }},
        {"23 44: 02 01 2C", [] { return cmd_setConf_NbID(P, 2, 300); }},
        {"23 45: 00 16 00 05 02 05", [] { return cmd_setConf_ID(P, CAR_MOT, 5, 2, 5); }},
        {"23 47: 00 16 00 14 09 08", [] { return cmd_setConf_IDParam(P, CAR_MOT, 20, bytes, 2); }},
        {"23 09: 00 C8 00 01 00 00", [] { return cmd_setActCnt_Ref_Value(P, 200, 1, 0); }},
    };
    // The command is built only here, case by case, after the records above have been filled.
    for (const auto& c : cases) EXPECT_EQ(c.expected, text(c.build()));
}

TEST_F(Messages, index_names_slot_and_direction) {
    CmdStruct[2].DirIndexMask = 0x80;
    // Entry 0x123 does not fit into one byte: its high part 1 joins the direction bit 0x80 to make
    // 0x81, and 0x23 follows.
    CmdStruct[2].NbCmd_Used = 0x123;
    const u8* pP = msg_of(cmd_getIn(2, 1, 5, POS_NOW)->Msg_Cmd)->pP;
    EXPECT_EQ(0x81, pP[0]);
    EXPECT_EQ(0x23, pP[1]);
    CmdStruct[0].DirIndexMask = 0;
    CmdStruct[0].NbCmd_Used = 10;
    T_CmdEntry* pEvent = nullptr;
    // Takes two entries, 10 for the command itself and 11 for the event that it announces. The
    // message carries the index of the second, 00 0B, so that the later report finds its entry.
    T_CmdEntry* pCmd = cmd_setEvent_In(0, 1, 0x40, CAR_INIT, POS_NOW, 1, &pEvent);
    EXPECT_EQ(&CmdStruct[0].CmdTable[10], pCmd);
    EXPECT_EQ(&CmdStruct[0].CmdTable[11], pEvent);
    EXPECT_EQ("2 40: 00 18 80 00 00 0B 01", text(pCmd));
}

TEST_F(Messages, guide_moves_have_their_bytes_and_impossible_commands_end_the_process) {
    const auto target = [](u16 ID_St, u8 Mode) {
        return text(cmd_MoveMot(0, 1, 0, ID_St, POS_NOW, 100, 30, 13, Mode));
    };
    // Yarn guides go through the same builder as other motors but get a message with a speed of 30
    // (00 1E) and the translated ramp 13 (2D).
    EXPECT_EQ("3 0C: 01 37 80 00 00 64 00 1E 2D 01", target(YG3_MOT, 1));
    EXPECT_EQ("3 0C: 01 92 80 00 00 64 00 1E 2D 00", target(YG33_MOT, 0));
    // Each impossible command runs in a child process, so the test goes on after it. The predicate
    // accepts every status: what counts is that the builder does not return.
    EXPECT_EXIT(
        target(YG_L_6_ENC, 0), [](int) { return true; }, "");
    EXPECT_EXIT(
        cmd_setMot_Vel(0, 1, 0, CAR_MOT, POS_NOW, 2, 80, 2), [](int) { return true; }, "");
    EXPECT_EXIT(
        cmd_setDir(0, 1, 0, POS_NOW, 0x40), [](int) { return true; }, "");
}

// The selection is static because the global records still point at it when the test is over.
TEST_F(Messages, needles_begin_at_the_count_of_the_selector) {
    static u8 needles[10] = {0xA5};
    static T_SelSet set;
    static T_Selector selector;
    set.First = 20;
    set.NbNeedles = 80;
    set.NbBytes = 10;
    set.pData = needles;
    Sample.Data[0].Sel.Set = &set;
    selector.Mask = Component[SEL_COUNT_F].Mask = 2;
    selector.SelCnt_Shift = 5;
    selector.Code = 0x21;
    Selector = &selector;
    Sel_All.Offset_F = 3;
    // The first needle is shifted to the count of the selector: 20 + 5 + 3 = 28, or 00 1C. The
    // last is 28 + 80 - 1 = 107, or 00 6B. The function is the code of the selector, and 80
    // needles at one bit each fill ten bytes.
    EXPECT_EQ("6 21: 00 1C 00 6B A5 00 00 00 00 00 00 00 00 00", text(cmd_Selection(0, 0, 0, 0)));
}

TEST_F(Messages, commands_of_the_loader_fill_a_record_of_the_caller) {
    u8 data[8] = {};
    T_MsgRecord msg;
    // These builders take no buffer from the pools: the caller must supply room for the data
    // before the call, eight bytes for the longest one here.
    msg.pP = data;
    cmd_StartApplication(&msg, 4, 0x40, reinterpret_cast<const u8*>("\1\2\3\4\5"), 0x607);
    EXPECT_EQ(22, msg.MT);
    EXPECT_EQ(0x45, msg.Function);
    EXPECT_EQ(8, msg.NbP);
    // Five bytes are copied as they are, a zero follows, and 0x607 comes last with its high byte
    // first.
    EXPECT_EQ(0, std::memcmp(data, "\1\2\3\4\5\0\6\7", 8));
    cmd_getInfo(&msg, 4, 0x40, 9);
    EXPECT_EQ(24, msg.MT);
    // The record may be used again: the length is set anew, although older bytes remain behind the
    // first.
    EXPECT_EQ(1, msg.NbP);
    EXPECT_EQ(9, data[0]);
}

TEST_F(Messages, are_logged_as_text) {
    // With these a position can be given in needles: 1240 is (1240 - 1200) / 4 = 10.
    Cnt.Offset = 1200;
    Cnt.Per_Needle = 4;
    // Writes the text into the global MC_Line, so each call overwrites the one before and has to
    // be checked before the next. The boards are passed separately and need not match those of the
    // command.
    const auto lines = [](u32 Slaves, const T_CmdEntry* pCmd) {
        Str_Can_Decode(Slaves, msg_of(pCmd->Msg_Cmd));
        return &MC_Line[0];
    };
    lines(4, cmd_setDir(0, 1, 0, 0x4005, 0x80));
    // A mask with a single bit gets the name of the board; 6 stands for two boards and is shown as
    // a number only.
    EXPECT_STREQ("Slaves = 4 ( CAR_B )", MC_Line[0]);
    EXPECT_STREQ("GENERIC MANAGE : demande sans réponse  SET DIR         ", MC_Line[4]);
    // 0x4005 is 5 after the reversal, since 0x4000 only marks what the position is relative to.
    EXPECT_STREQ("Exécuté en position :  5 relatif à l'inversion", MC_Line[5]);
    EXPECT_STREQ("Nouvelle direction du chariot : de gauche à droite <---", MC_Line[6]);
    lines(6, cmd_setOut(0, 1, 0x40, CLEAN, 1240, 1, 0));
    EXPECT_STREQ("Slaves = 6", MC_Line[0]);
    EXPECT_STREQ("ID_St = 38       Component : CLEAN", MC_Line[2]);
    EXPECT_STREQ("Position :   1240 ( 10 aig.)  ", MC_Line[6]);
    EXPECT_STREQ("Aucune anticipation selon vitesse", MC_Line[8]);
    lines(1u << 18, cmd_Mot_Autophasing(0, CAR_MOT)); // longer than a line
    EXPECT_STREQ("Slaves = 262144 ( GF_16 )", MC_Line[0]);
    // Nothing is compared here: the decoder only has to survive a component number outside the
    // table.
    lines(1, cmd_getActCnt_OnSelCnt(0, 1, 0xFFFF, 0, 1)); // no such component
}
