#include "program/Save.h"
#include "Files.h"
#include "Log.h"
#include "RamFile.h"
#include "hmi/HMI_v0.h"
#include "hmi/HMI_v1.h"
#include "program/BatchText.h"
#include "program/Load.h"
#include "program/MDP.h"
#include "program/Package.h"
#include "program/Params.h"
#include "program/RackingMDP.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <cstdio>
#include <cstdlib>
#include <string>
#include <unistd.h>

void close_Current_Sample() {
    T_SampleData& data = current_Sample();
    delete[] data.Sel.Set;
    delete[] data.Seq.Pos;
    delete[] data.Seq.Idle;
    delete[] data.ModInfo.Text;
    data.Sel.Set = nullptr;
    data.Sel.NumMax = 0;
    data.Seq.Pos = nullptr;
    data.Seq.Idle = nullptr;
    data.ModInfo.Text = nullptr;
    data.Name[0] = 0;
    data.EndHeader_Pos = data.McParam_Pos = data.EndDEZ_Pos = data.ModParam.DEZ_Pos = -1;
    data.ModInfo.DEZ_Pos = data.Seq.DEZ_Pos = data.Sel.DEZ_Pos = -1;
}

void Reset_DEZ() {
    if (DEZ.Length <= 0) return;
    my_assert_Text(DEZ.Data, "DEZ.Data != ((void *)0)");
    close_RamFile(&DEZ);
}

i32 close_DEZ_File(u8 save) {
    if (Package.Batch == 1) forget_Order_File();
    if (save) save_DEZ_File();
    if (Package.Batch == 1) {
        if (chdir(WORK_DIR)) LOG_ERROR("chdir %s", WORK_DIR);
        ctrl_Clear_BatchDir(1);
    }
    Reset_ModDefParams();
    for (i32 i = 0; i <= (Package.Batch == 1 ? 10 : 0); i++) {
        delete[] Package.Panel[i].DefParams;
        Package.Panel[i].DefParams = nullptr;
    }
    i16 last = 0;
    if (Package.Batch == 1) {
        Package.Nb = Package.Param_Panel = Package.Info_Panel = 0;
        Package.Current = 0;
        Package.Reading_Common = 0;
        Package.Synth_Panel = 0;
        last = 11;
    }
    for (i16 i = last; i >= 0; i--) {
        Sample.Current = i;
        close_Current_Sample();
        forget_Program_Params(&current_Sample());
    }
    Reset_DEZ();
    my_assert_Text(!DEZ.Data, "DEZ.Data == ((void *)0)");
    Sample.Name[0] = 0;
    return 0;
}

void close_Unfit_Program(bool fits) {
    if (fits || is_Machine_Running() || DEZ.Length <= 0) return;
    get_Confirmation(331, ASK_OK);
    close_DEZ_File(1);
    disp_Header();
}

i32 save_DEZ_Panel() {
    T_SampleData& data = current_Sample();
    if (DEZ.Length == -1 || !data.Name[0]) return 0;
    // Slot 0 holds what the parameters belong to: the single program or the batch's common one.
    if (!Package.Batch || Package.Reading_Common == 1 || Sample.Current == 0) update_McParams();
    if (data.ModParam.Modified) {
        DEZ.Modified = 1;
        update_ModParam();
    }
    if (ModDefParams.Modified && Sample.Current == 0) {
        DEZ.Modified = 1;
        update_ModDefParams();
        if (Racking.Racking_Machine_Correction) Save_Racking_MDP();
    }
    if (!DEZ.Modified) return 0;
    my_assert_Text(DEZ.Data, "DEZ.Data != ((void *)0)");
    char path[100];
    std::snprintf(path, sizeof path, WORK_DIR "%s.pms", data.Name);
    DEZ.CurrentPos = 0;
    i32 status = replace_File(path, DEZ.Data, DEZ.Length);
    return status ? replace_File(path, DEZ.Data, DEZ.Length) : status;
}

i32 save_DEZ_File() {
    const i16 current = Sample.Current;
    if (!Package.Batch && current != 0) { // a generated program must not replace the operator's
        LOG_ERROR("save_DEZ_File : slot %i", current);
        return 0;
    }
    Sample.Current = 0;
    i32 status = 0;
    if (current_Sample().Name[0]) {
        if (Package.Batch == 1) {
            Reset_DEZ();
            char path[100];
            std::snprintf(path, sizeof path, WORK_DIR "%s.pms", current_Sample().Name);
            status = open_RamFile(&DEZ, path);
        }
        if (!status) {
            status = save_DEZ_Panel();
            if (Package.Batch == 1) Reset_DEZ();
        }
        if (!status && Package.Batch == 1) {
            const i32 texts = save_DEF_File();
            status = Compress_PACK_File(Sample.Name);
            if (!status) status = texts;
        }
        if (status && McState.Run) get_Confirmation(253, ASK_OK);
    }
    Sample.Current = current;
    return status;
}
