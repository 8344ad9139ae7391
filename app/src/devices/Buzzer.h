#pragma once
// The buzzer of the signal lamp: sounds for a time, then pauses and repeats when the settings say so.
#include "Types.h"
#include "records/Knitting.h"

i32 init_Variables_Buzzer();
i32 update_Variables_Buzzer(); // -1 = a component was added, the application must start again
// In a run, from any thread. Only the first fault after a start of the carriage (Buzzer.Armed) lets the buzzer sound.
void set_Buzzer_On();
void set_Buzzer_Off();
void set_Buzzer_On_Static(); // by an immediate exchange, outside runs
void set_Buzzer_Off_Static();
u16 ctrl_Conf_Buzzer(u8* restart);
