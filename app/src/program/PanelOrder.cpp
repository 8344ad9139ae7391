/*
 * Decides which panel of a batch is knitted next by comparing the pieces made in this cycle with
 * those wanted. get_Next_Panel does the search, and the public functions differ in what they do
 * when no panel is due. `Package.Current` and `Sample.Current` must name the same panel
 * afterwards, which make_Current ensures.
 */
#include "RamFile.h"
#include "program/Package.h"
#include "program/Save.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <algorithm>

static bool is_Due(const T_PackagePanel& panel) { return panel.Current < panel.Cycle; }

// Searches from the current panel on, then from the first one: the operator may have asked for more pieces of a panel
// whose turn is over.
static i32 get_Next_Panel(u8 reset) {
    // With three panels and panel 2 current, the search order is 2, 3, then 1, 2, 3.
    for (const i32 from : {std::max<i32>(Package.Current, 1), 1})
        for (i32 i = from; i <= Package.Nb; i++) {
            if (!is_Due(Package.Panel[i])) continue;
            Package.Current = static_cast<i16>(i);
            return i;
        }
    if (reset == 1) Reset_Batch_Counters();
    Package.Current = 1;
    return -1;
}

static void make_Current(i32 panel) {
    Package.Current = static_cast<i16>(panel);
    Sample.Current = static_cast<i16>(panel);
}

bool choose_Next_Panel() {
    i32 next = get_Next_Panel(1);
    const bool new_cycle = next == -1;
    // The first call has reset the counters, so this one searches the new cycle from panel 1. It
    // can still find nothing if no panel wants a piece; panel 1 is then taken.
    if (new_cycle) next = get_Next_Panel(1);
    make_Current(std::max(next, 1));
    return new_cycle;
}

bool is_Cycle_Begun() {
    const auto knitted = [](const T_PackagePanel& panel) { return panel.Current > 0; };
    return Package.Batch && std::any_of(Package.Panel + 1, Package.Panel + Package.Nb + 1, knitted);
}

void choose_Panel_Left() {
    // Must be asked before choosing, because a new cycle sets the counts to 0. A cycle in which
    // nothing was knitted is not counted as done.
    const bool begun = is_Cycle_Begun();
    if (!choose_Next_Panel() || !begun) return;
    Work.Pieces_Done++;
    Work.Pieces_ToDo = std::max(Work.Pieces_ToDo - 1, 0); // the operator may have set it to 0
}

void choose_First_Panel() {
    if (!Package.Batch) return;
    Package.Current = 1;
    choose_Panel_Left();
    // Slot 0 takes this over from the chosen panel, so the choice has to come first.
    Sample.Data[0].MultiArticle = current_Sample().MultiArticle;
}

i32 find_Panel_To_Execute(i32 start_kind) {
    if (!Package.Batch) {
        Sample.Current = 0;
        return 0;
    }
    make_Current(1);
    // For start kind 0 a finished cycle is reset, though this call still returns -1; the next one
    // then finds panel 1 if it wants pieces. Other kinds leave the counters alone.
    const i32 next = get_Next_Panel(start_kind == 0);
    if (next == -1) return -1;
    make_Current(next);
    return 0;
}

void Reset_Batch_Counters() {
    if (Package.Batch != 1) return;
    for (i32 i = 0; i <= Package.Nb; i++) {
        Package.Panel[i].Current = 0;
        // The designed number replaces whatever `Cycle` held, so changes to it last for one cycle.
        Package.Panel[i].Cycle = Package.Panel[i].Counter;
    }
}

// The needle selections of the slot point into the image, so it must be complete.
u8 Reload_Panel(i32 slot) {
    Sample.Current = static_cast<i16>(slot);
    Reset_DEZ();
    T_SampleData& program = current_Sample();
    if (!program.Name[0] || open_RamFile(&DEZ, working_Copy(program).c_str()) != 0) return 0;
    for (i32 i = 0; program.Sel.Set && i <= program.Sel.NumMax; i++) {
        T_SelSet& set = program.Sel.Set[i];
        // The sum is formed in 64 bits because a large position plus the size could overflow 32
        // bits and pass the check.
        if (set.Pos < 0 || i64{set.Pos} + set.NbBytes > DEZ.Length) return 0;
        set.pData = DEZ.Data + set.Pos;
    }
    return 1;
}
