#pragma once
// Counters, times and placement of the loaded program, kept across restarts in section Sample of "config.txt". Main
// thread.
#include "Types.h"
#include "config/Settings.h"
#include "records/Knitting.h"
#include "records/Sample.h"
#include "records/Work.h"

void reset_Counters(); // sets pieces and times of the work to their defaults

// The section also has the program's name (screens/production/LastWork.cpp). Both tables are written with the
// statistics (config/Statistics.h).
inline const T_Setting SAMPLE_COUNTERS[] = {
    {"Pieces_Done", &Work.Pieces_Done, 0},
    {"Pieces_ToDo", &Work.Pieces_ToDo, 0},
    {"Time", SET_DWORD, &Work.Time, 0},
    {"Minimum", SET_DWORD, &Work.Minimum, INT32_MAX}, // none yet
    {"Time_Last", SET_DWORD, &Work.Time_Last, INT32_MAX},
    {"Time_Last_UnStop", SET_DWORD, &Work.Time_Last_UnStop, INT32_MAX},
};
inline const T_Setting SAMPLE_SETTINGS[] = {
    {"Centered", SET_BOOL, &Sample.Centered, 1, SET_DIRECT},
    {"Offset", &Sample.Offset, 0, SET_DIRECT},
    {"Offset_Center", &Sample.Offset_Center, 0, SET_DIRECT},
    {"Offset_Stitch_Global", &Stitch.Offset_Stitch_Global, 0, SET_DIRECT},
    {"Cut_Start_1", &Sample.Cut_Start_1, 0, SET_DIRECT},
    {"Cut_Length_1", &Sample.Cut_Length_1, 0, SET_DIRECT},
    {"Cut_Start_2", &Sample.Cut_Start_2, 0, SET_DIRECT},
    {"Cut_Length_2", &Sample.Cut_Length_2, 0, SET_DIRECT},
};
