/*
 * Runs the start on the main thread, one step after another, and gives up at the first failure
 * that counts. init_All holds the order: variables, directories and configuration, then the board
 * tables, the screen, the threads, the devices and at last the machine. run_Step wraps a step in
 * its progress line, and line_y carries the row from one line to the next. A failure goes back to
 * the caller as a status, or end_Start shuts down and ends the process. Where the configuration is
 * to blame, refuse_Config deals with the file first.
 */
#include "start/Start.h"
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "Process.h"
#include "carriage/BatteryRun.h"
#include "carriage/Rack.h"
#include "carriage/Reader.h"
#include "carriage/SecuritySettings.h"
#include "comm/CanFraming.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include "comm/Download.h"
#include "comm/MsgPools.h"
#include "config/ApplFiles.h"
#include "config/Carriage.h"
#include "config/Components.h"
#include "config/ConfigFile.h"
#include "config/LoaderFiles.h"
#include "config/Machine.h"
#include "config/NeedleBed.h"
#include "config/Systems.h"
#include "devices/Buzzer.h"
#include "devices/Clean.h"
#include "devices/Greasing.h"
#include "devices/Relay_Z.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Selections.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/Stitch.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/Brushes.h"
#include "devices/yarn/IntarsiaBlow.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/Executer.h"
#include "exec/Hanging.h"
#include "exec/sequences/PressSettings.h"
#include "gui/sgr2dfb.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Pictures.h"
#include "network/Network.h"
#include "program/TransitionSettings.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Screen.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "screens/production/LastWork.h"
#include "start/Application.h"
#include "start/Binding.h"
#include "start/BusTables.h"
#include "start/LoaderReports.h"
#include "start/MachineStart.h"
#include "start/Shutdown.h"
#include <cstdio>
#include <cstdlib>

// ---- Progress on the screen
constexpr u16 RESULT_X = 650, FIRST_Y = 56, LINE_HEIGHT = 18;
// Row of the current progress line: 56, 74, 92 and so on. After a failure it stays on the failed
// line, and the explanations are placed relative to it.
static u16 line_y = FIRST_Y;

void draw_StartText(u16 x, u16 y, const char* text) {
    if (!Screen_Started) return;
    // The busy indicator has a thread of its own, so drawing from the main thread needs the lock.
    const std::lock_guard lock(mutex_Display);
    SGR_PutStr(x, y, text, 1);
}

// One step of the start with its line: what is done, the busy indicator while it lasts, how it ended.
template <class Step> static i32 run_Step(const char* text, const char* log, Step step) {
    draw_StartText(START_X, line_y, text);
    // The position is written before Active goes to 1, so that the indicator appears on the row of
    // this step and not on the last one.
    DispProcess.Y = line_y;
    DispProcess.X = RESULT_X;
    DispProcess.Active = 1;
    const i32 status = step();
    // Must come before the result is drawn: indicator and result share the same place, RESULT_X on
    // this row.
    end_init();
    // With a null log the failure is not logged here; init_Config_Slaves, for one, writes its own
    // entry with the name of the step.
    if (status != 0 && log) LOG_ERROR("Error : %s = %i", log, status);
    draw_StartText(RESULT_X, line_y, status == 0 ? "OK" : "FAILED");
    if (status == 0) line_y = static_cast<u16>(line_y + LINE_HEIGHT);
    return status;
}

// ---- The steps
void end_Start(i32 code) {
    // exit_Threads waits for the threads to end and counts on Run being 0 by then.
    McState.Run = 0;
    exit_Threads();
    exit_Interfaces();
    // Only after the threads have ended and the bus is closed, so that neither still works with
    // what is freed here.
    exit_Variables();
    ErrorClose(); // closed last, since the log tells what could not be saved
    end_Process(code);
}

void end_Unknown(i32 status) {
    LOG_ERROR("Erreur non gérée : %i", status);
    end_Start(status);
}

i32 init_Variables() {
    McState = T_McState();
    for (T_Device& device : Device) device = T_Device();
    init_MsgBuffers();
    init_CmdBuffers();
    init_CmdStruct_All();
    init_DelayedAction();
    // Set last. The store releases and a load acquires, so a thread that reads 1 also sees the
    // records and buffers prepared above.
    Variables_Ready = 1;
    return 0;
}

