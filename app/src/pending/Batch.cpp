// Batches and transitions are not built yet: neutral answers, so that the rest can run.
#include "exec/batch/Batch.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "records/KeyCodes.h"
#include "records/Sample.h"

i32 open_PACK_Files() { return 0; }
i32 ctrl_PACK_File(const char*) { return 0; }
i32 Compress_PACK_File(const char*) { return 0; }
i32 save_DEF_File() { return 0; }
void update_CommonParams() {}
void Reset_Batch_Counters() {}
i32 get_Next_Panel(u8) { return -1; }
u8 Reload_Panel(i32) { return 0; }
u8 is_Sample_MultiArticle(i32 slot) { return Sample.Data[slot].MultiArticle; }
i32 init_Adapt_Config() { return 0; }
i32 Create_Adaptation(i32, i32, u8*) { return 0; }
void set_FloatParam_Adapt() {}
i32 nb_YG_Weaving_to_Manage(T_Weaving_YG_List*, i32, i32) { return 0; }
u16 hmi_Adaptation() { return KEY_ESC; }
