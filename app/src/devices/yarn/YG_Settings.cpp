// Settings of the yarn guides, and the values calculated from them: motors, traps, partners on a track, offsets.
#include "Log.h"
#include "config/Components.h"
#include "config/GuideMotors.h"
#include "config/Settings.h"
#include "devices/Device.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/SlaveSoftware.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <cstring>

// ---- "config.txt". _OUT and _MOT: written on machines with solenoid guides, with motorised guides only.

static const T_Setting CONF[] = {
    {"With_Motor", SET_BOOL, &YG_All.With_Motor, 0},
    {"Nb", SET_WORD, &YG_All.Nb, 8},
    {"Nb_R", SET_WORD, &YG_All.Nb_R, 6},
    {"Offset_Std", SET_SHORT, &YG_All.Offset_Std, 44},
    {"Extend_R", SET_WORD, &YG_All.Extend_R, 210},
    {"Extend_L", SET_WORD, &YG_All.Extend_L, 480},
    {"Dist_SameTrack", &YG_All.Dist_SameTrack, 100},
    {"Auto_Adjust", SET_BOOL, &YG_All.Auto_Adjust, 0},
};
static const T_Setting CONF_OUT[] = {{"Offset_Plating", SET_WORD, &YG_All.Offset_Plating, 38}};
static const T_Setting CONF_MOT[] = {
    {"Offset_OnTrap", SET_SHORT, &YG_All.Offset_OnTrap, 44},
    {"Synch_Test_Disable", &YG_All.Synch_Test_Disable, 0},
    {"Speed_1", &YG_All.Mot.Speed_1, 30},
    {"Speed_2", &YG_All.Mot.Speed_2, 75},
    {"Speed_3", &YG_All.Mot.Speed_3, 120},
};
static const T_Setting CONST[] = {
    {"Enable", SET_BOOL, &YG_All.Enable, 1},
    {"Selvedge_First", SET_SHORT, &YG_All.Selvedge_First, 10},
    {"Selvedge_Next", SET_SHORT, &YG_All.Selvedge_Next, 6},
    {"Lengthening", &YG_All.Lengthening, 8},
};
static const T_Setting CONST_OFFSETS[] = {
    // written on machines with motors only
    {"Offset_Plating_RL", &YG_All.Offset_Plating_RL, 0},
    {"Offset_Plating_LR", &YG_All.Offset_Plating_LR, 0},
    {"Offset_Weawed_RL", &YG_All.Offset_Weawed_RL, 0},
    {"Offset_Weawed_LR", &YG_All.Offset_Weawed_LR, 0},
};

// `disabled`: the guides out of service, by number.
static i32 read_General(char (&disabled)[200]) {
    for (const T_Settings table : {T_Settings(CONF), T_Settings(CONF_OUT), T_Settings(CONF_MOT),
                                   T_Settings(CONST), T_Settings(CONST_OFFSETS)})
        set_Defaults(table);
    YG_All.ToTrap_End = YG_All.Popup = 1;
    read_Settings({"YarnGuides", "Conf"}, CONF);
    my_assert(YG_All.Nb <= 64);
    my_assert(YG_All.Nb_R <= 64);
    my_assert(YG_All.Nb_R <= YG_All.Nb);
    read_Settings({"YarnGuides", "Conf"}, CONF_OUT);
    read_Settings({"YarnGuides", "Const"}, CONST_OFFSETS);
    const i32 status = read_Settings({"YarnGuides", "Const"}, CONST);
    if (YG_All.With_Motor) {
        YG_All.Offset_OnTrap = YG_All.Offset_Std * 2 / 3;
        YG_All.Synch_Test_Disable = static_cast<i16>(Mc.Gauge * 12 / 10);
        read_Settings({"YarnGuides", "Conf"}, CONF_MOT);
        const T_Setting motors[] = {{"ToTrap_End", SET_BOOL, &YG_All.ToTrap_End}, {"Disabled", &disabled}};
        read_Settings({"YarnGuides", "Const"}, motors);
    } else if (status == 0) {
        YG_All.ToTrap_End = 0;
    }
    if (YG_All.Selvedge_Next < 1) YG_All.Selvedge_Next = 6; // positions are rounded to this grid: not 0
    return status;
}

