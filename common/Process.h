#pragma once
// Runs other programs, and ends this process. The shell that starts a program passes its arguments on as they are, so
// a file name may contain any character. Any thread may call these.
#include "Types.h"
#include <initializer_list>
#include <string>
#include <vector>

// Runs args[0] (searched on the PATH unless it holds a slash) and waits for it. The exit status 0..255;
// 127 when it cannot be started, 128 + n when signal n ended it. `directory`: its working directory, null = ours.
// `output`: receives its standard output, null = it shares ours. More than 16 MB of output count as a failure.
i32 run_Program(const std::vector<std::string>& args, const char* directory = nullptr,
                std::string* output = nullptr);

// The file name as an argument: "./-name" for "-name", which the program would take for an option.
std::string safe_Argument(const std::string& path);

// Ends the process at once, with the low byte of the code as exit status. No exit handlers run: other threads may
// still use the objects that these destroy.
[[noreturn]] void end_Process(i32 code);
