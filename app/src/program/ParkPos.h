#pragma once
// Plans where yarn guides wait beside the fabric while a batch with transitions is knitted: every guide that the next
// panel doesn't use gets a needle of its own (Adapt.Park_Pos), and the panels are placed so that these needles are
// free. Calculation thread at the start of a run, main thread from the settings page.
#include "Types.h"

i32 Prepare_GFs_Pos(); // the whole plan. 0, or -1 when a panel cannot be placed on the bed

i32 Row_Min(i32 row); // next row, after `row`, in which a guide of the new panel starts; 0 = none

// ---- The guides that knit the transitions
// Guide i = 0, 1, 2 of those that the settings name and that are in service. Without any, the first right one that a
// panel uses stands in, or the machine's first one that can knit. 0 = there is none.
i32 usable_Adapt_YG(i32 i);
i32 adapt_YG(i32 i);                       // the same; 0 also when there is no system for it
bool is_Used_In_Batch(i32 guide);          // by a panel of the loaded batch: the guide has yarn
bool are_Adapt_YGs_onSameTrack(i32 guide); // one of them shares the guide's track
bool is_An_Adapt_YGs(i32 guide);
i32 nb_Adapt_YGs();
bool is_Adapt_YG_Nb_Defined(i32 nb); // 1..3
// Whether a guide may follow `nb` others in that list: a right guide that knits on its own and shares no track with
// them.
bool can_be_Adapt_YG(i32 guide, i32 nb);

void AdjustAig(i32* bound, i32 offset);
// Bounds of the fabric that the old panel leaves: bounds[1] is given, bounds[0] is set, and both are reduced by the
// zones without fabric at its edges. Holes inside the panel don't count.
void cut_Old_Zones(i32 (&bounds)[2]);
void Correction_Limites_Current(i32 offset); // the same into Adapt.Limits_Current, plus offset
