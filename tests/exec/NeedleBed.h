#pragma once
// Passes that were generated into `Adapt`: as text, and knitted on a simple model of the needle bed that knows where
// every loop is.
//
//   Needle_Bed bed;
//   bed.put(101, 300);              // what hangs there before, on the front bed
//   bed.Place[3] = 90;              // where guides stand
//   bed.knit();
//   EXPECT_EQ(bed.loops(), "front 101..300 back");
//   EXPECT_EQ(bed.Faults, "");
#include "Needles.h"
#include "exec/sequences/Courses.h"
#include "program/Guides.h"
#include "program/Image.h"
#include "program/Writer.h"
#include <array>
#include <cstdlib>
#include <functional>
#include <map>
#include <string>
#include <vector>

// One coded pass, read back.
struct Coded_Pass {
    bool Right;
    std::map<i32, i32> Tag; // value of each tag
    std::vector<std::array<i32, 5>> Dirs;

    explicit Coded_Pass(const CodedSeq& coded) : Right(coded.Kind == 1) {
        for (i32 i = 0; i < coded.LastElem; i += 3)
            Tag[coded.Elem[i]] = i16(coded.Elem[i + 1] << 8 | coded.Elem[i + 2]);
        for (i32 i = 0; i < coded.BaMovesQty; i++) {
            const u16* d = coded.BaMoves[i];
            Dirs.push_back({d[0], i16(d[1]), i16(d[2]), i16(d[3]), i16(d[4])});
        }
    }
    i32 of(i32 system, T_SystemTag what) const { // 0 = nothing there
        const auto found = Tag.find(tag_of(system - 1, what));
        return found == Tag.end() ? 0 : found->second;
    }
    bool has_Guide(i32 system) const {
        return of(system, SYSTEM_GUIDES_1) || of(system, SYSTEM_GUIDES_11) || of(system, SYSTEM_GUIDES_27);
    }
    std::string text() const { // "< 7:100 31:1 39:2 | 1(2,91,310,3)"
        std::string out = Right ? ">" : "<";
        for (const auto& tag : Tag) out += " " + std::to_string(tag.first) + ":" + std::to_string(tag.second);
        for (const auto& d : Dirs) {
            out += (&d == &Dirs[0] ? " | " : " ") + std::to_string(d[0]) + "(";
            for (i32 i = 1; i < 5; i++) out += std::to_string(d[size_t(i)]) + (i < 4 ? "," : ")");
        }
        return out;
    }
};

// Calls for every step of a sequence: for a pass with the pass, for a cycle with null, its sequence and its count.
inline void for_Steps(i32 sequence, const std::function<void(const CodedSeq*, i32 called, i32 count)>& fn) {
    if (!Adapt.Seq[sequence]) return;
    for (const StepType* step = Adapt.Seq[sequence]->First; step; step = step->NextStep)
        fn(step->Pass, step->Data[4] << 8 | step->Data[5], step->Data[1] << 8 | step->Data[2]);
}

// The program, a line a pass; what is repeated stands indented below its count.
inline std::string program_Text(i32 sequence = 1, const std::string& indent = "") {
    std::string out;
    for_Steps(sequence, [&](const CodedSeq* pass, i32 called, i32 count) {
        out += indent + (pass ? Coded_Pass(*pass).text() : std::to_string(count) + " times") + "\n";
        if (!pass) out += program_Text(called, indent + "  ");
    });
    return out;
}

// Needles of a coded selection.
inline std::vector<i32> needles_Of(i32 selection) {
    std::vector<i32> needles;
    const u8* record = selection > 0 && selection < 500 ? Adapt.Sel[selection] : nullptr;
    for (i32 i = 0; record && i < (record[2] << 8 | record[3]); i++)
        if (record[4 + i / 8] >> i % 8 & 1) needles.push_back((record[0] << 8 | record[1]) + i + 1);
    return needles;
}

struct Needle_Bed : Needles {
    std::array<i32, YG_MAX> Place; // needle where each guide stands; it may stand anywhere = NOWHERE
    static constexpr i32 NOWHERE = -9999, FAR = 100;
    i32 Passes = 0;
    bool Last_Right = true; // a program begins to the left
    std::string Faults;     // what a machine could not do, one line each

    Needle_Bed() { Place.fill(NOWHERE); }

    void knit(i32 sequence = 1) {
        for_Steps(sequence, [&](const CodedSeq* pass, i32 called, i32 count) {
            if (pass) knit_Pass(Coded_Pass(*pass));
            for (i32 i = 0; !pass && i < count; i++) knit(called);
        });
    }

    std::string loops() const {
        const auto on = [&](i32 bed) { return (Loop[bed].any() ? " " : "") + ranges(bed); };
        return "front" + on(FRONT) + " back" + on(BACK);
    }

