#include "program/Package.h"
#include "Log.h"
#include "Process.h"
#include "program/BatchText.h"
#include "program/Load.h"
#include "program/MDP.h"
#include "program/Save.h"
#include "program/TransitionSettings.h"
#include "records/Adapt.h"
#include "records/Package.h"
#include "records/Sample.h"
#include <filesystem>
#include <sstream>
#include <string>
#include <vector>

namespace fs = std::filesystem;
constexpr u32 MEMBER_MAX = 50000000, BLOCK = 4096; // bytes; even an empty file takes a block

// Pictures are left out: the programs contain them, and only pictures from programs are checked before they are shown.
static bool is_Picture(const std::string& name) {
    return begins_with(name.c_str(), "sample") && ends_with(name.c_str(), ".png");
}

void ctrl_Clear_BatchDir(u8 force) {
    if (Package.Batch != 1 || force) remove_Tree(PACK_DIR);
}

// ---- The archive

static u8 has_gzip_header(const char* path) {
    FILE* file = fopen(path, "r");
    if (!file) return 0;
    const bool gzip = fgetc(file) == 0x1F && fgetc(file) == 0x8B;
    fclose(file);
    return gzip;
}

// File of a member: the working copy if there is one, else the delivered program; "" when there is neither.
static std::string find_Member(const std::string& name) {
    for (const char* kind : {".pms", ".dez"})
        if (FileExists((name + kind).c_str())) return name + kind;
    return "";
}

// Bytes that the unpacked archive takes in the storage. 0 when a file is too large for the memory, or when a member is
// neither file nor folder: some tars write through links, out of the folder. In the list the size stands before the
// date. Names of owners and files may look like these two, so the largest size counts.
static u64 get_UnpackedSize(const std::string& list) {
    u64 needed = BLOCK;
    std::istringstream members(list);
    for (std::string member; std::getline(members, member);) {
        if (member[0] != '-' && member[0] != 'd') return 0;
        std::istringstream words(member);
        u64 size = 0;
        bool dated = false;
        for (std::string word, before; words >> word; before = word)
            if (word.size() == 10 && word[4] == '-' && word[7] == '-') {
                size = std::max<u64>(size, std::strtoull(before.c_str(), nullptr, 10));
                dated = true;
            }
        if (!dated || size > MEMBER_MAX) return 0;
        needed += size + BLOCK;
    }
    return needed;
}

static void remove_Pictures(const std::string& directory) {
    for (const std::string& name : list_Files(directory.c_str()))
        if (is_Picture(name)) remove_Tree((directory + "/" + name).c_str());
}

// Folders among the members could not be replaced when the batch is stored.
static bool has_only_Files(const char* directory) {
    std::error_code error;
    for (fs::directory_iterator entry(directory, error), end; !error && entry != end; entry.increment(error))
        if (entry->symlink_status(error).type() != fs::file_type::regular) return false;
    return !error;
}

static bool has_all_Panels() {
    i32 panels = 0;
    bool complete = true;
    const bool described = read_Batch_Text(PACK_TEST_DIR "/def.txt", [&](const char* line) {
        if (begins_with(line, "End")) return false;
        i32 number;
        if (!begins_with(line, "file(") || !get_def_int_param(line, "file=", &number)) return true;
        panels++;
        if (number > 0 && find_Member(PACK_TEST_DIR "/" + std::to_string(number)).empty()) complete = false;
        return true;
    });
    return described && complete && panels >= 1 && panels <= PANELS_MAX;
}

i32 ctrl_PACK_File(const char* path) {
    remove_Tree(PACK_TEST_DIR);
    const std::string file = has_gzip_header(path) ? "zf" : "f";
    std::string list;
    if (run_Program({"tar", "-tv" + file, path}, nullptr, &list) != 0) return 0;
    const u64 needed = get_UnpackedSize(list);
    u64 total, available;
    if (FS_Size(WORK_DIR, &total, &available) != 0 || needed >= available) return -500;
    const bool unpacked =
        needed > 0 && make_Dir(PACK_TEST_DIR) == 0 &&
        run_Program({"tar", "-xo" + file, path}, PACK_TEST_DIR) == 0; // o: whoever packed them, they are ours
    remove_Pictures(PACK_TEST_DIR);
    if (unpacked && has_only_Files(PACK_TEST_DIR) &&
        verify_DEZ_Header(find_Member(PACK_TEST_DIR "/common").c_str()) == 1 && has_all_Panels())
        return 2;
    remove_Tree(PACK_TEST_DIR);
    return 0;
}

