#pragma once
// Yarn feeders: six on a board, up to two boards. Each feeds the yarn of one guide with a tension, of which its board
// keeps three (the slots standby, work and back), and measures the length.
//
//   YarnFeeder.cpp          settings; which feeder serves which guide
//   YarnFeeder_Cmd.cpp      what the boards understand (message type 8)
//   YarnFeeder_Pass.cpp     start of a run, tensions and modes of every pass
//   YarnFeeder_Length.cpp   the length a pass has taken corrects the stitch
//   YarnFeeder_Screens.cpp  pages
//
// Feeder f, 1 to 12, is component YARN_FEEDER_1 + f - 1. Tensions may be parameter references (program/MDP.h).
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/YarnDevices.h"
#include <string>

constexpr i32 YF_STANDBY = 0, YF_WORK = 1, YF_BACK = 2; // slots; also the mode that uses the slot
constexpr i32 YF_MODE_NONE = 4;                         // nothing sent yet; in a setting: no change
// YF.LFA when the next reading can't be compared with the length that the program expects: it only sets the reference.
constexpr i32 NO_REFERENCE = -1;

// ---- Settings and coupling; main thread
i32 init_Variables_YarnFeeders();
i32 update_Variables_YarnFeeders();
i32 ctrl_Conf_Board_YarnFedeer(u8* changed);         // declares boards and components; 1 there, -1 inserted
i32 get_YF_from_Str(const char* text, i32* feeders); // "3 4": how many, at most 12
std::string feeder_Label(i32 feeder);                // place and board: "1-A"
u8 is_YF_CALIBRATED();                               // calibrated at every start of a run
u8 LFA_allowed();                                    // feeders and boards can measure the yarn length (LFA)
inline void init_YF_Evol(i32 feeder) {               // ends the tension ramp of a feeder
    if (feeder >= 0 && feeder <= 12) YF[feeder].Evol = {};
}

// ---- Messages. Builders as in comm/Messages.h
T_CmdEntry* cmd_YF_Set_Tension(i32 buffer, u8 function, i32 feeder, u16 position, i32 slot, i32 tension);
T_CmdEntry* cmd_YF_Set_Mode(i32 buffer, u8 function, i32 feeder, u16 position, i32 mode);
T_CmdEntry* cmd_YF_Reset_LFA(i32 buffer, u8 function, i32 feeder, u16 position);
T_CmdEntry* cmd_YF_Read_LFA(i32 buffer, i32 feeder, u16 position);
T_CmdEntry* cmd_YF_Calibrate(i32 buffer, u8 function, u16 component);
// While the machine stands, waiting for the board: 0, ANS_ERR_TIMEOUT or an error code, negated.
i32 cmd_YF_Set_Conf_Static(u16 component, i32 nb);
i32 cmd_YF_Calibrate_Static(u16 component, u64 slaves);
// Whatever the machine is doing; answer: during a run, too, the board is asked for one.
i32 set_Conf_YF_General(u8 answer); // both boards: how many feeders of which type
i32 set_YF_Calibrate_General(u16 component, u8 answer);
i32 set_YF_Mode_General(i32 feeder, i32 mode, u8 answer);
i32 set_YF_Tension_General(i32 feeder, i32 slot, i32 tension, u8 answer);
i32 reset_YF_LFA_General(i32 feeder); // these two show and confirm a silent board
i32 read_YF_LFA_General(i32 feeder, i32* value);
// All feeders: the first failure, after all boards were tried. What a feeder did not take is not recorded.
i32 set_YF_Tension_All_General(i32 slot, i32 tension, u8 answer);
i32 set_YF_Mode_All_General(i32 mode, u8 answer);
void set_YF_Tension_State(i32 feeder, i32 slot, i32 tension, i32 offset); // recorded as sent

// ---- Runs
i32 OffsetTension_YF(i32 feeder, i32 tension); // what the feeder's settings add to a tension
i32 init_YarnFeeder(i32 slot, u8 answer);      // all to one slot and its mode; the first failure
i32 init_YarnFeeder_4_Knitting();              // at the start of every program; calculation thread
// A saved panel goes on: its first pass gives the feeders what the program had set before the power failure.
void go_On_YarnFeeders(const T_YF_Run (&saved)[13]);
i32 calc_YarnFeeder(T_CmdEntry** tail); // the pass; calculation thread
// Builds the command that sets the feeder's tension for a guide's way to (0) or from (1) its trap, and stores it in
// `link`. 0 = the guide has no feeder.
u8 set_YarnFeeder_tension(T_CmdEntry** link, i32 guide, u8 from_trap);

// ---- Yarn length
void set_YF_LFA_Value(i32 feeder, i32 value);  // the new reference; a negative one stops the carriage
i32 manage_YF_LFA_NewRef(T_CmdEntry* command); // answers; bus reader
i32 manage_YF_LFA_Stitch_NewRef(T_CmdEntry* command);
i32 calc_DStitch_from_DLFA(i32 deviation, i32 expected); // correction of the stitch motor, in its steps

u16 hmi_Init_YarnFeeder_All();
u16 hmi_Test_LFA();
u16 hmi_Calibrate_YarnFeeder();
u16 ctrl_Const_YarnFeeder_Coupling();
u16 ctrl_Const_YarnFeeder_Tension();
u16 ctrl_Const_YarnFeeder_Offset();
