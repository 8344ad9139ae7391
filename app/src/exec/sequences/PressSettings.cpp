/*
 * Holds the settings of press-on, press-on with comb and press-off in memory and exchanges them
 * with the markup. The init functions set defaults, overwrite them with the attributes that are
 * found, and bring ranges, counts and guides within the limits of the machine. Tables pair an
 * attribute name with the address of a field, so one table can serve reading and writing. Setters
 * and toggles change memory only, until an update function writes the section. The limits come
 * from Mc, YG_All and System, which must be filled before the init functions run.
 */
#include "exec/sequences/PressSettings.h"
#include "config/GuideLists.h"
#include "config/Machine.h"
#include "config/Settings.h"
#include "program/GuidePasses.h"
#include "records/Machine.h"
#include "records/Package.h"
#include <algorithm>
#include <utility>

// ---- Shared by press-on and press-on with comb

// Calls run(path of the markup, table) for each group of values.
template <class Record, class Run>
static void each_Group(Record& record, const char* section, const Run& run) {
    // The tables hold addresses inside this record and live on the stack, so run has to use them
    // at once and must not keep them.
    const T_Setting interlock[] = {{"Stitch", &record.Interlock.Stitch},
                                   {"NbCycles", &record.Interlock.NbCycles},
                                   {"Car_Speed", &record.Interlock.Car_Speed},
                                   {"TkDw_Up_Speed", &record.Interlock.TkDw_Up_Speed}};
    const T_Setting jersey[] = {
        {"With", SET_BOOL, &record.Jersey.With}, {"Front", SET_BOOL, &record.Jersey.Front},
        {"Stitch", &record.Jersey.Stitch},       {"NbCycles", &record.Jersey.NbCycles},
        {"Car_Speed", &record.Jersey.Car_Speed}, {"TkDw_Up_Speed", &record.Jersey.TkDw_Up_Speed}};
    const T_Setting slack[] = {{"Stitch", &record.Slack.Stitch}};
    const T_Setting transfer[] = {{"Stitch_Transf", &record.Transfert.Stitch_Transf},
                                  {"Stitch_Reception", &record.Transfert.Stitch_Reception}};
    run(T_MarkupPath{{section, "Const", "Interlock"}}, interlock);
    run(T_MarkupPath{{section, "Const", "Jersey"}}, jersey);
    run(T_MarkupPath{{section, "Const", "Slack"}}, slack);
    // Stays last on purpose of the result: read_Groups returns the status of the group that is
    // read last.
    run(T_MarkupPath{{section, "Const", "Transfert"}}, transfer);
}

// The operator may have given the last needle first, and the bed may have been longer when the range was stored.
template <class Record> static void fit_Range(Record& record) {
    // On a bed of 600 needles, a stored 700 and 20 become 600 and 20, and after the swap 20 to
    // 600.
    for (i32* needle : {&record.FirstNeedle, &record.LastNeedle})
        *needle = std::clamp(*needle, 1, Mc.NbNeedles);
    if (record.LastNeedle < record.FirstNeedle) std::swap(record.FirstNeedle, record.LastNeedle);
}

// Limits the repeats of a sequence: in a program a higher count would be a parameter reference.
static void limit_Cycles(i32& cycles) { cycles = std::clamp(cycles, 1, 9999); }

template <class Record> static i32 read_Groups(Record& record, const char* section) {
    i32 status = 0;
    each_Group(record, section,
               [&](T_MarkupPath path, T_Settings table) { status = read_Settings(path, table); });
    // Done after reading, so a count from the markup can't get past the limit. Without it, a value
    // above 9999 would reach the written program.
    limit_Cycles(record.Interlock.NbCycles);
    limit_Cycles(record.Jersey.NbCycles);
    return status;
}

// A list of guides of the markup at the cursor; without the attribute the field keeps its guides.
template <class Field>
static void read_Guides(const char* name, Field& field, i32& count, i32 limit, bool one_per_Track) {
    char text[250];
    // The text is cut down to limit guides before it is stored, so the list in the record can't
    // grow beyond what the caller allows.
    if (read_Attribute(name, SET_TEXT, &text) == 0)
        store_Guides(field, count, fit_Guides(guides_of_Text(text), limit, one_per_Track));
}

static void write_Guides(const char* name, const i32* guides, i32 count) {
    // An empty list is written as "0" instead of being left out, because read_Guides keeps the
    // field's previous guides when the attribute is missing.
    write_Attribute(name, count ? text_of_Guides({guides, guides + count}).c_str() : "0");
}

// ---- Press-on

