#pragma once
// The simulated machines on which random tests and those of all programs run: "" is two_systems, simulator/machines/make
// tells of the others. Those that differ most from each other come first. few_guides and own_tracks are only in
// Guides_test.cpp: one more name here would give every random seed another machine.
#include "Types.h"

// clang-format off
inline constexpr const char* ALL_MACHINES[] = {
    "", "one_system", "solenoid_guides", "solenoid_comb", "three_systems", "popup_guides", "weaving_guides",
    "older_weaving", "gauge_5", "gauge_18", "few_traps",
    "four_cams", "ten_cams", "eight_cams", "eight_cams_2", "trap_selectors", "weaving_units"};
// clang-format on
inline constexpr i32 MOST_DIFFERENT = 11;
