// Transitions between panels, knitted on a bed of needles.
#include "NeedleBed.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include "comm/MsgPools.h"
#include "exec/batch/Batch.h"
#include "program/Fixture.h"
#include "records/Fabric.h"
#include <algorithm>
#include <random>

struct Panel {
    i32 Low, High, Offset = 0; // program needles, bed offset
    std::vector<i32> Guides = {1};
    i32 End = 1; // jersey on the front bed, 2 on the back one, 3 on both
    i32 Hole[2] = {0, 0};
};

struct Transitions : Program {
    Needle_Bed bed;

    void SetUp() override {
        Program::SetUp();
        System.Nb = 3;
        Mc.NbNeedles = 600;
        Mc.Gauge = 12;
        Cnt.Offset = 4000;
        Cnt.Pos_First = 4004;
        Cnt.Pos_Last = 6400;
        YG_All.With_Motor = 1;
        YG_All.Selvedge_First = 10;
        YG_All.Selvedge_Next = 6;
        auto& p = Adapt.Param;
        p.Nb_Systems = 1;
        p.YGs[0] = 1;
        p.With_Jersey = p.Jersey_Front = 1;
        p.Cycles_Jersey = 5;
        p.Cycles_Interlock = p.Cycles_ShortInterlock = 40;
        p.Cycles_ProtLock = 5;
        p.Edge = 30;
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            Adapt.Right_YGs[i] = YG[i].Right;
            YG[i].Mot.Pos = YG[i].Right ? i16(2000 - 100 * i) : i16(8000 + 100 * i);
        }
        Adapt.Old_Valid = 1;
    }
    static T_AdaptPanel describe(const Panel& panel) {
        T_AdaptPanel d;
        for (i32* bounds : {d.Article_Bounds, d.Jersey_Bounds, d.Knit_Bounds}) {
            bounds[0] = panel.Low;
            bounds[1] = panel.High;
        }
        d.Bed_Offset = panel.Offset;
        d.End_Kind = panel.End;
        if (panel.Low > 1 && panel.Low % 2) d.Zone[++d.Nb_Zones] = {1, panel.Low - 1, 0}; // not all say so
        if (panel.Hole[0]) d.Zone[++d.Nb_Zones] = {panel.Hole[0], panel.Hole[1], 1};
        for (i32 g : panel.Guides) d.YG_Used[g] = 1;
        return d;
    }
    // The panel on the needles and the next one; their guides wait beside them or in their traps.
    void set_Panels(const Panel& old, const Panel& next) {
        Adapt.Old_Panel = describe(old);
        Adapt.New_Panel = describe(next);
        Sample.Current = 2;
        Sample.Data[2].Bed_Offset = u16(next.Offset);
        const i32 low = std::min(old.Low + old.Offset, next.Low + next.Offset),
                  high = std::max(old.High + old.Offset, next.High + next.Offset);
        bed = Needle_Bed();
        for (i32 g = 1; g <= YG_All.Nb; g++) {
            Adapt.Free_YGs[g] = !Adapt.Old_Panel.YG_Used[g];
            const bool right = YG[g].Right;
            Adapt.Park_Pos[g] = right ? low - 40 - 6 * g : high + 40 + 6 * (g - YG_All.Nb_R);
            Sample.Data[2].YG[g].First_Row = Adapt.New_Panel.YG_Used[g] ? 1 : 0;
            const i32 place = right ? old.Low + old.Offset - 10 : old.High + old.Offset + 10;
            YG[g].Pos_EndOfWork = Adapt.Free_YGs[g] ? i16(YG[g].Mot.Pos) : needle_Pos(place);
            bed.Place[size_t(g)] = pos_Needle(YG[g].Pos_EndOfWork) - std::min(old.Offset, next.Offset);
        }
        const i32 shift = old.Offset - std::min(old.Offset, next.Offset);
        for (i32 side : {Needle_Bed::FRONT, Needle_Bed::BACK}) {
            if (old.End == (side == Needle_Bed::FRONT ? 2 : 1)) continue;
            bed.put(old.Low + shift, old.High + shift, side);
            for (i32 n = old.Hole[0]; old.Hole[0] && n <= old.Hole[1]; n++)
                bed.Loop[size_t(side)][size_t(n + shift)] = false;
        }
    }
    i32 create() {
        init_Adaptation_Struct();
        u8 abort = 0;
        const i32 written = Create_Adaptation(1, 2, &abort);
        EXPECT_EQ(abort, 0);
        bed.knit();
        return written;
    }
};

