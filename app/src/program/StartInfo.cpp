/*
 * Gathers what has to be known of a loaded program before its first pass and leaves it in the
 * current slot, Adapt.New_Panel and the feeder table. read_Info2Start runs the stages in a fixed
 * order: defaults, section 33, the directives of the first pass, then a look ahead at what is
 * knitted. The look ahead takes two routes: read_Rows visits the sequences by their positions,
 * while go_On steps through the passes and counts them in Work.Nb_Pass. Zeros from clear_Info mean
 * "not found yet" to later stages, so it has to run first.
 */
#include "program/StartInfo.h"
#include "Log.h"
#include "config/Machine.h"
#include "program/Cursor.h"
#include "program/Guides.h"
#include "program/Sequences.h"
#include "records/Adapt.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <algorithm>
#include <vector>

// Last_Row and Fabric_Last must be 0 before the program is read: apply_Start_Directive and
// note_Fabric take another value as already found. The Dir19 bounds span the whole bed until a
// DIR_GUIDES_WAIT narrows them.
static void clear_Info() {
    T_SampleData& data = current_Sample();
    data.NbYG_Right = data.WithComb = 0;
    data.Dir19_Left = 1;
    data.Dir19_Right = Mc.NbNeedles;
    data.Sinker_Req = data.PieceTime = data.ModParam.Selvedge = 0;
    data.Comb_Pass = data.YF_Lists = 0;
    data.YF_List1 = data.YF_List2 = T_YF_List();
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_SampleYG& yg = data.YG[i];
        yg.Used = yg.Second = 0;
        yg.First_Row = yg.Last_Row = yg.Last_Needle = 0;
        yg.First_Needle = yg.Req_Type = yg.KnitMode = 0;
        yg.Fabric_First = yg.Fabric_Last = 0;
    }
    Work.Nb_Pass = 0;
}

// Entries behind the twelfth are still read, so that the section stands at the next tag
// afterwards. Where machine_Guide gives 0, the program's own number is kept. An empty list leaves
// Nb at 0 but still sets YF_Lists, so couple_Feeders releases feeders for it too.
static void read_YF_List(T_ImageReader* section, T_YF_List* list) {
    i32 nb = section->byte();
    for (i32 i = 1; i <= nb; i++) {
        i32 number = i16(section->word());
        if (i > 12) continue; // no machine has more feeders
        i32 guide = machine_Guide(number);
        list->YG[i] = guide ? guide : number;
        list->Nb = i;
    }
    current_Sample().YF_Lists = 1;
}

// Reads a list of guides with the program's numbers. The tag says what the list means.
static bool read_YG_List(T_ImageReader* section, u8 tag) {
    T_SampleData& data = current_Sample();
    i32 nb = section->byte();
    // The count alone decides: it is set even if the machine has none of the listed guides.
    if (tag == 16) data.YG_Second = nb != 0;
    for (; nb > 0; nb--) {
        i32 guide = machine_Guide(section->byte());
        // A missing guide is fatal only in the list of used guides; the other lists pass over it.
        if (!guide && tag == 3) return false;
        if (!guide) continue;
        T_SampleYG& yg = data.YG[guide];
        switch (tag) {
        case 3: yg.Used = Adapt.New_Panel.YG_Used[guide] = 1; break;
        case 16: yg.Second = Adapt.New_Panel.YG_List2[guide] = 1; break;
        case 22:
            yg.Req_Type = is_Weaving_Machine() ? GUIDE_WEAVING
                          : YG_All.With_Motor  ? GUIDE_PLAIN
                                               : GUIDE_WEAVE_KNIT;
            yg.KnitMode = 2;
            break;
        case 23:
            yg.Req_Type = YG_All.With_Motor ? GUIDE_PLAIN : GUIDE_PLATING;
            yg.KnitMode = 1;
            break;
        case 27: yg.Req_Type = GUIDE_POPUP; break;
        }
    }
    return section->Ok;
}