static void set_Default_Name(i32 guide) {
    static constexpr const char* FIRST[] = {"", "1R", "2", "3", "4", "5", "6R", "1L", "6L"};
    if (guide <= 8)
        strcpy(YG[guide].Name, FIRST[guide]);
    else
        YG[guide].Name[0] = static_cast<char>('0' + guide);
}

static void read_Guide(i32 guide) { // the cursor stands in its markup
    T_YG& yg = YG[guide];
    for (const char* old : {"Offset_Weaving_Released_Up", "Offset_Weaving_Hold_Up",
                            "Offset_Weaving_Hold_Up_OnTrap", "Offset_Weaving_Released_Down"})
        remove_Attribute(&Config, old);
    const T_Setting table[] = {
        {"Advance", &yg.Advance},
        {"YarnFeeder", &yg.YarnFeeder},
        {"YG_Linked", &yg.Linked},
        {"Offset_YarnFeeding_RL", &yg.Offset_YarnFeeding_RL},
        {"Offset_YarnFeeding_LR", &yg.Offset_YarnFeeding_LR},
        {"Name", &yg.Name},
        {"Offset_10th_mm", &yg.Offset_10th_mm},
        {"Type", &yg.Type},
    };
    read_Attributes(table);
    if (!YG_All.With_Motor) {
        const T_Setting place[] = {{"State", &yg.State}, {"Pos_EndOfWork", &yg.Pos_EndOfWork}};
        read_Attributes(place);
        yg.State_Copy = yg.State; // all as a pass leaves it
        yg.Pos_EndOfPass = yg.Pos_EndOfWork_Copy = yg.Pos_First_Copy = yg.Pos_Last_Copy = yg.Pos_EndOfWork;
    }
    if (!yg.Name[0]) set_Default_Name(guide);
    if (yg.Linked < 1 || yg.Linked > YG_All.Nb || yg.Linked == guide) yg.Linked = 0;
    if (YG_All.With_Motor) {
        const T_Setting offsets[] = {{"Offset_R", &yg.Mot.Offset_R}, {"Offset_L", &yg.Mot.Offset_L}};
        read_Attributes(offsets);
    }
}

static void count_Guide(i32 guide) { // without cam guides, which programs don't know
    if (motor_is_came_model(guide)) return;
    YG_All.Nb_Motor++;
    (guide <= YG_All.Nb_R ? YG_All.Nb_Motor_R : YG_All.Nb_Motor_L)++;
}

static void read_Guides() {
    YG_All.Nb_Motor = YG_All.Nb_Motor_R = YG_All.Nb_Motor_L = 0;
    for (i32 i = 1; i <= YG_All.Nb; i++) set_Default_Name(i);
    ConfigCursor cursor;
    if (find_Path({"YarnGuides"})) return;
    const i32 section = Config.CurrentPos;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        char name[8];
        snprintf(name, sizeof name, "YG%i", i);
        Config.CurrentPos = section;
        if (find_Child(name, "YarnGuides") != 0) continue;
        read_Guide(i);
        count_Guide(i);
    }
}

