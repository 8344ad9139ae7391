#include "devices/yarn/YarnFeeder.h"
#include "config/Components.h"
#include "config/ConfigFile.h"
#include "config/MarkupEdit.h"
#include "config/Settings.h"
#include "config/Slaves.h"
#include "config/Vocabulary.h"
#include "hmi/SlaveSoftware.h"
#include "program/Guides.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

static constexpr i32 NB_FEEDERS = 12;

static const T_Setting FEEDERS_CONF[] = {{"Nb", &YF_All.Nb, 0}, {"Type", &YF_All.Type, 0}};
static const T_Setting FEEDERS_CONST[] = {{"StByTension", &YF_All.StByTension, 20},
                                          {"WorkTension", &YF_All.WorkTension, 60, SET_WRITE_ONLY},
                                          {"BackTension", &YF_All.BackTension, 60},
                                          {"OffsetTension", &YF_All.OffsetTension, 0}};

// Feeders work with their back tension: "config.txt" has a work tension too, with the same value.
static void take_WorkTension() {
    YF_All.WorkTension = YF_All.BackTension;
    for (T_YF& feeder : YF) feeder.WorkTension = feeder.BackTension;
}

static void hold_Bounds() {
    YF_All.Nb = std::clamp(YF_All.Nb, 0, NB_FEEDERS);
    YF_All.Type = std::clamp(YF_All.Type, 0, 2);
    for (T_YF& feeder : YF) feeder.YarnNum = std::clamp(feeder.YarnNum, 1, 2);
}

// ---- Older files have the feeders' settings in the section of the yarn guides: they are moved

static bool take_Old(const char* name, T_Field field, bool wanted = true) { // the cursor stands in its markup
    {
        ConfigCursor cursor;
        if (find_Attribute(&Config, name)) return false;
    }
    if (wanted) read_Attribute(name, SET_INT, field);
    remove_Attribute(&Config, name);
    return true;
}

static bool take_Old_Settings() {
    ConfigCursor cursor;
    bool found = false;
    i32 ignored = 0;
    if (find_Path({"YarnGuides", "Conf"}) == 0) {
        found |= take_Old("YarnFeeder", &YF_All.Nb);
        found |= take_Old("YarnFeederType", &YF_All.Type);
    }
    hold_Bounds();
    if (find_Path({"YarnGuides", "Const"})) return found;
    found |= take_Old("StByTension", &YF_All.StByTension);
    found |= take_Old("BackTension", &YF_All.BackTension);
    found |= take_Old("OffsetTension_YF", &YF_All.OffsetTension);
    for (i32 f = 1; f <= NB_FEEDERS; f++) {
        const std::string number = std::to_string(f);
        found |= take_Old(("BackTension_YF" + number).c_str(), &YF[f].BackTension);
        found |= take_Old(("OffsetTension_YF" + number).c_str(), &YF[f].OffsetTension, f <= YF_All.Nb);
        found |= take_Old(("YarnNum_YF" + number).c_str(), &YF[f].YarnNum, f <= YF_All.Nb);
    }
    if (found) take_Old("WorkTension", &ignored);
    return found;
}

// ---- Settings of each feeder

struct T_OwnSettings {
    char Name[8];
    T_Setting Table[3];
    explicit T_OwnSettings(i32 f)
        : Table{{"BackTension", &YF[f].BackTension, 0},
                {"OffsetTension", &YF[f].OffsetTension, 0},
                {"YarnNum", &YF[f].YarnNum, 1}} {
        std::snprintf(Name, sizeof Name, "YF%i", f);
    }
};

i32 init_Variables_YarnFeeders() {
    set_Defaults(FEEDERS_CONF);
    set_Defaults(FEEDERS_CONST);
    for (T_YF& feeder : YF) {
        feeder.OffsetTension = feeder.BackTension = feeder.WorkTension = 0;
        feeder.YarnNum = 1;
    }
    if (take_Old_Settings()) update_Variables_YarnFeeders();

    read_Settings({"YarnFeeders", "Conf"}, FEEDERS_CONF);
    const i32 status = read_Settings({"YarnFeeders", "Const"}, FEEDERS_CONST);
    for (i32 f = 1; f <= NB_FEEDERS; f++) {
        const T_OwnSettings own(f);
        read_Settings({"YarnFeeders", own.Name}, own.Table);
    }
    hold_Bounds();
    take_WorkTension();
    calc_Variables_YarnFeeder();
    return status;
}

