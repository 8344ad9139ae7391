#pragma once
// Two yarn guides may share a track. They keep their distance: who gives way parks further out, on a grid of places
// beside the bed, and a cam guide stays beside the guide that it carries. For generators of programs, and for the
// moves before a run. Positions are carriage counts in arrays by guide number; everything works for both sides.
#include "Types.h"
#include "records/Adapt.h"
#include "records/YarnGuides.h"

i16 get_yg_came_offset_ActCnt(i32 guide); // from a carried guide to its cam guide; 0 for others
// The same at other moments: of a weaving guide, or of its cam guide; 0 for others.
i16 weaving_Needles(const T_YG& guide, T_WeavingPlace place);
i16 weaving_Counts(const T_YG& guide, T_WeavingPlace place);

u8 are_YGs_onSameTrack(i32 a, i32 b); // or their cam guides
i16 calc_dist_same_track(i32 guide);  // least distance to its partner
u8 is_yg_in_conflict(i32 guide, const i16* positions);
i16 calc_Pos_Bound_YG_OnSameTrack(i32 guide, const i16* positions);        // where it is clear of its partner
void calc_Pos_Bound_YG_OnSameTrack_if_Conflict(i32 guide, i16* positions); // the partner gives way

i16 round_park_pos(i32 guide, i32 shift);                       // an outward shift, up to whole places
i16 find_park_pos_free(i32 guide, i32 pos, const i16* targets); // there, or the next place further out

// ---- Guides that a generated program has put somewhere else than its caller wants them: T_YG_Conflicts
void init_conflicts(i16* positions, T_YG_Conflicts* record, i32 needle_offset); // `positions` is kept
// Pairs of a guide and its cam guide stay together. `pickers`: who would stand near one goes to its trap.
void calc_YG_Weaving_OnSameTrack(T_YG_Conflicts* record, u8 pickers);
// Write the moves back into a pass; 1 = there was none.
i32 restore_pos(PassType* pass, T_YG_Conflicts* record, i32 system);
i32 restore_pos_sametrack(PassType* pass, i32 guide, T_YG_Conflicts* record, i32 system); // its partners only

// A directive as SetDir; a move (kind 24) of a guide with a cam guide becomes the moves of both.
void SetDir_24(PassType* pass, i32 kind, i32 a1, i32 a2, i32 a3, i32 a4);