i32 init_Directories() {
    // A parent stands before its children: "/home/user/kelvarn" has to exist before "config" and
    // "tmp" can be made in it. The first failure ends the loop.
    for (const char* path : {"/home/user/kelvarn", "/home/user/kelvarn/config", EXCHANGE_DIR,
                             "/var/kelvarn/log/", "/home/user/kelvarn/tmp/", "/var/kelvarn/stats/"})
        if (make_Dir(path) != 0) {
            LOG_ERROR("Error : mkdir %s", path);
            return FILE_ERR_MKDIR;
        }
    return 0;
}

// A file that can't be opened and one that is incomplete give the same -893. is_Whole is asked
// only after a successful opening.
i32 init_Config() { return open_ConfigFile(&Config, CONFIG_FILE) == 0 && is_Whole(Config) ? 0 : -893; }

// The machine cannot start with this configuration: sets it aside, restores the kept copy if there is one, and shows
// the operator what to do.
static void refuse_Config() {
    // Returns before the file is touched, so with ProgArg 1 a damaged configuration stays where it
    // is.
    if (ProgArg == 1) return; // the start that follows reports it
    // Done before the screen is opened, so the file is replaced even if no screen can be had.
    const bool kept = replace_DamagedConfig();
    // init_Config and read_Boards can fail before start_Screen has run, so there may be no screen
    // yet.
    open_AnyScreen();
    if (!Screen_Started) return;
    // Leaves a blank row under the failed line: with line_y at 56 the two texts stand at 92 and
    // 110.
    draw_StartText(START_X, static_cast<u16>(line_y + 2 * LINE_HEIGHT), "Configuration file damage");
    draw_StartText(START_X, static_cast<u16>(line_y + 3 * LINE_HEIGHT),
                   kept ? CONFIG_IS_BACK : "You have to load the file from UBS Key");
    // Leaves the operator ten seconds to read, as the callers go on to give up the start.
    sleep_ms(10000);
}

// Whether a status of init_Screen or init_Keyboard means a fault of "config.txt", not of the device.
static bool is_Damage(i32 status) { return status == -497 || status == XML_RET_DAMAGED; }

static void* run_DispProcess(void*) {
    disp_SignalProcessing();
    return nullptr;
}

i32 init_Threads() {
    my_assert(McState.Run);
    // The indicator's state is set before its thread exists, so the thread never meets half-set
    // fields. It also clears Active, so this has to run before the first run_Step that is to show
    // the indicator.
    DispProcess.Active = 0;
    DispProcess.Ack = 1;
    DispProcess.X = DispProcess.Y = 0;
    i32 Status = pthread_create(&thread_disp_Process, nullptr, run_DispProcess, nullptr);
    my_assert(Status == 0);
    // Raised only once the handle is valid. If the second creation fails, the flags still tell
    // which thread there is to wait for.
    thread_disp_Process_Started = 1;
    Status = pthread_create(&thread_Calc, nullptr, manage_Work, nullptr);
    my_assert(Status == 0);
    thread_Calc_Started = 1;
    return 0;
}

static i32 init_Interfaces() {
    for (i32 i = 1; i < NB_INTERFACES; i++) {
        // Skips interfaces without a mask, and those of the screen and the keyboard, which have
        // start steps of their own.
        if (!Broadcast[i].Mask || i == Slave[Screen_SlaveIndex].Device ||
            i == Slave[Keyboard_SlaveIndex].Device)
            continue;
        // open_Can is the only way to open an interface here, so whatever else is left over stops
        // the start.
        my_assert_Text(i == CAN_A, "i == CAN_A");
        const i32 status = open_Can(i);
        if (status != 0) {
            LOG_ERROR("Erreur : open_Can(%i) = %i", i, status);
            return status;
        }
    }
    return 0;
}

// The order counts: later modules derive values from the settings of earlier ones.
static i32 (*const settings_Readers[])() = {
    init_Variables_Machine,
    init_Variables_NeedleBed,
    init_Variables_System,
    init_Variables_Carriage,
    init_Variables_Components,
    init_Variables_Stitch,
    init_Variables_YarnGuides,
    init_Variables_YarnFeeders,
    init_Variables_Comb,
    init_Variables_YarnTrap,
    init_Variables_YarnPick,
    init_Variables_Racking,
    init_Variables_TkDw_Up,
    init_Variables_TkDw_Low,
    init_Variables_Brushes,
    init_Variables_IntarsiaBlow,
    init_Variables_Selector,
    init_Variables_Sinker,
    Net_Init_Config,
    NC_Init_Config,
    [] { return NC_Set_State(0); },
    init_Variables_LoadUp,
    init_Adapt_Config,
    init_Variables_Knit,
    init_Variables_SystCams,
    init_Variables_PressOn,
    [] { return Comb.With ? init_Variables_PressOnWithComb() : 0; },
    init_Variables_PressOff,
    init_Variables_Security,
    init_Variables_Buzzer,
    init_Variables_Clean,
    init_Variables_Relay_Z,
    init_Variables_BatteryRun,
    [] {
        // Stands late in the table, so that the settings read by the entries above are in place
        // when the fabric is restored.
        if (get_SavedPanel_State()) restore_Fabric(Work.Saved_Course);
        return 0;
    },
    init_Variables_Greasing,
};

