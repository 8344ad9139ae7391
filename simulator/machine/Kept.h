#pragma once
// Where the machine's parts stand while it has no current: ROOM/var/run/machine.state. The next start finds them there.
void kept_Restore(); // after everything is built
void kept_Note();    // as they stand now