// Section 33. Its entries are a tag, a type and a value; known tags have one type.
static bool read_Model_Params() {
    T_SampleData& data = current_Sample();
    T_AdaptPanel& panel = Adapt.New_Panel;
    T_ImageReader section = T_ImageReader(data.ModParam.DEZ_Pos, DEZ.Length).section();
    for (i32 nb = section.word(); nb > 0; nb--) {
        u8 tag = section.byte(), type = section.byte();
        static const struct {
            u8 Tag, Type;
        } known[] = {{2, 3},  {3, 3},  {7, 2},  {13, 2}, {16, 3}, {21, 1}, {22, 3},
                     {23, 3}, {26, 1}, {27, 3}, {29, 2}, {30, 4}, {31, 4}};
        // The cases below read a fixed layout, so a known tag with another type ends the load: tag
        // 13 with type 3 fails. A tag that isn't listed is skipped by its type instead.
        for (const auto& entry : known)
            if (entry.Tag == tag && entry.Type != type) return false;
        switch (tag) {
        case 2:
            data.NbYG_Right = panel.Nb_YG = section.byte();
            // The bytes behind the count aren't used, but must be passed to reach the next tag.
            section.skip(data.NbYG_Right);
            break;
        case 3:
        case 16:
        case 22:
        case 23:
        case 27:
            if (!read_YG_List(&section, tag)) return false;
            break;
        case 7: data.ModParam.Selvedge = section.word(); break;
        case 13: {
            data.ModParam.NbPass = section.word();
            // In a batch, a pass count noted for the panel goes before the one in the program; 0
            // means that there is none.
            i32 measured = Package.Batch ? +Package.Panel[Sample.Current].NbPass : 0;
            if (measured) data.ModParam.NbPass = measured;
            break;
        }
        case 21: data.WithComb = panel.Comb_Kind = section.byte(); break;
        case 26: data.Sinker_Req = section.byte(); break;
        case 29: data.PieceTime = section.word(); break;
        case 30: read_YF_List(&section, &data.YF_List1); break;
        case 31: read_YF_List(&section, &data.YF_List2); break;
        default: section.skip_Value(type);
        }
        // Leaves at the first failed entry, even if the count promises many more.
        if (!section.Ok) return false;
    }
    return section.Ok;
}

// The order of the directives matters: article 1 gives the base for the offset of article 2, and
// both must be known before a load-up range can be assigned to one of them.
static void apply_Start_Directive(const T_Directive& directive) {
    T_SampleData& data = current_Sample();
    T_AdaptPanel& panel = Adapt.New_Panel;
    i32 a1 = directive.Val[0], a2 = directive.Val[1], a3 = directive.Val[2], a4 = directive.Val[3];
    T_SampleYG* yg = nullptr;
    if (directive.Kind == DIR_START || directive.Kind == DIR_FIRST_ROW || directive.Kind == DIR_LAST_ROW) {
        // From here on a1 is the machine's number of the guide. A directive for a guide that the
        // machine lacks has no effect.
        a1 = machine_Guide(i16(a1));
        if (!a1) return;
        yg = &data.YG[a1];
    }
    switch (directive.Kind) {
    case DIR_START:
        yg->Start_Left = u16(a2 + data.Bed_Offset);
        yg->Start_Right = u16(a3 + data.Bed_Offset);
        // The next piece begins there: a program that doesn't say where it leaves the guide leaves it there, too.
        if (!yg->Last_Row) yg->Last_Needle = u16(a1 <= YG_All.Nb_R ? a2 : a3);
        yg->Start_Left_Cnt = u16(needle_Pos(yg->Start_Left));
        yg->Start_Right_Cnt = u16(needle_Pos(yg->Start_Right));
        break;
    case DIR_ARTICLE:
        if (a1 == 1) {
            data.MultiArticle = 0;
            data.Article1_Left = panel.Article_Bounds[0] = a2;
            data.Article1_Right = panel.Article_Bounds[1] = a3;
            // find_Width may have stored a mere width here: an article from needle 51 to 250 gives
            // 200 there, and 250 now.
            data.NbNeedle_Max = std::max(data.NbNeedle_Max, a3); // it may begin behind needle 1
        } else if (a1 == 2) {
            data.MultiArticle = 1;
            data.Article2_Left = a2;
            data.Article2_Right = a3;
            // Article 1 from needle 1 and article 2 from needle 301 give an offset of 300.
            data.Article2_Offset = a2 - data.Article1_Left;
            data.NbNeedle_Max = std::max(data.NbNeedle_Max, a3);
        }
        break;
    case DIR_LOADUP_RANGE: {
        auto in_Article2 = [&](i32 needle) {
            return needle >= data.Article2_Left && needle <= data.Article2_Right;
        };
        // Both ends must lie in article 2. If that is 301 to 500, the range 310 to 490 belongs to
        // it, but 290 to 490 is stored as the range of article 1.
        if (data.MultiArticle && in_Article2(a1) && in_Article2(a2)) {
            data.Knit2_Left = a1;
            data.Knit2_Right = a2;
        } else {
            data.Knit1_Left = panel.Knit_Bounds[0] = a1;
            data.Knit1_Right = panel.Knit_Bounds[1] = a2;
        }
        break;
    }
    case DIR_GUIDES_WAIT:
        data.Dir19_Left = panel.Jersey_Bounds[0] = i16(a1);
        data.Dir19_Right = panel.Jersey_Bounds[1] = a2;
        panel.End_Kind = a3;
        break;
    case DIR_FIRST_ROW:
        yg->First_Row = u16(a2);
        yg->First_Needle = u32(a3);
        break;
    case DIR_GAP:
        if (panel.Nb_Zones >= 10) { // only transitions use the zones
            LOG_ERROR("More than 10 zones in %s", data.Name);
            break;
        }
        // Zones are numbered from 1, so the tenth is stored at index 10. A further one is only
        // logged, and the load goes on.
        panel.Zone[++panel.Nb_Zones] = {a1, a2, u8(a3 == 1)};
        break;
    case DIR_LAST_ROW:
        yg->Last_Row = u16(a2);
        // Replaces the needle that DIR_START has put there. If DIR_START comes later, a Last_Row
        // other than 0 keeps it from overwriting this one.
        yg->Last_Needle = u16(a1 <= YG_All.Nb_R ? a4 : a3);
        break;
    }
}

