/*
 * Reads the sections of the configuration into the global records and writes them back, first with
 * a table of T_Setting and then section by section. The tests build a short text with set_Config,
 * run one init function, compare the records, and often run the matching update function to see
 * the text change. The records are shared by the tests and keep their values, so a test sets those
 * it depends on. Several sections depend on others: positions use Cnt.Half_Needle, and the shock
 * sensor uses Mc.Gauge. Old attribute names, values out of range and missing markups are covered
 * as well.
 */
#include "Fixture.h"
#include "Process.h"
#include "carriage/SecuritySettings.h"
#include "config/Carriage.h"
#include "config/Components.h"
#include "config/GuideLists.h"
#include "config/Machine.h"
#include "config/NeedleBed.h"
#include "config/Settings.h"
#include "config/Statistics.h"
#include "config/Systems.h"
#include "hmi/Questions.h"
#include "records/Fabric.h"
#include "records/Knitting.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"
#include "screens/production/LastWork.h"
#include "start/BusTables.h"

namespace {
// The needle bed has to come before the systems and the securities, because it sets the counter
// scale and the gauge that they calculate with.
void read_All() {
    init_Variables_Machine();
    init_Variables_NeedleBed();
    init_Variables_System();
    init_Variables_Carriage();
    init_Variables_Security();
    init_Variables_Knit();
}

void write_All() {
    NbComponents = 0; // no boards to tell about the shock sensor
    update_Variables_Machine();
    update_Variables_NeedleBed();
    update_Variables_System();
    update_Variables_Carriage();
    update_Variables_Security();
    update_Statistics_ConfigFile();
}

std::string machine_File(const char* name) {
    return std::string("/project/simulator/") + name + "/home/user/save/config/config.txt";
}
}

TEST(Settings, TableReadsAndWrites) {
    // The 9 is neither a default nor a stored value, so a variable that was passed over would
    // show.
    u8 flag = 9;
    i32 number = 9, other = 9;
    Atomic<i16> shared;
    char text[5] = "";
    // Bad and Fixed share one variable. Fixed has no default and so does not disturb the 5 of Bad,
    // and as a read-only entry it is not written either.
    const T_Setting table[] = {
        {"Flag", SET_BOOL, &flag, 1}, {"Number", SET_SHORT, &number, -3},
        {"Bad", SET_INT, &other, 5},  {"Shared", SET_SHORT, &shared, 7},
        {"Text", &text, "abc"},       {"Fixed", SET_INT, &other, NO_DEFAULT, SET_READ_ONLY}};
    set_Config("<Before/>\n<Clean>\n  <Const Flag=\"3\" Bad=\"x\" Text=\"longer\"/>\n</Clean>\n<Sample />\n");
    // Defaults are set in a step of their own, since reading leaves a variable alone when its
    // attribute is missing.
    set_Defaults(table);
    EXPECT_EQ(read_Settings({"Clean", "Const"}, table), 0);
    // The stored 3 becomes 1, as the type is a flag.
    EXPECT_EQ(flag, 1);
    EXPECT_EQ(number, -3);
    // The x is no number, so the default stays in place.
    EXPECT_EQ(other, 5);
    EXPECT_EQ(shared, 7);
    // The array has room for four characters and the terminator.
    EXPECT_STREQ(text, "long");
    // SET_DIRECT gives up the protection of the default: the same x now stores 0.
    const T_Setting direct[] = {{"Bad", SET_INT, &other, 5, SET_DIRECT}};
    read_Settings({"Clean", "Const"}, direct);
    EXPECT_EQ(other, 0);

    // A markup without children: the search must not run on into the rest of the file.
    EXPECT_EQ(read_Settings({"Before", "Const"}, table), XML_RET_MARKUP_NOT_FOUND);
    EXPECT_EQ(read_Settings({"Missing", "Const"}, table), XML_RET_MARKUP_NOT_FOUND);
    // A path that is not found does not release the text, unlike a damaged file.
    ASSERT_NE(Config.Data, nullptr);

    EXPECT_EQ(write_Settings({"Missing", "Const"}, table), XML_RET_MARKUP_NOT_FOUND);
    // Only with a section name as the last argument is a missing path created, here in front of
    // Sample.
    EXPECT_EQ(write_Settings({"Speeds", "Const", "Car"}, table, "Sample"), 0);
    // Bad is 0 from the direct reading above, and Fixed does not appear.
    EXPECT_NE(get_Text(Config).find(
                  "<Speeds>\n <Const>\n  <Car Flag=\"1\"\n       Number=\"-3\"\n       Bad=\"0\"\n"
                  "       Shared=\"7\"\n       Text=\"long\"/>\n</Const>\n</Speeds>\n\n<Sample />"),
              std::string::npos)
        << get_Text(Config);
    // Cleared so that the -3 can only come from the new markup.
    number = 0;
    EXPECT_EQ(read_Settings({"Speeds", "Const", "Car"}, table), 0);
    EXPECT_EQ(number, -3);
}

