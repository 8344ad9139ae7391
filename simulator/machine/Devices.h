#pragma once
// Devices whose sensors see something move: comb, trap units, yarn guides at the ends of the bed. While one
// of them moves, its sensors are looked at every few milliseconds.
void devices_Build();
void devices_Look(); // something that a sensor sees begins to move
void devices_Pass(); // the carriage has turned
