/*
 * Prepares a machine on which passes can be generated and then knitted on the model. Dimensions
 * are turned into counts first, because the places of the guides are worked out from them. Each
 * place goes both into the motor record and into Positions, from which bed() takes the needles
 * where the guides of the model stand.
 */
#pragma once
// Fixture for the functions that generate passes: 600 needles, 3 systems, 6 guides with motors on each side, all at
// their traps.
#include "NeedleBed.h"
#include "exec/sequences/Sequences.h"
#include "program/Fixture.h"
#include "records/Racking.h"
#include "records/Sides.h"
#include <algorithm>

struct Generators : Program {
    i16 Positions[YG_MAX];
    u8 Unmanaged[YG_MAX] = {};
    i32 Parity = 0;

    void SetUp() override {
        Program::SetUp();
        System.Nb = 3;
        Mc.NbNeedles = 600;
        Mc.Gauge = 12;
        Cnt.Offset = 1200;
        Cnt.Pos_First = 1204;
        Cnt.Pos_Last = 1200 + 600 * 4;
        YarnPick.Offset_R_Cnt = YarnPick.Offset_L_Cnt = static_cast<i16>(cnt_of_mm(130));
        YarnTrap.Offset_First_R_Cnt = YarnTrap.Offset_First_L_Cnt = static_cast<u16>(cnt_of_mm(150));
        YarnTrap.Offset_Next_Cnt = static_cast<u16>(cnt_of_mm(16));
        YG_All.With_Motor = 1;
        set_Guides(6, 6);
        std::fill(std::begin(Positions), std::end(Positions), INT16_MIN);
        for (i32 g = 1; g <= YG_All.Nb; g++) {
            const T_End end = end_Of(side_Of(YG[g]));
            // The count starts again on the second side: guides 1 and 7 stand one step beyond
            // Traps, guides 6 and 12 six steps.
            YG[g].Mot.Pos =
                end.at(end.Traps + ((g - 1) % 6 + 1) * static_cast<i16>(YarnTrap.Offset_Next_Cnt));
            Positions[g] = YG[g].Mot.Pos;
        }
        init_Adaptation_Struct();
    }
    void TearDown() override {
        free_Adaptation();
        Program::TearDown();
    }

    // A bed with fabric on these needles, the guides at `Positions`.
    Needle_Bed bed(i32 first = 0, i32 last = -1) const {
        // The default range, 0 to -1, is empty and gives a bed without fabric.
        Needle_Bed b;
        b.put(first, last);
        for (i32 g = 1; g <= YG_All.Nb; g++) b.Place[size_t(g)] = pos_Needle(Positions[g]);
        return b;
    }
};
