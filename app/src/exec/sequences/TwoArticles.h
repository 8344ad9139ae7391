#pragma once
// Two articles side by side are cast on and knitted off in the same passes: guide g of the right side knits the first
// one, its partner g + YG_All.Nb_R of the left side the second. To the left the partner knits in the system ahead of
// its guide. That takes three systems. For the sequences' own sources.
#include "exec/sequences/Courses.h"
#include "exec/sequences/Sequences.h"

inline i32 partner_Of(i32 guide) { return guide + YG_All.Nb_R; }
inline bool has_Partner(i32 guide) {
    return guide >= 1 && guide <= YG_All.Nb_R && partner_Of(guide) <= YG_All.Nb;
}

struct T_Sels {
    i32 Odd = 0, Even = 0;
};
inline T_Sels new_Sels(i32 first, i32 last) {
    const i32 odd = new_Sel(first, last, 1);
    return {odd, new_Sel(first, last, 2)};
}

// As Ins_YG_Weaving, each article with its own pair of guides.
void Ins_YG_Weaving_MultiArticle(i32 ground, i32 weaver, const T_Articles& work, const i16* positions);
