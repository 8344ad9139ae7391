#pragma once
// Identity of the machine: reads section Machine of "config.txt" into `Mc`, `FileManage` and the statistics of
// `McState`. Main thread. Runs before all other settings readers, which need the model.
#include "Types.h"
#include "records/Machine.h"

constexpr u16 DEZ_MC_TYPE_HUX = MODEL_HUX;

i32 init_Variables_Machine();
i32 init_Variables_FileManage();
i32 update_Variables_Machine(); // operator, year, serial number, file preferences

u32 is_Weaving_Machine();       // 1 or 0, by `Mc.DEZ_Type`
u32 is_Mc_with_Came_Simple();   // simple transfer cams
void set_Battery_With(u8 With); // a back-up battery is fitted
u8 get_Battery_With();