TEST(Settings, ASectionComesBeforeANestedNamesake) {
    // The first Stitches in the text is a child two levels down in Adaptation; the first name of a
    // path must skip it and match a section.
    set_Config("<Adaptation>\n <Const>\n  <Stitches Jersey=\"1\"/>\n </Const>\n</Adaptation>\n"
               "<Stitches>\n <Conf Nb=\"2\"/>\n</Stitches>\n<HMI>\n <Screen Nb=\"3\"/>\n</HMI>\n");
    i32 nb = 0;
    const T_Setting table[] = {{"Nb", SET_INT, &nb}};
    EXPECT_EQ(read_Settings({"Stitches", "Conf"}, table), 0);
    EXPECT_EQ(nb, 2);
    EXPECT_EQ(read_Settings({"Screen"}, table), XML_RET_MARKUP_NOT_FOUND); // no section
}

TEST(Settings, ReadAndWrittenBackLeaveTheFileAsItWas) {
    for (const char* machine :
         {"room", "machines/three_systems", "machines/solenoid_guides", "machines/weaving_guides"}) {
        const std::string stored = read_File(machine_File(machine));
        // An empty or short file would compare as equal and prove nothing.
        ASSERT_GT(stored.size(), 20000u);
        set_Text(&Config, stored);
        read_All();
        YarnTrap.With_OnBed = 1;
        // The number of yarn traps has to fit the stored machine: 12 on each side with three
        // systems, otherwise 8. System.Nb is known only after read_All.
        YarnTrap.Nb_R = YarnTrap.Nb_L = System.Nb == 3 ? 12 : 8;
        Greasing.Next = Greasing.Delay = 24;
        Work.RunBattery_With = 1;
        // Without this flag the statistics would not be written.
        Settings_Loaded = 1;
        write_All();
        EXPECT_EQ(get_Difference(stored, get_Text(Config)), "") << machine;
        McState.Stat_TurnOn = 0;

        // One changed setting changes its own value only.
        Car_Speed.Vel_Man = 33;
        write_All();
        std::string expected = stored;
        // Vel_Man=" has 9 characters, so the replacement starts at the 25.
        expected.replace(expected.find("Vel_Man=\"25\"") + 9, 2, "33");
        EXPECT_EQ(get_Difference(expected, get_Text(Config)), "") << machine;
        close_RamFile(&Config);
    }
}

TEST(Settings, StoredMachinesAreWhatTheirSourceMakes) {
    if (run_Program({"python3", "--version"}) != 0) GTEST_SKIP() << "no python3";
    // The program ends with 0 when its check passes.
    EXPECT_EQ(run_Program({"python3", "/project/simulator/machines/make", "--check"}), 0);
}