TEST_F(Transitions, InterlockFromPanelToPanel) {
    Adapt.Param.YGs[0] = 1;
    set_Panels({101, 300, 0, {5}}, {81, 320, 0, {5}});
    EXPECT_EQ(create(), 1);
    EXPECT_EQ(bed.loops(), "front 81..320 back");
    EXPECT_EQ(bed.Faults, "");
    EXPECT_EQ(bed.Passes, 188) << program_Text();
    EXPECT_TRUE(bed.Last_Right);
    free_Adaptation();
}

TEST_F(Transitions, AnyPairOfPanels) {
    std::mt19937 random(7);
    const auto any = [&](i32 low, i32 high) { return std::uniform_int_distribution<i32>(low, high)(random); };
    i32 most = 0;
    for (i32 i = 0; i < 1500 && !HasFailure(); i++) {
        const auto panel = [&] {
            const i32 low = any(1, 250), high = low + any(40, 240);
            Panel p = {low, high, any(0, 3) ? 0 : any(0, 100), {}, any(1, 3)};
            if (!any(0, 4)) {
                p.Hole[0] = any(low + 1, high - 20);
                p.Hole[1] = any(p.Hole[0], high - 1);
            }
            for (i32 g = 1; g <= YG_All.Nb; g++)
                if (!any(0, 4)) p.Guides.push_back(g);
            return p;
        };
        Adapt.BigAdaptOffset = any(0, 1) ? 0 : i16(any(1, 60));
        const Panel old = panel();
        Panel next = panel();
        while (!Adapt.BigAdaptOffset && (next.Low + next.Offset > old.High + old.Offset ||
                                         old.Low + old.Offset > next.High + next.Offset))
            next = panel();
        auto& param = Adapt.Param;
        param.Mode = i16(any(0, 1));
        param.With_Jersey = any(0, 1);
        param.Jersey_Front = any(0, 1);
        param.Nb_Systems = i16(any(1, 3));
        for (i32 k = 0; k < 3; k++) param.YGs[k] = i16(k < param.Nb_Systems ? k + 2 : 0);
        System.Nb = any(1, 3);
        YG_All.With_Motor = any(0, 3) != 0;
        const bool tracks = any(0, 1); // a right guide and a left one on each
        for (i32 g = 1; g <= YG_All.Nb; g++) YG[g].SameTrack = tracks ? (g + 7) % 16 + 1 : 0;
        set_Panels(old, next);
        create();
        const i32 base = std::min(old.Offset, next.Offset);
        const std::string wanted = std::to_string(next.Low + next.Offset - base) + ".." +
                                   std::to_string(next.High + next.Offset - base);
        EXPECT_EQ(bed.ranges(), wanted);
        if (param.With_Jersey) { // one bed
            const bool front = bed.Loop[Needle_Bed::FRONT][size_t(next.Low + next.Offset - base)];
            EXPECT_EQ(bed.loops(), front ? "front " + wanted + " back" : "front back " + wanted);
        }
        EXPECT_EQ(bed.Faults, "");
        for (i32 g = 1; g <= YG_All.Nb && YG_All.With_Motor; g++) { // beside the fabric, on its side
            const i32 place = bed.Place[size_t(g)];
            EXPECT_TRUE(YG[g].Right ? place < next.Low + next.Offset - base
                                    : place > next.High + next.Offset - base)
                << "guide " << g << " at " << place;
        }
        EXPECT_TRUE(bed.Last_Right);
        most = std::max(most, Adapt.Sel_Last);
        EXPECT_LT(Adapt.Seq_Last, 20);
        if (HasFailure()) {
            std::string text = program_Text();
            ADD_FAILURE() << "pair " << i << ": " << old.Low << ".." << old.High << "+" << old.Offset
                          << " end " << old.End << " -> " << next.Low << ".." << next.High << "+"
                          << next.Offset << " mode " << param.Mode << " jersey " << i32(param.With_Jersey)
                          << i32(param.Jersey_Front) << " guides " << param.Nb_Systems << " systems "
                          << System.Nb << " motors " << i32(YG_All.With_Motor) << " big "
                          << Adapt.BigAdaptOffset << "\n"
                          << text.substr(0, 9000);
        }
        free_Adaptation();
    }
    RecordProperty("selections", most);
}

