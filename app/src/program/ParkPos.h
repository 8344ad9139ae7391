#pragma once
// Where yarn guides wait beside the fabric while a batch or a network production with transitions is knitted:
// every guide that does not knit in the next panel gets a bed needle of its own (Adapt.Park_Pos), and the
// programs leave the room these guides need. Calculation thread at the start of a run, main thread from the
// settings page.
#include "Types.h"

i32 Prepare_GFs_Pos(); // plans it all. 0, or -1 when a panel cannot be placed on the bed
i32 Prepare_Park_Pos_2(u8* to_park);
i32 Best_Park_Pos(i32 guide, i32 left, i32 right, i32 low, i32 high, i32 nb_busier_side);

i32 Row_Min(i32 row); // next row in which a guide of the new panel starts, 0 none

// The guides reserved for transitions.
i32 adapt_YG(i32 i);                       // i = 0, 1, 2. 0: there is none, or no system for it
bool are_Adapt_YGs_onSameTrack(i32 guide); // one of them shares the guide's track
bool is_An_Adapt_YGs(i32 guide);
i32 nb_Adapt_YGs();
bool is_Adapt_YG_Nb_Defined(i32 nb); // 1..3
// A guide that a file names behind `nb` others: it comes from the right, knits by itself, and has a track of its own.
bool can_be_Adapt_YG(i32 guide, i32 nb);

void AdjustAig(i32* bound, i32 offset);
// From needle 1 to bounds[1], without the zones of the old panel that hold no fabric; its holes stay inside.
void cut_Old_Zones(i32 (&bounds)[2]);
void Correction_Limites_Current(i32 offset); // Adapt.Limits_Current from the old panel's zones
