#pragma once
// Yarn traps stand in a row beside each end of the needle bed. A guide that doesn't knit waits at its trap, which holds
// its yarn or cuts it. Yarn pickers, one at each end, are arms that suck the yarn ends away.
#include "Types.h"
#include "comm/Messages.h"
#include "records/CmdStruct.h"
#include "records/YarnDevices.h"

i32 init_Variables_YarnTrap();
void exit_Variables_YarnTrap();
inline u8 machine_has_traps() {
    return (YarnTrap.With_OnBed || YarnTrap.With_UnderBed) && (YarnTrap.Nb_R >= 1 || YarnTrap.Nb_L >= 1);
}
i32 init_YarnTraps_All(); // clears requests and states; 1 when no trap had a request
// Number of traps that are not ready, on the side to which passes of that direction (0, 0x80) run. While there are any,
// the picker must not go home: their yarns lie in its way.
i32 nb_StateYarnTrap_NotReady_4_YarnPickInit(u8 direction);

// ---- Motorised trap units (TrapUnits.h), one at each end
u8 is_YT_Mot_R(); // the right one is fitted
u8 is_YT_Mot_L();
u8 is_YT_Mot_R_Init(); // the right one is homed, or isn't fitted
u8 is_YT_Mot_L_Init();
u8 is_YT_Mot_Init();    // both
i32 init_YT_MOT();      // homes them; 0, or a mask: 1 the right one failed, 2 the left one
i32 align_YT_MOT();     // moves all traps to hold; result as above
void reset_YT_action(); // after the traps of a pass: later moves don't belong to it any more

u16 hmi_Init_YT_MOT();
u16 hmi_Control_YarnTrap_Mot();
u16 hmi_Test_Mot_YarnTrap();
u16 ctrl_Conf_YarnTraps(u8* restart);
u16 ctrl_Const_YarnTraps();

// ---- Pickers
i32 init_Variables_YarnPick();
i32 init_YarnPick_All();        // 0, or a status whose alarm is on the screen
void calc_CarPos_ForYarnPick(); // sets the ends of the pass so that the pickers can take the yarns
// Build commands for the pass being calculated; an error of the motor stops the carriage.
T_CmdEntry* move_YarnPick(u16 motor, i16 target, i32 position = POS_NOW);
T_CmdEntry* home_YarnPick(u16 motor, i32 position = POS_NOW);
i32 manage_YarnPick_On(T_CmdEntry* command); // bus reader: a vacuum is on, off
i32 manage_YarnPick_Off(T_CmdEntry* command);
u16 hmi_Init_YarnPick_All();
u16 hmi_Test_Mot_YarnPick();