// Panels of equal width follow one another without a separation. The transition guide knits its way out on the bed
// where the fabric hangs.
TEST_F(Transitions, EqualPanelsStayOnTheirBed) {
    for (const i32 end : {1, 2})
        for (const u8 front : {0, 1}) {
            Adapt.Param.Jersey_Front = front;
            set_Panels({101, 300, 0, {1, 5}, end}, {101, 300, 0, {5}});
            create();
            EXPECT_EQ(bed.loops(), end == 1 ? "front 101..300 back" : "front back 101..300") << i32(front);
            EXPECT_EQ(bed.Faults, "");
            free_Adaptation();
        }
}

// The old panel has ended on the other bed than the one on which the transition is to end.
TEST_F(Transitions, AJerseyEdgeEndsOnTheWantedBed) {
    Adapt.Param.Mode = 1;
    for (const u8 front : {0, 1}) {
        Adapt.Param.Jersey_Front = front;
        set_Panels({101, 200, 0, {5}, front ? 2 : 1}, {81, 220, 0, {5}});
        create();
        EXPECT_EQ(bed.loops(), front ? "front 81..220 back" : "front back 81..220");
        EXPECT_EQ(bed.Faults, "");
        free_Adaptation();
    }
}

// The old panel has ended in jersey. The guide that goes out casts on where nothing hangs.
TEST_F(Transitions, AWiderPanelIsCastOnWithoutASeparation) {
    Adapt.Param.Mode = 2;
    set_Panels({101, 200, 0, {1, 5}}, {81, 220, 0, {5}});
    create();
    EXPECT_EQ(bed.loops(), "front 81..220 back 81..220");
    EXPECT_EQ(bed.Faults, "");
    free_Adaptation();
}

// The same fabric stays on its bed where the next panel is narrower, wherever the transition guide comes from.
TEST_F(Transitions, ANarrowerPanelStaysOnItsBedWithoutASeparation) {
    Adapt.Param.Mode = 2;
    for (const i32 end : {1, 2})
        for (const std::vector<i32>& guides : {std::vector<i32>{5}, {1, 5}}) {
            set_Panels({101, 200, 0, guides, end}, {121, 180, 0, {5}});
            create();
            EXPECT_EQ(bed.loops(), end == 1 ? "front 121..180 back" : "front back 121..180") << guides.size();
            EXPECT_EQ(bed.Faults, "");
            free_Adaptation();
        }
}

// Beside a panel as wide as the bed a guide has room only in its trap, which then holds its yarn.
TEST_F(Transitions, AGuideWithoutRoomGoesToItsTrap) {
    for (const i32 place : {50, -50}) {
        set_Panels({101, 300, 0, {5}}, {101, 300, 0, {6}});
        Adapt.Park_Pos[5] = place;
        create();
        EXPECT_EQ(place < 0, program_Text().find(" 42(") != std::string::npos) << place;
        free_Adaptation();
    }
}

TEST_F(Transitions, SolenoidGuidesOfBothSidesAreTakenAsideAtTheSameSpeed) {
    YG_All.With_Motor = 0;
    System.Nb = 2; // the third right guide needs passes of its own
    set_Panels({101, 300, 0, {3, 4, 5, 12}}, {81, 320, 0, {3, 4, 5, 12}});
    create();
    std::vector<i32> speeds;
    for_Steps(1, [&](const CodedSeq* pass, i32, i32) {
        if (pass) speeds.push_back(Coded_Pass(*pass).Tag[TAG_SPEED]);
    });
    speeds.resize(6); // there and back: twice for the right side, once for the left
    EXPECT_EQ(speeds, std::vector<i32>(6, SPEED_WITH_AIR)) << program_Text().substr(0, 600);
    free_Adaptation();
}

