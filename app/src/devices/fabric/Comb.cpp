// The comb's settings and their pages, and which programs suit it.
#include "devices/fabric/Comb.h"
#include "config/Components.h"
#include "config/NeedleBed.h"
#include "hmi/HMI_Settings.h"
#include "hmi/Questions.h"
#include "program/Save.h"
#include "records/KeyCodes.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Work.h"
#include <cstring>

// Holds the comb's settings, loads and saves them, offers two pages to change them and decides
// whether programs suit the fitted comb. The two tables drive defaults, reading and writing alike,
// so an entry added to one takes part in all three. init_Variables_Comb fills Comb and Comb_Pos_2,
// the pages edit them in place, and update_Variables_Comb writes them back and declares the inputs
// and outputs. The configuration page finally runs Comb_Check, as a new comb type may no longer
// suit the loaded program.
static const T_Setting COMB_CONF[] = {
    {"With", SET_BOOL, &Comb.With, 0},     {"FirstNeedle", &Comb.FirstNeedle, 2},
    {"Needle_Dist", &Comb.Needle_Dist, 4}, {"Type", SET_INT, &Comb.Type, 1},
    {"Offset", &Comb.Offset, 3},           {"Sel_Length", &Comb.Sel_Length, 6},
};
// Entries without a default get their value in init_Variables_Comb, after set_Defaults and before
// the file is read.
static const T_Setting COMB_CONST[] = {
    {"Enable", SET_BOOL, &Comb.Enable, 0},
    {"Tork_Balance", &Comb.Tork_Balance, 0},
    {"Tork_Init", &Comb.Tork_Init, 50},
    {"Tork_Min", &Comb.Tork_Min}, // Tork_Init, unless the file has a value of its own
    {"Tork_Rise", &Comb.Tork_Rise, 0},
    {"Torque_Wait", &Comb_Pos_2.Torque.Value},
    {"Nb_Wait", &Comb_Pos_2.Nb_Wait, 16},
    {"PressOff_Nb", &Comb.PressOff_Nb, 10},
    {"Torque_Default", &Comb.Torque.Value},
    {"KeepOnNeedleBed", SET_BOOL, &Comb.KeepOnNeedleBed, 1},
};

// The start value is a fraction of Max, so the limit is worked out first. For a Max of 100, part 2
// gives 50 and part 5 gives 20.
static void init_Torque(T_ModDefParam& torque, i32 part) {
    std::strcpy(torque.Code, "H");
    torque.Type = MDP_COMB;
    limit_Comb_Torque(torque, part);
    torque.Value = static_cast<i16>(torque.Max / part);
}

i32 init_Variables_Comb() {
    set_Defaults(COMB_CONF);
    set_Defaults(COMB_CONST);
    init_Torque(Comb.Torque, 2);
    init_Torque(Comb_Pos_2.Torque, 5);
    Comb.State = -1;
    read_Settings({"Comb", "Conf"}, COMB_CONF);
    // Types count from 1; the configuration page uses Type - 1 as a list index.
    if (Comb.Type == 0) Comb.Type = 1;
    Comb.Tork_Min = Comb.Tork_Init;
    // Reads the file's Tork_Init into Tork_Min, and the full read below replaces it if Tork_Min
    // has an entry too. With 70 for Tork_Init alone both become 70, with neither both are 50.
    const T_Setting init[] = {{"Tork_Init", &Comb.Tork_Min}};
    read_Settings({"Comb", "Const"}, init);
    const i32 status = read_Settings({"Comb", "Const"}, COMB_CONST);
    // Applied again because the file may have brought other torques.
    limit_Comb_Torque(Comb.Torque, 2);
    limit_Comb_Torque(Comb_Pos_2.Torque, 5);
    // Follows With, whatever the file says.
    Comb.Enable = Comb.With;
    return status;
}

static bool declare_Components() {
    static constexpr T_IO_Component OWN[] = {{COMB_MOT_H1, "DAC", 1, 0, 2, 0},
                                             {COMB_DIR_H1, "OUT", 8, 1, 24, 0},
                                             {COMB_FAULT_H1, "IN", 8, 0, 55, 0},
                                             {COMB_SEC_H1, "IN", 4, 0, 15, 0},
                                             {COMB_BLOW, "OUT", 4, 1, 26, 1}};
    static constexpr T_IO_Component GRIP[] = {{COMB_GRIP, "OUT", 5, 1, 5, 1}};
    static constexpr T_IO_Component MARKS[] = {{COMB_BLOW, "OUT", 4, 1, 26, 1},
                                               {COMB_POS_2_H1, "IN", 2, 0, 13, 0}};
    for (u32 id = TKDW_LOW_MOT; id <= TKDW_LOW_SEC; id++) remove_Component(id); // on the same pins
    bool added = insert_Components(COMB_INIT_H1, OWN);
    if (Comb.Type >= 3) added |= insert_Components(COMB_INIT_H1, GRIP);
    // The call stands before added, otherwise a true added would skip inserting the marks.
    return insert_Components(COMB_POS_H1, MARKS) || added;
}

// Returns -1 if components were added, otherwise 0. Without a comb none are declared.
i32 update_Variables_Comb() {
    Comb.Enable = Comb.With;
    write_Settings({"Comb", "Conf"}, COMB_CONF, "TkDw_Up");
    write_Settings({"Comb", "Const"}, COMB_CONST, "TkDw_Up");
    return Comb.With && declare_Components() ? -1 : 0;
}

// ---- Programs

u8 is_comb_type_compatible(u8 machine, u8 program) {
    // Indexed by the machine's comb type; types 3 and 4 both take programs of kind 3. Program kind
    // 0 matches no type here, Comb_Check accepts it beforehand.
    static constexpr u8 KIND[] = {0, 1, 2, 3, 3};
    return program != 0 && machine < std::size(KIND) && KIND[machine] == program;
}

