#pragma once
// The machine's state that outlives a power cut, mapped from the file ROOM/var/run/machine.state. Comb, traps and
// needles use it directly; the places of carriage, motors and guides are copied to it all the time. After a power cut
// the boards count from 0 again.
#include "Needles.h"
#include "config/Vocabulary.h"

struct T_KeptTrap {
    i32 yarn;   // number of the guide whose yarn it holds, 0 none
    bool open;  // opened by its trap unit
    bool loose; // the guide has knitted since, and its yarn is loose
};
struct T_Kept {
    bool known;                                            // false: a new machine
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
