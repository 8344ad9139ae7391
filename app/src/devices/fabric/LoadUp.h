#pragma once
// The load-up of the carriage: two devices, one towards each end of the needle bed. Each has a foot that is lowered
// over the fabric, and raised where it would meet a yarn guide. They are driven by outputs or by motors.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "records/Fabric.h"

constexpr i32 LOAD_UP_FOOT = 8; // mm that a foot takes on each side of its middle

i32 init_Variables_LoadUp();
i32 update_Variables_LoadUp();
void update_LoadUp_Enable_Flag();         // after a motor was fitted, removed, switched on or off
i32 is_LoadUp_Disabled();                 // 1 = switched off, or one of its motors is
bool is_Left(const T_LoadUpMot& motor);   // the operator knows it as the left one
bool is_Usable(const T_LoadUpMot& motor); // fitted and switched on, its component declared
i32 get_LoadUp_Foot();                    // needles that the load-up's foot needs free beside a guide
i32 init_LoadUp_All();                    // 0, or a status whose alarm is on the screen
// Raises feet that a stopped run or a test has left down, also those of motors that are switched off: the carriage would
// run them into the yarn guides. Result as above. Main thread, before the carriage moves outside runs.
i32 raise_Feet();

// ---- In a pass; calculation thread
void calc_LoadUp(i32 kind, T_CmdEntry** tail); // kind: of the program step (STEP_..., program/Image.h)
T_CmdEntry* disable_LoadUp(); // chain of commands that keeps the load-up raised in the whole pass, or null
i16 bound_Pos_LoadUp_Mot(i16 position, i16 offset); // position within the motor's bounds
i32 manage_Alarm_LoadUp_Mot(T_CmdEntry* command);   // bus reader: error of a motor

// ---- Before the carriage goes on in a row. Motors that were moved by hand go back to where the row needs them. After a
// power cut the motors go up, because a foot that stayed down may stand in the way of a guide; it comes down again at
// the next place that the row has for it. The foot of a motor that is switched off may also be lifted by hand.
void note_LoadUp_Place(const T_LoadUpMot& motor); // main thread, before each command by hand
void raise_LoadUp();                              // bus reader: the power is back after a cut
// Bus reader. True: a motor is on its way, and `go_On` is called when it is there. A motor that doesn't answer raises an
// alarm.
bool restore_LoadUp(T_CmdHandler go_On);
void forget_LoadUp_Places(); // a run begins

u16 hmi_Init_LoadUp_All();
u16 hmi_Test_Mot_LoadUp();
u16 ctrl_Conf_LoadUp(u8* restart);
u16 ctrl_Const_LoadUp();
