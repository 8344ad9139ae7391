#pragma once
// The application's own version: shown, logged, and compared with what a knitting program requires.
#include "Types.h"

constexpr i32 APPL_VERSION_MAJOR = 1, APPL_VERSION_MINOR = 0, APPL_VERSION_SUB = 0;
