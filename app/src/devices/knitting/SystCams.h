#pragma once
// Stitch cams: they push the needles as the carriage passes, and so decide whether the selected needles knit or hand
// their loops over to the other bed. Each is moved out (1) and in (0) by an output, and may have a control input. Models
// differ in number and use of the cams: cmd_SystCams is bound to the function for this model. `system` from 0.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "records/Knitting.h"

constexpr i32 TIME_TO_MOVE = 250; // ms that a cam or sinker may take until its input follows

i32 init_Variables_SystCams();
i32 update_Variables_SystCams();  // -1 = a component was rewritten, the application must start again
u32 kind_TransfCam();             // SystCams.Kind
u32 set_TransfCam_Kind(u32 kind); // 1 = changed, 0 = it is the old one or this machine can't have it

// Passes: append the cams of one system behind the tail.
void cmd_SystCams_Simple(T_CmdEntry** tail, i32 system);
void cmd_SystCams_Quilmocc(T_CmdEntry** tail, i32 system);
void cmd_SystCams_MultiFn(T_CmdEntry** tail, i32 system);
void cmd_SystCams_NewVelkor_2(T_CmdEntry** tail, i32 system);
void cmd_SystCams_NewVelkor_2P(T_CmdEntry** tail, i32 system);
void cmd_SystCams_Velkor(T_CmdEntry** tail, i32 system);
inline void (*cmd_SystCams)(T_CmdEntry** tail, i32 system) = cmd_SystCams_Simple;

// Function test: move the cams of a system's front bed at once, as a pass with this cam code would; -1 = to rest. 0, or
// the status of the cam that failed.
i32 cmd_SystCams_Velkor_static(u8 direction, i32 system, i32 code);
i32 cmd_SystCams_NewVelkor_2P_static(u8 direction, i32 system, i32 code);

// All cams at once; 0, -1 a cam failed, ANS_ERR_TIMEOUT no answer
i32 init_SystCams_All();
i32 cmd_SystCams_All(u8 state);

// During a run the boards watch the control inputs: a cam that leaves its position stops the machine.
void cmd_InsSecurity_Run_SystCams(i32 buffer, T_Chain& chain);
u8 is_ID_St_SystCams_With_Diff_State(u16 component,
                                     u8 level); // 1 = the input contradicts the state of its cam
// Those switched by hand, as restore_Output (comm/Delivery.h)
void restore_SystCams();

// Answer handlers: record the state of the cam that the command names. Bus reader.
i32 manage_SystCams_Ctrl_Disable(T_CmdEntry* command);
i32 manage_SystCams_Ctrl_Out(T_CmdEntry* command);
i32 manage_SystCams_Ctrl_In(T_CmdEntry* command);
i32 manage_SystCams_Cmd_Out(T_CmdEntry* command);
i32 manage_SystCams_Cmd_In(T_CmdEntry* command);

// Screens
u16 hmi_Init_SystCams_All();
u16 hmi_Control_SystCams_General();
u16 hmi_Control_SystCams_OBX();
u16 hmi_Control_SystCams_GUI();               // function test
void hmi_Set_SystCams_Error(i32 component);   // marks the cam on the grid screen
void hmi_Reset_SystCams_Error(i32 component); // -1 = all