TEST(Settings, HaveDefaultsWithoutSections) {
    set_Config("");
    read_All();
    EXPECT_STREQ(Mc.McType, "QX");
    EXPECT_STREQ(Mc.User.Name, "KELVARN");
    EXPECT_EQ(Mc.DEZ_Type, 32);
    EXPECT_EQ(Cnt.Per_Needle, 4);
    EXPECT_EQ(Cnt.Half_Needle, 2);
    // Positions are held in counter steps: with 2 steps for half a needle, 302 is 151 half needles
    // and 104 is 52.
    EXPECT_EQ(System.Centre[0], 302);
    EXPECT_EQ(System.Offset_0_Stitch, 104);
    EXPECT_EQ(Car_Speed.Standard.Value, 80);
    EXPECT_EQ(Car_Speed.Standard.Max, 130);
    EXPECT_EQ(McState.Sec_Cover, 1);
    EXPECT_EQ(get_Battery_With(), 1);
    EXPECT_EQ(Shock.Enable, 1);
    EXPECT_EQ(Shock.Type, 255);
    EXPECT_EQ(Racking.Offset_Init, -32768);
    EXPECT_EQ(Work.Minimum, INT32_MAX);
}

TEST(Machine, ReadsOldFilesAndFilePreferences) {
    // ModelType is the old name of DEZ_Type. Both texts are longer than their arrays, so they are
    // cut to 15 and 11 characters.
    set_Config("<Machine>\n <Conf ModelType=\"45\" McType=\"12345678901234567890\"/>\n <User "
               "Name=\"123456789012345\"/>\n"
               " <FileManage Keep_MDP_Len=\"30\"/>\n</Machine>\n");
    // The status reports attributes that are missing, but the values that were found are taken all
    // the same.
    EXPECT_EQ(init_Variables_Machine(), XML_RET_ATTR_NOT_FOUND);
    EXPECT_EQ(Mc.DEZ_Type, 45);
    EXPECT_STREQ(Mc.McType, "123456789012345");
    EXPECT_STREQ(Mc.User.Name, "12345678901");
    EXPECT_NE(get_Text(Config).find("<Conf DEZ_Type=\"45\""), std::string::npos);
    // Renaming the attribute marks the text as changed, so the next update stores the new name.
    EXPECT_EQ(Config.Modified, 1);

    struct Case {
        const char* text;
        i32 mode, length, confirm;
    };
    // Without a mode the length decides: 30 gives mode 1 and no length, 7 gives mode 2 and is
    // kept. Mode 2 without a length takes 5. Mode 0 ignores the stored length and confirmation and
    // uses 0 and 1.
    for (const Case& c :
         {Case{"Keep_MDP_Len=\"30\"", 1, 0, 1}, Case{"Keep_MDP_Len=\"7\" Keep_MDP_Confirm=\"0\"", 2, 7, 0},
          Case{"Keep_MDP_Mode=\"2\"", 2, 5, 1},
          Case{"Keep_MDP_Mode=\"2\" Keep_MDP_Len=\"8\" Keep_MDP_Confirm=\"0\"", 2, 8, 0},
          Case{"Keep_MDP_Mode=\"0\" Keep_MDP_Len=\"8\" Keep_MDP_Confirm=\"0\"", 0, 0, 1}}) {
        set_Config(std::string("<Machine>\n <FileManage ") + c.text + "/>\n</Machine>\n");
        init_Variables_FileManage();
        EXPECT_EQ(FileManage.Keep_MDP_Mode, c.mode) << c.text;
        EXPECT_EQ(FileManage.Keep_MDP_Len, c.length) << c.text;
        EXPECT_EQ(FileManage.Keep_MDP_Confirm, c.confirm) << c.text;
    }
}