static const T_Setting PRESSON[] = {
    {"SampleBased", SET_BOOL, &PressOn.SampleBased},
    {"FirstNeedle", &PressOn.FirstNeedle},
    {"LastNeedle", &PressOn.LastNeedle},
    {"FinishOnTrap", SET_BOOL, &PressOn.FinishOnTrap},
    {"Sinker", SET_BOOL, &PressOn.Sinker},
    {"YG_Yarning_Length", &PressOn.YG_Yarning_Length},
};
static const T_Setting PRESSON_MOT[] = {
    // written on machines with guide motors only
    {"Ask_Autostart_B4_Run", SET_BOOL, &PressOn.Ask_Autostart_B4_Run},
};

// If the section isn't found, the defaults stay, with the whole bed as range, and the status is
// returned. Otherwise the result is that of read_Groups.
i32 init_Variables_PressOn() {
    PressOn = {};
    PressOn.LastNeedle = Mc.NbNeedles;

    ConfigCursor cursor;
    if (const i32 status = find_Path({"PressOn", "Const"})) return status;
    read_Attributes(PRESSON);
    read_Attributes(PRESSON_MOT);
    fit_Range(PressOn);
    read_Guides("YG_List", PressOn.YG_List, PressOn.YG_Nb, System.Nb, true);
    read_Guides("YG_Off_List", PressOn.YG_Off_List, PressOn.YG_Off_Nb, YG_All.Nb, false);
    if (force_Adapt_Sinker()) PressOn.Sinker = 1;
    // Comes after the forced setting, so on this model the sinkers stay off even when
    // force_Adapt_Sinker asks for them.
    if (is_Model(MODEL_PELV_2P)) PressOn.Sinker = 0;

    const i32 status = read_Groups(PressOn, "PressOn");
    i32 stitch = 0;
    // A Slack element without a stitch takes over the jersey stitch, which is why this follows
    // read_Groups: before it, Jersey.Stitch would still be the default. If the element itself is
    // missing, the default slack stitch stays.
    if (find_Path({"PressOn", "Const", "Slack"}) == 0 && read_Attribute("Stitch", SET_INT, &stitch) != 0)
        PressOn.Slack.Stitch = PressOn.Jersey.Stitch;
    return status;
}

// Corrects the range in memory too, not just in what is written. If the section can be neither
// found nor inserted, nothing is written.
i32 update_Variables_PressOn() {
    fit_Range(PressOn);
    ConfigCursor cursor;
    if (const i32 status = find_or_insert_Path({"PressOn", "Const"}, "Components")) return status;
    write_Attributes(PRESSON);
    write_Guides("YG_List", PressOn.YG_List, PressOn.YG_Nb);
    if (YG_All.With_Motor) {
        write_Attributes(PRESSON_MOT);
        write_Guides("YG_Off_List", PressOn.YG_Off_List, PressOn.YG_Off_Nb);
    }
    each_Group(PressOn, "PressOn", [](T_MarkupPath path, T_Settings table) { write_Settings(path, table); });
    return 0;
}

// Compares before it stores: 40 over 40 gives 0, 41 over 40 gives 1. Two type parameters let the
// value differ in type from the field.
template <class T, class V> static u8 store_Changed(T& field, V value) {
    const bool changed = field != value;
    field = value;
    return changed;
}

u8 PressOn_SampleBased() { return PressOn.SampleBased; }
void change_PressOn_SampleBased() { PressOn.SampleBased = !PressOn.SampleBased; }
u8 set_PressOn_SampleBased(u8 value) { return store_Changed(PressOn.SampleBased, value); }
// Not checked against the bed or the last needle here. The pair may be out of order until
// update_Variables_PressOn calls fit_Range.
u8 set_PressOn_FirstNeedle(i32 needle) { return store_Changed(PressOn.FirstNeedle, needle); }
u8 set_PressOn_LastNeedle(i32 needle) { return store_Changed(PressOn.LastNeedle, needle); }

// ---- Press-on with comb

// Guides that can hang the yarn on the comb. Models without such guides use the last one.
static bool is_Hanging_Guide(i32 guide) {
    // Only the upper end needs a test: 0, which stands for a missing attribute, matches none of
    // the cases below and is refused there.
    if (guide > YG_All.Nb) return false;
    switch (Mc.DEZ_Type) {
    case MODEL_BASIC: return guide == 5 || guide == 6 || guide == 8;
    case MODEL_HUX: return guide == 5 || guide == 6 || guide >= 11;
    case MODEL_ROTKA: return (guide >= 6 && guide <= 8) || guide >= 14;
    default: return false;
    }
}