// The result of read_Step isn't passed on, so the cursor must already stand on a step, after
// get_First_Traverse or a go_On that gave true.
static T_Step current_Step() {
    T_Step step;
    read_Step(Work.Level[Work.CurrentLevel].Step_Pos, &step);
    return step;
}

// Comb types 2 to 4 take the fabric in the pass of the first DIR_COMB_MOVE. Its number has 16 bits: behind them the
// repeats of a damaged program may have no end.
static bool looks_For_Comb() {
    return current_Sample().WithComb && !current_Sample().Comb_Pass && Comb.Type >= 2 && Comb.Type <= 4 &&
           Work.Nb_Pass < UINT16_MAX;
}

// Used by find_First_Row as well as by the search for the comb, so a comb move in a pass that the
// former crosses is noted, too. At the end of the program the count stays as it is.
static bool go_On() {
    if (!get_Next_Step()) return false;
    Work.Nb_Pass++;
    if (looks_For_Comb() && CheckDirective(DIR_COMB_MOVE)) current_Sample().Comb_Pass = u16(Work.Nb_Pass);
    return true;
}

// Finds the needles of the first pass that selects any; it must be one of the first twelve passes.
static void find_First_Row() {
    auto& sel = current_Sample().Sel;
    // An offset of Mc.NbNeedles stands for "nothing selected yet"; the loop below ends as soon as
    // it has changed.
    sel.FirstRow_Offset = u16(Mc.NbNeedles);
    sel.FirstRow_Length = 0;
    i32 end = 0;
    for (i32 pass = 0; pass < 11; pass++) {
        T_Step step = current_Step();
        i32 pos = step.Pos + 5;
        u8 tag;
        for (u16 value; next_Triple(step, &pos, &tag, &value);) {
            const i32 what = tag_What(tag);
            if (tag_System(tag) < 0 || (what != SYSTEM_KNIT_F && what != SYSTEM_KNIT_B)) continue;
            if (!sel.Set || value > sel.NumMax) continue;
            const T_SelSet& set = sel.Set[value];
            sel.FirstRow_Offset = std::min(sel.FirstRow_Offset, set.First);
            // The range grows to cover all selections of the pass. One from 40 with 100 needles
            // gives offset 40 and end 140; another from 20 with 60 needles moves the offset to 20,
            // keeps the end and makes the length 120.
            sel.FirstRow_Length = u16(std::max(set.First + set.NbNeedles, end) - sel.FirstRow_Offset);
            end = sel.FirstRow_Offset + sel.FirstRow_Length;
        }
        if (sel.FirstRow_Offset != u16(Mc.NbNeedles) || !go_On()) return;
    }
}

struct T_Rows {                             // those read so far
    // An empty range, wider than the bed and turned round, so that the first selection replaces
    // both ends.
    i32 First = Mc.NbNeedles + 1, Last = 0; // their outermost needles
    std::vector<bool> Sequences;            // the sequences in which they stand
};

static void add_Needles(T_Rows& rows, u16 selection) {
    const auto& sel = current_Sample().Sel;
    if (!sel.Set || selection > sel.NumMax || !sel.Set[selection].NbNeedles) return;
    const T_SelSet& set = sel.Set[selection];
    // Selections count needles from 0, the fabric from 1: First 40 with 100 needles covers 41 to
    // 140.
    rows.First = std::min(rows.First, set.First + 1);
    rows.Last = std::max(rows.Last, set.First + set.NbNeedles);
}

