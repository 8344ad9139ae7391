/*
 * Checks program files and turns the loaded image into the records of the current sample. The
 * header is first compared with the machine, which can be done on a file without loading it.
 * open_DEZ_File then loads the working copy and manage_DEZ_File walks its tagged sections, storing
 * positions and calling the reader of each kind. Steps that need several sections, such as
 * parameter updates and sequence marking, follow only after the walk. Selections keep pointers
 * into the image, so they depend on its data staying in place.
 */
#include "program/Load.h"
#include "Files.h"
#include "Log.h"
#include "RamFile.h"
#include "comm/CanFraming.h"
#include "config/Version.h"
#include "program/Image.h"
#include "program/MDP.h"
#include "program/Package.h"
#include "program/Params.h"
#include "program/Preview.h"
#include "program/Save.h"
#include "program/Sequences.h"
#include "program/StartInfo.h"
#include "records/Adapt.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include <algorithm>
#include <cstdio>

constexpr u32 SEL_BYTES_MAX = NB_BYTES_MAX - 6;

i32 reload_DEZ_Header(T_RamFile* file) {
    // Results: 2 is not a program header, -1 a format below 707, 1 fits this machine, 0 differs
    // from it. The length test must come first, because the words are read without one.
    if (!file->Data || file->Length < DEZ_HEADER_SIZE) return 2;
    auto word = [&](i32 pos) { return u32(file->Data[pos] << 8 | file->Data[pos + 1]); };
    if (word(0) != DEZ_MAGIC || word(2) > 30 || word(32) != 0) return 2;
    if (word(28) < 707) return -1;
    T_DEZ_Header_Verify& verify = DEZ_Header_Verify;
    // These three pairs, machine value first, are stored even when the result is 1; the others
    // only when something differs.
    verify.Appl_Version = {APPL_VERSION_MAJOR * 100 + APPL_VERSION_MINOR, word(30)};
    verify.Format_Min = {722, word(28)};
    verify.NbYG = {u32(YG_All.Nb_Motor), word(24)};
    if (word(8) == u32(Mc.Gauge) && word(12) == u32(System.Nb) && word(14) == Mc.NbHeads &&
        word(26) == Mc.DEZ_Type)
        return 1;
    verify.Gauge = {u32(Mc.Gauge), word(8)};
    // The needle count is stored with the rest but takes no part in the comparison above.
    verify.NbNeedles = {u32(Mc.NbNeedles), word(10)};
    verify.NbSystems = {u32(System.Nb), word(12)};
    verify.NbHeads = {Mc.NbHeads, word(14)};
    verify.DEZ_Type = {Mc.DEZ_Type, word(26)};
    return 0;
}

i32 verify_DEZ_Header(const char* path) {
    FILE* file = std::fopen(path, "r");
    if (!file) return -2;
    u8 bytes[DEZ_HEADER_SIZE];
    T_RamFile header;
    header.Data = bytes;
    // A file shorter than the header gives a smaller Length, which reload_DEZ_Header answers with
    // 2. The bytes live only for this call.
    header.Length = i32(std::fread(bytes, 1, sizeof bytes, file));
    std::fclose(file);
    return reload_DEZ_Header(&header);
}

i32 ctrl_DEZ_File(const char* name) {
    my_assert_Text(name && name[0], "FileName[0] != 0");
    char path[200];
    std::snprintf(path, sizeof path, WORK_DIR "%s", name);
    i32 result = verify_DEZ_Header(path);
    // 2 only says that it isn't a single program, so the file gets a second chance as a package.
    // Other results, including -2 for a file that can't be opened, are final.
    return result == 2 ? ctrl_PACK_File(path) : result;
}

u32 DEZ_Model_Version() {
    return DEZ.Data && DEZ.Length >= DEZ_HEADER_SIZE ? u32(DEZ.Data[28] << 8 | DEZ.Data[29]) : 0;
}