// The readers' own statuses are ignored. The one failure is Config.Data having become null, tested
// after each reader so that the next one doesn't run without a file.
i32 init_Config_Master() {
    for (const auto read : settings_Readers) {
        read();                                   // missing settings keep their defaults
        if (!Config.Data) return XML_RET_DAMAGED; // a truncated file was released by its reader
    }
    Settings_Loaded = 1;
    return 0;
}

i32 init_Config_Slaves() {
    static const struct {
        i32 (*run)();
        const char* name;
    } steps[] = {{init_Config_Slaves_MinMaxID, "MinMaxID"},
                 {init_Config_Slaves_NbID, "NbID"},
                 {init_Config_Slaves_ID, "ID"},
                 {init_Config_Slaves_MotRamp, "MotRamp"},
                 {init_Config_Slaves_Gen, "Gen"}};
    // Stops at the first failure: if "ID" fails, "MotRamp" and "Gen" are not run, and the status
    // of "ID" is returned.
    for (const auto& step : steps) {
        const i32 status = step.run();
        if (status == 0) continue;
        LOG_ERROR("Error : init_Config_Slaves_%s (Status = %i)", step.name, status);
        return status;
    }
    return 0;
}

// ---- The sequence
static i32 write_ExchangeFiles() {
    // The second file is written even if the first fails. If both fail, the status of the first is
    // returned.
    const i32 conf = create_ApplConf_File();
    if (conf != 0) LOG_ERROR("Error : create_ApplConf_File = %i", conf);
    const i32 protocols = create_ApplProtocols_File();
    if (protocols != 0) LOG_ERROR("Error : create_ApplProtocols_File = %i", protocols);
    return conf != 0 ? conf : protocols;
}

static void log_DisabledSecurities() {
    const struct {
        u8 enabled;
        const char* name;
    } items[] = {{McState.Sec_Cover, "/COVER/"}, {McState.Sec_UpCover, "/UPPER/"},
                 {McState.Sec_Air, "/AIR/"},     {Shock.Enable, "/SHOCK/"},
                 {LoadUp.Enable, "/LOADUP/"},    {Racking.Check_Enable, "/RACKING/"}};
    // The size 6 recurs in the loop and in the six "%s" of the log text; a further item needs a
    // change in each of them.
    const char* names[6];
    bool all = true;
    for (size_t i = 0; i < 6; i++) {
        // An enabled item leaves a blank. With only Sec_Air at 0, the third text is "/AIR/", the
        // others are blanks and the entry is written; with nothing disabled there is no entry.
        names[i] = items[i].enabled ? " " : items[i].name;
        all = all && items[i].enabled;
    }
    if (!all)
        LOG_USER("    Disabled Security at start :\n %s %s %s %s %s %s", names[0], names[1], names[2],
                 names[3], names[4], names[5]);
}

static i32 load_Settings() {
    const i32 status = run_Step("Loading  CONFIGURATION", "init_Config_Master", [] {
        Config_On_Trial = true;
        const i32 result = init_Config_Master();
        // Cleared before the result is looked at, so that a failed loading doesn't leave it set.
        Config_On_Trial = false;
        if (result == 0) init_Mac_Images();
        return result;
    });
    if (status == 0) {
        log_DisabledSecurities();
        return 0;
    }
    // Called after run_Step has drawn "FAILED", so its message comes below that line.
    refuse_Config();
    return status;
}

static i32 process_LoaderFiles() {
    if (ctrl_FilePresence(EXCHANGE_DIR "loader.errors") == 1) {
        const i32 status = read_Errors_FromL2aFile();
        if (status != 0 && is_Config_New()) refuse_Config();
        if (status != 0) return status;
    }
    if (ctrl_FilePresence(EXCHANGE_DIR "loader.todo") == 1) {
        const i32 status = read_Todo_FromL2aFile();
        if (status != 0) return status;
        update_ConfigFile();
    }
    return 0;
}

