#pragma once
// Passes of the automatic start, which lead from the old fabric to the loaded program. Calculation thread between
// panels, else the main thread.
#include "Types.h"
#include "hmi/TextNames.h"
#include "records/Package.h"
#include "records/YarnGuides.h"

struct T_AutoStart {
    i16 Positions[YG_MAX];     // where the guides stand after the passes written so far
    u8 Unmanaged[YG_MAX] = {}; // guides that the operator must move himself
    i32 Parity = 0;            // of the next interlock course
    i32 Refused = 0;           // comment that says why there is no start; 0 = the operator was told already
};

// Write the passes that are needed, if any. Normal: one article; MA: two articles. False = refused: the passes written
// so far are useless.
bool Autostart_Adapt_Normal_2_Normal(T_AutoStart* start);
bool Autostart_Adapt_Normal_2_COMB(T_AutoStart* start);
bool Autostart_Adapt_Normal_2_Yarning(T_AutoStart* start);
// adapt: with the guides of transitions between panels. no_press_off: the needles are free already.
bool Autostart_Adapt_MA_2_MA(T_AutoStart* start, u8 adapt);
bool Autostart_Adapt_MA_2_Normal(T_AutoStart* start, u8 adapt, u8 no_press_off);

bool refuse(T_AutoStart* start, i32 comment); // notes why; always false
bool refuse_AutoStart(i32 comment);           // tells the operator why; always false

// How many times the program's guides must knit there and back until their yarns hold (PressOn.YG_Yarning_Length).
// right, left: 1 = the way beside the program on that side counts too.
i32 calc_nb_pass_Yarning(u8 right, u8 left);
