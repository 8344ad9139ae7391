#pragma once
// Devices whose sensors see something move: comb (Fabric.h), trap units, yarn guides at the ends of the bed. While one
// of them moves, its sensors are looked at every few milliseconds. A new sensor is a rule in devices_Build;
// if it sees a motor of another kind, `is_Seen` in Motors.cpp must name that too.
#include "Guides.h"
#include "Machine.h"

void devices_Build();
void devices_Look(); // call when such a device begins to move, or an input to be watched

void feeders_Row(const Guide& guide, const Sim_Feed& feed); // its feeders deliver the yarn of a row
void feeder_Delivers(i32 feeder, i32 percent);              // of what is needed; feeder 1 to 12
