#pragma once
// Batches of panels, and the transition from one panel to the next.
#include "Types.h"
#include "records/Adapt.h"
#include "records/Package.h"

i32 open_PACK_Files();                    // opens the batch unpacked in the work folder
i32 ctrl_PACK_File(const char* path);     // 2 = a valid batch, now unpacked for the test; 0 not
i32 Compress_PACK_File(const char* name); // packs the batch folder into its working copy
i32 save_DEF_File();
void update_CommonParams(); // renumbers the loaded program's parameters to the common table
void Reset_Batch_Counters();
i32 get_Next_Panel(u8 reset); // -1 at the end of the cycle
u8 Reload_Panel(i32 slot);
u8 is_Sample_MultiArticle(i32 slot);

i32 init_Adapt_Config();
i32 Create_Adaptation(i32 old_slot, i32 new_slot, u8* abort); // 1 when a program was written
void set_FloatParam_Adapt();
struct T_Weaving_YG_List {
    i32 Nb = 0;
    i32 YG[YG_MAX] = {};                              // entries 1..Nb
    i32 Offset_R[YG_MAX] = {}, Offset_L[YG_MAX] = {}; // by guide: needles from the panel's edge
};
i32 nb_YG_Weaving_to_Manage(T_Weaving_YG_List* list, i32 mode, i32 sides); // sides: 1 right, 2 left
u16 hmi_Adaptation();