static void note_Fabric(T_SampleYG& guide, const T_Rows& rows) {
    // While no needles have been read, rows.Last is 0 and the guide stays open, so a later pass
    // can still fill it in.
    if (guide.Fabric_Last) return; // it has knitted before
    guide.Fabric_First = i16(rows.First);
    guide.Fabric_Last = i16(rows.Last);
}

static void read_Row(const T_Step& pass, T_Rows& rows) {
    // The guides are only collected in the loop and noted after it, since the selections of the
    // same pass may follow them and belong to their fabric.
    u32 guides = 0; // the program's guides from 1, a bit each
    i32 at = pass.Pos + 5;
    u8 tag;
    for (u16 value; next_Triple(pass, &at, &tag, &value);) {
        if (tag_System(tag) < 0) continue;
        switch (tag_What(tag)) {
        case SYSTEM_GUIDES_1: guides |= value & 0x3FFu; break;
        // Bit 0 of this value is guide 11: the value 5 sets bits 10 and 12, which are guides 11
        // and 13.
        case SYSTEM_GUIDES_11: guides |= u32(value) << 10; break;
        case SYSTEM_GUIDES_27: guides |= u32(value) << 26; break;
        case SYSTEM_KNIT_F:
        case SYSTEM_TUCK_F:
        case SYSTEM_KNIT_B:
        case SYSTEM_TUCK_B: add_Needles(rows, value); break;
        default: break;
        }
    }
    for (i32 number = 1; guides; number++, guides >>= 1)
        if (const i32 guide = guides & 1 ? machine_Guide(number) : 0)
            note_Fabric(current_Sample().YG[guide], rows);
}

// Reads the sequence and those that it calls, each once, in the order in which they are knitted.
static void read_Rows(i32 sequence, T_Rows& rows) {
    if (rows.Sequences[size_t(sequence)]) return;
    // Marked before its steps are read, so that a further call of the sequence returns at once.
    // Repeats would add no needles.
    rows.Sequences[size_t(sequence)] = true;
    T_Step step;
    for (i32 pos = current_Sample().Seq.Pos[sequence] + 2; read_Step(pos, &step) == 1; pos = step.Next) {
        if (step.Kind == STEP_CYCLE) read_Rows(called_Sequence(step), rows);
        if (is_Pass_Step(step.Kind)) read_Row(step, rows);
    }
}

// Notes for each guide the fabric beside which it has to wait until it knits.
static void find_Fabric_Of_Guides(i32 first_Sequence) {
    T_Rows rows;
    rows.Sequences.resize(current_Sample().Seq.NumMax + 1u);
    read_Rows(first_Sequence, rows);
    // Guides that never knit get the range of all rows.
    for (i32 i = 1; i <= YG_All.Nb; i++) note_Fabric(current_Sample().YG[i], rows);
}

// Couples the yarn feeders with the guides that the program names for them.
static void couple_Feeders() {
    const T_SampleData& data = current_Sample();
    // A program without feeder lists leaves the present couplings alone.
    if (!data.YF_Lists || !YF_All.With) return;
    for (i32 i = 1; i <= 12; i++) {
        // Only feeders whose guide this program uses are released; the others keep their coupling.
        // Used comes from section 33, so that must have been read.
        if (YF[i].YG < 1 || YF[i].YG > YG_All.Nb || !data.YG[YF[i].YG].Used) continue;
        YF[i].Coupled = 0;
        YF[i].YG = 0;
        YF[i].YarnNum = 1;
    }
    // List 2 comes second and wins if both lists name a guide for the same feeder.
    for (i32 yarn : {1, 2}) {
        const T_YF_List& list = yarn == 1 ? data.YF_List1 : data.YF_List2;
        for (i32 i = 1; i <= std::min({list.Nb, YF_All.Nb, 12}); i++) {
            if (!list.YG[i]) continue;
            YF[i].Coupled = 1;
            YF[i].YG = list.YG[i];
            YF[i].YarnNum = yarn;
        }
    }
    update_YG_YF_list();
    calc_Variables_YarnFeeder();
}

i32 read_Info2Start() {
    clear_Info();
    if (!read_Model_Params()) return -1;

    get_First_Traverse();
    const T_Step first = current_Step();
    if (!is_Pass_Step(first.Kind)) return -1;
    for (i32 i = 0; i < first.Dir_Nb; i++) apply_Start_Directive(read_Directive(first, i));

    find_Fabric_Of_Guides(Work.Level[0].Seq_Num);
    find_First_Row();
    // The body is empty because go_On does the work. It ends when the comb's pass is found, the
    // program is over or the count reaches its limit.
    while (looks_For_Comb() && go_On()) {
    }
    calc_YG_WaitToTrap_Pos();
    couple_Feeders();
    return 0;
}