// Two guides knit the jersey edge. The third one waits beside the wider fabric, not over it.
TEST_F(Transitions, TheThirdGuideMakesWayForAJerseyEdge) {
    Adapt.Param.Mode = 1;
    Adapt.Param.Nb_Systems = 3;
    for (i32 k = 0; k < 3; k++) Adapt.Param.YGs[k] = i16(k + 2);
    set_Panels({200, 400, 0, {2, 3, 4}}, {100, 400, 0, {2, 3, 4}});
    EXPECT_EQ(create(), 1);
    EXPECT_EQ(bed.ranges(), "100..400");
    EXPECT_EQ(bed.Faults, "");
    for (const size_t g : {2, 3, 4}) EXPECT_LT(bed.Place[g], 100) << g;
    free_Adaptation();
}

// A jersey edge over five hundred needles takes more selections than a program has: interlock leads over.
TEST_F(Transitions, InterlockWhereTheJerseyEdgeFindsNoRoom) {
    Adapt.Param.Mode = 1;
    set_Panels({1, 60}, {1, 599});
    EXPECT_EQ(create(), 1);
    EXPECT_EQ(bed.loops(), "front 1..599 back");
    EXPECT_EQ(bed.Faults, "");
    EXPECT_LT(Adapt.Sel_Last, 20);
    free_Adaptation();
}

// Guides 6 and 14 weave, carried by their cam guides 7 and 15.
struct WeavingTransitions : Transitions {
    T_Weaving table = {{5, 2, 8}, {10, 5, 20}, {20, 9, 36}, {40, 19, 76}, {40, 19, 76}, {20, 9, 36}};
    void SetUp() override {
        Transitions::SetUp();
        Adapt.Param.With_Jersey = 0;
        for (i32 weaver : {6, 14}) {
            T_YG &yg = YG[weaver], &cam = YG[weaver + 1];
            yg.Type = GUIDE_WEAVING;
            cam.Type = 4;
            yg.Linked = weaver + 1;
            cam.Linked = weaver;
            cam.Mot.Weaving = yg.Mot.Weaving = &table;
            std::strcpy(cam.Name, weaver == 6 ? "C6R" : "C6L");
        }
    }
};

TEST_F(WeavingTransitions, AnyPairOfPanels) {
    std::mt19937 random(3);
    const auto any = [&](i32 low, i32 high) { return std::uniform_int_distribution<i32>(low, high)(random); };
    for (i32 i = 0; i < 400 && !HasFailure(); i++) {
        const auto panel = [&] {
            Panel p = {any(100, 200), any(250, 400), 0, {1}, 3};
            for (i32 g : {3, 6, 11, 14})
                if (any(0, 1)) p.Guides.push_back(g);
            return p;
        };
        const Panel old = panel(), next = panel();
        Adapt.BigAdaptOffset = any(0, 1) ? 0 : i16(any(1, 60));
        set_Panels(old, next);
        create();
        EXPECT_EQ(bed.ranges(), std::to_string(next.Low) + ".." + std::to_string(next.High));
        EXPECT_EQ(bed.Faults, "");
        if (HasFailure()) {
            std::string guides;
            for (i32 g : old.Guides) guides += std::to_string(g) + " ";
            guides += "-> ";
            for (i32 g : next.Guides) guides += std::to_string(g) + " ";
            ADD_FAILURE() << old.Low << ".." << old.High << " -> " << next.Low << ".." << next.High << " big "
                          << Adapt.BigAdaptOffset << " guides " << guides << "\n"
                          << program_Text();
        }
        free_Adaptation();
    }
}

// A weaving guide whose yarn is in the fabric blocks the track of a transition guide: the run ends with a message.
TEST_F(WeavingTransitions, EndsTheRunWhenATrackIsTaken) {
    YG[1].SameTrack = 14;
    YG[14].SameTrack = 1;
    set_Panels({101, 200, 0, {1, 14}, 3}, {101, 200, 0, {1}, 3});
    init_Adaptation_Struct();
    init_MsgBuffers();
    init_CmdBuffers();
    init_DelayedAction();
    u8 abort = 0;
    std::thread([&] { EXPECT_EQ(Create_Adaptation(1, 2, &abort), 0); }).join(); // as the calculation does
    EXPECT_EQ(abort, 1);
    set_Panels({101, 200, 0, {1}, 3}, {101, 200, 0, {1, 14}, 3}); // it is in its trap
    Create_Adaptation(1, 2, &abort);
    EXPECT_EQ(abort, 0);
    free_Adaptation();
}