TEST(NeedleBed, TheScaleOfTheCounterFollowsTheGauge) {
    struct Case {
        const char* conf;
        i32 per_needle, mask, half;
    };
    // A coarser gauge gets more steps for each needle, from 4 at gauge 12 to 32 at gauge 2. The
    // steps are a power of two, so the mask is one less and half a needle is half of them.
    // Mantisse_NbBits has priority: 3 bits give 8 steps and 0 bits give 1, but 16 is out of range
    // and the gauge counts again.
    for (const Case& c :
         {Case{"Gauge=\"12\"", 4, 3, 2}, Case{"Gauge=\"5\"", 16, 15, 8}, Case{"Gauge=\"7\"", 8, 7, 4},
          Case{"Gauge=\"2\"", 32, 31, 16}, Case{"Gauge=\"12\" Mantisse_NbBits=\"3\"", 8, 7, 4},
          Case{"Mantisse_NbBits=\"0\"", 1, 0, 0}, Case{"Mantisse_NbBits=\"16\"", 4, 3, 2},
          Case{"Gauge=\"0\" NbNeedles=\"0\"", 4, 3, 2}}) {
        set_Config(std::string("<NeedleBed>\n <Conf ") + c.conf + "/>\n</NeedleBed>\n");
        // Other markups of the section are missing, which the status reports although the scale is
        // set.
        EXPECT_EQ(init_Variables_NeedleBed(), XML_RET_MARKUP_NOT_FOUND);
        EXPECT_EQ(Cnt.Per_Needle, c.per_needle) << c.conf;
        EXPECT_EQ(Cnt.Mask, c.mask) << c.conf;
        EXPECT_EQ(Cnt.Half_Needle, c.half) << c.conf;
        // A stored 0 for the gauge or the needles must give way to a default.
        EXPECT_GT(Mc.Gauge, 0);
        EXPECT_EQ(Mc.NbNeedles, 616);
    }
}

TEST(NeedleBed, RangeAndComb) {
    // The Conf markups exist but are empty, so the update has to insert their attributes.
    set_Config("<NeedleBed>\n <Conf/>\n</NeedleBed>\n<CAR_Front>\n <Conf/>\n</CAR_Front>\n<CAR_Back>\n "
               "<Conf/>\n</CAR_Back>\n");
    init_Variables_NeedleBed();
    YarnTrap.With_OnBed = 1;
    YarnTrap.Nb_R = YarnTrap.Nb_L = 8;
    Comb.Torque.Value = 700;
    update_Variables_NeedleBed();
    EXPECT_EQ(Comb.Torque.Max, 649);
    // A torque above the limit is not cut to 649 but set to half of it, 324.
    EXPECT_EQ(Comb.Torque.Value, 324);
    Comb.Torque.Value = 649; // the highest that its page takes
    update_Variables_NeedleBed();
    EXPECT_EQ(Comb.Torque.Value, 649);
    const std::string text = get_Text(Config);
    // The switch count is half of the range: 474 of 948 in front and 466 of 932 at the back.
    EXPECT_NE(text.find("<Conf MaxCount=\"948\"\n       MagnetoSwitchCount=\"474\"/>\n</CAR_Front>"),
              std::string::npos)
        << text;
    EXPECT_NE(text.find("<Conf MaxCount=\"932\"\n       MagnetoSwitchCount=\"466\"/>\n</CAR_Back>"),
              std::string::npos);
    EXPECT_NE(text.find("Offset_Init=\"-32768\""), std::string::npos);
}

TEST(Systems, OldAlignmentsAreConverted) {
    struct Case {
        const char* conf;
        i32 align[6];
        const char* written;
    };
    // Align holds a left and a right value for each system. The old Align_S1_S2 was shared, so its
    // 240 goes both to the right of system 1 and to the left of system 2. The old Align_Right goes
    // to the last system, whose number is part of the new name. Values that are not stored, such
    // as 247 and 494, are defaults.
    for (const Case& c :
         {Case{"Nb=\"2\" Align_Left=\"3\" Align_S1_S2=\"240\" Align_Right=\"490\"",
               {3, 240, 240, 490},
               "Align_S2_R=\"490\""},
          Case{"Nb=\"1\" Align_Right=\"250\"", {0, 250}, "Align_S1_R=\"250\""},
          Case{"Nb=\"3\" Align_Right=\"700\"", {0, 247, 247, 494, 0, 700}, "Align_S3_R=\"700\""}}) {
        set_Config(std::string("<Systems>\n <Conf ") + c.conf + "/>\n</Systems>\n");
        // The needle bed is not read here, so the scale is set by hand: a stored 3 becomes 24.
        Cnt.Half_Needle = 8;
        // Both starts must give the same positions, so nothing is scaled or shifted twice.
        for (i32 start = 0; start < 2; ++start) { // the second start finds the new names
            EXPECT_EQ(init_Variables_System(), 0);
            for (i32 i = 0; i < 2 * System.Nb; ++i) EXPECT_EQ(System.Align[i], 8 * c.align[i]) << c.conf << i;
        }
        EXPECT_NE(get_Text(Config).find(c.written), std::string::npos) << get_Text(Config);
    }
}

