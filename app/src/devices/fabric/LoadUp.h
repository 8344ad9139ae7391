#pragma once
// The load-up of the carriage: two devices, one toward each end of the needle bed, that work while they run over
// the fabric and keep clear of the yarn guides. A machine has outputs for them, or up to two motors.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "records/Fabric.h"

i32 init_Variables_LoadUp();
i32 update_Variables_LoadUp();
void update_LoadUp_Enable_Flag(); // after a motor was fitted, removed, switched on or off
i32 is_LoadUp_Disabled();
bool is_Left(const T_LoadUpMot& motor);   // the side that it works on, as the operator is told
bool is_Usable(const T_LoadUpMot& motor); // fitted and switched on, its component declared
i32 get_LoadUp_Foot();                    // needles that it takes beside a guide
i32 init_LoadUp_All();                    // 0, or a status whose alarm is on the screen

// ---- In a pass; calculation thread
void calc_LoadUp(i32 kind, T_CmdEntry** tail);
T_CmdEntry* disable_LoadUp(); // the row of commands that keeps it out of the way for the whole pass, or null
i16 bound_Pos_LoadUp_Mot(i16 position, i16 offset);
i32 manage_Alarm_LoadUp_Mot(T_CmdEntry* command); // bus reader: error of a motor

// ---- Hands at the motors while the carriage stands in a row
void note_LoadUp_Place(const T_LoadUpMot& motor); // main thread, before each of their commands
// Bus reader, before the carriage goes on: true while one goes back to where the row had it. Then `go_On` runs.
bool restore_LoadUp(T_CmdHandler go_On);
void forget_LoadUp_Places(); // a run begins

u16 hmi_Init_LoadUp_All();
u16 hmi_Test_Mot_LoadUp();
u16 ctrl_Conf_LoadUp(u8* restart);
u16 ctrl_Const_LoadUp();
