#pragma once
// The whole run of the process, from the command line to the exit status. Main thread.
#include "Types.h"

inline i32 ProgArg = 0; // 0 normal run, 1 configuration run ("-c")

// Status of the process for the supervisor, from `ExitStatus`: 1 reload, 2 reboot, 3 restart, 4 stop, else 0.
i32 get_ProcessStatus(i32 exit_status);
i32 run_Application(int argc, char** argv); // what `main` does and returns
