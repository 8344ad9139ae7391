#pragma once
// The machine of the room as far as programs know it: MODEL_ROTKAI_TRAPS, 2 systems, 8 right and 8 left guides.
#include "Files.h"
#include "devices/yarn/YarnGuides.h"
#include "program/Image.h"
#include "program/Load.h"
#include "program/MDP.h"
#include "program/PassCoding.h"
#include "program/Save.h"
#include "program/Writer.h"
#include "records/Fabric.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <vector>

constexpr char WORK[] = WORK_DIR;

struct Program : testing::Test {
    void SetUp() override {
        McState.Run = 0;
        Mc.DEZ_Type = MODEL_ROTKAI_TRAPS;
        Cnt.Per_Needle = 4;
        Cnt.Half_Needle = 2;
        Stitch.Bound_Max = 800;
        Comb.Torque.Max = 600;
        set_Guides(8, 8);
    }
    void TearDown() override { close_DEZ_File(0); }

    static void set_Guides(i32 right, i32 left) {
        YG_All.Nb = YG_All.Nb_Motor = right + left;
        YG_All.Nb_R = YG_All.Nb_Motor_R = right;
        YG_All.Nb_L = YG_All.Nb_Motor_L = left;
        delete[] YG;
        YG = new T_YG[size_t(YG_All.Nb) + 1];
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            YG[i].Right = i <= right;
            std::snprintf(YG[i].Name, sizeof YG[i].Name, "%d%c", (i <= right ? i : i - right) % 100,
                          i <= right ? 'R' : 'L');
        }
        for (T_SampleData& data : Sample.Data) {
            delete[] data.YG;
            data.YG = new T_SampleYG[size_t(YG_All.Nb) + 1];
        }
    }

    static i32 load(const std::vector<u8>& bytes) { // as if read from a file
        close_DEZ_File(0);
        if (bytes.empty()) return -1;
        std::snprintf(Sample.Data[0].Name, sizeof Sample.Data[0].Name, "test");
        DEZ.Length = i32(bytes.size());
        DEZ.MaxLength = DEZ.Length * 12 / 10;
        DEZ.Data = static_cast<u8*>(std::malloc(size_t(DEZ.MaxLength)));
        std::memcpy(DEZ.Data, bytes.data(), bytes.size());
        i32 status = -1; // on another thread, so that a question to the operator ends at once
        std::thread([&] { status = reload_DEZ_Header(&DEZ) == 1 ? manage_DEZ_File() : -1; }).join();
        return status;
    }
    static std::vector<u8> image() { return {DEZ.Data, DEZ.Data + DEZ.Length}; }
    static std::vector<u8> read_File(const std::string& path) {
        std::vector<u8> bytes(1 << 20);
        FILE* file = std::fopen(path.c_str(), "r");
        bytes.resize(file ? std::fread(bytes.data(), 1, bytes.size(), file) : 0);
        if (file) std::fclose(file);
        return bytes;
    }

    // What was coded since init_Adaptation_Struct becomes the loaded program.
    static i32 build_and_Load() {
        Reset_DEZ();
        BuildDEZ(&DEZ);
        free_Adaptation();
        return load(image());
    }
};

// Steps of a test program: a number as speed, so that the walk can be read back.
inline void code_Step(i32 sequence, i32 direction, i32 number, i32 selection = 0) {
    PassType pass;
    NullPass(&pass, direction);
    pass.Speed = number;
    pass.TakeDown = 30001;
    if (selection) pass.S[1].Sel_KN_F = selection;
    CodePass(&pass, sequence);
}