i32 update_Variables_YarnFeeders() {
    take_WorkTension();
    write_Settings({"YarnFeeders", "Conf"}, FEEDERS_CONF, "YarnGuides");
    if (YF_All.Nb > 0) write_Settings({"YarnFeeders", "Const"}, FEEDERS_CONST);
    for (i32 f = 1; f <= YF_All.Nb; f++) {
        const T_OwnSettings own(f);
        write_Settings({"YarnFeeders", own.Name}, own.Table);
    }
    return 0;
}

// ---- Coupling: each guide lists its feeders

i32 get_YF_from_Str(const char* text, i32* feeders) {
    i32 nb = 0;
    while (*text && nb < NB_FEEDERS) {
        char* end;
        const i64 feeder = std::strtol(text, &end, 10);
        if (end == text) { // no number: on to the next word
            text++;
            continue;
        }
        if (feeder >= 1 && feeder <= YF_All.Nb) feeders[nb++] = static_cast<i32>(feeder);
        text = end;
    }
    return nb;
}

static void YF_List(char* text, const i32* feeders, i32 nb) {
    std::string list;
    for (i32 i = 0; i < nb; i++)
        if (feeders[i] >= 1 && feeders[i] <= YF_All.Nb)
            list += (list.empty() ? "" : " ") + std::to_string(feeders[i]);
    std::snprintf(text, sizeof T_YG::YarnFeeder, "%s", list.c_str());
}

void update_YG_YF_list() {
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        i32 feeders[NB_FEEDERS], nb = 0;
        for (i32 f = 1; f <= YF_All.Nb; f++)
            if (YF[f].YG == g) feeders[nb++] = f;
        YF_List(YG[g].YarnFeeder, feeders, nb);
    }
}

i32 calc_Variables_YarnFeeder() {
    YF_All.Coupled = 0;
    for (T_YF& feeder : YF) {
        feeder.Exists = feeder.Coupled = feeder.Prog_Set = 0;
        feeder.YG = 0;
        feeder.State = {YF_MODE_NONE, 0, 0, 0, 0, 0, 0, 0};
        feeder.Evol = {};
    }
    for (i32 f = 1; f <= YF_All.Nb; f++) YF[f].Exists = 1;
    for (i32 g = YG ? YG_All.Nb : 0; g >= 1; g--) { // a feeder that several guides list belongs to the lowest
        i32 feeders[NB_FEEDERS];
        const i32 nb = get_YF_from_Str(YG[g].YarnFeeder, feeders);
        for (i32 i = 0; i < nb; i++) {
            YF[feeders[i]].Coupled = YF_All.Coupled = 1;
            YF[feeders[i]].YG = g;
        }
    }
    YF_All.With = YF_All.Nb > 0;
    return 0;
}

std::string feeder_Label(i32 feeder) {
    return std::to_string((feeder - 1) % 6 + 1) + "-" + static_cast<char>('A' + (feeder - 1) / 6);
}

// ---- Boards

i32 ctrl_Conf_Board_YarnFedeer(u8* changed) {
    i32 result = 0;
    for (i32 n = 1; n <= (YF_All.Nb > 6 ? 2 : 1); n++) {
        char name[8], number[4], comment[40];
        std::snprintf(name, sizeof name, "YF_%i", n);
        std::snprintf(number, sizeof number, "0%i", n);
        std::snprintf(comment, sizeof comment, "YF [%i , %i] on Can A", 6 * n - 5, 6 * n);
        for (i32 j = 1; j <= 6; j++) {
            const u16 component = static_cast<u16>(YARN_FEEDER_1 + 6 * (n - 1) + j - 1);
            if (insert_Component_Form(component, CAR_BOARD_ENC_F, name, "YF", j, 0) == -1) *changed = 1;
            i32 type = 0, model = 1;
            const T_Setting table[] = {{"Type", &type}, {"Model", &model}};
            write_Settings({"Components", COMPONENTS_TABLE_Names[component], "Conf"}, table);
        }
        const T_NewBoard board = {comment, name, "586", "cana",     "6", "04", number, "17",
                                  number,  968,  "8",   "MJRNO_01", "1", "5",  "3"};
        result = find_or_insert_board(&Config, board, static_cast<u32>(YF_1_ENC + n - 1),
                                      static_cast<u32>(YARN_FEEDER_SEC_1 + n - 1));
        if (result == -1) *changed = 1;
    }
    return result;
}

u8 is_YF_CALIBRATED() { return YF_All.With && YF_All.Coupled && YF_All.Type != 1; }
static u8 is_YF_support_LFA() { return YF_All.With && YF_All.Coupled && YF_All.Type != 0; }

u8 LFA_allowed() {
    constexpr u8 BOARD_TYPE = 6;
    return is_YF_support_LFA() && has_Software(BOARD_TYPE, {"MJRNO_01.1.6.12", "MJRNO_02.1.0.1"});
}
