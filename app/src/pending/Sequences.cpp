// Start and end sequences of two articles are not built yet: neutral answers, so that the rest can run.
#include "exec/sequences/Sequences.h"

void Ins_YG_Weaving(const T_PressOnParam&, i32, i32, i16*) {}
i32 Create_Adapt_MultiArticle() { return 0; }
i32 fill_PressOn_YG_FromTrap_MA(const T_PressOnParam&, const i16*, u8*, i32) { return 0; }
void Interlock_InsYG_MultiArticle(T_PressOnParam, i16*, i32, i32, i32) {}
void Interlock_PressOff_InsYG_MultiArticle(T_PressOnParam, i16*, i32, i32, i32, i32, i32, i32) {}
u8 AutoStart_PressOff_MultiArticle(const T_PressOnParam&, i16*, i32, i32, i32, i32, i32, i32, u8) {
    return 0;
}
i32 AutoStart_GF_2_Edge_and_Cover_MultiArticle(i32, i32, i32, i32, i32, i32*, u8, i16*, i32, i32, u8, u8) {
    return 0;
}
