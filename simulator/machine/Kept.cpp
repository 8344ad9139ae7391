#include "Kept.h"
#include "Carriage.h"
#include "Fabric.h"
#include "Guides.h"
#include "Motors.h"
#include "Simulation.h"
#include "Traps.h"
#include "config/Vocabulary.h"
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

struct T_Kept {
    i32 known;
    double carriage, rack, guide[65];
    T_KeptFabric fabric;
    T_KeptTrap trap[64];
};
static T_Kept* kept;

void kept_Restore() {
    if (!sim_InRoom()) return;
    const int file = open("/var/run/machine.state", O_RDWR | O_CREAT | O_CLOEXEC, 0644);
    if (file < 0) return;
    if (ftruncate(file, sizeof(T_Kept)) == 0) {
        void* at = mmap(nullptr, sizeof(T_Kept), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
        if (at != MAP_FAILED) kept = static_cast<T_Kept*>(at);
    }
    close(file);
    if (!kept || !kept->known) return;
    const T_Kept was = *kept;
    carriage_Place(was.carriage);
    motor_Found(RACK_MOT, was.rack);
    for (const Guide& guide : guides_All())
        if (guide.motor)
            motor_Found(guide.motor, steps_of_X(guide, was.guide[guide.number]));
        else
            guide_Push(*guide_Find(guide.name), was.guide[guide.number]);
    fabric_Found(was.fabric);
    traps_Found(was.trap);
}

void kept_Note() {
    static i64 last = 0;
    if (!kept || sim_Now() - last < 5 * MS) return;
    last = sim_Now();
    kept->carriage = carriage_X();
    kept->rack = motor_Steps(RACK_MOT);
    for (const Guide& guide : guides_All()) kept->guide[guide.number] = guide_X(guide);
    fabric_Note(kept->fabric);
    traps_Note(kept->trap);
    kept->known = 1;
}
