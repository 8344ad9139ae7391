// The automatic start writes the passes that lead from the fabric and guides of the last work to the loaded program.
#include "exec/sequences/AutoStart.h"
#include "carriage/Rack.h"
#include "comm/Component_Static.h"
#include "config/Vocabulary.h"
#include "devices/Relay_Z.h"
#include "exec/batch/Batch.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/Courses.h"
#include "exec/sequences/Edges.h"
#include "exec/sequences/PressOn.h"
#include "exec/sequences/Sequences.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "network/Network.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "program/ParkPos.h"
#include "program/Placement.h"
#include "program/Tracks.h"
#include "records/Adapt.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Work.h"
#include <algorithm>
#include <string>

// ---- How long the guides knit until their yarns hold

i32 calc_nb_pass_Yarning(u8 right, u8 left) {
    // Works in whole numbers, so each division drops its fraction. With Gauge 10, 500 needles, a
    // program 20 long behind 200 needles and a yarning length of 100, the margin is 200 * 254 /
    // 100 = 508. No side counted gives 1181 / 40 / 10 = 2 passes, one side gives 1 and both give
    // 0.
    const i32 length = get_Current_Sample_Sel_Length_FirstRow();
    // An empty first row needs no passes, and it would divide by zero below.
    if (length < 1) return 0;
    const i32 before = get_Current_Sample_Sel_Offset_FirstRow() + current_Sample().Bed_Offset;
    // Takes the narrower side for both, so the free way is never overrated.
    const i32 margin = std::min(before, Mc.NbNeedles - before - length) * 254 / (Mc.Gauge * 10);
    // Free way beyond the wanted length counts as nothing left to knit, not as a negative length.
    const i32 needed = std::max(0, PressOn.YG_Yarning_Length * 10 - ((right != 0) + (left != 0)) * margin);
    const i32 needles = static_cast<i16>(needed * Mc.Gauge * 15 / 127);
    return std::clamp(needles / (2 * length) / 10, 0, 200);
}

// The same for solenoid guides. sides: how many count; rounding: of the last decimal place.
static i32 yarning_Passes(i32 first, i32 last, i32 sides, i32 rounding) {
    // With Gauge 10, 500 needles, a program on 100 to 119 and a yarning length of 100, two sides
    // give a margin of 50 and 590 / 40 = 14 tenths of a pass. Rounding 5 makes that 1 pass,
    // rounding 10 makes it 2. One side gives 22 tenths, so 2 passes with rounding 5.
    const i32 length = get_Current_Sample_Sel_Length_FirstRow();
    if (length < 1) return 0;
    const i32 margin = std::min(first, Mc.NbNeedles - last) * 254 * sides / (Mc.Gauge * 100);
    const i32 needles = (PressOn.YG_Yarning_Length - margin) * Mc.Gauge * 300 / 254;
    // The margin may exceed the yarning length; the clamp turns the negative count into 0. With
    // rounding 10 a count of zero tenths still gives one pass.
    return std::clamp((needles / (2 * length) + rounding) / 10, 0, 200);
}

// Only notes the reason: AutoStart shows it at its end, while find_Start_Obstacle hands it to its
// caller without a message.
bool refuse(T_AutoStart* start, i32 comment) {
    start->Refused = comment;
    return false;
}
// Shows the message at once and leaves T_AutoStart.Refused alone, so AutoStart doesn't report the
// same refusal twice.
bool refuse_AutoStart(i32 comment) {
    get_Msg_Confirmation(comment, TXT_PRESS_OK, ASK_OK);
    return false;
}

// ---- Checks before the start

static bool check_lastPanel_Bounds_Knowned() {
    if (Press_Off_Read_Bound_R() != -1) return true;
    // With the relay active the question is skipped and the start goes on as if the operator had
    // agreed.
    if (!is_Relay_Z_active() &&
        !get_Msg_Confirmation(TXT_LAST_PANEL_UNKNOWN, TXT_PRESS_OK_TO_GO_ON, ASK_CHOICE))
        return refuse_AutoStart(TXT_NO_START_RANGE_UNKNOWN);
    // clear_Way acts on this flag, so this check has to run before it.
    PressOff.Maybe_More = 1;
    return true;
}