i32 open_DEZ_File() {
    T_AdaptPanel& panel = Adapt.New_Panel;
    // Saved because the next assignment resets the whole panel, and `panel` refers to the shared
    // record, not to a copy.
    i32 end_kind = panel.End_Kind; // holds until a program gives another
    panel = T_AdaptPanel();
    panel.End_Kind = end_kind;
    std::snprintf(panel.Name, sizeof panel.Name, "%s", current_Sample().Name);
    if (!Package.Batch) {
        forget_Program_Params(&current_Sample());
        current_Sample().ModParam.NbPass = 0;
    }
    i32 status = open_RamFile(&DEZ, working_Copy(current_Sample()).c_str());
    // Leaves before Slot_Panel is written, so the slot keeps its earlier panel when the file can't
    // be opened. After a failure in manage_DEZ_File the new panel is stored all the same.
    if (status) return status;
    status = manage_DEZ_File();
    Adapt.Slot_Panel[Sample.Current] = panel;
    return status;
}

// Needle selections:  (number  length  first  needles  data...)*  0xFFFF
// The data stay in the image.
static i32 read_Sel() {
    auto& sel = current_Sample().Sel;
    if (sel.Set) return -1;
    sel.NumMax = 0;
    // Two passes over the same records: the first checks them and finds the highest number, the
    // second fills the array allocated in between. Numbers 1 and 7 give 8 entries, those between
    // staying at their defaults. If a number occurs twice, the later record counts.
    for (bool fill : {false, true}) {
        T_ImageReader image(sel.DEZ_Pos, DEZ.Length);
        for (;;) {
            u16 number = image.word();
            if (!image.Ok) return -1;
            if (number == 0xFFFF) break;
            T_ImageReader record = image.section();
            T_SelSet set;
            set.First = record.word();
            set.NbNeedles = record.word();
            set.Pos = record.Pos;
            set.NbBytes = u32(record.End - record.Pos);
            // More bytes than a selection message takes: wider than any machine.
            if (!record.Ok || set.NbNeedles > 8 * set.NbBytes || set.NbBytes > SEL_BYTES_MAX) return -1;
            // Points into the image and owns nothing; it becomes invalid when DEZ.Data is released
            // or moved.
            set.pData = DEZ.Data + set.Pos;
            if (fill) sel.Set[number] = set;
            sel.NumMax = std::max(sel.NumMax, number);
        }
        // Tested before the allocation: an empty list, or one with number 0 alone, is refused.
        if (!sel.NumMax) return -1;
        if (!fill) sel.Set = new T_SelSet[sel.NumMax + 1u];
        // Leaves the cursor behind the end word, where walk_Sections goes on.
        DEZ.CurrentPos = image.Pos;
    }
    return 0;
}

static void write_Preview(const T_ImageReader& picture) {
    // A missing, tiny or damaged picture is no reason to refuse the program; the function just
    // writes none.
    if (picture.End - picture.Pos <= 100) return;
    if (!is_Picture_Sound(DEZ.Data + picture.Pos, picture.End - picture.Pos)) {
        LOG_ERROR("Erreur : image du programme %s", current_Sample().Name);
        return;
    }
    char path[100] = PREVIEW_FILE;
    // Each panel of a batch gets a file of its own, so they don't overwrite each other.
    if (Package.Batch)
        std::snprintf(path, sizeof path, WORK_DIR ".PACK/sample%i.png", Package.Current.load());
    FILE* file = std::fopen(path, "w");
    if (!file) return;
    std::fwrite(DEZ.Data + picture.Pos, 1, size_t(picture.End - picture.Pos), file);
    std::fclose(file);
}

// The common program of a batch holds the parameters and machine settings that its panels share.
static bool is_Reading_Common() { return Package.Batch == 1 && Package.Reading_Common == 1; }