TEST(Systems, PositionsSurviveANewGauge) {
    set_Config("<Systems>\n <Conf Nb=\"1\" Offset_0_Stitch=\"61\" Centre_S1=\"151\"/>\n</Systems>\n");
    // The stored 61 becomes 122 in memory.
    Cnt.Half_Needle = 2;
    init_Variables_System();
    // With this scale, -2 is written as -1, which is 65535 in 16 bits.
    System.Align[0] = -2;    // below zero is written as the reader takes it
    // Writing must divide by the Half_Needle that the positions were read with, not by the scale
    // that the new bits will give.
    Cnt.Mantisse_NbBits = 3; // a new gauge: the scale follows at the next start
    update_Variables_System();
    std::string text = get_Text(Config);
    EXPECT_NE(text.find("Offset_0_Stitch=\"61\" Centre_S1=\"151\""), std::string::npos) << text;
    EXPECT_NE(text.find("Align_S1_L=\"65535\""), std::string::npos) << text;
    init_Variables_System();
    EXPECT_EQ(System.Align[0], -2);
    // No position can be divided by a scale of 0, so the update has to leave the text alone.
    Cnt.Half_Needle = 0;
    update_Variables_System();
    EXPECT_EQ(get_Text(Config), text);
}

TEST(Security, LimitsTheThresholdsOfTheShockSensor) {
    struct Case {
        const char* conf;
        i32 enable, nb, values[4];
    };
    // Type 0 has four thresholds of at most 127, so 200 is lowered, and those missing from the
    // list become 0. With type 1 or no type the sensor is switched off, whatever Enable says.
    for (const Case& c : {Case{"Enable=\"1\" Type=\"0\" Values=\"40 60 200 100\"", 1, 4, {40, 60, 127, 100}},
                          Case{"Enable=\"1\" Type=\"0\" Values=\"50 60\"", 1, 4, {50, 60, 0, 0}},
                          Case{"Enable=\"1\" Type=\"1\" Values=\"1 2 3 4\"", 0, 0, {}},
                          Case{"Enable=\"1\" Values=\"1 2 3 4\"", 0, 0, {}}}) {
        set_Config(std::string("<Security>\n <Cover Enable=\"2\"/>\n <Shock ") + c.conf +
                   "/>\n</Security>\n");
        // The delay is twice the gauge, here 28, so the gauge has to be set before the section is
        // read.
        Mc.Gauge = 14;
        EXPECT_EQ(init_Variables_Security(), 0);
        EXPECT_EQ(Shock.Enable, c.enable) << c.conf;
        EXPECT_EQ(Shock.NbValues, c.nb) << c.conf;
        EXPECT_EQ(Shock.SelCnt_Delay, 28);
        for (i32 i = 0; i < c.nb; ++i) EXPECT_EQ(Shock.Values[i], c.values[i]);
    }
    // The other securities can be saved all the same; what is missing is inserted.
    NbComponents = 0;
    EXPECT_EQ(update_Variables_Security(), 0);
    const std::string text = get_Text(Config);
    EXPECT_NE(text.find("<Cover Enable=\"1\"/>"), std::string::npos) << text;
    for (const char* name : {"<Air Enable", "<Mc_Init Enable", "<Battery With", "<BatteryRun With"})
        EXPECT_NE(text.find(name), std::string::npos) << name;
    EXPECT_EQ(text.find("UpCover"), std::string::npos);
}

TEST(Security, OlderFilesGetTheirAirInput) {
    set_Config(
        "<Slaves>\n <Def Index=\"1\" BoardMnemo=\"IO\" HwPcbNum=\"707\"/>\n</Slaves>\n<Security>\n <Cover/>\n"
        " <Shock Type=\"0\" Values=\"1 2 3 4\"/>\n</Security>\n<Components>\n  "
        "<COVER_SEC/>\n</Components>\n");
    init_Variables_Security();
    // The first save adds AIR_SEC to the components and reports this with -1. The second one finds
    // it in place and returns 0.
    EXPECT_EQ(update_Variables_Security(), -1);
    EXPECT_NE(get_Text(Config).find(
                  "  <AIR_SEC BoardMnemo=\"IO\" ID_SubGroup=\"IN\" ID_Si=\"14\">\n   <Conf Invert=\"0\"/>\n"
                  "  </AIR_SEC>\n  <COVER_SEC/>"),
              std::string::npos)
        << get_Text(Config);
    EXPECT_EQ(update_Variables_Security(), 0);
}

