#pragma once
// What every device module does alike. A device's own file holds what is particular to it; see Relay_Z for
// the smallest one and ARCHITECTURE.md for how a device is added.
//
// Families of functions, X the device, and the thread that calls them:
//
//   init_Variables_X     main         start: defaults, then "config.txt" (config/Settings.h), tables
//   update_Variables_X   main         writes the settings back; -1 = the application must start again
//   init_X_All           main         brings the hardware to a known state; 0 on success
//   calc_X, cmd_X        calculation  appends the device's commands to the pass
//   manage_X...          bus reader   answers and events
//   ctrl_Const_X, ctrl_Conf_X, hmi_Control_X, hmi_Test_Mot_X
//                        main         screens: the key that ended them
#include "Atomic.h"
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include "comm/Messages.h"
#include "comm/PassCommands.h"
#include <functional>
#include <initializer_list>

// The component that a command names.
u16 component_of(const T_CmdEntry* command);

// Bus reader: a device failed in a pass. Carriage and air stop, the lamp blinks, the buzzer sounds.
void stop_for_Fault();
i32 manage_Alarm_Motor(T_CmdEntry* command); // error of a motor: the same, and the alarm names it

// Switches an output at once while a run works or the reader is idle. false = no commands can be built just
// now (an immediate exchange is under way): try again later. `done`: handler of the answer, null asks for
// none.
bool send_Out_Now(u16 component, u8 state, T_CmdHandler done = nullptr);

// The operator switches an output, whatever the machine is doing. 1 when a command was sent or scheduled.
// While the carriage runs one of the two actions does it on the bus reader.
i32 manage_Control_Out(u16 component, u8 state, Atomic<u8>& recorded, T_DelaySlot& slot, T_DelayedFn on,
                       T_DelayedFn off);
// Body of those actions.
i32 delayed_Out(u16 component, u8 state, T_DelaySlot& slot, T_DelayedFn again, T_CmdHandler done);

// Gives a component that "config.txt" lacks an entry, before that of `anchor`. True when there was none: the
// boards learn it at the next start.
bool declare_Component(u16 component, u16 anchor, const char* board, const char* group, i32 number,
                       u8 invert);

// Parameters that all motors of a device share, kept with each motor's component. The boards need those marked.
struct T_MotorParam {
    u32 Param;
    u16* Field;
    u16 Default;
    bool On_Board;
};
using T_MotorParams = std::initializer_list<T_MotorParam>;
// A motor adds what those before it had not; what none has stays 0, for default_MotorParams.
void read_MotorParams(const T_MotorParams& params, u16 motor);
void default_MotorParams(const T_MotorParams& params);
void write_MotorParams(const T_MotorParams& params, u16 motor);

// Shows what a negative status of a component's board means, and hands it on.
i32 show_Status(i32 status, u16 component);
i32 show_Failure(i32 status, u64 boards);      // the same, of an exchange with several
i32 confirm_Status(i32 status, u16 component); // and the operator confirms it
// The same after a device was driven by hand (comm/Component_General.h). Nothing more is shown in a run, which raises an
// alarm itself, or for a silent board, which was shown already.
i32 confirm_Refusal(i32 status, u16 component);
// The level of an input, or a negative status that has been shown.
i32 get_In_Checked(u16 component);
i32 get_In_Analog_Checked(u16 component);
// Immediate output; a board that does not answer is shown.
i32 set_Out_Checked(u16 component, u8 state);
// The torque of a comb or take-down motor after its work by hand: should the command get lost, it would pull on. It is
// sent once more then, and the operator is told when that is not answered either.
void end_Pull(u16 motor, i32 torque = 0);

// A stepper motor's new offset: kept with its component, told to its board, and carried out unless a run is on: home,
// then to `rest`. 0, or the status of what failed.
i32 change_Motor_Offset(u16 motor, i16 offset, i16 rest, u16 velocity, u8 ramp);
void confirm_Lost_Steps(i16 steps); // shown after a homing by hand

// An entry of the initialisation menu, or of another one: prompt, title, what it does, confirmation when that
// fails. Returns KEY_ESC.
u16 hmi_Init_Device(i32 menu_text, i32 (*init)(), u32 menu = 29);
