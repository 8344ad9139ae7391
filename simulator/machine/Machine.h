#pragma once
// The simulated machine for tests in the same process: its panel, and what can be seen on it. Everything is
// callable from any thread; the machine switches itself on at the first call.
//
//     sim_Panel("press MAN");
//     sim_Panel("fail STITCH_RL_MOT_S1_F 128");
//     EXPECT_TRUE(sim_Wait([] { return sim_Carriage() > 2000; }, 10000));
#include "Types.h"
#include <functional>
#include <string>
#include <vector>

std::string sim_Panel(const std::string& command); // the commands of simulator/panel ("help" lists them)

i32 sim_Carriage();        // counts
i32 sim_Carriage_Speed();  // cm/s, to the left positive
i32 sim_Input(u16 ID_St);  // level
i32 sim_Output(u16 ID_St); // 0 off, 1 on, 3 blinking; analog outputs their value
i32 sim_Motor(u16 ID_St);  // position

struct Sim_Selection {
    u8 code;              // of the selector
    u16 board;            // AdFn * 32 + AdFnBN
    i16 first, last;      // carriage positions in needles
    std::vector<u8> bits; // as sent: a needle a bit
};
struct Sim_Switching { // an output that switched, a motor that was sent somewhere
    i32 position;
    u16 id;
    i32 level; // of a motor: its target as the board was told
};
struct Sim_Trap { // a selector was switched beside the needles, for the yarn traps
    i32 position;
    u16 board;
    u8 code;
    bool on;
};
struct Sim_Feed { // a guide has brought its yarn to a system, over these needles
    std::string name;
    i32 system; // from 1
    i32 first, last;
    bool broken_Off = false; // the carriage stood before it was through
};
struct Sim_Pass {
    i32 number = 1;
    u8 direction = 0; // 0 to the left, 0x80 to the right
    i32 from = 0, to = 0;
    std::vector<Sim_Selection> selections;
    std::vector<Sim_Switching> outputs, moves;
    std::vector<Sim_Feed> feeds;
    std::vector<Sim_Trap> trap_Selectors;
};
std::vector<Sim_Pass> sim_Passes(); // oldest first, the last one under way

std::string sim_Fabric(); // needles with loops, "101..200 301..400", whichever bed

i32 sim_Tension(i32 feeder);           // of the slot that its mode uses
std::string sim_Trap_Yarn(i32 number); // the guide whose yarn a trap holds; right ones 1.., left ones 129..

std::vector<std::string> sim_Noticed(); // what would break a real machine (Noticed.h)

// Waits until it is so; false after that many milliseconds of machine time.
bool sim_Wait(const std::function<bool()>& is_so, i64 milliseconds);