i32 Compress_PACK_File(const char* name) {
    std::vector<std::string> tar = {"tar", "-cf", "../pack.tar", "--"}; // a name may begin with a dash
    for (const std::string& member : list_Files(PACK_DIR))
        if (!is_Picture(member)) tar.push_back(member);
    const std::string target = WORK_DIR + std::string(name);
    if (run_Program(tar, PACK_DIR) == 0 && put_in_Place(WORK_DIR "pack.tar", target.c_str()) == 0) return 0;
    LOG_ERROR("Erreur : %s", name);
    remove(WORK_DIR "pack.tar");
    return -1;
}

// ---- Opening

static void select_Slot(i16 slot, const std::string& name) {
    Sample.Current = slot;
    snprintf(current_Sample().Name, sizeof current_Sample().Name, ".PACK/%s", name.c_str());
}

static void reset_Slots() {
    for (i32 i = 0; i <= PANELS_MAX; i++) {
        T_SampleData& data = Sample.Data[i];
        forget_Program_Params(&data);
        data.ModParam.NbPass = data.Dir11_Max = 0;
    }
}

static void reset_Panels() {
    for (i32 i = 0; i <= PANELS_MAX; i++) {
        T_PackagePanel& panel = Package.Panel[i];
        delete[] panel.DefParams;
        panel = T_PackagePanel();
        clear_CommonParams(i);
    }
}

// Reads the program of the current slot. A delivered program is stored at once: reading has changed its parameter
// numbers.
static i32 open_Member() {
    i32 status = open_DEZ_File();
    if (!status && !Package.Common_Pms) status = save_DEZ_Panel();
    Reset_DEZ();
    return status;
}

static i32 open_Common() {
    Package.Synth_Panel = 0;
    Package.Reading_Common = 1;
    reset_Slots();
    Package.Common_Pms = FileExists(PACK_DIR "/common.pms");
    if (!Package.Common_Pms && cp(PACK_DIR "/common.dez", PACK_DIR "/common.pms")) return -500;
    select_Slot(0, "common");
    const i32 status = open_Member();
    Package.Reading_Common = 0;
    return !status && ModDefParams.Nb == 0 ? -1 : status;
}

static i32 open_Panel(i16 number) {
    const std::string path = PACK_DIR "/" + std::to_string(number), delivered = path + ".dez";
    Package.Common_Pms = FileExists((path + ".pms").c_str());
    if (!Package.Common_Pms)
        if (const i32 status = rename(delivered.c_str(), (path + ".pms").c_str())) {
            LOG_ERROR("Erreur : %s (Status = %i)", delivered.c_str(), status);
            return -1;
        }
    if (verify_DEZ_Header((path + ".pms").c_str()) != 1) return -1;
    select_Slot(number, std::to_string(number));
    Package.Current = number;
    return open_Member();
}

i32 open_PACK_Files() {
    keep_Machine_Transition();
    if (const i32 status = open_Common()) return status;
    reset_Panels();
    if (read_DEF_File()) return -1;
    set_Right_YGs();
    Adapt.Comb_Panel = 0;
    bool any_Piece = false;
    for (i16 i = 1; i <= Package.Nb; i++) {
        if (const i32 status = open_Panel(i)) return status;
        if (Sample.Data[i].WithComb) Adapt.Comb_Panel = 1;
        if (Package.Panel[i].Counter > 0) any_Piece = true;
    }
    if (!any_Piece) return -1;
    Sample.Data[0].NbYG_Right = current_Sample().NbYG_Right; // only the panels tell it
    read_Transition_Guides();
    Package.Common_Pms = 0; // generated programs have their own parameter numbers, too
    choose_First_Panel();
    return 0;
}

u8 is_Sample_MultiArticle(i32 slot) { return Sample.Data[slot].MultiArticle; }
