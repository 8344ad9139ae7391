/*
 * Checks the lines built from machine data: alarms with the board or part they concern, the title
 * made from the sample's name, and parameters with value and name. An alarm call leaves its line
 * in Screen.Alarm.Text, and behind() takes off the part that number and text alone explain, so a
 * case states just what was appended. The data are global, so the tests fill Slave, Sample,
 * ModDefParams and Adapt before they call.
 */
#include "Fixture.h"
#include "Log.h"
#include "config/Vocabulary.h"
#include "devices/DeviceAlarms.h"
#include "gui/utf8.h"
#include "hmi/HMI_Param.h"
#include "records/Adapt.h"
#include "records/Bus.h"
#include "records/Sample.h"
#include "screens/HMI_Header.h"
#include <cstring>

static std::string behind(i32 alarm) { // what stands behind the alarm's own text
    char text[TEXT_SIZE];
    get_TextAlarm(alarm, text);
    const std::string line = Screen.Alarm.Text, start = "Alarm (" + std::to_string(alarm) + ") : " + text;
    EXPECT_EQ(line.substr(0, start.size()), start);
    // A line shorter than the expected start gives an empty string; without the minimum, substr
    // would throw.
    return line.substr(std::min(start.size(), line.size()));
}

TEST_F(Hmi, AlarmsNameTheBoardOrPart) {
    // Static storage sets the fields that are not filled in below to zero.
    static T_Slave boards[2];
    Slave = boards;
    NbSlaves = 2;
    boards[0].Mask = 1;
    boards[0].CommentNum = 731;
    boards[1].Mask = 2;
    boards[1].CommentNum = 9999; // no text
    boards[1].AdFn = 3;
    boards[1].AdFnBN = 1;

    disp_Alarm_Generic(7, 1);
    EXPECT_EQ(behind(9), " : 7 - Carriage front");
    // 3 is the mask of neither board, so the number stands without a name.
    disp_Alarm_Generic(7, 3);
    EXPECT_EQ(behind(9), " : 7");
    // Mask 2 is the second board, whose comment number has no text: its AdFn and AdFnBN are shown,
    // 3 and 1.
    disp_Alarm_Timeout(2);
    EXPECT_EQ(behind(3), "  3 / 1");
    disp_Alarm_Board(4, 1);
    EXPECT_EQ(behind(4), " - CARRIAGE FRONT");
    // Behind the text come the number after S, front or back, and then the side or the number of
    // the component. CAM_KN_L_CMD_S2_F gets no side in spite of its L.
    const struct {
        u16 Component;
        const char* Text;
    } cams[] = {{CAM_3_CTRL_S1_F, " 1 Front N° 3"},       {CAM_TRANSF_R_CTRL_S2_B, " 2 Back Right"},
                {CAM_TRANSF_L_CMD_S1_F, " 1 Front Left"}, {TRANSF_CTRL_S3_B, " 3 Back"},
                {CAM_9_CMD_S2_F, " 2 Front N° 9"},        {CAM_KN_L_CMD_S2_F, " 2 Front"},
                {CAM_8_CTRL_S2_B, " 2 Back N° 8"}};
    for (const auto& cam : cams) {
        disp_Alarm_SystCams(1, cam.Component);
        EXPECT_EQ(behind(18), cam.Text);
    }
    disp_Alarm(9998); // missing
    EXPECT_STREQ(Screen.Alarm.Text, "Alarm (9998) : Unspecified fault");
    clear_Alarm();
    EXPECT_FALSE(Screen.Alarm.Pending);
    // The boards are taken away again so that later tests do not find them.
    Slave = nullptr;
    NbSlaves = 0;
}