static void write_Guide(i32 guide) {
    T_YG& yg = YG[guide];
    const std::string name = "YG" + std::to_string(guide);
    const auto write = [&](T_Settings table) {
        my_assert_Text(write_Settings({"YarnGuides", name.c_str()}, table) == 0, "Status == 0");
    };
    const T_Setting all[] = {{"Mode", &yg.Mode},
                             {"TrapNum", &yg.Trap.Num},
                             {"YarnFeeder", &yg.YarnFeeder},
                             {"Name", &yg.Name},
                             {"Type", &yg.Type}};
    const T_Setting motor[] = {
        {"YG_Linked", &yg.Linked}, {"Offset_R", &yg.Mot.Offset_R}, {"Offset_L", &yg.Mot.Offset_L}};
    const T_Setting solenoid[] = {{"Advance", &yg.Advance}, {"Offset_10th_mm", &yg.Offset_10th_mm}};
    const T_Setting weaving[] = {{"Offset_YarnFeeding_RL", &yg.Offset_YarnFeeding_RL},
                                 {"Offset_YarnFeeding_LR", &yg.Offset_YarnFeeding_LR}};
    write(all);
    write(YG_All.With_Motor ? T_Settings(motor) : T_Settings(solenoid));
    if (YG_All.With_Motor && is_YG_Weaving(guide)) write(weaving);
}

void keep_Guide_Places(bool (*is_Moved)(i32 guide)) {
    for (i32 i = 1; !YG_All.With_Motor && i <= YG_All.Nb; i++) {
        Atomic<u8> state = YG[i].State;
        i16 pos = YG[i].Pos_EndOfWork;
        if (is_Moved(i)) { // a power cut may leave it anywhere between its side and the other end of the bed
            state = YG_BROKEN_OFF;
            pos = static_cast<i16>(YG[i].Right ? Cnt.Pos_Last : Cnt.Pos_First);
        }
        const T_Setting place[] = {{"State", &state}, {"Pos_EndOfWork", &pos}};
        write_Settings({"YarnGuides", ("YG" + std::to_string(i)).c_str()}, place);
    }
}

// The two sensors that the calibration needs, one at each end of the bed.
static void declare_Sensors() {
    const i32 number = is_Model(MODEL_PELV_2P) ? 37 : has_Ten_Cams() ? 34 : 17;
    declare_Component(YGS_ADJUSTEMENT_SENSOR_LAST, CAR_BOARD_ENC_F, "CAR_Front", "IN", number, 1);
    declare_Component(YGS_ADJUSTEMENT_SENSOR_FIRST, CAR_BOARD_ENC_B, "CAR_Back", "IN", number, 1);
}

static void calc_Counts() {
    YG_All.Synch_Test_Disable_Cnt = static_cast<u16>(YG_All.Synch_Test_Disable * Cnt.Per_Needle);
    YG_All.Extend_R_Cnt = static_cast<u16>(cnt_of_mm(YG_All.Extend_R));
    YG_All.Extend_L_Cnt = static_cast<u16>(cnt_of_mm(YG_All.Extend_L));
    YG_All.Lengthening_Cnt = static_cast<u16>(cnt_of_mm(YG_All.Lengthening));
    YG_All.Dist_SameTrack_Cnt = static_cast<u16>(cnt_of_mm(YG_All.Dist_SameTrack));
    const bool runs = is_Machine_Running(); // the run copies the guides: write only what has changed
    if (!runs) YG_All.Nb_L = YG_All.Nb - YG_All.Nb_R;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const i16 offset = static_cast<i16>(static_cast<i16>(cnt_of_mm(YG[i].Offset_10th_mm)) / 10);
        if (YG[i].Offset_10th_mm_Cnt != offset) YG[i].Offset_10th_mm_Cnt = offset;
        if (!runs) set_Offset_YarnFeeding_for_YG_Type(YG[i]);
    }
}

