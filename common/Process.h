#pragma once
// Starts outside programs with an argument list: no shell takes part, so a file name may hold anything. And
// the end of our own process. Any thread may call these.
#include "Types.h"
#include <initializer_list>
#include <string>
#include <vector>

// Runs args[0] (searched on the PATH unless it holds a slash) and waits for it. The exit status 0..255;
// 127 when it cannot be started, 128 + n when signal n ended it. `directory`: where it runs, null = here.
// `output`: receives what it prints on its standard output; 16 MB end it, as a failure. Null = it prints where we do.
i32 run_Program(const std::vector<std::string>& args, const char* directory = nullptr,
                std::string* output = nullptr);

// A file name that begins with a dash would be read as an option: gives "./-name" for it.
std::string safe_Argument(const std::string& path);

// Ends at once with the low byte of the code. No exit handlers run: other threads still use what they would
// take away.
[[noreturn]] void end_Process(i32 code);
