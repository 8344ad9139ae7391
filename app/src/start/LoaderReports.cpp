/*
 * Acts on what the loader reported before the application started. read_Todo_FromL2aFile takes the
 * loader's result and two board masks, copies the identity of changed boards into the
 * configuration and shows a page for boards without a package. read_Errors_FromL2aFile separates
 * faults of the master board from those of the slave boards and shows the matching pages. Both
 * read through the shared L2aFile, so one report must be closed before the next is opened.
 */
#include "start/LoaderReports.h"
#include "Log.h"
#include "config/ApplFiles.h"
#include "config/ConfigFile.h"
#include "config/LoaderFiles.h"
#include "records/Bus.h"
#include "records/McState.h"
#include "records/Screen.h"
#include "screens/service/Service.h"
#include "start/Start.h"
#include <cstdlib>

// ---- loader.todo
// The loader's own result: a text for the screen and the exit code that follows from it.
static i32 get_LoaderStatus(u16 result) {
    // A result other than 0 leaves its text in Screen.tmpStr, which read_Todo_FromL2aFile draws
    // afterwards.
    switch (result) {
    case 0: return 0;
    case 1: snprintf(Screen.tmpStr, 80, "ERROR - Missing file slaves_db.txt.gz"); return EXIT_REBOOT;
    case 2: snprintf(Screen.tmpStr, 80, "ERROR - NVMEM full"); return EXIT_REBOOT;
    default:
        snprintf(Screen.tmpStr, 80, "ERROR - Loader error code (%hu) unkonowed", result);
        return HALT_REQUEST;
    }
}

// Takes the identity of the boards that were changed into "config.txt".
static void update_Boards(u64 changed, const T_SlaveHwSwInfo* boards, i32 nb) {
    puts("Update of configuration information.");
    // L2aDate belongs to the file opened last, so no further report may be opened between reading
    // the boards and this call.
    const i32 status = update_Date_ConfigFile(static_cast<time_t>(L2aDate));
    my_assert(status == 0);
    i32 i = 0;
    for (; i < NbSlaves && changed; i++) {
        if (!(Slave[i].Mask & changed)) continue;
        i32 j = 0;
        while (j < nb && (boards[j].Device != Slave[i].Device || boards[j].AdFn != Slave[i].AdFn ||
                          boards[j].AdFnBN != Slave[i].AdFnBN))
            j++;
        my_assert_Text(j < nb, "j < NbSlavesHwSwInfo");
        const i32 updated = update_SlaveInfo_ConfigFile(i, &boards[j]);
        my_assert_Text(updated == 0, "Status == 0");
        // Clearing the bits ends the loop early: 5 becomes 4 after board 0 and 0 after board 2. A
        // bit that is still set after the loop belongs to no known board and fails the assertion
        // below.
        changed &= ~Slave[i].Mask;
    }
    my_assert_Text(!changed, "i <= (int)NbSlaves");
}

i32 read_Todo_FromL2aFile() {
    const char* path = EXCHANGE_DIR "loader.todo";
    puts("Debut read_Todo_FromL2aFile");
    i32 status = open_Needed("loader.todo");
    if (status != 0) return status;

    u16 result;
    u64 modified = 0, without_package = 0;
    skip_Lines(4);
    assert_MoreLines();
    if (!read_Number(&result)) {
        status = log_Status(ERR_READ, "Erreur de lecture loader.todo : section 1.");
        snprintf(Screen.tmpStr, 80, "ERROR - loader.todo damaged");
    } else {
        status = get_LoaderStatus(result);
    }
    if (status != 0) {
        draw_StartText(START_X, 146, Screen.tmpStr);
    } else {
        status = get_SlavesMask_FromL2aFile(&modified);
        if (status != 0)
            LOG_ERROR("Erreur de lecture loader.todo : section 2.");
        else if ((status = get_SlavesMask_FromL2aFile(&without_package)) != 0)
            LOG_ERROR("Erreur de lecture loader.todo : section 3.");
    }
    close_L2aFile();

    T_SlaveHwSwInfo* boards = nullptr;
    const i32 nb =
        status == 0 ? read_Conf_FromL2aFile(&boards) : 0; // a loader that failed may have left none
    // A negative count is the status of the failed read; boards may then still be null, which
    // free() accepts.
    if (nb < 0) status = nb;
    // Boards without a package are excluded: modified 6 and without_package 2 leave 4, so just
    // board 2 is updated.
    if (nb > 0 && (modified & ~without_package)) update_Boards(modified & ~without_package, boards, nb);
    free(boards);

    if (status == 0 && without_package) status = manage_SlavesElectronics(1, modified, without_package);
    // The report is deleted once everything before has succeeded. After a failure it stays on
    // disk.
    if (status == 0 && remove(path) != 0) {
        LOG_ERROR("Erreur : %s", path);
        status = ERR_MASTER_OS;
    }
    return status;
}

// ---- loader.errors
// A fault of the master board itself.
static i32 show_MasterError(i32 status) {
    // An unreadable or unknown report leads to the electronics page, the remaining statuses to the
    // page for replacing the master.
    if (status == ERR_FORMAT || status == ERR_READ) return manage_MasterElectronics(1);
    status = disp_ReplaceMaster();
    my_assert_Text(status == HALT_REQUEST, "Status == HALT_REQUEST");
    return status;
}

i32 read_Errors_FromL2aFile() {
    i32 status = open_Needed("loader.errors");
    if (status != 0) return show_MasterError(status);
    u16 result;
    skip_Lines(4);
    assert_MoreLines();
    if (!read_Number(&result))
        status = log_Status(ERR_READ, "Erreur de lecture loader.errors : section 1.");
    else
        status = result == 0 ? 0 : result == 501 ? ERR_MASTER_HW : result == 502 ? ERR_MASTER_OS : ERR_FORMAT;
    if (status != 0) {
        close_L2aFile();
        return show_MasterError(status);
    }
    // The contexts are shown in the order 0, 1, 2, and the first status other than 0 skips the
    // rest. The report stays open until the last page is done.
    for (i32 context = 0; context < 3 && status == 0; context++) status = disp_LoaderSlavesErrors(context);
    close_L2aFile();
    return status;
}