TEST(Sample, AfterACrashNoProgramIsLoaded) {
    set_Config("<Sample Name=\"model1.pms\" Pieces_Done=\"12\" Offset_Center=\"25\" "
               "Offset_Stitch_Global=\"15\"/>\n");
    // The marker stands for a start that did not come to its end. While it exists the program, its
    // pieces and its stitch offset are dropped, but the centre offset is kept.
    write_File(CRASH_MARKER, "x");
    EXPECT_EQ(init_Variables_Knit(), 0);
    EXPECT_STREQ(Sample.Name, "");
    EXPECT_EQ(Work.Pieces_Done, 0);
    EXPECT_EQ(25, Sample.Offset_Center);
    EXPECT_EQ(0, Stitch.Offset_Stitch_Global) << "a new program would take it over";
    // The name stays until the operator has loaded the program again.
    for (const bool cut_Again : {true, false}) {
        // The first pass starts with the marker still there, the second without it; the name left
        // out must survive both.
        if (!cut_Again) remove(CRASH_MARKER);
        EXPECT_EQ(init_Variables_Knit(), 0);
        EXPECT_STREQ(Sample.Left_Out, "model1.pms");
    }

    remove(CRASH_MARKER);
    write_File("/var/kelvarn/config/appl.conf", "boards");
    // The program's file is missing: its name is dropped, the counters stay.
    EXPECT_EQ(init_Variables_Knit(), 0);
    // With the marker gone, reading the section creates it again with the text of appl.conf.
    EXPECT_EQ(read_File(CRASH_MARKER), "boards");
    EXPECT_STREQ(Sample.Name, "");
    EXPECT_EQ(Work.Pieces_Done, 12);
}

TEST(Sample, AZoneOfCutNeedlesMustLieOnTheBed) {
    // Static, because the lambda below must be usable as a plain function and so cannot capture
    // anything.
    static const char* answer;
    get_String_Value_FromHMI = [](i32, char* text, i32, u8, u8) -> i32 {
        EXPECT_STREQ(text, "(N°1) 10 20");
        // Stands in for the operator: 1 with a typed text, or 0 when the input is cancelled.
        return answer ? (strcpy(text, answer), 1) : 0;
    };
    struct Case {
        const char* answer;
        u32 accepted;
        i16 start, length;
    };
    // Needles count from 1, so 597 with a length of 20 ends exactly at 616, while 600 would end at
    // 619. Both numbers are needed and neither may be negative; 0 0 is accepted and removes the
    // zone. A refused or cancelled input leaves the old values.
    for (const Case& c :
         {Case{"30 40", 1, 30, 40}, Case{"600 20", 0, 10, 20}, Case{"597 20", 1, 597, 20},
          Case{"5", 0, 10, 20}, Case{"-1 5", 0, 10, 20}, Case{"0 0", 1, 0, 0}, Case{nullptr, 0, 10, 20}}) {
        i16 start = 10, length = 20;
        answer = c.answer;
        EXPECT_EQ(get_Cut_Val(1, &start, &length, 0, 616), c.accepted);
        EXPECT_EQ(start, c.start);
        EXPECT_EQ(length, c.length);
    }
}

