#pragma once
// Packed batches: several programs that are knitted one after the other, in one file.
#include "Types.h"

i32 open_PACK_Files();                    // opens the batch unpacked in the work folder
i32 ctrl_PACK_File(const char* path);     // 2 = a valid batch, now unpacked for the test; 0 not
i32 Compress_PACK_File(const char* name); // packs the batch folder into its working copy
i32 save_DEF_File();
void update_CommonParams();         // renumbers the loaded program's parameters to the common table
void ctrl_Clear_BatchDir(u8 force); // the unpacked batch; without force only when none is loaded
u8 is_Sample_MultiArticle(i32 slot);
