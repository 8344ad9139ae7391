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
};

// Write the passes that are needed, if any. Normal: one article; MA: two articles. False = refused: the passes written
// so far are useless, and the operator has seen why (but not when the needle ranges are invalid).
bool Autostart_Adapt_Normal_2_Normal(T_AutoStart* start);
bool Autostart_Adapt_Normal_2_COMB(T_AutoStart* start);
bool Autostart_Adapt_Normal_2_Yarning(T_AutoStart* start);
// adapt: with the guides of transitions between panels. no_press_off: the needles are free already.
bool Autostart_Adapt_MA_2_MA(T_AutoStart* start, u8 adapt);
bool Autostart_Adapt_MA_2_Normal(T_AutoStart* start, u8 adapt, u8 no_press_off);

bool refuse_AutoStart(i32 comment); // shows the comment; always false
inline bool disp_not_enough_space() { return refuse_AutoStart(TXT_NO_ROOM_FOR_GUIDES); }
inline bool disp_racking_incompatible() { return refuse_AutoStart(TXT_NO_START_FROM_RACKING); }

// How many times the program's guides must knit there and back until their yarns hold (PressOn.YG_Yarning_Length).
// right, left: 1 = the way beside the program on that side counts too.
i32 calc_nb_pass_Yarning(u8 right, u8 left);
