/*
 * Takes the application down in the reverse direction of its start. exit_All joins the threads
 * first, then closes keyboard, interfaces and screen, and frees the board tables after that, since
 * closing the keyboard and the bus still reads them. exit_Variables comes last and saves
 * configuration and program before their memory is released. Flags and pointers are reset on the
 * way, so that several of these steps can be called again without harm.
 */
#include "start/Shutdown.h"
#include "Log.h"
#include "RamFile.h"
#include "carriage/Reader.h"
#include "comm/DelayedActions.h"
#include "comm/MsgPools.h"
#include "config/ConfigFile.h"
#include "config/Statistics.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "gui/DFB_Theme.h"
#include "gui/Keycode.h"
#include "gui/sgr2dfb.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "program/Package.h"
#include "program/RackingMDP.h"
#include "program/Save.h"
#include "records/Bus.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Trouble.h"
#include "screens/InterfacesTtys.h"
#include "screens/production/LastWork.h"
#include "start/Application.h"
#include "start/Binding.h"
#include "start/Start.h"
#include <cstdio>

static const char* get_Message(i32 exit_status) {
    switch (exit_status) {
    case EXIT_REBOOT: return "REBOOT please wait";
    case EXIT_RELOAD: return "RELOAD please wait";
    case EXIT_RESTART: return "DEBUG : restart applications on slave and master";
    case EXIT_STOP: return "DEBUG : stop of application on master and Duskam";
    default: return "SHUTDOWN please wait";
    }
}

static i32 exit_Keyboard() {
    if (Keyboard_SlaveIndex >= 0) {
        T_Device& device = Device[Slave[Keyboard_SlaveIndex].Device];
        // The thread must have left before its port is closed. Keyboard_Continue is cleared first,
        // as the join would otherwise wait for a loop that keeps running.
        if (close_Keyboard == close_Keyboard_ttyS && device.Thread) {
            Keyboard_Continue = 0;
            pthread_join(device.Thread, nullptr);
            device.Thread = 0;
        }
    }
    // Replaced before closing, so that a later key request does not reach a closed driver.
    get_Keycode = get_NoKey;
    return close_Keyboard();
}

static void exit_Screen() {
    if (Screen_Started) close_Screen();
    Screen_Started = 0;
}

static void exit_Variables_Slaves() {
    delete[] Slave;
    delete[] Broadcast;
    // Null again, because building the tables asserts that none exist.
    Slave = nullptr;
    Broadcast = nullptr;
}

i32 exit_All(i32 exit_status) {
    // This mode skips threads, devices and board tables and releases the variables alone.
    if (ProgArg == 1) return exit_Variables();
    if (Screen_Started) {
        const std::lock_guard lock(mutex_Display);
        init_HMI_From_Theme(START_THEME);
        SGR_Clear();
    }
    draw_StartText(START_X, 56, get_Message(exit_status));
    exit_Threads();
    draw_StartText(START_X, 110, "Closing KEYBOARD");
    exit_Keyboard();
    draw_StartText(START_X, 128, "Closing INTERNAL INTERFACES");
    exit_Interfaces();
    draw_StartText(START_X, 146, "Closing SCREEN");
    exit_Screen();
    exit_Variables_Slaves();
    return exit_Variables();
}

i32 exit_Threads() {
    // A running machine must be stopped before this call.
    my_assert(!McState.Run);
    if (thread_disp_Process_Started) pthread_join(thread_disp_Process, nullptr);
    if (thread_Calc_Started) pthread_join(thread_Calc, nullptr);
    thread_disp_Process_Started = thread_Calc_Started = 0;
    return 0;
}

void exit_Interfaces() {
    my_assert(Device[STDIN].File < 0);
    // Broadcast is null when the start ended before the tables were built, so it is tested before
    // its mask.
    if (Broadcast && Broadcast[CAN_A].Mask && Device[CAN_A].File >= 0) close_Can(CAN_A);
}

i32 exit_Variables() {
    // The exchange lets one caller through; a second call returns 0 without releasing anything
    // twice.
    if (!Variables_Ready.exchange(0)) return 0;
    const bool normal_run = ProgArg == 0;
    if (Config.Data) {
        if (normal_run) {
            // The statistics go into the configuration before it is written, and both happen
            // before its memory is closed.
            update_Statistics_ConfigFile();
            update_ConfigFile();
        }
        const ConfigLock lock(mutex_Config);
        close_RamFile(&Config);
    }
    exit_MsgBuffers();
    if (normal_run) {
        // While a generated program is loaded, the operator's program is reloaded, so that it is saved too.
        const bool loaded = !Package.Synth_Panel || Package.Batch || Reload_Panel(0);
        // Reload_Panel runs just for a generated program outside batch mode; in the other cases
        // loaded is true without it.
        close_DEZ_File(loaded);
        remove(CRASH_MARKER);
        close_TextFile();
        exit_Variables_YarnTrap();
        exit_Variables_YarnGuides();
        exit_Variables_RackingCorrections();
    }
    exit_Network();
    return exit_DelayedAction();
}
