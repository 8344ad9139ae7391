#pragma once
// Going on after a supply failure. When the supply fails while knitting, the carriage runs on at the manual
// speed on the backup battery to the next pass where it can stop cleanly; the state after that pass is saved
// in "savepanel.txt", and the next start of the same program may go on behind it.
//
// A saved panel is what hangs in the machine: it ends when the carriage sets off, or when a run that is not its own
// moves the guides. Until then its places follow the guides and the racking, for the power may go again; while they
// move, it says that these must be found from the beginning.
#include "Types.h"

struct T_MsgRecord;

void set_RunBattery_With(u8 value);
u8 get_RunBattery_With(); // the option is switched on
void set_RunBattery_Activated(u8 value);
u8 get_RunBattery_Activated(); // the run is on battery
u8 get_SavedPanel_State();     // a saved panel waits to be restored
void enable_RunBattery();
void disable_Runbattery();

i32 init_Variables_BatteryRun(); // start: the option, and whether a saved panel exists
i32 update_Variables_Battery();  // writes the option back; -1 = a restart is needed

u8 is_File_BatteryRun_Exist();
u8 BatteryRun_Save_File(); // 1 = whole and on the disk
u8 BatteryRun_Load_File(); // 1 = a whole and sound panel was taken over; else nothing has changed

// Main thread, before a run
bool is_Its_Program(i32 runKind);         // only the program of the saved panel can go on with it
bool hmi_manage_Saved_Panel(i32 runKind); // go on with it, or give it up? False: he leaves it as it is
i32 find_Saved_Guides(); // they go where the saved pass left them, and their places are known. 0, or one failed
i32 begin_Saved_Panel(i32 runKind); // the same; a run that cannot go on with it gives it up

// Calculation thread
void runBattery_saveState();    // after the stop, as calculated: the power may go before the boards have told
u8 get_restorePanel_Traverse(); // at a panel start: 1 = the cursor stands behind the saved pass
u8 is_restored_pass();          // the program cursor stands on the saved pass
void follow_Saved_Panel();      // until the carriage has set off: now and then
void keep_Saved_Panel();        // with the places that the boards have told: the next start begins there

u8 read_FromTrap_Step(); // the executed pass takes guides out of, or to, their traps
u8 read_ToTrap_Step();
u8 is_trap_clear();
u8 RunBattery_StopPass_Requested(); // on battery, and this pass may stop
u8 can_go_in_BatteryRun_mode();
i32 manage_Run_RunBatteryMode(u64 slaves, u16 id, u16 value, T_MsgRecord* message); // ALIM_FAULT in a run
