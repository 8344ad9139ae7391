// Batches and transitions are not built yet: neutral answers, so that the rest can run.
#include "exec/batch/Batch.h"
#include "program/Guides.h"

u8 Old_Panel_With_Comb() { return Adapt.Old_Panel.Comb_Kind; }
u8 has_Hole() { return 0; }
i32 Create_Adaptation(i32, i32, u8*) { return 0; }
void set_FloatParam_Adapt() {}
i32 nb_YG_Weaving_to_Manage(T_Weaving_YG_List*, i32, i32) { return 0; }
