#include "gui/DFB_Image.h"
#include "gui/Operator.h"
#include "hmi/HMI_Icons.h"
#include "hmi/HMI_v0.h"
#include <gtest/gtest.h>

TEST(Gallery, Look) {
    Operator op;
    Create_Main_Menu_icons();
    for (i32 i = 0; i < 6; i++) disp_Function_Nb_v1(static_cast<u16>(260 + i), i + 1, i == 2 ? 8 : 0);
    op.look("main").wait();
    const char* lines[] = {"Please check the yarn", "and confirm", nullptr};
    op.look("confirm").key("Return");
    EXPECT_EQ(dfb_show_modal_confirmation(lines, 3, 0), 275);
}
