#pragma once
// Operating times for the life of the machine: Machine/Stat of "config.txt", and a copy in /home/user named
// after type and serial number, so that an older configuration cannot lower them. Seconds in `McState`,
// minutes in the files. Main thread.
#include "Types.h"

i32 update_Statistics_ConfigFile(); // also the counters of Sample, and the copy
void write_StatFile();
void read_StatFile();   // the larger value wins
void read_Statistics(); // Machine/Stat; part of init_Variables_Machine
