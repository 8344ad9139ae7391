/*
 * Resets the work's counters in memory; the stop counts aren't in the table.
 */
#include "config/Sample.h"

void reset_Counters() {
    set_Defaults(SAMPLE_COUNTERS);
    Work.Stops.Since = 0;
    Work.Stops.Total = 0;
}