// Returns 1 if the programs suit the comb: slots 1 to Nb in a batch, otherwise the current one.
// The first that does not is noted as a pair of fitted type, 0 without a comb, and wanted kind.
// The pair is cleared first, so it stays 0, 0 on success.
u8 Comb_Check() {
    DEZ_Header_Verify.Comb = {0, 0};
    const bool batch = Package.Batch == 1;
    const i32 first = batch ? 1 : +Sample.Current, last = batch ? Package.Nb : first;
    for (i32 slot = first; slot <= last; slot++) {
        const u8 kind = Sample.Data[slot].WithComb;
        if (kind == 0 || (Comb.With && is_comb_type_compatible(Comb.Type, kind))) continue;
        DEZ_Header_Verify.Comb = {Comb.With ? Comb.Type : 0u, kind};
        return 0;
    }
    return 1;
}

// ---- Pages

// How many needles lie between two teeth of the comb depends on the gauge.
static void preset_Selection() {
    // Gauge 3 gives a length of 8, gauge 7 gives 2, gauge 12 gives 4. For another gauge, such as
    // 9, offset and length stay as they were.
    if (Comb.Type < 3) return;
    const i32 gauge = Mc.Gauge;
    const i32 length = gauge == 3                                   ? 8
                       : gauge == 5 || gauge == 7 || gauge == 8     ? 2
                       : gauge >= 10 && gauge <= 18 && !(gauge & 1) ? 4
                                                                    : 0;
    if (!length) return;
    Comb.Offset = 1;
    Comb.Sel_Length = length;
}

static T_PageLine line_Fitted() {
    T_PageLine line = line_YesNo(TXT_COMB_FITTED, Comb.With);
    // Comb and lower take-down exclude each other, as they share pins. Whatever is answered, the
    // comb stays off.
    if (TkDw_Low.With)
        line.edit([] {
            get_Confirmation(TXT_COMB_OR_LOWER_TAKE_DOWN, ASK_YES_NO);
            Comb.With = 0;
            return 1;
        });
    return line;
}

u16 ctrl_Conf_Comb(u8* restart) {
    static T_SettingsPage page{MENU_COMB, update_Variables_Comb, CONFIGURATION};
    // The page object outlives the call, so the caller's pointer is set anew each time.
    page.Restart = restart;
    // Taken once per call: type 1 is set by first needle and distance, the others by offset and
    // selection length.
    const bool grid = Comb.Type == 1;
    const T_LineValue type = {[] { return Comb.Type - 1; },
                              [](i32 index) { Comb.Type = static_cast<u8>(index + 1); }};
    // The range is 2 to 4, but 3 is refused and the old distance kept, which leaves 2 and 4.
    const T_LineValue distance = {[] { return Comb.Needle_Dist; },
                                  [](i32 needles) {
                                      if (needles != 3) Comb.Needle_Dist = needles;
                                      return needles != 3;
                                  }};
    const u16 key = page.run({
        line_Fitted().locked(is_Machine_Running), // it may hold the fabric
        line_Choice(TXT_COMB_TYPE, type, {TXT_TYPE_1, TXT_TYPE_2, TXT_TYPE_3, TXT_TYPE_4})
            .any_answer()
            .changed(preset_Selection)
            .shown(Comb.With)
            .locked(is_Machine_Running),
        (grid ? line_Value(TXT_FIRST_COMB_NEEDLE, Comb.FirstNeedle, 1, Mc.NbNeedles)
              : line_Value(TXT_COMB_OFFSET, Comb.Offset, 0, 32))
            .any_answer()
            .shown(Comb.With),
        (grid ? line_Value(TXT_COMB_NEEDLE_DISTANCE, distance, 2, 4)
              : line_Value(TXT_COMB_SELECTION_LENGTH, Comb.Sel_Length, Comb.Type == 2 ? 4 : 1, 32))
            .any_answer()
            .shown(Comb.With),
    });
    if (key != KEY_NONE) close_Unfit_Program(Comb_Check());
    return key;
}

u16 ctrl_Const_Comb() {
    static T_SettingsPage page{MENU_COMB, update_Variables_Comb};
    // Type 1 does not show the two values of the second position.
    const bool waits = Comb.Type != 1;
    return page.run({
        line_YesNo(TXT_COMB_IN_USE, Comb.Enable).locked(),
        line_Value(TXT_COMB_HOLDING_TORQUE, Comb.Tork_Balance, 0, COMB_TORQUE_MAX),
        line_Value(TXT_COMB_INIT_TORQUE, Comb.Tork_Init, 0, COMB_TORQUE_MAX),
        line_Value(TXT_COMB_RISING_TORQUE, Comb.Tork_Rise, 0, COMB_TORQUE_MAX),
        line_Value(TXT_COMB_SECOND_TORQUE, Comb_Pos_2.Torque.Value, 0, Comb_Pos_2.Torque.Max).shown(waits),
        line_Value(TXT_SECOND_POSITION_ROWS, Comb_Pos_2.Nb_Wait, 0, 500).any_answer().shown(waits),
        line_Value(TXT_PASSES_BEFORE_COMB_DOWN, Comb.PressOff_Nb, 0, 100).any_answer(),
        line_Value(TXT_COMB_TORQUE_MAX, Comb.Torque.Value, 0, Comb.Torque.Max)
            .asked(TXT_COMB_TORQUE)
            .param(Comb.Torque.Max),
        line_Value(TXT_LOWEST_COMB_TORQUE, Comb.Tork_Min, 0, COMB_TORQUE_MAX),
        line_YesNo(TXT_COMB_STAYS_ON_BED, Comb.KeepOnNeedleBed),
    });
}
