/*
 * Runs the process from the command line to its exit status. run_Application() prints the help and
 * returns, or it starts everything with init_All(), leaves control to hmi_Root() until that
 * returns, and shuts down with exit_All(). McState.ExitStatus carries the reason for the end, and
 * get_ProcessStatus() turns it into the number for the supervisor. A configuration run takes the
 * same start and end, but opens no logs and never enters hmi_Root().
 */
#include "start/Application.h"
#include "Clock.h"
#include "Log.h"
#include "config/ConfigFile.h"
#include "config/Version.h"
#include "gui/sgr2dfb.h"
#include "records/McState.h"
#include "screens/HMI.h"
#include "screens/production/LoadFile.h"
#include "start/Assert.h"
#include "start/Shutdown.h"
#include "start/Start.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

static const char* const usage = "Fonctionnement :  brolta [OPTION]\n\n"
                                 "  Sans option   lance l'application\n"
                                 "  -h            help\n"
                                 "  -c            crée les fichiers de configuration nécessaire\n"
                                 "                au fonctionnement du loader.\n"
                                 "                Les fichiers sont : appl.conf et appl.protocols\n"
                                 "                Pour que cele fonctionne l'application doit pouvoir\n"
                                 "                lire les versions de fichiers supportées par le loader\n"
                                 "                Cette information se trouve dans loader.versions.\n\n"
                                 "Attention : seul le premier paramètre est traité ; les suivants"
                                 " sont ignorés.\n\n";

// One row for each log, so that opening and closing go through the same set.
struct T_LogFile {
    const char* path;
    i32 (*open)(const char* path);
    i32 (*close)();
    void (*write)(const char* text);
    bool with_date; // the version line tells when the program was built
};
static const T_LogFile logs[] = {
    {"/home/user/save/log/appl.log", ErrorInit, ErrorClose, write_ErrorLog_Raw, true},
    {"/home/user/save/log/user.log", UserInit, UserClose, write_UserLog_Raw, true},
    {"/home/user/save/log/alarm.log", AlarmInit, AlarmClose, write_AlarmLog, false},
};
constexpr i32 LOG_MAX = 50000;

static void open_Logs() {
    char version[60];
    for (const T_LogFile& log : logs) {
        ErrorTail(log.path, LOG_MAX);
        if (log.open(log.path) < 0) {
            printf("Error main - Opening file %s!\n", log.path);
            exit(-1);
        }
        // The length tells where the second call appends the rest of the line, so the buffer must
        // be large enough for this first part.
        const int length = snprintf(version, sizeof version, "Version : %d.%d.%d", APPL_VERSION_MAJOR,
                                    APPL_VERSION_MINOR, APPL_VERSION_SUB);
        snprintf(version + length, sizeof version - static_cast<size_t>(length), "%s",
                 log.with_date ? " - " __DATE__ "  " __TIME__ "\n" : "\n");
        log.write(version);
    }
}

i32 get_ProcessStatus(i32 exit_status) {
    switch (exit_status) {
    case EXIT_REBOOT: return 2;
    case EXIT_RELOAD: return 1;
    case EXIT_RESTART: return 3;
    case EXIT_STOP: return 4;
    default: return 0;
    }
}

i32 run_Application(int argc, char** argv) {
    const bool configuration_run = argc > 1 && strcmp(argv[1], "-c") == 0;
    // Any first argument other than "-c" prints the help, not only "-h", and returns before
    // anything has been started.
    const bool usage_run = argc > 1 && !configuration_run;
    if (argc <= 1) open_Logs();
    printf("\nApplication - Version : %d.%d - %s\n\n", APPL_VERSION_MAJOR, APPL_VERSION_MINOR, __DATE__);
    if (usage_run) {
        fputs(usage, stdout);
        return 0;
    }
    puts(configuration_run ? "Buiding configuration files for Loader." : "Lancement de l'application");
    fflush(stdout);
    ProgArg = configuration_run;
    // Set before init_All(), so that an assertion that fails during the start already reaches the
    // alarm page.
    assert_alarm = raise_AssertAlarm;
    if (!getcwd(ApplPath, sizeof ApplPath)) snprintf(ApplPath, sizeof ApplPath, "/");

    const i32 start_status = init_All();
    if (!configuration_run && start_status == 0) {
        hmi_Root();
    } else {
        // A configuration run comes here even when the start succeeded, with status 0. After a
        // failed start the status of init_All() becomes the reason for the end.
        McState.ExitStatus = start_status;
        McState.Run = 0;
        sleep_ms(2000); // time for the running threads to see the flag
    }

    exit_All(McState.ExitStatus);
    // A configuration that was restored in this run becomes the kept copy only once the machine has started with it.
    if (!configuration_run && start_status == 0 && Settings_Loaded) keep_ConfigFile();
    if (!configuration_run) // closed last, since they tell what could not be saved
        for (const T_LogFile& log : logs)
            if (log.close() != 0) printf("Erreur main - Fermeture du fichier %s !\n", log.path);

    // Read after exit_All(), so a status set during the shut-down counts too.
    const i32 exit_status = McState.ExitStatus, status = get_ProcessStatus(exit_status);
    printf("\nFin de l'application (ExitStatus = %i) - ", exit_status);
    printf("Status = %i\n\n", status);
    Release_DFB();
    return status;
}
