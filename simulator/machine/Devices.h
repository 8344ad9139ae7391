#pragma once
// Devices whose sensors see something move: comb (Fabric.h), trap units, yarn guides at the ends of the bed. While one
// of them moves, its sensors are looked at every few milliseconds. A new sensor is a rule in devices_Build;
// if it sees a motor of another kind, `is_Seen` in Motors.cpp must name that too.
#include "Guides.h"
#include "Machine.h"

void devices_Build();
void devices_Look(); // something that a sensor sees begins to move, or somebody begins to watch

void feeders_Row(const Guide& guide, const Sim_Feed& feed); // the guide's feeders give the yarn for it
void feeder_Delivers(i32 feeder, i32 percent);              // of what is needed; 1 to 12
