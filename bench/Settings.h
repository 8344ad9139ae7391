#pragma once

// Loads the settings of the room's machine, without starting threads. Further calls do nothing. False: failed.
bool init_Settings();
