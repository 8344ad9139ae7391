#pragma once
// Operating times over the life of the machine: Machine/Stat of "config.txt", and a statistics file in /home/user
// named after type and serial number, so that restoring an older configuration cannot lower them. Seconds in
// `McState`, minutes in the files. Main thread.
#include "Types.h"

i32 update_Statistics_ConfigFile(); // writes Machine/Stat, the section Sample and the statistics file
void write_StatFile();
void read_StatFile();   // raises the counters to the file's values where those are larger
void read_Statistics(); // reads Machine/Stat; part of init_Variables_Machine
