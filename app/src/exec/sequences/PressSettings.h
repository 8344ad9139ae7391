#pragma once
// What the operator sets for press-on, press-on with comb and press-off: read from "config.txt" at the start,
// edited on their pages and on the screen before the run. Main thread.
#include "Types.h"

i32 init_Variables_PressOn();
i32 init_Variables_PressOnWithComb(); // only with a comb; no function writes this section back
i32 init_Variables_PressOff();
i32 update_Variables_PressOn();
i32 update_Variables_PressOff();

u16 hmi_Const_PressOn();
u16 hmi_Const_PressOff();
u16 hmi_Const_Autostart();
i32 get_PressOn_YG_List(i32 run_mode); // asks for the guides; number of changes, not written back

// The setters give 1 when the value changed; nothing is written back.
u8 PressOn_SampleBased();
void change_PressOn_SampleBased();
u8 set_PressOn_SampleBased(u8 value);
u8 set_PressOn_FirstNeedle(i32 needle);
u8 set_PressOn_LastNeedle(i32 needle);
u8 PressOnWithComb_SampleBased();
u8 PressOff_SampleBased();
u8 PressOff_SampleBased_Mode();
void change_PressOff_SampleBased(); // 0, 1, 2, 0
u8 set_PressOff_SampleBased(u8 mode);
u8 set_PressOff_FirstNeedle(i32 needle);
u8 set_PressOff_LastNeedle(i32 needle);
