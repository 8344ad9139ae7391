#pragma once
// The section that holds the knitting itself: numbered sequences of steps. A pass step is one traverse of the
// carriage, a cycle step runs another sequence a number of times. Knitting starts with the first sequence.
#include "program/Image.h"

// Indexes the sequences of the current slot from Seq.DEZ_Pos on and leaves the cursor behind the section.
// 0, or -1 when the section is damaged, a cycle calls a missing sequence or cycles nest too deep.
i32 read_SeqPos();
// Marks the passes without racking, selection and yarn as empty, so that the cursor can leave them out in pairs.
void mark_EmptyTraverses();
// Marks the sequences that contain only empty passes: the cursor skips their repeats. After mark_EmptyTraverses.
void mark_IdleSequences();
i32 called_Sequence(const T_Step& cycle); // the sequence that a cycle step runs
