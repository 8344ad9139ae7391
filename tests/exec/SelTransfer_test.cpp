// The frames with needle selections for the carriage boards.
#include "comm/BusLog.h"
#include "config/Vocabulary.h"
#include "exec/Executer.h"
#include "exec/SelTransfer.h"
#include "machine/Machine_Fixture.h"
#include "records/Racking.h"

TEST_F(OnTheBus, the_selections_of_a_pass_reach_the_carriage_boards) {
    static T_Selector selectors[4];
    Selector = selectors;
    Sel_All.NbSelectors = 4;
    Sel_All.Offset_F = 3;
    Sel_All.Offset_B = -2;
    for (u8 i = 0; i < 4; ++i) selectors[i].Code = static_cast<u8>(0x10 + i);
    selectors[0].Mask = boards_of(SEL_COUNT_F);
    selectors[3].Mask = boards_of(SEL_COUNT_B); // 1 and 2 are not fitted

    u8 bits[169];
    for (u8 i = 0; i < 169; ++i) bits[i] = i;
    const i32 lengths[] = {1, 2, 12, 169};
    T_SelSet sets[4];
    for (i32 i = 0; i < 4; ++i) {
        sets[i].NbNeedles = static_cast<u16>(8 * lengths[i]);
        sets[i].NbBytes = static_cast<u32>(lengths[i]);
        sets[i].pData = bits;
    }
    pSelSet = sets;

    const auto send = [](std::initializer_list<std::pair<i32, i32>> list) { // set, selector
        free_CmdStruct(2);
        CmdStruct[2].DirIndexMask = 0x80;
        i32 i = 0;
        for (auto [set, selector] : list) {
            T_CmdSel& sel = CmdStruct[2].pCmdSel[i++];
            sel.Sel = set;
            sel.Num = selector;
            sel.First = 0x100;
            sel.Last = 0x200;
        }
        CmdManage.CALC_CurrentIndex = 2;
        send_Sel_2Can();
        CmdManage.CALC_CurrentIndex = -1;
    };
    using Frames = std::vector<std::string>;
    BusLog bus;
    // One byte fits the frame; the list may be full; positions move by the board's offset.
    send({{0, 0}, {1, 3}});
    EXPECT_EQ((Frames{"0600C010 10 80 00 01 03 02 03 00", "06020018 13 81 80 01 00 FE 01 FE",
                      "06020018 13 00 00 01"}),
              bus.sent());
    EXPECT_EQ(0x103, CmdStruct[2].pCmdSel[0].First);
    send({{2, 1}, {2, 0}}); // takes no index for a selector that is not fitted
    EXPECT_EQ((Frames{"0600C018 10 82 80 00 01 03 02 03", "0600C018 10 01 00 01 02 03 04 05",
                      "0600C018 10 00 06 07 08 09 0A 0B"}),
              bus.sent());
    send({{3, 0}});
    EXPECT_EQ(30u, bus.sent().size());
}
