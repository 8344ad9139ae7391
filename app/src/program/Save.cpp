/*
 * Saves the changes of the loaded program and closes it. Saving runs through save_Program(), which
 * chooses between the image in DEZ and a fresh copy read from the file. In both cases save_Image()
 * brings the parameters into the image and replaces the working copy if anything has changed.
 * Closing can save first, then ends the batch state and empties the slots, and releases DEZ last.
 */
#include "program/Save.h"
#include "Files.h"
#include "Log.h"
#include "RamFile.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "program/BatchText.h"
#include "program/MDP.h"
#include "program/Order.h"
#include "program/Package.h"
#include "program/Params.h"
#include "program/RackingMDP.h"
#include "program/TransitionSettings.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <unistd.h>

// Frees what the current slot owns. The pointers become null and the name empty, so closing a slot
// twice does no harm, and an empty name marks the slot as unused for the functions below.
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
    data.ModInfo.NbLines = 0;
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
    // Must come first: everything after it discards the parameters and images that saving needs.
    if (save) save_DEZ_File();
    if (Package.Batch == 1) {
        if (chdir(WORK_DIR)) LOG_ERROR("chdir %s", WORK_DIR);
        ctrl_Clear_BatchDir(1);
    }
    Reset_ModDefParams();
    // Has to run while Package.Batch still tells whether there are panels 1 to 10 besides panel 0.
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
        Package.Batch = 0;
        restore_Machine_Transition();
        last = 11;
    }
    // Counts down so that Sample.Current ends at 0. After a batch the slots 11 to 0 are closed,
    // otherwise only slot 0.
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
    // A running program stays loaded even if it doesn't fit.
    if (fits || is_Machine_Running() || !Sample.Data[0].Name[0]) return;
    get_Confirmation(TXT_PROGRAM_OF_OTHER_MACHINE, ASK_OK);
    close_DEZ_File(1);
    disp_Header();
}

std::string working_Copy(const T_SampleData& program) {
    return WORK_DIR + std::string(program.Name) + ".pms";
}

static i32 save_Image(T_SampleData* program, T_RamFile* image) {
    // Parameters belong to slot 0: the single program, or the common program of a batch.
    const bool common = program == &Sample.Data[0];
    if (!Package.Batch || Package.Reading_Common == 1 || common) update_McParams(program, image);
    if (program->ModParam.Modified) {
        image->Modified = 1;
        update_ModParam(program, image);
    }
    if (ModDefParams.Modified && common) {
        image->Modified = 1;
        update_ModDefParams(image);
        if (Racking.Racking_Machine_Correction) Save_Racking_MDP();
    }
    // Without a change the file isn't touched, and that counts as success.
    if (!image->Modified) return 0;
    my_assert_Text(image->Data, "DEZ.Data != ((void *)0)");
    image->CurrentPos = 0;
    const std::string path = working_Copy(*program);
    i32 status = replace_File(path.c_str(), image->Data, image->Length);
    // One more try after a failure. The result of the second one counts.
    return status ? replace_File(path.c_str(), image->Data, image->Length) : status;
}

i32 save_DEZ_Panel() {
    // Without an image or a program there is nothing to save, which is no error.
    return DEZ.Length == -1 || !current_Sample().Name[0] ? 0 : save_Image(&current_Sample(), &DEZ);
}

// Writes the changes of slot 0 into its file without using `DEZ`, which holds another program or is read by a run. The
// marks of change stay set: the image in memory still lacks the changes.
static i32 save_Stored_Program() {
    T_SampleData& program = Sample.Data[0];
    const u8 params = ModDefParams.Modified, passes = program.ModParam.Modified;
    T_RamFile image;
    // If the file can't be read, nothing is written, but the image is still closed and the marks
    // are put back.
    i32 status = open_RamFile(&image, working_Copy(program).c_str());
    if (!status) status = save_Image(&program, &image);
    close_RamFile(&image);
    ModDefParams.Modified = params;
    program.ModParam.Modified = passes;
    return status;
}

// Slot 0's file must be written before the package is made, and a failure there ends the saving.
// Failed texts don't stop the package: with texts -1 and status 0 the result is -1.
static i32 save_Batch() {
    if (const i32 status = save_Stored_Program()) return status;
    const i32 texts = save_DEF_File(), status = Compress_PACK_File(Sample.Name);
    return status ? status : texts;
}

static i32 save_Program() {
    if (!Sample.Data[0].Name[0]) return 0;
    // Only a single program in slot 0 on a machine that isn't running may be saved through DEZ.
    const i32 status = Package.Batch == 1                            ? save_Batch()
                       : is_Machine_Running() || Sample.Current != 0 ? save_Stored_Program()
                                                                     : save_DEZ_Panel();
    if (!status) Sample.Unsaved = 0;
    // Done even when saving has failed, but the program's own error takes precedence. An error
    // here leaves Unsaved cleared.
    const i32 order = keep_Order();
    return status ? status : order;
}

i32 save_DEZ_File() {
    const i32 status = save_Program();
    // The message depends on McState.Run, but the caller gets the status in either case.
    if (status && McState.Run) get_Confirmation(TXT_PROGRAM_NOT_SAVED, ASK_OK);
    return status;
}

// Unlike save_DEZ_File() it shows no message of its own: the caller must look at the result.
i32 save_Changes() { return Sample.Unsaved ? save_Program() : 0; }
