// Batches on their way through the machine: loaded, counted, stored, and what happens to broken ones.
#include "Process.h"
#include "common/Fixture.h"
#include "program/BatchText.h"
#include "program/Cursor.h"
#include "program/Package.h"
#include "program/Save.h"
#include "records/Adapt.h"
#include "records/Package.h"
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