TEST(Statistics, FileRaisesTheCounters) {
    // The serial number 7 becomes the 00007 in the name of the statistics file.
    set_Config("<Machine>\n <Conf SN=\"7\"/>\n <Stat mn_TurnOn=\"100\" mn_CarMove=\"5\" "
               "mn_StopAlarm=\"9\"/>\n</Machine>\n<Sample/>\n");
    write_File("/home/user/QX-00007.txt", "4699\n1\n1.0.0\n0\n150\n3\n2\n\n8\n");
    init_Variables_Machine();
    // Both sources hold minutes and the higher one wins: 150 from the file gives 9000 seconds,
    // while 5 from the configuration beats the 3 of the file and gives 300.
    EXPECT_EQ(McState.Stat_TurnOn, 9000);
    EXPECT_EQ(McState.Stat_CarMove, 300);
    EXPECT_EQ(McState.Stat_Modif_Nb, 2);
    // The empty line in the file counts as 0 and does not shift the 8 behind it, which becomes 480
    // seconds.
    EXPECT_EQ(McState.Stat_Modif_TurnOn, 0);
    EXPECT_EQ(McState.Stat_Modif_CarMove, 480);
    EXPECT_EQ(McState.StopAlarm_Delay, 9);

    const std::string before = get_Text(Config);
    Settings_Loaded = 0; // a start that failed must not store its start values
    EXPECT_EQ(update_Statistics_ConfigFile(), 0);
    EXPECT_EQ(get_Text(Config), before);

    Settings_Loaded = 1;
    // The configuration rounds to the nearest minute, so 9059 seconds become 151. The statistics
    // file cuts the rest off and gets 150.
    McState.Stat_CarMove = 9059;
    // Moving the start back by 89 seconds makes the running time 9089 seconds, which is also
    // rounded to 151.
    McState.Time_StartMc = McState.Time_StartMc - 89;
    update_Statistics_ConfigFile();
    EXPECT_NE(get_Text(Config).find("mn_TurnOn=\"151\" mn_CarMove=\"151\""), std::string::npos)
        << get_Text(Config);
    const std::string file = read_File("/home/user/QX-00007.txt");
    EXPECT_EQ(file.substr(0, 7), "4699  \n");
    EXPECT_NE(file.find("0                 # File format\n150\n150\n2\n0\n8\n"), std::string::npos) << file;

    // Another signature than 4699 makes the file invalid, so its 9999 is not taken.
    write_File("/home/user/QX-00007.txt", "4698\n1\n1\n0\n9999\n");
    read_StatFile();
    EXPECT_EQ(McState.Stat_TurnOn, 9000);
}

TEST(Settings, ListsOfGuidesAreFilledUpWithZeros) {
    // YG keeps pointing here after the test. Entry 0 is not used, as guides count from 1.
    static T_YG guides[9];
    YG = guides;
    YG_All.Nb = 8;
    // Guides 1 and 5 are named 1R and 1L and share a track, as do 2 and 6, and so on.
    for (i32 g = 1; g <= YG_All.Nb; g++) // 1R to 4R, then 1L to 4L
        snprintf(YG[g].Name, sizeof YG[g].Name, "%i%c", (g - 1) % 4 + 1, g <= 4 ? 'R' : 'L');
    // Reading stops at the first word that is no number above 0, so "2 x 4" gives only 2.
    // Duplicates and the 9, above the 8 guides, are dropped, and at most three remain. With one
    // guide for each track, 5 gives way to 1, which makes room for 3.
    const struct {
        const char *Text, *All, *One_per_Track;
    } cases[] = {{"2 3", "2 3", "2 3"}, {"5 5 6", "5 6", "5 6"}, {"1 5 9 2 3 4", "1 5 2", "1 2 3"},
                 {"2 x 4", "2", "2"},   {"3 0 4", "3", "3"},     {"", "", ""}};
    for (const auto& c : cases) {
        EXPECT_EQ(text_of_Guides(fit_Guides(guides_of_Text(c.Text), 3, false)), c.All) << c.Text;
        EXPECT_EQ(text_of_Guides(fit_Guides(guides_of_Text(c.Text), 3, true)), c.One_per_Track) << c.Text;
    }
    // The sevens show that the unused rest of the field is really set to 0.
    i16 field[3] = {7, 7, 7};
    i32 nb = 3;
    store_Guides(field, nb, {4, 2});
    EXPECT_EQ(nb, 2);
    EXPECT_EQ(field[1], 2);
    EXPECT_EQ(field[2], 0);
}
