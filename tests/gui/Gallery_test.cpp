/*
 * Takes a live screen through its menus, header, alarm and comment lines and two modal
 * confirmations, with a named look at each state. A look saves a picture just when GALLERY is set;
 * the checks here are the codes that the two dialogs return.
 */
#include "gui/DFB_Image.h"
#include "gui/Operator.h"
#include "hmi/HMI_Header.h"
#include "hmi/HMI_Icons.h"
#include "hmi/HMI_v0.h"
#include <gtest/gtest.h>

TEST(Gallery, Look) {
    Operator op;
    Create_Main_Menu_icons();
    for (i32 i = 0; i < 6; i++) disp_Function_Nb_v1(static_cast<u16>(260 + i), i + 1, i == 2 ? 8 : 0);
    SGR_PutStr(130, 150, "Normal line of a page: 0123456789 äöü éè ß łšč Привет 你好世界", 1);
    SGR_Fill(130, 180, 780, 203, 1);
    SGR_PutStr(130, 181, " 2) Cursor line", 0);
    SGR_Fill(130, 204, 780, 227, 8);
    SGR_PutStr(130, 205, " 3) Every second line", 9);
    disp_Header();
    disp_CurrentDate(1735130000);
    Check_Header_Msg();
    op.look("main").wait();
    disp_Alarm(26);
    Check_Header_Msg();
    op.look("alarm_line").wait();
    disp_Comment(21);
    Check_Header_Msg();
    op.look("both_lines").wait();
    clear_Alarm();
    Check_Header_Msg();
    op.look("comment_line").wait();
    const char* lines[] = {"Please check the yarn", "and confirm", nullptr};
    // Queued before the dialog opens, because the dialog holds this thread and plays the steps
    // through its key poll.
    op.look("confirm").key("Return");
    EXPECT_EQ(dfb_show_modal_confirmation(lines, 3, 0), 275);
    op.look("alarm").touch(350, 350);
    EXPECT_EQ(dfb_show_modal_confirmation(lines, 7, 0), 275);
}