  private:
    void fault(const std::string& text) {
        if (Faults.size() < 2000) Faults += "pass " + std::to_string(Passes) + ": " + text + "\n";
    }
    void knit_Pass(const Coded_Pass& pass) {
        Passes++;
        if (pass.Right == Last_Right)
            fault(std::string("a second time to the ") + (pass.Right ? "right" : "left"));
        Last_Right = pass.Right;
        YG_All.With_Motor ? move_Guides(pass) : carry_Guides(pass);
        for (i32 i = 1; i <= System.Nb; i++) {
            const i32 s = pass.Right ? System.Nb + 1 - i : i;
            const bool yarn = pass.has_Guide(s);
            const i32 code = pass.of(s, SYSTEM_TRANSFER);
            if (code) {
                const i32 to = code == 2 ? FRONT : BACK, from = 1 - to;
                for (i32 n : needles_Of(pass.of(s, to == FRONT ? SYSTEM_KNIT_B : SYSTEM_KNIT_F)))
                    give(size_t(from), size_t(n));
                continue;
            }
            for (i32 n : needles_Of(pass.of(s, SYSTEM_KNIT_F))) Needles::knit(FRONT, size_t(n), yarn);
            for (i32 n : needles_Of(pass.of(s, SYSTEM_KNIT_B))) Needles::knit(BACK, size_t(n), yarn);
            for (i32 n : needles_Of(pass.of(s, SYSTEM_TUCK_F))) tuck(FRONT, size_t(n), yarn);
            for (i32 n : needles_Of(pass.of(s, SYSTEM_TUCK_B))) tuck(BACK, size_t(n), yarn);
        }
    }

    static size_t guide_Of(const std::array<i32, 5>& d) {
        const i32 number = std::abs(d[1]) % 100 * (d[1] < 0 ? -1 : 1);
        size_t g = 1;
        while (i32(g) < YG_All.Nb && get_motor_to_yg_model(i32(g)) != number) g++;
        return g;
    }
    static i32 trap_Of(size_t g) { return YG[g].Right ? -1000 : 3000; }

    // Guides without motors: a system takes them along, from where they stand to their stop.
    void carry_Guides(const Coded_Pass& pass) {
        for (const auto& d : pass.Dirs) {
            const size_t g = guide_Of(d);
            if (d[0] == DIR_FROM_TRAP) Place[g] = trap_Of(g);
            if (d[0] != DIR_STOPS && d[0] != DIR_STOPS_TRAP_SPEED && d[0] != DIR_FROM_TRAP) continue;
            const i32 stop = pass.Right ? d[2] : d[3];
            if (Place[g] != NOWHERE && (pass.Right ? Place[g] < stop : Place[g] > stop))
                fault("guide " + std::to_string(g) + " at " + std::to_string(Place[g]) + " can't be taken " +
                      (pass.Right ? "right" : "left") + " to " + std::to_string(stop));
            Place[g] = stop;
        }
        check_Tracks();
        for (const auto& d : pass.Dirs)
            if (d[0] == DIR_TO_TRAP) Place[guide_Of(d)] = trap_Of(guide_Of(d));
    }
    // Two on a track cannot pass each other.
    void check_Tracks() {
        const i32 width = YG_All.With_Motor ? 0 : 19; // needles; motors are checked for the order only
        for (size_t g = 1; i32(g) <= YG_All.Nb_R; g++) {
            const size_t other = size_t(YG[g].SameTrack);
            if (other && Place[g] != NOWHERE && Place[other] != NOWHERE && Place[g] + width >= Place[other])
                fault("guide " + std::to_string(g) + " at " + std::to_string(Place[g]) +
                      " stands beyond guide " + std::to_string(other) + " at " +
                      std::to_string(Place[other]));
        }
    }

    // Moves before the pass, the ways with a system, moves at the end. A guide knits only where its yarn comes along
    // with the carriage.
    void move_Guides(const Coded_Pass& pass) {
        const auto moves = [&](bool before) {
            for (const auto& d : pass.Dirs) {
                const i32 moment = std::abs(d[1]) / 100 * 100;
                if (d[0] == DIR_MOVE && before && (moment < GO_AT_SYSTEM || moment >= GO_BEFORE_PASS_STEPS))
                    Place[guide_Of(d)] = d[3];
                if (d[0] == DIR_MOVE && !before && moment >= GO_AT_REVERSAL && moment < GO_BEFORE_PASS_STEPS)
                    Place[guide_Of(d)] = d[3];
                if (before && (d[0] == DIR_MOTOR_FROM_TRAP || d[0] == DIR_MOTOR_FROM_TRAP_NOW))
                    Place[guide_Of(d)] = d[3];
                if (before && d[0] == DIR_START) Place[guide_Of(d)] = YG[guide_Of(d)].Right ? d[2] : d[3];
                if (!before && d[0] == DIR_MOTOR_TO_TRAP)
                    Place[guide_Of(d)] = YG[guide_Of(d)].Right ? -1000 : 3000;
            }
        };
        moves(true);
        for (const auto& zone : pass.Dirs) {
            if (zone[0] != DIR_ZONE || zone[1] < 0) continue;
            const i32 place = Place[guide_Of(zone)];
            // How far it stands before them; from too far away it never comes level with the carriage.
            const i32 before = pass.Right ? place - zone[3] : zone[2] - place;
            if (place == NOWHERE || (before >= 0 && before <= FAR)) continue;
            fault("guide " + std::to_string(guide_Of(zone)) + " at " + std::to_string(place) +
                  " is to knit " + std::to_string(zone[2]) + ".." + std::to_string(zone[3]) + " to the " +
                  (pass.Right ? "right" : "left"));
        }
        for (const auto& d : pass.Dirs)
            if ((d[0] == DIR_STOPS || d[0] == DIR_STOPS_TRAP_SPEED) && d[1] > 0)
                Place[guide_Of(d)] = pass.Right ? d[2] : d[3];
        moves(false);
        check_Tracks();
    }
};
