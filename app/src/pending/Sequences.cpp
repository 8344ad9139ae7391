// Start and end sequences are not built yet: neutral answers, so that the rest can run.
#include "exec/sequences/Sequences.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/Knit.h"
#include "program/Image.h"

i32 init_Run_PressOff(u8) { return 0; }
// The fabric stays where it is: the carriage runs there and back, and the work ends on the init side.
i32 calc_PressOff() {
    T_CmdStruct& pass = calc_Pass();
    const u8 goesOn = pass.DirIndexMask == 0;
    pass.Kind = goesOn ? STEP_EMPTY_LEFT : STEP_EMPTY_RIGHT;
    set_Default_Params(pass);
    T_CmdEntry* tail = nullptr;
    calc_Pos_sendNextBuffer(&tail);
    calc_EndOfPass(pass.Kind, goesOn, &tail);
    return goesOn;
}
i32 set_Param_PressOff() { return 0; }

i32 Create_PressOnWithComb() { return 0; }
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
