#pragma once
// From the old fabric to the start of the loaded program. Calculation thread between panels, else the main thread.
#include "Types.h"
#include "records/Package.h"
#include "records/YarnGuides.h"

struct T_AutoStart {
    i16 Positions[YG_MAX]; // where the guides stand after the passes written so far
    u8 Unmanaged[YG_MAX] = {};
    i32 Parity = 0;
};

// They write the passes that are needed, if any. False = refused: what was written is worth nothing, and the operator
// knows why, unless there is no needle range to speak of.
bool Autostart_Adapt_Normal_2_Normal(T_AutoStart* start);
bool Autostart_Adapt_Normal_2_COMB(T_AutoStart* start);
bool Autostart_Adapt_Normal_2_Yarning(T_AutoStart* start);
// adapt: with the guides of transitions between panels. no_press_off: the needles are free already.
bool Autostart_Adapt_MA_2_MA(T_AutoStart* start, u8 adapt);
bool Autostart_Adapt_MA_2_Normal(T_AutoStart* start, u8 adapt, u8 no_press_off);

bool refuse_AutoStart(i32 comment); // false
inline bool disp_not_enough_space() { return refuse_AutoStart(432); }
inline bool disp_racking_incompatible() { return refuse_AutoStart(435); }

// How often the guides of a program knit to and fro until their yarn is in. right, left: the way beside the program on
// that side counts.
i32 calc_nb_pass_Yarning(u8 right, u8 left);
