// What a touch on the running screen changes: parameters of the running program, counters, yarn guides. Every
// pass buffer points to the parameters that it uses, so a new value counts from the next use on.
#include "devices/yarn/YarnGuides.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Slots.h"
#include "program/Guides.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "screens/run/Gauges.h"
#include "screens/run/HMI_RunParams.h"
#include "screens/run/PassPictures.h"
#include "screens/run/Running.h"
#include <algorithm>
#include <array>
#include <vector>

// ---- Gauges

// A step towards the touched value.
static void Smart_Touch_MDP(T_ModDefParam* param, i32 touched, i32 step) {
    // A missing parameter, an empty range or locked bars leave the value as it is.
    if (!param || param->Min >= param->Max || !McState.BGraph) return;
    const i32 value = param->Value;
    // Above 999 the value is 1000 plus tenths, so the touch is brought to the same scale before
    // comparing: 40 becomes 1400.
    if (param->Type == MDP_TAKEDOWN && value > 999) touched = touched * 10 + 1000; // tenths
    // The touch gives the direction, not the new value: from 50 with step 5, a touch at 80 gives
    // 55 and one at 20 gives 45. The result stays within Min and Max.
    param->Value = static_cast<i16>(value < touched ? std::min<i32>(value + step, param->Max)
                                                    : std::max<i32>(value - step, param->Min));
    store_Param(param);
}

u8 BarGraph_Knit_Running_Pressed(i32 bar, i32 value) {
    // Bars that are not in use have the index -1, so a negative bar would match one of them.
    if (bar < 0) return 0;
    if (bar == index_BarGraph_Progress) {
        // Switches between time and passes; draw_Progress decides whether time can be shown in
        // this mode.
        mode_BarGraph_Progress = mode_BarGraph_Progress == 1 ? 2 : 1;
        return 1;
    }
    const bool car = bar == index_BarGraph_VCar.Bar, up = bar == index_BarGraph_VTkDw.Bar,
               low = bar == index_BarGraph_TkMotLow.Bar;
    if (!car && !up && !low) return 0;
    // Gives the pass buffer being read. Outside 0 to 2 there is no pass to change, but the touch
    // still counts as handled.
    const i32 current = CmdManage.READ_CurrentIndex;
    if (current < 0 || current > 2) return 1;
    const T_CmdStruct& pass = CmdStruct[current];
    if (car) Smart_Touch_MDP(pass.pCarSpeed, value, 5);
    // An open take-down ignores the touch.
    if (up && !pass.TkDw_Open) Smart_Touch_MDP(pass.pTkDw_Up, value, 5);
    // One gauge stands for two parameters. The low take-down has priority; the comb is changed
    // only while it is active and the pass uses it.
    if (low && TkDw_Low.With)
        Smart_Touch_MDP(pass.pTkDw_Low, value, 20);
    else if (low && Comb.Enable && Sample.Data[Sample.Current].WithComb && Comb.State != 0 && pass.Comb_With)
        Smart_Touch_MDP(pass.pComb, value, 20);
    return 1;
}

// ---- Counters

static u8 edit_Total(i32 comment) {
    // The operator edits the total, while Work stores what remains. With 37 done and 13 to do the
    // dialog offers 50 and accepts 38 or more; entering 60 leaves 23 to do.
    i32 total = Work.Pieces_ToDo + Work.Pieces_Done;
    const i32 done = Work.Pieces_Done;
    // The count is read again after the dialog, since pieces may be finished while it is open. A
    // total reached meanwhile is refused.
    if (get_Int_Value_FromHMI(comment, &total, done + 1, done + PIECES_MAX) != 1 || total <= Work.Pieces_Done)
        return 0;
    Work.Pieces_ToDo = total - Work.Pieces_Done;
    return 1;
}

static u8 edit_Panel_Count(const T_Info_Panel& info) {
    const i32 current = Package.Current;
    // Package panels are counted from 1. Without a batch or a valid panel, the total of the whole
    // run is edited instead.
    if (!info.Batch || current < 1 || current > Package.Nb) return edit_Total(TXT_TOTAL_PIECES);
    T_PackagePanel& panel = Package.Panel[current];
    // The dialog writes straight into the panel, and its lower limit keeps the total above the
    // pieces already counted.
    get_Short_Value_FromHMI(TXT_TOTAL_PIECES, &panel.Cycle, panel.Current + 1, PIECES_MAX);
    return 1;
}

// ---- Yarn guides

static void edit_Stitch(i32 value) { change_Param_Dyn_Stitch_Modal(static_cast<u16>(value)); }

static i32 choose_Guide(const std::vector<i32>& guides) {
    // The list must not be empty, since the first guide is the answer when there is just one or
    // when the choice is cancelled.
    i32 index = 0;
    const i32 nb = std::min<i32>(static_cast<i32>(guides.size()), 8); // all that the choice takes
    if (nb > 1 && get_Choice_Enum_YGs_FromHMI_v1(TXT_CHOOSE_GUIDE, TXT_GUIDE, &index, guides.data(), nb) != 1)
        index = 0;
    return guides[index];
}

