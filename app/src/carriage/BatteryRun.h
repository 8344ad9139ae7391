#pragma once
// Saves an unfinished panel when the power supply fails, so that it can be finished later. On the backup battery the
// carriage runs on at manual speed to the end of the next pass where the run can be interrupted. The state after that
// pass is saved in "savepanel.txt"; the next run of the same program can go on from there.
//
// The file describes the fabric that hangs in the machine. It is deleted when the carriage starts, or when another
// program's run moves the yarn guides. Until then it is updated whenever guides or racking move, because the power may
// fail again; while they move, it says that their positions are unknown and they must be referenced.
#include "Types.h"

struct T_MsgRecord;

void set_RunBattery_With(u8 value);
u8 get_RunBattery_With(); // the setting: panels are saved
void set_RunBattery_Activated(u8 value);
u8 get_RunBattery_Activated(); // the run is on battery
u8 get_SavedPanel_State();     // a saved panel can be finished
void enable_RunBattery();      // a panel begins: a power failure may save it
void disable_Runbattery();     // passes follow that can't be saved

i32 init_Variables_BatteryRun(); // at the start: reads the setting and the saved panel
i32 update_Variables_Battery();  // writes the setting; -1 = a restart is needed

u8 is_File_BatteryRun_Exist();
u8 BatteryRun_Save_File(); // 1 = whole and on the disk
u8 BatteryRun_Load_File(); // 1 = loaded; 0 = missing or damaged, and nothing has changed

// ---- Before a run, main thread
bool is_Its_Program(i32 runKind); // the loaded program is that of the saved panel
// Asks the operator whether to finish the saved panel, or to give it up when the loaded program can't. False: he
// refuses, no run starts and the panel stays saved.
bool hmi_manage_Saved_Panel(i32 runKind);
i32 find_Saved_Guides(); // references the yarn guides and moves them to their saved positions; 0 or a failure
i32 begin_Saved_Panel(i32 runKind); // the same, and deletes the saved panel before a run of another program

// ---- Calculation thread
void runBattery_saveState();    // after the stop: saves the calculated positions, before the power fails
u8 get_restorePanel_Traverse(); // start of a panel: 1 = the program continues after the saved pass
void follow_Saved_Panel();      // repeatedly, until the carriage has started: updates or deletes the file
void keep_Saved_Panel();        // at the end of a run: saves the positions that the boards have reported

// ---- The running pass
u8 read_ToTrap_Step();              // it takes guides to their traps
u8 RunBattery_StopPass_Requested(); // on battery, and the run can be interrupted after it
// Input handler of ALIM_FAULT, a supply fault, in a run.
i32 manage_Run_RunBatteryMode(u64 slaves, u16 id, u16 value, T_MsgRecord* message);
