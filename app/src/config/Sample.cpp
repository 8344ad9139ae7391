#include "config/Sample.h"

void reset_Counters() {
    set_Defaults(SAMPLE_COUNTERS);
    Work.Time_Stop_Panel.Start = 0;
    Work.Time_Stop_Panel.Total = 0;
}