TEST_F(Hmi, AlarmsThatAreTooLongAreCutBetweenCharacters) {
    // Text 0 is the word in front of the alarm number: 70 letters and " (1) : " make 77
    // characters, and the "Ö" of "Ölstand" is the 78th.
    write_File("/home/user/kelvarn/config/texts.csv",
               "4699 1 1\n[Menu]\n[Function]\n[Comment]\n[Alarm]\n0 en " + std::string(70, 'A') +
                   "\n1 en Ölstand\n");
    // SetUp has already opened the machine's texts; without the cache they have to be read from
    // the file just written.
    remove("/home/user/kelvarn/config/.struct-texts");
    ASSERT_EQ(open_TextFile(1), 0);
    ASSERT_GE(AlarmInit("/home/user/save/log/alarm.log"), 0);
    disp_Alarm(1); // no room is left but for one character
    EXPECT_EQ(Screen.Alarm.MaxLen, 1u);
    EXPECT_EQ(std::string(Screen.Alarm.Text), std::string(70, 'A') + " (1) : Ö");
    AlarmClose();
    const std::string log = read_File("/home/user/save/log/alarm.log");
    // The blank before the first A ends the time stamp, so the 16 characters in front of it are
    // checked. The assertion must come first, as the subtraction makes no sense on npos.
    const size_t at = log.find(" AAAA");
    ASSERT_NE(at, std::string::npos);
    EXPECT_EQ(log.substr(at - 16, 16).find_first_not_of("0123456789.: "), std::string::npos); // date and time
}

TEST_F(Hmi, TheHeaderNamesTheProgram) {
    // The extension is cut off, and .bma also puts "Batch : " in front. A name too short to have
    // an extension gives an empty title.
    const struct {
        const char *Name, *Title;
    } cases[] = {{"sweater.bma", "Batch : sweater"},
                 {"Cardigan Ladies Size 38 Spring 2027.bma", "Batch : Cardigan Ladies Size 38 Spring 2027"},
                 {"sleeve.dez", "sleeve"},
                 {"AB", ""},
                 {"", ""}};
    for (const auto& c : cases) {
        utf8_copy(Sample.Name, c.Name, sizeof Sample.Name);
        char title[TEXT_SIZE];
        get_Header_Filename(title, sizeof title);
        EXPECT_STREQ(title, c.Title);
    }
}

TEST_F(Hmi, ParametersAreShownWithValueAndName) {
    static T_ModDefParam table[2];
    // Copied without a final zero, so the code can be read only up to the width of its field.
    std::memcpy(table[0].Code, "STITCHES", 8); // fills the field
    table[0].Value = 120;
    char description[] = "Länge der Ärmel";
    table[0].Descr = description;
    ModDefParams.Param = table;
    ModDefParams.Nb = 2;
    std::strcpy(Adapt.Std_Params.Stitch[1].Code, "ADS1");
    Adapt.Std_Params.Stitch[1].Value = -5;
    // A value is a signed 16-bit number or stands for a parameter: 65531 - 65536 = -5, 30002 is
    // Stitch[1], and 35536 is table[0]. 35000 lies below the table's first entry and stays a
    // number, 35000 - 65536 = -30536.
    const struct {
        u16 Value;
        const char *Text, *Name;
    } cases[] = {{250, "250", "    "},
                 {65531, "-5", "    "},
                 {30002, "-5 (ADS1)", "ADS1 "},
                 {35536, "120 (STITCHES)", "STITCHES "},
                 {35000, "-30536", "    "}};
    for (const auto& c : cases) {
        char text[20];
        EXPECT_EQ(build_ParamString(c.Value, text), static_cast<i32>(std::strlen(c.Text)));
        EXPECT_STREQ(text, c.Text);
        build_ParamString_Name(c.Value, text);
        EXPECT_STREQ(text, c.Name);
    }
    char line[TEXT_SIZE];
    // The description gives way, not the code or the bracket: 37 characters up to "de", two dots
    // and ")" make 40.
    build_ParamCycle(line, 35536, 3, 480, 8 * 40); // 40 characters fit
    EXPECT_STREQ(line, "Cycle :    3/120 (STITCHES : Länge de..)");
}