i32 update_Variables_YarnGuides() {
    const auto write = [](const char* child, T_Settings table) {
        my_assert_Text(write_Settings({"YarnGuides", child}, table) == 0, "Status == 0");
    };
    write("Conf", CONF);
    write("Conf", YG_All.With_Motor ? T_Settings(CONF_MOT) : T_Settings(CONF_OUT));
    write("Const", CONST);
    if (YG_All.With_Motor) {
        char disabled[200];
        Disabled_YG_List(disabled, sizeof disabled);
        const T_Setting out_of_service[] = {{"Disabled", &disabled}};
        write("Const", CONST_OFFSETS);
        write("Const", out_of_service);
    }
    for (i32 i = 1; i <= YG_All.Nb; i++) write_Guide(i);
    if (!is_Machine_Running()) { // a run finds its guides by these numbers, and can't change them
        YG_All.Nb_Motor = YG_All.Nb_Motor_R = YG_All.Nb_Motor_L = 0;
        for (i32 i = 1; i <= YG_All.Nb; i++) count_Guide(i);
    }
    calc_Counts();
    if (YG_All.Auto_Adjust) declare_Sensors();
    return 0;
}

// ---- Values calculated from the settings

// Distances of a cam guide to the guide that it carries: {mm, needles, counts} for each of the six WEAVING_ cases.
static void fill_Weaving(i32 guide) {
    const bool new_bars = is_Machine_With_New_Bars(), right = guide <= YG_All.Nb_R;
    const i32 inner = right ? YG_All.Nb_R / 2 : YG_All.Nb_R + (YG_All.Nb - YG_All.Nb_R) / 2;
    const i32 up = new_bars ? 33 : 0, down = new_bars ? -33 : -53, side = right ? up : down;
    i32 mm[6] = {0, 0, side, up, down, new_bars ? 0 : -27};
    if (YG[guide].Type == GUIDE_WEAVING_CAM) {
        mm[0] = right ? 43 : -43;
        mm[1] = mm[2];
    } else {
        const i32 step = new_bars ? 19 : 9;
        mm[0] = guide <= inner ? -62 : 8;
        mm[1] = mm[0] + (guide <= inner ? step : -step);
    }
    for (i32 i = 0; i < 6; i++) {
        i16* entry = (*YG[guide].Mot.Weaving)[i];
        entry[0] = static_cast<i16>(mm[i]);
        entry[1] = static_cast<i16>(mm[i] * Mc.Gauge * 5 / 127);
        entry[2] = static_cast<i16>(cnt_of_mm(mm[i]));
    }
}

static void set_Weaving() {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!is_YG_Weaving(i)) continue;
        if (!YG[i].Mot.Weaving) YG[i].Mot.Weaving = new T_Weaving[1]{};
        if (YG[i].Type != GUIDE_WEAVING) fill_Weaving(i);
    }
    for (i32 i = 1; i <= YG_All.Nb; i++) { // the carried guide has the table of its cam guide
        const T_Weaving* cam = YG[i].Type == GUIDE_WEAVING ? YG[YG[i].Linked].Mot.Weaving : nullptr;
        if (cam) memcpy(YG[i].Mot.Weaving, cam, sizeof *cam);
    }
}

// The right and the left guide of the same number ("3R", "3L") run on one track; solenoid guides: those that share an
// output.
static bool are_On_One_Track(const T_YG& a, const T_YG& b) {
    if (!YG_All.With_Motor && a.Out_ID[0]) return a.Out_ID[0] == b.Out_ID[0];
    const size_t length = strlen(a.Name);
    return strlen(b.Name) == length && strncmp(a.Name, b.Name, length - 1) == 0;
}
static void pair_Tracks() {
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].SameTrack = 0;
    if (is_Model(MODEL_QUILMO)) return;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        for (i32 j = i + 1; j <= YG_All.Nb && !YG[i].SameTrack; j++) {
            if (YG[j].SameTrack || !are_On_One_Track(YG[i], YG[j])) continue;
            YG[i].SameTrack = j;
            YG[j].SameTrack = i;
        }
    }
}