i32 init_Variables_PressOnWithComb() {
    PressOnWithComb = {};
    auto& hanging = PressOnWithComb.Hanging;
    auto& ravelling = PressOnWithComb.Ravelling;
    auto& interlock = PressOnWithComb.Interlock;
    PressOnWithComb.LastNeedle = Mc.NbNeedles;
    hanging.YG = YG_All.Nb;
    // Half the number of guides except on the basic model: with 16 guides, guide 8.
    ravelling.YG = is_Model(MODEL_BASIC) ? 6 : YG_All.Nb / 2;

    // Both tables below read their "YG_List" into this variable, so that a number is checked
    // before it replaces a default.
    i32 guide = 0;
    const T_Setting range[] = {{"SampleBased", &PressOnWithComb.SampleBased},
                               {"FirstNeedle", &PressOnWithComb.FirstNeedle},
                               {"LastNeedle", &PressOnWithComb.LastNeedle}};
    const T_Setting hang[] = {{"YG_List", &guide},
                              {"Stitch", &hanging.Stitch},
                              {"Stitch_Jersey", &hanging.Stitch_Jersey},
                              {"Car_Speed", &hanging.Car_Speed}};
    const T_Setting ravel[] = {{"YG_List", &guide},
                               {"Stitch", &ravelling.Stitch},
                               {"NbCycles", &ravelling.NbCycles},
                               {"Car_Speed", &ravelling.Car_Speed},
                               {"TkDw_Up_Speed", &ravelling.TkDw_Up_Speed}};
    if (const i32 status = read_Settings({"PressOnWithComb", "Const"}, range)) return status;
    fit_Range(PressOnWithComb);
    read_Settings({"PressOnWithComb", "Const", "Hanging"}, hang);
    // A guide that can't hang the yarn is ignored, and the last guide, set above, stays.
    if (is_Hanging_Guide(guide)) hanging.YG = guide;
    // Without this, a ravelling section that names no guide would take over the number read for
    // hanging.
    guide = 0;
    // A failure here ends the reading, and interlock, jersey, slack and transfer keep their
    // defaults. The status of the hanging section, in contrast, isn't looked at.
    if (const i32 status = read_Settings({"PressOnWithComb", "Const", "Ravelling"}, ravel)) return status;
    if (guide >= 1 && guide <= YG_All.Nb) ravelling.YG = guide;
    limit_Cycles(ravelling.NbCycles);

    ConfigCursor cursor;
    // The guides and FinishOnTrap sit in the Interlock element here, whereas plain press-on has
    // them one level higher. That is why each_Group, which serves both, leaves them out.
    if (find_Path({"PressOnWithComb", "Const", "Interlock"}) == 0) {
        read_Guides("YG_List", interlock.YG_List, interlock.YG_Nb, System.Nb, true);
        const T_Setting finish[] = {{"FinishOnTrap", SET_BOOL, &interlock.FinishOnTrap}};
        read_Attributes(finish);
    }
    return read_Groups(PressOnWithComb, "PressOnWithComb");
}

u8 PressOnWithComb_SampleBased() { return PressOnWithComb.SampleBased; }

// ---- Press-off

static const T_Setting PRESSOFF[] = {
    {"SampleBased", &PressOff.SampleBased}, {"FirstNeedle", &PressOff.FirstNeedle},
    {"LastNeedle", &PressOff.LastNeedle},   {"Stitch", &PressOff.Stitch},
    {"Car_Speed", &PressOff.Car_Speed},     {"TkDw_Up_Speed", &PressOff.TkDw_Up_Speed},
};

// A failed read doesn't end the function: the limits below are applied to the defaults as well,
// and the status is returned afterwards.
i32 init_Variables_PressOff() {
    PressOff = {};
    PressOff.LastNeedle = Mc.NbNeedles;
    const i32 status = read_Settings({"PressOff", "Const"}, PRESSOFF);
    // Only 0, 1 and 2 are modes. A higher stored number falls back to 0, the range given by the
    // needles.
    if (PressOff.SampleBased > 2) PressOff.SampleBased = 0;
    fit_Range(PressOff);
    return status;
}

i32 update_Variables_PressOff() {
    fit_Range(PressOff);
    return write_Settings({"PressOff", "Const"}, PRESSOFF, "Components");
}

// Modes 1 and 2 both count as automatic here; callers that must tell them apart use
// PressOff_SampleBased_Mode.
u8 PressOff_SampleBased() { return PressOff.SampleBased != 0; }
u8 PressOff_SampleBased_Mode() { return PressOff.SampleBased; }
void change_PressOff_SampleBased() { PressOff.SampleBased = static_cast<u8>((PressOff.SampleBased + 1) % 3); }
// Stores the mode as given. The check for modes above 2 is made only when the settings are read.
u8 set_PressOff_SampleBased(u8 mode) { return store_Changed(PressOff.SampleBased, mode); }
u8 set_PressOff_FirstNeedle(i32 needle) { return store_Changed(PressOff.FirstNeedle, needle); }
u8 set_PressOff_LastNeedle(i32 needle) { return store_Changed(PressOff.LastNeedle, needle); }