// Reads all sections, from the header to the end tag. Each may occur once. Section 10 may be the last one: there the
// machine can let it grow.
static i32 walk_Sections() {
    T_SampleData& data = current_Sample();
    T_ImageReader image(data.EndHeader_Pos, DEZ.Length);
    bool preview = false;
    for (;;) {
        u16 tag = image.word();
        i32 pos = image.Pos;
        if (!image.Ok) return -1;
        if (tag == 4) {
            data.EndDEZ_Pos = pos;
            return 0;
        }
        // Once section 10 has been seen, only the end tag may follow. Positions below 0 mean "not
        // seen yet", here and in the tests for repeated sections, so they must be reset before the
        // walk.
        if (data.McParam_Pos >= 0) return -1;
        // These two have no length word and are ended by their own contents. Their readers start
        // at the stored position, so it must be set before the call, and they hand back the end in
        // DEZ.CurrentPos.
        if (tag == 2 || tag == 14) {
            i32* place = tag == 2 ? &data.Sel.DEZ_Pos : &data.Seq.DEZ_Pos;
            if (*place >= 0) return -1;
            *place = pos;
            if ((tag == 2 ? read_Sel() : read_SeqPos()) < 0) return -1;
            image.Pos = DEZ.CurrentPos;
            continue;
        }
        // Moves `image` behind the section at once, so sections that are unknown or passed over
        // need no further handling.
        T_ImageReader section = image.section();
        if (!image.Ok) return -1;
        switch (tag) {
        case 9:
        case 23: LOG_ERROR("Tag DEZ obsolète : %hu - fichier : %s", tag, data.Name); break;
        case 10:
            // Stored even when the settings are not read below, since the position also serves as
            // the mark that the section was there.
            data.McParam_Pos = pos;
            // A delivered panel has settings of its own; once the batch is stored, those of the common program count.
            if (Package.Batch && Package.Common_Pms && !is_Reading_Common()) break;
            if (read_McParams() < 0) return -1;
            break;
        case 33:
            if (data.ModParam.DEZ_Pos >= 0) return -1;
            data.ModParam.DEZ_Pos = pos; // read at the end, when the sequences are known
            break;
        case 34:
            // In a batch these parameters come from the common program alone; a panel's own
            // section is passed over.
            if (Package.Batch && !is_Reading_Common()) break;
            if (ModDefParams.DEZ_Pos >= 0) return -1;
            ModDefParams.DEZ_Pos = pos;
            if (read_ModDefParams() < 0) return -1;
            break;
        case 36:
            if (data.ModInfo.DEZ_Pos >= 0) return -1;
            data.ModInfo.DEZ_Pos = pos;
            if (read_ModInfo() < 0) return -1;
            break;
        case 50:
            if (preview) return -1;
            preview = true;
            write_Preview(section);
            break;
        default: LOG_ERROR("Tag DEZ non gere : %hu - fichier : %s", tag, data.Name);
        }
    }
}

i32 manage_DEZ_File() {
    T_SampleData& data = current_Sample();
    // The slot may still hold values of an earlier program, and sections that are absent would
    // leave them standing.
    data.NbNeedle_Max = -1;
    data.MultiArticle = 0;
    data.Article1_Left = data.Article1_Right = data.Knit1_Left = data.Knit1_Right = 0;
    data.Article2_Offset = data.Article2_Left = data.Article2_Right = data.Knit2_Left = data.Knit2_Right = 0;
    data.Dir11_Max = data.NbYG_Right = 0;
    if (!DEZ.Data || DEZ.Length < DEZ_HEADER_SIZE) return -1;
    data.NbYG = DEZ.Data[24] << 8 | DEZ.Data[25];
    // The header's length word doesn't count itself or the word before it, hence the 4: a length
    // of 30 puts the first section at byte 34.
    data.EndHeader_Pos = (DEZ.Data[2] << 8 | DEZ.Data[3]) + 4;
    if (walk_Sections() < 0) return -1;

    if (!Package.Batch || Package.Reading_Common == 1) update_McParams(&data, &DEZ);
    if (!Package.Synth_Panel && !is_Reading_Common()) update_CommonParams();
    // The common program only supplies settings, so it may lack sequences; for all others the next
    // test makes them compulsory.
    if (is_Reading_Common()) return 0;
    if (!data.Seq.Pos) return -1;
    if (Package.Common_Pms != 1) mark_EmptyTraverses();
    mark_IdleSequences();
    // A program with sound sections can still be refused here.
    return read_Info2Start() < 0 ? -1 : 0;
}
