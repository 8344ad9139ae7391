// Batches on their way through the machine: loaded, counted, stored, and what happens to broken ones.
#include "Process.h"
#include "common/Fixture.h"
#include "hmi/HMI_v1.h"
#include "program/BatchText.h"
#include "program/Cursor.h"
#include "program/Package.h"
#include "program/Save.h"
#include "program/TransitionSettings.h"
#include "records/Adapt.h"
#include "records/Package.h"
#include "records/YarnGuides.h"
#include "screens/Fixture.h"
#include <sys/resource.h>

static i32 count_Passes(i32 panel) {
    EXPECT_EQ(1, Reload_Panel(panel));
    i32 passes = 1;
    for (get_First_Traverse(); get_Next_Traverse();) passes++;
    return passes;
}

// Its parts are 40, 50 and 30 rows long, each by a parameter of its own; 4 rows of edge come before.
static void expect_Pullover() {
    ASSERT_EQ(3, Package.Nb);
    EXPECT_EQ(44, count_Passes(1));
    EXPECT_EQ(54, count_Passes(2));
    EXPECT_EQ(34, count_Passes(3));
    EXPECT_STREQ("Sleeve", Package.Panel[3].ModName);
    EXPECT_EQ(2, Package.Panel[3].Counter);
    EXPECT_EQ(6, Sample.Data[2].Dir11_Max); // rows that its steps name
    EXPECT_EQ(9, ModDefParams.Nb);
    EXPECT_EQ(7, Package.Panel[2].DefParams[6]);
}

TEST_F(Screens, BatchIsLoadedAndComesBack) {
    load("jersey.dez");
    load("pullover.bmo", {KEY_ESC});
    EXPECT_STREQ("pullover.bma", Sample.Name);
    expect_Pullover();
    Package.Panel[3].Done = 7;
    Package.Panel[1].Current = 1;
    ModDefParams.Param[8].Value = 20;
    ModDefParams.Modified = 1;
    Adapt.Param.Stitch_Jersey = 333;
    Adapt.Param.YGs[0] = 4;
    EXPECT_EQ(0, save_DEZ_File());
    close_DEZ_File(0);

    Adapt.Param.Stitch_Jersey = 0;
    Adapt.Param.YGs[0] = 0;
    load("pullover.bma", {KEY_ESC});
    ASSERT_EQ(3, Package.Nb);
    EXPECT_EQ(7, Package.Panel[3].Done);
    EXPECT_EQ(2, Package.Current) << "the front is there already";
    EXPECT_EQ(44, count_Passes(3));
    EXPECT_EQ(333, Adapt.Param.Stitch_Jersey);
    EXPECT_EQ(4, Adapt.Param.YGs[0]);
}

// The operator goes to a line and changes it, by one or to the next choice.
static void edit_Line(i32 line) {
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) { return ++*value, 1; };
    get_YesNo_Value_FromHMI = [](i32, u8* value) { return *value = !*value, 1; };
    get_Choice_Value_FromHMI = [](i32, i32* index, const i32*, i32 count) {
        return *index = (*index + 1) % count, 1;
    };
    keys_Typed = {static_cast<u16>(line < 10 ? '0' + line : 'A' + line - 10)};
    hmi_Adaptation();
    keys_Typed = {KEY_F1};
    hmi_Adaptation();
}

TEST_F(Screens, TransitionSettings) {
    const std::string stored = read_File(CONFIG_FILE);
    auto& param = Adapt.Param;
    edit_Line(6);
    EXPECT_EQ(231, param.Stitch_Adaptation);
    EXPECT_EQ(231, Adapt.Std_Params.Stitch[0].Value);
    edit_Line(19); // not there as long as there are no big transitions
    edit_Line(18);
    edit_Line(19);
    EXPECT_EQ(2, Adapt.BigAdaptOffset);
    edit_Line(12); // jersey in front, then behind
    EXPECT_EQ(1, param.With_Jersey);
    EXPECT_EQ(0, param.Jersey_Front);
    edit_Line(1);
    EXPECT_EQ(1, param.Mode);
    edit_Line(3); // only for the other mode
    EXPECT_EQ(40, param.Cycles_Interlock);
    EXPECT_EQ(0, update_ConfigFile());
    EXPECT_EQ(stored, read_File(CONFIG_FILE)) << "they are the batch's";

    load("pullover.bmo", {KEY_ESC});
    ASSERT_EQ(0, param.Mode);
    edit_Line(1);
    EXPECT_EQ(0, param.Mode) << "the batch was made for it";
    edit_Line(3);
    EXPECT_EQ(41, param.Cycles_Interlock);

    // What the file holds may have been written by hand.
    param.Nb_Systems = 9;
    param.YGs[0] = 0;
    param.YGs[1] = 99;
    param.YGs[2] = 3;
    param.Edge = 77;
    EXPECT_EQ(0, update_Adaptation_Config());
    EXPECT_EQ(0, init_Adapt_Config());
    EXPECT_EQ(3, param.Nb_Systems);
    EXPECT_EQ(1, param.YGs[0]);
    EXPECT_EQ(0, param.YGs[1]);
    EXPECT_EQ(3, param.YGs[2]);
    EXPECT_EQ(77, param.Edge);
    YG[5].Type = 2;
    param.Mode = 1;
    EXPECT_EQ(1, load_Adaptation_Config());
    EXPECT_EQ(0, param.Mode) << "with weaving guides there is only one";
}
