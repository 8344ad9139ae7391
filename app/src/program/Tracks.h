#pragma once
// Keeps yarn guides that share a track at a distance. The guide that gives way parks further out, on a grid of places
// beside the bed; a cam guide stays beside the guide that it moves. Used by the generators of programs, and for the
// moves before a run. Positions are carriage counts in arrays by guide number.
#include "Types.h"
#include "program/Directives.h"
#include "records/Adapt.h"
#include "records/YarnGuides.h"

i16 get_yg_came_offset_ActCnt(i32 guide); // distance from a guide to its cam guide; 0 = it has none
// The same for a weaving guide or its cam guide, by what the weaving guide does; 0 for others.
i16 weaving_Needles(const T_YG& guide, T_WeavingPlace place);
i16 weaving_Counts(const T_YG& guide, T_WeavingPlace place);

u8 are_YGs_onSameTrack(i32 a, i32 b);                                      // or their cam guides
i16 calc_dist_same_track(i32 guide);                                       // least distance to its partner
void calc_Pos_Bound_YG_OnSameTrack_if_Conflict(i32 guide, i16* positions); // moves the partner out of the way

i16 round_park_pos(i32 guide, i32 shift);                       // rounds an outward shift up to whole places
i16 find_park_pos_free(i32 guide, i32 pos, const i16* targets); // pos, or the next free place further out

// ---- T_YG_Conflicts: guides that a generated program has moved out of the way and must bring back
void init_conflicts(i16* positions, T_YG_Conflicts* record, i32 needle_offset); // record keeps `positions`
// Resolves all conflicts; a guide and its cam guide stay together. pickers 1: a guide that would stand near a yarn pick
// goes to its trap instead.
void calc_YG_Weaving_OnSameTrack(T_YG_Conflicts* record, u8 pickers);
// Add the moves back to their places to a pass, at a T_DirectiveMoment. 1 = no guide had to move.
i32 restore_pos(PassType* pass, T_YG_Conflicts* record, T_DirectiveMoment moment);
i32 restore_pos_sametrack(PassType* pass, i32 guide, T_YG_Conflicts* record,
                          T_DirectiveMoment moment); // its partners only

// Adds a directive like SetDir. A DIR_MOVE of a guide with a cam guide becomes moves of both.
void SetDir_24(PassType* pass, i32 kind, i32 a1, i32 a2, i32 a3, i32 a4);
