/*
 * Builds and runs the settings page for the transition between panels. hmi_Adaptation works out
 * from Adapt.Param which lines apply to the current mode and hands a new list of them to a page
 * object that persists between calls. Edits act on the settings themselves, and changed stitches
 * and speeds can also pass into the records that generated programs refer to. The guides have an
 * editor of their own, which filters the choice before storing it. When a loaded batch uses the
 * comb, a single text replaces the whole list.
 */
#include "config/GuideLists.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "network/Network.h"
#include "program/Guides.h"
#include "program/ParkPos.h"
#include "program/TransitionSettings.h"
#include "records/Adapt.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"

static auto& Param = Adapt.Param;
// Place of the offset line when counted from 1: 18 entries are fixed and this one is appended as
// the nineteenth. An entry added before it shifts this number.
constexpr i32 BIG_OFFSET_LINE = 19;

// Whether the page edits the settings of the loaded batch, or those of the machine.
static bool belongs_to_Batch() { return NC_Enabled() ? NC_Production_Started() : Package.Batch.load(); }

// A transition may only use guides that a panel of the batch uses.
static bool is_At_Hand(i32 guide) {
    if (NC_Production_Enabled()) return true;
    return Package.Batch ? is_Used_In_Batch(guide) : NC_Enabled();
}

// Returns 1 only after new guides are stored. If the choice returns 0, or the filter leaves no
// guide, the result is 0 and the settings stay as they were. For example, choosing 2 and 5 when
// is_At_Hand accepts only 2 stores just 2.
static i32 edit_Adapt_YGs() {
    std::vector<i32> guides;
    for (i32 i = 0; i < Param.Nb_Systems; i++)
        if (Param.YGs[i]) guides.push_back(Param.YGs[i]);
    if (!choose_Guides(TXT_TRANSITION_GUIDES, guides, true, 2)) return 0;
    guides.erase(std::remove_if(guides.begin(), guides.end(), [](i32 guide) { return !is_At_Hand(guide); }),
                 guides.end());
    if (guides.empty()) return 0;
    store_Guides(Param.YGs, Param.Nb_Systems, guides);
    Prepare_GFs_Pos();
    return 1;
}

static std::string names_of_Guides() {
    std::string names;
    for (i32 i = 0; i < 3; i++)
        if (const i32 guide = usable_Adapt_YG(i)) names += YG[guide].Name + std::string(" ");
    return names;
}

// A transition that is being knitted uses the new value at once. When the record belongs to a press-on or press-off
// ("PR0"), it stays.
static T_PageLine follows(T_PageLine line, T_ModDefParam& record) {
    // The getter is copied because line is gone once this function returns. The record is held by
    // reference and must outlive the page's lines, as the records in the global Adapt do.
    return line.changed([value = line.Field.Get, &record] {
        if (record.Code[0] != 'P') record.Value = static_cast<i16>(value());
    });
}

u16 hmi_Adaptation() {
    static T_SettingsPage page{MENU_TRANSITION, [] {
                                   if (Package.Batch) Sample.Unsaved = 1;
                                   return update_Adaptation_Config(NC_Enabled());
                               }};
    if (Package.Batch && Adapt.Comb_Panel) // there are no transitions, whatever mode the batch names
        return page.run({line_Text(TXT_TRANSITION, comment_Text(TXT_WITH_COMB))});
    std::vector<i32> modes = {TXT_INTERLOCK, TXT_JERSEY_TRANSITION};
    if (is_Machine_With_Weaving_YG()) modes.pop_back();
    const T_PageLine mode =
        line_Choice(TXT_TRANSITION, Param.Mode, modes).any_answer().locked(belongs_to_Batch);

    auto& records = Adapt.Std_Params;
    // Worked out once per call, from the settings at that moment. Mode 1 with With_Jersey 0 shows
    // the jersey cycles and stitch but not the reception and transfer stitches; Mode 3 hides every
    // line that depends on these flags.
    const bool big = Adapt.BigAdaptOffset != 0, interlock = Param.Mode == 0, jersey = Param.Mode == 1,
               knits = Param.Mode != 3, ends_in_Jersey = jersey || (Param.With_Jersey && interlock),
               transfers = Param.With_Jersey && Param.Mode >= 0 && Param.Mode <= 2;
    // A yes is stored as offset 1, the smallest value that is not off, and the choice moves to
    // entry 18, counted from 0, where the offset line will be. A no stores 0 and goes back to
    // entry 17, the question itself.
    const auto set_Big = [](i32 on) {
        Adapt.BigAdaptOffset = static_cast<i16>(on);
        page.Choice = on ? BIG_OFFSET_LINE - 1 : BIG_OFFSET_LINE - 2;
    };
    std::vector<T_PageLine> lines = {
        mode,
        line_Text(TXT_TRANSITION_GUIDES, names_of_Guides()).edit(edit_Adapt_YGs).locked(belongs_to_Batch),
        line_Value(TXT_INTERLOCK_CYCLES, Param.Cycles_Interlock, 1, 200).shown(interlock),
        line_Value(TXT_SHORT_INTERLOCK_CYCLES, Param.Cycles_ShortInterlock, 1, 200).shown(interlock && big),
        line_Value(TXT_PROTECTION_CYCLES, Param.Cycles_ProtLock, 1, 50).shown(knits),
        follows(line_Stitch(TXT_INTERLOCK_STITCH, Param.Stitch_Adaptation).shown(knits), records.Stitch[0]),
        follows(line_Stitch(TXT_PRESS_OFF_STITCH, Param.Stitch_PressOff).shown(knits), records.Stitch[2]),
        follows(line_Value(TXT_CARRIAGE_SPEED, Param.Speed_Car, 20, Car_Speed.Vel_Max).shown(knits),
                records.Speed[0]),
        follows(line_TkDw(TXT_TAKE_DOWN_SPEED, Param.Speed_TkDw).shown(knits), records.TkDw[0]),
        line_Empty(),
        line_Text(0, "").edit([] { return 0; }).locked(belongs_to_Batch),
        line_Jersey(TXT_JERSEY, Param.With_Jersey, Param.Jersey_Front)
            .shown(interlock || jersey)
            .locked(belongs_to_Batch),
        line_Value(TXT_JERSEY_CYCLES, Param.Cycles_Jersey, 1, 200).shown(ends_in_Jersey),
        follows(line_Stitch(TXT_JERSEY_STITCH, Param.Stitch_Jersey).shown(ends_in_Jersey), records.Stitch[1]),
        follows(line_Stitch(TXT_RECEPTION_STITCH, Param.Stitch_Reception).shown(transfers),
                records.Stitch[3]),
        follows(line_Stitch(TXT_TRANSFER_STITCH, Param.Stitch_Transmission).shown(transfers),
                records.Stitch[4]),
        line_Value(TXT_JERSEY_EDGE_WIDTH, Param.Edge, 10, 100).shown(jersey),
        line_YesNo(TXT_BIG_TRANSITIONS, {[] { return Adapt.BigAdaptOffset != 0; }, set_Big}),
    };
    if (big) lines.push_back(line_Value(TXT_BIG_TRANSITION_FROM, Adapt.BigAdaptOffset, 1, Mc.NbNeedles));
    return page.run(lines);
}
