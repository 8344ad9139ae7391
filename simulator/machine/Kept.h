#pragma once
// What stays as it is while the machine has no current: ROOM/var/run/machine.state. The next start finds it there, and
// boards that count from 0 again. Comb, traps and needles live in it; what moves is written down as it goes.
#include "Needles.h"
#include "config/Vocabulary.h"

struct T_KeptTrap {
    i32 yarn;   // of that guide; 0 it is empty
    bool open;  // by its unit
    bool loose; // its guide has knitted since
};
struct T_Kept {
    bool known;                                            // else the machine is new
    double carriage, motor[NB_COMPONENT_NAMES], guide[65]; // mm, steps, mm
    struct {
        double height;
        bool fabric, closed; // it has taken the fabric; the rollers press on it
    } comb;
    T_KeptTrap trap[64];
    Needles needles;
};
T_Kept& kept();
void kept_Restore(); // after everything is built
void kept_Note();