// When fabric of unknown width may hang on the bed all needles are knitted off without yarn. Guides over the bed go to
// their traps before, or the needles would catch their yarns.
static void clear_Way(T_AutoStart* start) {
    if (PressOff.Maybe_More) AutoStart_RangeGF(RUN_AUTOSTART_7, start->Unmanaged, start->Positions);
}

static bool init_Racking() {
    if (!Racking.Init_Needed) return true;
    // The rack is initialised only after the relay or the operator allows it, and any status but 0
    // ends the start.
    return (is_Relay_Z_active() ||
            get_Msg_Confirmation(TXT_INIT_RACKING_NOW, TXT_PRESS_OK_TO_GO_ON, ASK_CHOICE)) &&
           init_Rack(nullptr) == 0;
}

// False when a weaving guide must come in on the track of the first press-on guide: it can't pass that one.
static bool check_Weaving_Tracks(const T_AutoStart& start) {
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        if (YG[g].Type != GUIDE_WEAVING || !is_YG_to_be_introduced(g, 7, 1, start.Positions) ||
            !are_YGs_onSameTrack(g, PressOn.YG_List[0]))
            continue;
        get_Alarm_Confirmation(ALARM_GUIDE_UNUSABLE, TXT_WEAVING_ON_SAME_TRACK, ASK_OK);
        // In a running production the refusal also aborts the production, not just this start.
        if (NC_Enabled() && NC_Production_Enabled() && NC_Production_Started()) {
            set_Abort_Production();
            Screen.GoRoot = 0;
        }
        return false;
    }
    return true;
}

// ---- Kinds of start

static bool start_Solenoid(T_AutoStart* start, i32 kind) {
    AutoStart_RangeGF(kind, start->Unmanaged, start->Positions);
    const u8 comb = current_Sample().WithComb;
    // With comb the bed must be empty before the program begins; a bed recorded as empty needs no
    // press-off.
    if (kind == RUN_AUTOSTART_7 && comb && !Get_NeedleBed_Empty())
        AutoStart_PressOff(1, Mc.NbNeedles, 0, 0, 0, 0, is_First_Course());
    // What goes on from here is RUN_YARNING, with or without comb, and RUN_AUTOSTART_7 without
    // comb.
    if (kind != RUN_YARNING && (kind != RUN_AUTOSTART_7 || comb)) return true;
    if (calc_Sample_Offset()) return false;
    i32 first = 0, last = 0;
    calc_Bounds_Yarning(&first, &last);
    i32* const parity = &start->Parity;
    i16* const positions = start->Positions;
    AutoStart_PressOff(1, Mc.NbNeedles, 1, first, last, 0, is_First_Course());
    // A negative result means that the press-on can't be written from this racking. The reason is
    // noted and the passes written before are dropped.
    if (AutoStart_PressOn(parity, positions, 1, first, last, 0) < 0)
        return refuse(start, TXT_NO_START_FROM_RACKING);
    if (kind == RUN_AUTOSTART_7) {
        AutoStart_YGs_In(0, 0, 0, parity, 0, positions, 0, 0, 0);
    } else if (!comb) {
        // The first call counts the free way on both sides, the second on one side only, so the
        // second never gets fewer passes.
        AutoStart_YGs_In(yarning_Passes(first, last, 2, 5), 1, 1, parity, 1, positions, 0, 0, 0);
        AutoStart_YGs_In(yarning_Passes(first, last, 1, 5), 0, 0, parity, 1, positions, 0, 0, 0);
    } else {
        AutoStart_YGs_In(yarning_Passes(first, last, 2, 10), 2, 1, parity, 1, positions, 0, 0, 0);
        AutoStart_PressOff(1, Mc.NbNeedles, 0, 0, 0, 0, is_First_Course());
    }
    return true;
}

