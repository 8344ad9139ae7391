#pragma once

// The variables of the machine whose room this is, without its threads; at the first call only.
bool init_Settings();
