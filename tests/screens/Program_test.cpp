// Parameters of the loaded program, and saving it on a USB key.
#include "common/Fixture.h"
#include "program/Save.h"
#include "records/Package.h"
#include "records/Params.h"
#include "records/Sample.h"
#include "screens/Fixture.h"
#include "screens/HMI_Icons.h"
#include "screens/production/Storage.h"
#include "screens/run/HMI_RunParams.h"
#include <algorithm>

TEST_F(Screens, ParametersAreListedByNumberAndEdited) {
    load("jersey.dez");
    std::vector<T_ModDefParam*> stitches;
    for (i32 i = 0; i < ModDefParams.Nb; i++)
        if (ModDefParams.Param[i].Type == 1) stitches.push_back(&ModDefParams.Param[i]);
    ASSERT_EQ(3u, stitches.size());
    std::swap(stitches[0]->Number, stitches[1]->Number); // the second of the table comes first
    stitches[2]->Number = 0;                             // the program does not use it
    const i32 before = stitches[0]->Value;
    ModDefParams.Modified = 0;
    keys_Typed = {KEY_F1, '2', '6', '1', KEY_ENTER};
    EXPECT_EQ(KEY_ESC, ctrl_ModelParam(1));
    EXPECT_EQ(before, stitches[0]->Value);
    EXPECT_EQ(261, stitches[1]->Value);
    EXPECT_EQ(1, ModDefParams.Modified);
    keys_Typed.clear();
    EXPECT_EQ(KEY_ESC, ctrl_ModelParam(9)); // the program has none of this type
}

// Opening a stitch value without changing it must not change the other article.
TEST_F(Screens, StitchesOfTheOtherArticleFollowAChange) {
    load("jersey.dez");
    const auto is_Stitch = [](const T_ModDefParam& param) { return param.Type == 1; };
    T_ModDefParam* end = ModDefParams.Param + ModDefParams.Nb;
    T_ModDefParam* stitch = std::find_if(ModDefParams.Param, end, is_Stitch);
    T_ModDefParam* other = std::find_if(stitch + 1, end, is_Stitch);
    other->Number = stitch->Number + 5000;
    other->Value = 333;
    Sample.Data[0].MultiArticle = 1;
    const i32 reference = 35536 - static_cast<i32>(stitch - ModDefParams.Param);
    keys_Typed = {KEY_ESC};
    change_Param_Dyn_Stitch_Modal(reference);
    EXPECT_EQ(333, other->Value);
    keys_Typed = {'2', '6', '1', KEY_ENTER};
    change_Param_Dyn_Stitch_Modal(reference);
    EXPECT_EQ(261, other->Value);
}

// The parameter menu opens its first page with entries. An empty page would end and be opened again for ever.
TEST_F(Screens, ParametersHaveAPageToOpen) {
    init_HMI_From_Theme("/home/user/save/config/theme2_V2.txt");
    Create_Main_Menu_icons();
    load("pullover.bmo", {KEY_ESC});
    Update_Icon_Menu();
    EXPECT_EQ(1, imenu[1].Enable);
    Package.Param_Panel = 3; // has no stitches
    for (i32 i = 0; i < ModDefParams.Nb; i++)
        if (ModDefParams.Param[i].Type == 1)
            std::replace(Package.Panel[3].DefParams, Package.Panel[3].DefParams + ModDefParams.Nb, u16(i),
                         u16{65535});
    keys_Typed = {KEY_ICON_MAIN};
    EXPECT_EQ(KEY_ICON_MAIN, ctrl_ModelParam(1));

    // The key for the panel doesn't wear the picture that another page gave it.
    disp_Function_Str_N = disp_Function_v1;
    dfb_fn_enable = dfb_fn_enable_v1;
    for (const bool info : {true, false}) {
        dfb_fn_disp(KEY_F3, FN_SAVE, "", 0);
        keys_Typed = {KEY_ICON_MAIN};
        info ? hmi_ModelInfo() : ctrl_ModelParam(1);
        EXPECT_EQ(0, dfb_get_menu_button(KEY_F3)->Icon);
    }

    load("jersey.dez", {KEY_ESC});
    for (i32 i = 0; i < ModDefParams.Nb; i++) ModDefParams.Param[i].Type = 11; // of no page
    ModDefParams.Counted = 0;
    Update_Icon_Menu();
    EXPECT_EQ(0, imenu[1].Enable);
}

TEST_F(Screens, SavesTheChangedProgramOnAKey) {
    EXPECT_EQ(KEY_ESC, hmi_Save_Knit()); // nothing is loaded
    insert_Key();
    load("jersey.dez");
    ModDefParams.Param[0].Value = 444;
    ModDefParams.Modified = 1;
    keys_Typed = {'1', '2'};
    EXPECT_EQ(KEY_ESC, hmi_Save_Knit());
    EXPECT_EQ(0, ctrl_mount("/mnt/removable")); // the key can be taken out
    ASSERT_EQ(0, cp("/media/sda1/jersey.pms", WORK_DIR "copy.pms"));

    // The key is full: the operator is told, and the older copy stays.
    std::filesystem::create_symlink("/dev/full", "/media/sda1/jersey.pms.part");
    keys_Typed = {'1', '2', KEY_OK, KEY_NONE};
    hmi_Save_Knit();
    EXPECT_EQ(1u, keys_Typed.size()) << "nobody asked for his OK";
    EXPECT_TRUE(read_File(WORK_DIR "copy.pms") == read_File("/media/sda1/jersey.pms"));
    EXPECT_EQ(1u, list_Files("/media/sda1/").size());

    // Pulled before all is written.
    const std::string script = read_File("/home/user/usbmount");
    write_File("/home/user/usbmount",
               "#!/bin/sh\n[ \"$2\" = umount ] && : > /proc/partitions\nexec /bin/usbmount \"$@\"\n");
    keys_Typed = {'1', '2', KEY_OK, KEY_NONE};
    hmi_Save_Knit();
    EXPECT_EQ(1u, keys_Typed.size()) << "nobody asked for his OK";
    write_File("/home/user/usbmount", script);
    insert_Key();

    load("rib.dez", {KEY_ESC});
    load("copy.pms", {KEY_ESC});
    EXPECT_EQ(444, ModDefParams.Param[0].Value);

    keys_Typed = {'2', '2'}; // the same under a name with the date
    hmi_Save_Knit();
    i32 dated = 0;
    for (const auto& file : std::filesystem::directory_iterator("/media/sda1"))
        dated += file.path().filename().string().rfind("copy_20", 0) == 0;
    EXPECT_EQ(1, dated);

    // That name can be loaded again, however long the program's own is.
    ASSERT_EQ(0, cp(WORK_DIR "rib.dez", WORK_DIR "Cardigan ladies size 38 spring 2027.dez"));
    load("Cardigan ladies size 38 spring 2027.dez", {KEY_ESC});
    keys_Typed = {'2', '2'};
    hmi_Save_Knit();
    for (const auto& file : std::filesystem::directory_iterator("/media/sda1")) {
        const std::string name = file.path().filename();
        dated += name.rfind("Cardigan ladies", 0) == 0;
        EXPECT_LT(name.size(), size_t{FILE_NAME_SIZE}) << name;
    }
    EXPECT_EQ(2, dated);
}