// One side with two articles is enough: start_Program then needs a transition for articles, and
// start_Yarning refuses.
static bool is_Any_MultiArticle() {
    return is_Sample_MultiArticle(Sample.Current) || is_PressOff_Bounds_MultiArticle();
}

// Between two panels of a batch, whose places are known since the start of the run.
static bool start_Panel(T_AutoStart* start) {
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        const T_SampleYG& guide = current_Sample().YG[g];
        // A guide is free when the program doesn't use it or marks it as Second. All entries are
        // rewritten before a transition is chosen, so none is left from the panel before.
        Adapt.Free_YGs[g] = !guide.Used || guide.Second;
    }
    if (is_SameType_Current_Last_PanelMA(Sample.Current)) return Autostart_Adapt_MA_2_MA(start, 1);
    if (!adapt_YG(0)) return refuse(start, TXT_CHECK_TRANSITION_GUIDES); // all are switched off
    // Also serves the change between two panels of one article. After an old panel with comb the
    // needles count as free, so no press-off is asked for.
    return Autostart_Adapt_MA_2_Normal(start, 1, Old_Panel_With_Comb());
}

static bool start_Program(T_AutoStart* start) {
    // The bounds check comes before clear_Way because it may set PressOff.Maybe_More.
    if (calc_Sample_Offset() || !check_lastPanel_Bounds_Knowned()) return false;
    const bool comb = current_Sample().WithComb; // it takes the fabric from an empty bed
    const bool stay = !comb && is_SameType_Current_Last_PanelMA(Sample.Current);
    if (!comb) clear_Way(start);
    // Has to follow clear_Way: it judges by Positions, which the passes written there may have
    // changed.
    if (!check_Weaving_Tracks(*start)) return false;
    // The order decides. Two articles that stay would also match the second case, and a comb
    // program after two articles must take the second case, not the comb one.
    return stay                    ? Autostart_Adapt_MA_2_MA(start, 0)
           : is_Any_MultiArticle() ? Autostart_Adapt_MA_2_Normal(start, 0, 0)
           : comb                  ? Autostart_Adapt_Normal_2_COMB(start)
                                   : Autostart_Adapt_Normal_2_Normal(start);
}

// Brings all yarns of the program in once, without knitting the program.
static bool start_Yarning(T_AutoStart* start) {
    if (calc_Sample_Offset()) return false;
    if (is_Any_MultiArticle()) return refuse(start, TXT_NO_PRESS_ON_POSSIBLE);
    i32* const parity = &start->Parity;
    i16* const positions = start->Positions;
    if (current_Sample().WithComb) {
        if (!check_lastPanel_Bounds_Knowned()) return false;
        clear_Way(start);
        if (!Autostart_Adapt_Normal_2_Yarning(start)) return false;
        // Counts the free way on the left only.
        AutoStart_YGs_In(calc_nb_pass_Yarning(0, 1), 2, 1, parity, 1, positions, 1, 0, 0);
        AutoStart_PressOff(1, Mc.NbNeedles, 0, 1, 1, 0, is_First_Course());
        return true;
    }
    i32 first, last;
    if (calc_Bounds_Yarning(&first, &last)) return false;
    // The program's own range serves as both pairs of bounds, as the old fabric plays no part
    // here.
    if (AutoStart_GF_2_Edge_and_Cover(first, last, first, last, parity, positions, 2, 2, 0) < 0)
        return refuse(start, TXT_NO_ROOM_FOR_GUIDES);
    AutoStart_RangeGF(RUN_YARNING, start->Unmanaged, positions);
    AutoStart_YGs_In(calc_nb_pass_Yarning(0, 1), 1, 1, parity, 1, positions, 1, 0, 0);
    // Without any free way counted, this gives at least as many passes as the call before.
    AutoStart_YGs_In(calc_nb_pass_Yarning(0, 0), 0, 0, parity, 1, positions, 1, 0, 0);
    return true;
}

