/*
 * Keeps a table of racking corrections in memory and a file of fixed-size records that mirrors it.
 * Opening fills the table, and saving rewrites the whole file from it. Between the two, values
 * pass both ways between the table and ModDefParams, matched by parameter number: new parameters
 * go into the table, and known corrections go into parameters that are 0.
 */
#include "program/RackingMDP.h"
#include "Files.h"
#include "Log.h"
#include "config/ConfigFile.h"
#include "records/Racking.h"
#include <algorithm>
#include <cstdio>

static const char RACKING_MDP[] = "/home/user/save/config/racking.mdp";

// The pointer leads into the vector: adding a record or clearing the table makes it invalid.
static T_MDP_Record* find_Correction(i32 number) {
    auto found = std::find_if(RackingCorrections.begin(), RackingCorrections.end(),
                              [&](const T_MDP_Record& record) { return record.Number == number; });
    return found == RackingCorrections.end() ? nullptr : &*found;
}

void init_Variables_RackingCorrections() {
    // Open_Racking_MDP() insists on an empty table, since it only appends.
    RackingCorrections.clear();
    Open_Racking_MDP();
}

void exit_Variables_RackingCorrections() {
    // With the correction off, or after a start that ended early, the table is empty and the file is not.
    if (!RackingCorrections.empty()) Save_Racking_MDP();
    RackingCorrections.clear();
}

void Open_Racking_MDP() {
    my_assert_Text(RackingCorrections.empty(), "RackingCorrections.pCorrections == ((void *)0)");
    if (!Racking.Racking_Machine_Correction) return;
    FILE* file = std::fopen(RACKING_MDP, "r");
    if (!file) {
        LOG_ERROR("Could not open %s", RACKING_MDP);
        return;
    }
    // Only whole records count: an incomplete one at the end of the file is dropped.
    for (u8 bytes[MDP_RECORD_SIZE]; std::fread(bytes, sizeof bytes, 1, file) == 1;) {
        T_MDP_Record record = unpack_MDP_Record(bytes);
        record.Code[0] = 0;
        RackingCorrections.push_back(record);
    }
    std::fclose(file);
}

void Save_Racking_MDP() {
    if (!Settings_Loaded) return; // the file may have been replaced with the configuration
    std::vector<u8> bytes(RackingCorrections.size() * MDP_RECORD_SIZE);
    for (size_t i = 0; i < RackingCorrections.size(); i++)
        pack_MDP_Record(RackingCorrections[i], &bytes[i * MDP_RECORD_SIZE]);
    if (replace_File(RACKING_MDP, bytes.data(), i32(bytes.size())))
        LOG_ERROR("Could not write %s", RACKING_MDP);
}

void Delete_Racking_MDP() {
    RackingCorrections.clear();
    // Until the settings are loaded this writes nothing: the table is then empty, but the file
    // keeps its records.
    Save_Racking_MDP();
}

i32 Update_Racking_MDP() {
    i32 added = 0;
    for (i32 i = 0; i < ModDefParams.Nb; i++) {
        const T_ModDefParam& param = ModDefParams.Param[i];
        // Also skips a second parameter with the same number, because the first one is in the
        // table by then.
        if (param.Type != MDP_RACKING || find_Correction(param.Number)) continue;
        T_MDP_Record record;
        record.Type = MDP_RACKING;
        record.Number = param.Number;
        RackingCorrections.push_back(record);
        // Fills in value and limits. It looks the record up by number, so the record must be in
        // the table first.
        Modifiy_Racking_MDP(&param);
        added = 1;
    }
    if (added) Save_Racking_MDP();
    return added;
}

void Load_Racking_MDP() {
    for (i32 i = 0; i < ModDefParams.Nb; i++) {
        T_ModDefParam& param = ModDefParams.Param[i];
        // Only 0 counts as not set. A value that the program brings along is never overwritten.
        if (param.Type != MDP_RACKING || param.Value != 0) continue;
        const T_MDP_Record* record = find_Correction(param.Number);
        if (!record) continue;
        param.Value = record->Value;
        param.Min = record->Min;
        param.Max = record->Max;
        param.Racking_Loaded = 1;
        note_Param_Change();
    }
}

// Changes the table only and ignores numbers that it lacks. The file follows with the next
// Save_Racking_MDP().
void Modifiy_Racking_MDP(const T_ModDefParam* param) {
    T_MDP_Record* record = find_Correction(param->Number);
    if (param->Type != MDP_RACKING || !record) return;
    record->Value = param->Value;
    record->Min = param->Min;
    record->Max = param->Max;
}