static u8 edit_Tension(const T_Info_Panel& info, i32 guide, bool ask) {
    i32 yarn = yf_first_mdp_in_pass(info, guide);
    if (yarn < 0) return 0;
    // Asks for the yarn only if both tensions refer to parameters. A cancelled choice falls back
    // to the first yarn.
    if (ask && yf_get_nb_mdp_in_pass(info, guide) == 2) {
        const i32 texts[] = {TXT_YARN_1, TXT_YARN_2};
        yarn = 0;
        if (get_Choice_Value_FromHMI(TXT_YARN, &yarn, texts, 2) != 1) yarn = 0;
    }
    // What is edited is the parameter that the tension refers to; zero or less refers to none.
    if (info.YF_Tension[guide][yarn] <= 0) return 0;
    edit_Stitch(info.YF_Tension[guide][yarn]);
    return 1;
}

// False when no guide of the system has anything to change.
static bool edit_Guides(const T_Info_Panel& info, i32 system, u8* changed) {
    const T_CmdSystem& s = info.S[system];
    std::vector<i32> guides;
    for (i32 i = 0; i < std::min<i32>(s.YG_Nb, 64); i++) {
        const i32 g = s.YG_List[i].YG;
        // The range is checked first, because the guide number then serves as an index into the
        // tensions.
        if (g >= 1 && g <= YG_All.Nb &&
            (yf_get_nb_mdp_in_pass(info, g) || is_YG_Weaving(g) || is_YG_Plating_Knit(g)))
            guides.push_back(g);
    }
    if (guides.empty()) return false;
    const i32 guide = choose_Guide(guides);

    enum Kind { TENSION, WEAVING, PLATING };
    // Has the order of Kind, as TEXTS does, so one index serves all three. The guide was listed
    // for at least one of these reasons, so the search below finds an entry: weaving alone gives
    // kind 1 and no question.
    const bool has[3] = {yf_get_nb_mdp_in_pass(info, guide) > 0, is_YG_Weaving(guide) != 0,
                         is_YG_Plating_Knit(guide) != 0};
    i32 kind = static_cast<i32>(std::find(has, has + 3, true) - has);
    const bool several = has[0] + has[1] + has[2] > 1;
    if (several) {
        static constexpr i32 TEXTS[3] = {MENU_YARN_FEEDER, MENU_WEAVING_OFFSETS, MENU_PLATING_OFFSETS};
        std::array<char[TEXT_SIZE], 3> texts{};
        const char* entries[3];
        // Kinds that the guide lacks keep an empty text instead of being left out, so the chosen
        // index still matches Kind.
        for (size_t i = 0; i < 3; i++) {
            if (has[i]) get_TextMenu(TEXTS[i], texts[i]);
            entries[i] = texts[i];
        }
        // Cancelling, or choosing an empty entry, changes nothing but still returns true: the
        // touch has found its system.
        if (get_Choice_Enum_Str_FromHMI_v1(0, &kind, entries, 3) != 1 || !has[kind]) return true;
    }
    // Kinds above 8 are brought back to the direction they are built on: 9 becomes 1, 10 becomes
    // 2.
    const i32 direction = info.Step_Kind > 8 ? info.Step_Kind - 8 : info.Step_Kind;
    if (kind == WEAVING)
        edit_YarnGuides_Mot_OffsetsYarnFeeding(guide, direction, 1);
    else if (kind == PLATING)
        edit_YarnGuides_Mot_OffsetsPlating(direction);
    else
        *changed = edit_Tension(info, guide, !several);
    return true;
}

// ---- Pictures

u8 Image_Knit_Running_Pressed(i32 picture, const T_Info_Panel& info) {
    // Unused slots hold -1, so a negative picture would match them.
    if (picture < 0) return 0;
    const auto is = [picture](std::initializer_list<i32> slots) {
        return std::find(slots.begin(), slots.end(), picture) != slots.end();
    };
    // The number on a gauge and the key that belongs to it open the same dialog.
    if (is({index_BarGraph_VCar.Value, index_Image_TouchVChar})) return change_Param_Dyn_V_CAR_Modal(), u8(1);
    if (is({index_BarGraph_VTkDw.Value, index_Image_TouchVTkDwUp}))
        return change_Param_Dyn_V_TKDWUP_Modal(), u8(1);
    if (is({index_BarGraph_TkMotLow.Value, index_Image_TouchTorkDown}))
        return change_Param_Dyn_MOTLOW_TORK_Modal(), u8(1);
    if (picture == index_Image_Counting_Batch) return info.Batch ? edit_Total(TXT_BATCHES) : u8(0);
    if (picture == index_Image_Counting_Panel) return edit_Panel_Count(info);
    for (i32 s = 0; s < 3; s++) {
        // The table holds front and back in turn for each system: system 1 has entries 2 and 3.
        const bool front = picture == *SYSTCAMS_SLOTS[2 * s], back = picture == *SYSTCAMS_SLOTS[2 * s + 1];
        if (front || back) return edit_Stitch(front ? info.Stitch_F[s] : info.Stitch_B[s]), u8(1);
    }
    if (picture == index_LoadUp_S12_F) return edit_Stitch(info.S[1].LoadUp_Value), u8(1);
    if (picture == index_LoadUp_S23_B) return edit_Stitch(info.S[2].LoadUp_Value), u8(1);
    // Set by a change of tension alone; the offset dialogs leave it at 0.
    u8 changed = 0;
    for (i32 s = 0; s < System.Nb; s++)
        if (picture == index_Image_YG_exe[s] && edit_Guides(info, s, &changed)) break;
    return changed;
}