bool has_Start_Guides() {
    // Needs at least one press-on guide and two systems; otherwise the operator is told at once.
    return (PressOn.YG_Nb >= 1 && System.Nb >= 2) || refuse_AutoStart(TXT_NO_PRESS_ON_POSSIBLE);
}

static bool write_Passes(T_AutoStart* start, i32 kind) {
    // Stands before the rack is touched, so a start that lacks guides changes nothing.
    if ((kind == RUN_AUTOSTART_7 || kind == RUN_YARNING) && !has_Start_Guides()) return false;
    put_Right_First();
    set_Mot_EnableTorque_Static(RACK_MOT, 1);
    if (!init_Racking()) return false;
    // RUN_ARTICLES goes to start_Panel even when the guides have no motor.
    if (!YG_All.With_Motor && kind != RUN_ARTICLES) return start_Solenoid(start, kind);
    switch (kind) {
    case RUN_AUTOSTART_7: return start_Program(start);
    case RUN_ARTICLES: return start_Panel(start);
    case RUN_YARNING: return start_Yarning(start);
    }
    AutoStart_RangeGF(kind, start->Unmanaged, start->Positions);
    return true;
}

// True when there is nothing to report or the operator confirms. If he declines, the recorded
// guide states stay as they were.
bool disp_Unmanaged_YarnGuide(const u8* unmanaged, u32 buttons) {
    std::string names;
    for (i32 g = 1; g <= YG_All.Nb; g++)
        if (unmanaged[g]) names += " " + std::string(YG[g].Name).substr(0, 3);
    if (names.empty()) return true;
    if (!get_Str_Confirmation((comment_Text(TXT_GUIDES_NOT_PARKED) + names).c_str(), TXT_PRESS_OK, buttons))
        return false;
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        // Only guides without motor lose their recorded position; motor guides keep theirs.
        if (!unmanaged[g] || YG_All.With_Motor) continue;
        YG[g].State = YG[g].State_Copy = YG_UNKNOWN; // as when the machine was switched on
        YG[g].Pos_EndOfWork = YG[g].Pos_EndOfWork_Copy = YG[g].Pos_EndOfPass = 0;
    }
    return true;
}

// Tries the change between panels without showing a refusal itself. The result is the comment of
// the refusal, or 0 when none was noted.
i32 find_Start_Obstacle() {
    T_AutoStart start;
    read_Positions(start.Positions);
    std::fill_n(Adapt.Busy_YGs, YG_MAX, u8{0});
    if (!start_Panel(&start)) return start.Refused;
    // Only a successful try stores the reached positions, so that the next calculation starts from
    // them. After a refusal the guides keep their old ones.
    for (i32 g = 1; g <= YG_All.Nb; g++) YG[g].Pos_EndOfWork = YG[g].Pos_Saved = start.Positions[g];
    return 0;
}

// Returns 1 only when passes were written. 0 stands for a refusal as well as for nothing to do;
// abort tells them apart for RUN_AUTOSTART_7 and RUN_ARTICLES, as it is set on refusal only.
i32 AutoStart(i32 kind, u8* abort) {
    T_AutoStart start;
    read_Positions(start.Positions);
    std::fill_n(Adapt.Busy_YGs, YG_MAX, u8{0});
    find_Comb();
    if (!write_Passes(&start, kind)) {
        if (start.Refused) refuse_AutoStart(start.Refused);
        if (abort && (kind == RUN_AUTOSTART_7 || kind == RUN_ARTICLES)) *abort = 1;
        return 0;
    }
    disp_Unmanaged_YarnGuide(start.Unmanaged, ASK_OK);
    // Still at the first course means that no pass was needed.
    if (!is_First_Course()) return 1;
    if (!abort)
        get_Msg_Confirmation(TXT_NOTHING_TO_DO, TXT_PRESS_OK, ASK_OK); // the operator has asked for it
    return 0;
}
