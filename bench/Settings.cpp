/*
 * Loads the settings once, in the order of the real start; later calls return the result of the
 * first.
 */
#include "Settings.h"
#include "start/BusTables.h"
#include "start/Start.h"

bool init_Settings() {
    static const bool done = [] {
        // Stops at the first step that fails, and the failure is kept: there is no second try.
        if (init_Variables() || init_Config() || init_Variables_Master() || init_Variables_Slaves())
            return false;
        init_Variables_Broadcasts();
        return init_Config_Master() == 0;
    }();
    return done;
}
