#pragma once
// A small language for the sample programs, over the program writer of the machine. A program is a function:
//
//   begin(1, 120, {3});                        // needles of the piece, yarn guides that knit it
//   const i32 all = needles(1, 120);           // a needle selection
//   knit({{3, FRONT, all}});                   // one pass: guide 3 knits them on the front bed
//   repeat(50, [&] { knit(...); knit(...); }); // an even number of passes
//
// The carriage starts at the right; passes run to the left and to the right in turn.
#include "Types.h"
#include "program/Directives.h"
#include <functional>
#include <string>
#include <vector>

struct T_Machine { // what a program's header and its guide numbers depend on
    const char* Folder;
    u16 Model;
    i32 Systems, Guides_R, Guides_L;
    std::vector<i32> Carried = {}; // the guide behind each carries it
    i32 Type = 2;                  // of those carried: 2 weaving, 6 popup
    u8 Comb = 1;                   // its type
};
void set_Machine(const T_Machine& machine);
i32 right_Guides(); // the left ones have the next numbers

// The operator's parameters, in the order of their entries.
enum Param : i32 { CAR_SPEED, TAKE_DOWN, STITCH_EDGE, STITCH_PLAIN, STITCH_RIB, RACK_CORRECTION, REPEATS };
constexpr i32 param(Param entry) { return 35536 - entry; }

enum Bed { FRONT, BACK, FRONT_TUCK, BACK_TUCK };
struct T_Feed { // what one knitting system does: a guide (0 none), and needles on one or both beds
    i32 Guide;
    Bed Bed_1 = FRONT;
    i32 Needles_1 = 0;
    Bed Bed_2 = BACK;
    i32 Needles_2 = 0;
};
struct T_Pass { // of both systems, in the order in which they meet the needles
    Param Stitch = STITCH_PLAIN;
    i32 Racking = 100; // half needles, 100 = none
    Param Speed = CAR_SPEED;
    i32 Transfer = 0; // 1 front bed to back bed, 2 the other way: no yarn, the receiving needles tuck
    i32 Sinkers = 0;  // of the systems that knit: 1 front, 2 back, 3 both
};

// Guides that rest in their traps until leave_Trap() come second.
void begin(i32 first, i32 last, const std::vector<i32>& guides, const std::vector<i32>& resting = {});
void article(i32 number, i32 first, i32 last); // 1 and 2: two pieces side by side; before the first pass
void with_Comb();                              // the comb takes the fabric at the start
void ends_in_Jersey(Bed bed); // all loops hang there after the last pass; before the first pass
i32 needles(i32 first, i32 last);
i32 odd_Needles(i32 first, i32 last);
i32 even_Needles(i32 first, i32 last);
void guide_Stops(i32 guide, i32 right, i32 left); // needles where it waits, from the next pass on
void guide_Start(i32 guide, i32 needle);          // it goes there before the next pass
// Before the next pass, which runs away from the trap, it comes out beside the fabric; the yarn's end is let go.
void leave_Trap(i32 guide);
void release_Yarn(i32 guide);                             // its trap lets the end go in the next passes
void enter_Trap(i32 guide, bool cut = true);              // after the next pass, which runs towards the trap
void directive(i32 kind, i32 a1, i32 a2, i32 a3, i32 a4); // goes into the next pass
void knit(const std::vector<T_Feed>& systems, const T_Pass& pass = {});
// As above, and the weaving guide lays its yarn between the beds, ahead of the first system's guide.
void weave(i32 weaver, const std::vector<T_Feed>& systems);
void empty_Pass(); // the carriage runs, and that is all
void repeat(i32 count, const std::function<void()>& passes);
void repeat_by_Param(i32 usual_count,
                     const std::function<void()>& passes); // the operator sets the first of Repeats

// The whole file. The preview shows the first rows as they will look.
struct T_Finish {
    std::vector<std::string> Info;
    bool Params = true, Preview = true;
    std::vector<i32> Repeats = {50}; // a parameter for each
    i32 Speed = 80;                  // cm/s; a weaving guide has to wait for its cam guide
};
std::vector<u8> finish(const T_Finish& what);
