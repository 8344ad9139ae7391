#pragma once
// Sinkers hold the fabric down between the needles. Each bed of a system has one, with an output for each direction of
// the carriage and perhaps a control input. `code`: movement, 0 none, 1 front, 2 back, 3 both; `direction`: 0 (to the
// left) or 0x80; `system` from 0 unless said otherwise.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "records/Knitting.h"

i32 init_Variables_Sinker();
i32 update_Variables_Sinker();
u8 is_Sinker_with();                  // fitted
u8 is_Sinker_Sec_With();              // in use, and their control inputs are watched
void activate_sinker(u8 value);       // fitted and in use, or not
void activate_sinker_sec(u8 value);   // control inputs
u8 is_Sinker_StateOFF();              // all are off, or none is fitted
u8 is_Machine_uses_sinker_with_EV1(); // each has a single output, for both directions
// Point behind the last needle where the sinkers of weaving machines switch off: 0, 1, or 2 as on other machines.
void set_Sinker_optimization(u32 point);
u32 get_Sinker_optimization();

// 1 = the control input contradicts the state of its sinker.
u8 is_ID_St_Sinker_With_Diff_State(u16 component, u8 level);
// Answer handlers: record the new state of the sinker that the command names. Bus reader.
i32 manage_Sinker_Ctrl_OFF(T_CmdEntry* command);
i32 manage_Sinker_Ctrl_RL(T_CmdEntry* command);
i32 manage_Sinker_Ctrl_LR(T_CmdEntry* command);
i32 manage_Sinker_Ctrl_UNKWN(T_CmdEntry* command);
i32 disp_Alarm_Sinker(u16 component); // component: the control input

// Passes
void calc_Intro_With_Sinker(); // widens a pass with sinkers in which guides come from their traps
void cmd_Sinker_mvt(T_CmdEntry** tail, i32 system);
struct T_Sinker_Out { // outputs of one system and the states that they give: front bed, back bed
    u8 RL[2] = {}, LR[2] = {};
    u32 State[2] = {};
};
T_Sinker_Out fill_Sinker_Out(i32 code, u8 direction);
u8 update_Pass_Bounds(i16 position); // widens the pass being calculated; 0 = refused
u8 is_Sinker_used(i32 buffer);       // a system of the pass works with sinkers
u8 is_System_with_Sel(const T_CmdSystem* systems, i32 system); // the system selects needles
i32 cmd_InsSecurity_Run_Sinker(i32 buffer, T_Chain& chain);    // arms the watch of the control inputs
void restore_Sinkers(); // those switched by hand, as restore_Output (comm/Delivery.h)

// At once; 0, or a failure
i32 set_Sinker_Out_General(i32 system_1, i32 code, u8 direction); // system from 1
i32 set_Sinker_Out_All_General(i32 code, u8 direction);
i32 init_Sinker_Out_All(); // moves all on and off, and checks their inputs
i32 init_Sinker_OFF_All(); // switches all off
u8 Sinker_Check();         // 1 = the loaded program fits

u16 hmi_Init_Sinker_All();
u16 hmi_Control_Sinker();
