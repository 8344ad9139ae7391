#include "program/Package.h"
#include "Files.h"
#include "program/Load.h"
#include "records/Package.h"

void ctrl_Clear_BatchDir(u8 force) {
    if (Package.Batch != 1 || force) remove_Tree(WORK_DIR ".PACK");
}
