#pragma once
// Functions that all device modules share. Clean is a small device; ARCHITECTURE.md says how one is added.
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
#include "hmi/TextNames.h"
#include <functional>
#include <initializer_list>

// The component that a command names.
u16 component_of(const T_CmdEntry* command);

// Bus reader: a device failed in a pass. Stops carriage and air, lets the lamp blink and the buzzer sound.
void stop_for_Fault();
i32 manage_Alarm_Motor(T_CmdEntry* command); // a motor failed: stops, and names it in the alarm

// Switches an output at once, during a run too. False = not sent, because an immediate exchange is under way: try
// again later. `done` handles the answer; null = no answer is asked for.
bool send_Out_Now(u16 component, u8 state, T_CmdHandler done = nullptr);

// The operator switches an output, whatever the machine is doing. 1 when a command was sent or scheduled.
// While the carriage runs one of the two actions does it on the bus reader.
i32 manage_Control_Out(u16 component, u8 state, Atomic<u8>& recorded, T_DelaySlot& slot, T_DelayedFn on,
                       T_DelayedFn off);
// What `on` and `off` of manage_Control_Out call: switches the output, or tries `again` in 10 ms.
i32 delayed_Out(u16 component, u8 state, T_DelaySlot& slot, T_DelayedFn again, T_CmdHandler done);

// Adds a component to "config.txt", before the entry of `anchor`, when it is missing there. True when it was added:
// the application must start again, because the boards get their configuration at the start.
bool declare_Component(u16 component, u16 anchor, const char* board, const char* group, i32 number,
                       u8 invert);

// A parameter that all motors of a device share. "config.txt" keeps it with each motor's component.
struct T_MotorParam {
    u32 Param;
    Atomic<u16>* Field;
    u16 Default;
    bool On_Board; // the motor's board needs it too
};
using T_MotorParams = std::initializer_list<T_MotorParam>;
// Start with all fields 0 and call read_MotorParams for each motor: the first one that has a parameter sets it. Then
// default_MotorParams sets what is still 0.
void read_MotorParams(const T_MotorParams& params, u16 motor);
void default_MotorParams(const T_MotorParams& params);
void write_MotorParams(const T_MotorParams& params, u16 motor);

// These show the alarm for a negative status, and return the status.
i32 show_Status(i32 status, u16 component);
i32 show_Failure(i32 status, u64 boards);      // after an exchange with several boards
i32 confirm_Status(i32 status, u16 component); // waits until the operator has confirmed the alarm
// After a device was driven by hand (comm/Component_General.h). Shows nothing during a run, which raises its own alarm,
// nor for a board that didn't answer, whose alarm was shown already.
i32 confirm_Refusal(i32 status, u16 component);
// The level of an input, or a negative status that has been shown.
i32 get_In_Checked(u16 component);
i32 get_In_Analog_Checked(u16 component);
// Immediate output; a board that does not answer is shown.
i32 set_Out_Checked(u16 component, u8 state);

// Stores a stepper motor's new offset with its component and sends it to its board. Outside runs the motor then goes
// home and to `rest`, so that the offset takes effect. 0, or the status of the move that failed.
i32 change_Motor_Offset(u16 motor, i16 offset, i16 rest, u16 velocity, u8 ramp);
void confirm_Lost_Steps(i16 steps); // shown after a homing by hand that succeeded

// Page of a menu entry that initialises a device: shows the title, runs `init`, and waits for the operator when it
// fails. `menu`: text of the menu that the entry stands in. Returns KEY_ESC.
u16 hmi_Init_Device(i32 menu_text, i32 (*init)(), u32 menu = MENU_INITIALISATION);
