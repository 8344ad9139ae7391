/*
 * Maps one record onto a file in shared memory, so a plain write through kept() is already saved;
 * kept_Note copies in the places that other parts own, and kept_Restore hands them back at the
 * next start.
 */
#include "Kept.h"
#include "Carriage.h"
#include "Guides.h"
#include "Motors.h"
#include "Simulation.h"
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

static T_Kept* found() {
    static T_Kept none;
    const int file = sim_InRoom() ? open("/var/run/machine.state", O_RDWR | O_CREAT | O_CLOEXEC, 0644) : -1;
    struct stat info {};
    if (file < 0 || fstat(file, &info) != 0) return &none;
    // Cutting to nothing first makes the next ftruncate fill the file with zeros, so `known` reads
    // false and no old layout is taken over.
    if (info.st_size != sizeof(T_Kept)) (void)!ftruncate(file, 0); // of an older simulator
    void* at = ftruncate(file, sizeof(T_Kept)) == 0
                   ? mmap(nullptr, sizeof(T_Kept), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                   : MAP_FAILED;
    // The mapping stays valid without the descriptor.
    close(file);
    return at == MAP_FAILED ? &none : static_cast<T_Kept*>(at);
}
T_Kept& kept() {
    static T_Kept& all = *found();
    return all;
}

void kept_Restore() {
    if (kept().known) {
        carriage_Found(kept().carriage);
        for (u16 id = 0; id < NB_COMPONENT_NAMES; ++id)
            if (motor_HasPlace(id)) motor_Found(id, kept().motor[id]);
        // Guides with a motor got their place from the loop above.
        for (const Guide& guide : guides_All())
            if (!guide.motor) guide_Push(*guide_Find(guide.name), kept().guide[guide.number]);
    }
}

void kept_Note() {
    static i64 last = 0;
    // At most one copy per 20 ms of machine time.
    if (sim_Now() - last < 20 * MS) return;
    last = sim_Now();
    kept().known = true;
    kept().carriage = carriage_X();
    for (const u16 id : motors_Used())
        if (motor_HasPlace(id)) kept().motor[id] = motor_Steps(id);
    for (const Guide& guide : guides_All())
        if (!guide.motor) kept().guide[guide.number] = guide_X(guide);
}