// Sets the feeding offsets of all guides: the general ones for plating and weaving guides of the program, the guide's
// own for type 2, else 0. A cam guide gets those of its guide.
void set_YG_PlatingWeawed_Offset_Cste_YarnFeeding() {
    if (!YG_All.With_Motor) return;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YarnFeeding_Offsets& offsets = YG[i];
        const auto set = [&](i32 RL, i32 LR) {
            offsets.Offset_YarnFeeding_RL = static_cast<i16>(RL);
            offsets.Offset_YarnFeeding_LR = static_cast<i16>(LR);
        };
        if (is_YG_Plating_Knit(i))
            set(-YG_All.Offset_Plating_RL, -YG_All.Offset_Plating_LR);
        else if (is_YG_Weaving_cam(i))
            offsets = YG[YG[i].Linked];
        else if (YG[i].Type != GUIDE_WEAVING)
            is_YG_Weave_Knit(i) ? set(YG_All.Offset_Weawed_RL, YG_All.Offset_Weawed_LR) : set(0, 0);
        offsets.Offset_YarnFeeding_RL_Cnt = static_cast<u16>(offsets.Offset_YarnFeeding_RL * Cnt.Half_Needle);
        offsets.Offset_YarnFeeding_LR_Cnt = static_cast<u16>(offsets.Offset_YarnFeeding_LR * Cnt.Half_Needle);
    }
}

static void calc_Traps() {
    i32 trap = 0;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (i == YG_All.Nb_R + 1) trap = 128;
        const i32 linked = YG[i].Linked;
        YG[i].Trap.Num = linked && linked < i ? YG[linked].Trap.Num : static_cast<u8>(++trap);
    }
}

void calc_YG_Partners() {
    set_Weaving();
    pair_Tracks();
    calc_Traps();
    if (Cnt.Adjusted) calc_YG_PosPark();
}

static void init_Variables_YarnGuides_Mot() {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& yg = YG[i];
        yg.Mot.ID_St = guide_Motor(i);
        yg.Right = yg.Name[strlen(yg.Name) - 1] == 'R';
        yg.Mot.Mvt_Async = new T_Mvt_Async[static_cast<size_t>(2 * System.Nb + 11)];
    }
    init_YarnGuides_All = init_YarnGuides_Mot_All;
    cmd_Move_YG = cmd_Move_YG_Mot;
    YG_All.Mot.State = {};
    YG_All.Mot.Den = 5;
    YG_All.Mot.Vel_Init = 40;
    YG_All.Mot.MaxErrSync = static_cast<u16>(cnt_per_Inch() / 2);
    read_Components_ConfigFile(YG1_MOT, "Conf", IDP::Den, &YG_All.Mot.Den);
    read_Components_ConfigFile(YG1_MOT, "Conf", IDP::Vel_Init, &YG_All.Mot.Vel_Init);
    read_Components_ConfigFile(YG1_MOT, "Conf", IDP::MaxErrSync, &YG_All.Mot.MaxErrSync);
    YG_All.New_Board_Soft = check_Slave_Software(2, "HKTWB_01.1.4.1", 1, 0) == 0;
}

i32 init_Variables_YarnGuides() {
    char disabled[200] = "";
    const i32 status = read_General(disabled);
    YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 0;
    const size_t entries = static_cast<size_t>(YG_All.Nb) + 1;
    YG = new T_YG[entries];
    read_Guides();
    calc_Counts();
    Disable_YG(disabled);
    calc_YG_Partners();
    for (T_SampleData& data : Sample.Data) data.YG = new T_SampleYG[entries];
    set_YG_PlatingWeawed_Offset_Cste_YarnFeeding();
    if (YG_All.With_Motor) {
        init_Variables_YarnGuides_Mot();
    } else {
        init_Variables_YarnGuides_Out();
        calc_YG_Partners(); // their outputs are known now
    }
    return status;
}

void exit_Variables_YarnGuides() {
    for (T_SampleData& data : Sample.Data) {
        delete[] data.YG;
        data.YG = nullptr;
    }
    for (i32 i = 1; YG && i <= YG_All.Nb; i++) {
        delete[] YG[i].Mot.Mvt_Async;
        delete[] YG[i].Mot.Weaving;
    }
    delete[] YG;
    YG = nullptr;
}