// Fills the tables of the boards from the configuration. One that can't be used ends the process.
static void read_Boards() {
    Config_On_Trial = true;
    const i32 status = init_Variables_Master();
    // The slaves are read only if the master's part succeeded. Their own status is not kept, so -2
    // stands for it in end_Start.
    if (status != 0 || init_Variables_Slaves() != 0) {
        LOG_ERROR("Erreur : Fichier de configuration erroné");
        refuse_Config();
        end_Start(status != 0 ? status : -2);
    }
    init_Variables_Broadcasts();
    Config_On_Trial = false;
}

static i32 start_Screen() {
    const i32 status = init_Screen();
    if (status != 0) {
        LOG_ERROR("Error: init_Screen = %i", status);
        if (is_Damage(status)) refuse_Config();
        return status;
    }
    {
        // The block releases the lock before draw_StartText takes the same mutex again.
        const std::lock_guard lock(mutex_Display);
        SGR_Clear();
    }
    // Drawn by hand, since run_Step would have had no screen to write on before this step was
    // over.
    draw_StartText(START_X, line_y, "Starting SCREEN");
    draw_StartText(RESULT_X, line_y, "OK");
    line_y = FIRST_Y + LINE_HEIGHT;
    return 0;
}

// Sends the boards their configuration. After a failure the screen names the board, the cable, or the configuration as
// the cause for ten seconds.
static i32 configure_Boards() {
    Config_On_Trial = true;
    const i32 status = run_Step("Starting SLAVES", nullptr, init_Config_Slaves);
    Config_On_Trial = false;
    if (status == 0) return 0;
    // show_Refusal is called in each case; the alarm text decides only when it returns false.
    const bool board = show_Refusal() || *Screen.Alarm.Text; // the alarm names a board
    if (board) {
        // If the step failed on row 164, the board's text comes at 200 and the cable's at 218.
        // Without a board the cable's text comes at 182.
        line_y = static_cast<u16>(line_y + 2 * LINE_HEIGHT);
        draw_StartText(START_X, line_y, Screen.Alarm.Text);
    }
    if (Bus_Refuses) draw_StartText(START_X, static_cast<u16>(line_y + LINE_HEIGHT), CHECK_CABLE);
    // The configuration is blamed only if the bus doesn't refuse, and then only if no board is
    // named or the configuration is new. refuse_Config has its own waiting time, hence the else.
    if (!Bus_Refuses && (!board || is_Config_New()))
        refuse_Config();
    else
        sleep_ms(10000);
    return status;
}

i32 init_All() {
    Check_USBMount();
    // Comes before the steps that use the records and buffers, since it resets them and would wipe
    // what they had stored.
    init_Variables();
    if (init_Directories() != 0) {
        printf("init_Directories BIG PB");
        exit(-1);
    }
    i32 status = init_A2l_L2a_Version();
    if (status != 0) return status;
    if (ProgArg == 0) remove_A2l_Files();
    if (init_Config() != 0) {
        LOG_ERROR("Warning : Procédure de mise en route nécessaire");
        refuse_Config();
        end_Start(-893);
    }
    // With ProgArg 1 the work ends here: the files need the open configuration, but no screen,
    // thread or bus.
    if (ProgArg == 1) return write_ExchangeFiles();

    read_Boards();
    status = start_Screen();
    if (status != 0) return status;
    // After the screen and before the first run_Step, whose indicator needs the thread.
    init_Threads();

    status = run_Step("Starting KEYBOARD", nullptr, init_Keyboard);
    // Only the keyboard's status is tested here; load_Settings refuses a bad configuration itself.
    // From here on a failure skips the steps that follow.
    if (is_Damage(status)) refuse_Config();
    if (status == 0) status = load_Settings();
    if (status == 0) status = run_Step("Starting HMI", "init_HMI", init_HMI);
    if (status != 0) return status;

    // May open pages of its own, so without the busy indicator.
    draw_StartText(START_X, line_y, "Processing loader's information");
    status = process_LoaderFiles();
    if (status != 0) return status;
    draw_StartText(RESULT_X, line_y, "OK");
    line_y = static_cast<u16>(line_y + LINE_HEIGHT);

    status = run_Step("Starting INTERFACES", "init_Interfaces", init_Interfaces);
    if (status != 0) return status;
    update_DeviceFile();
    status = configure_Boards();
    if (status != 0) return status;
    // Kept only after the boards have taken it, so that the copy refuse_Config may bring back is
    // one that got this far.
    keep_ConfigFile();

    status = init_Machine();
    // Runs even if the machine start failed; the network is started only after a success.
    check_CF_Full();
    if (status == 0) init_Net_Auto();
    return status;
}
