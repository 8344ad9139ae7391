// The machine's clock.
#include "Clock.h"
#include "hmi/HMI_Settings.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include "records/Work.h"
#include "screens/service/Service.h"
#include <cstdio>
#include <string>

static std::tm local_Time() {
    const std::time_t now = clock_Time();
    std::tm local{};
    localtime_r(&now, &local);
    return local;
}

static std::string text_Of(const std::tm& date, const char* format) {
    // Has room for 19 characters. strftime leaves the text undefined when it does not fit, so a
    // longer format needs a larger buffer.
    char text[20];
    std::strftime(text, sizeof text, format, &date);
    return text;
}

// False for dates that do not exist, as 31 June. The operating time since switching on is not affected.
static bool set_Date(const std::tm& wanted) {
    std::tm local = wanted;
    // Lets mktime find out whether summer time applies on the wanted date, which may differ from
    // today.
    local.tm_isdst = -1;
    const std::time_t time = std::mktime(&local), before = clock_Time();
    // mktime turns 31 June into 1 July instead of failing. Comparing the texts before and after
    // reveals this, and the clock is not touched.
    if (text_Of(local, "%Y%m%d%H%M") != text_Of(wanted, "%Y%m%d%H%M")) return false;
    const bool done = set_Clock(time) == 0;
    // The start time moves by the same step as the clock, so the difference between the two, which
    // the statistics page adds up, stays the same.
    McState.Time_StartMc += clock_Time() - before;
    disp_CurrentDate(clock_Time());
    return done;
}

static i32 edit_Date(i32 comment, const char* format) {
    // strptime fills only the fields named in the format. Starting from the present keeps the date
    // when the time is edited, and the reverse.
    std::tm date = local_Time();
    char text[20];
    snprintf(text, sizeof text, "%s", text_Of(date, format).c_str());
    if (get_String_Value_FromHMI(comment, text, 10, 1, 0) != 1) return 0;
    date.tm_sec = 0;
    const char* end = strptime(text, format, &date);
    // The whole text must have been used up. tm_year counts from 1900, so 100 to 199 admits the
    // years 2000 to 2099.
    if (!end || *end || date.tm_year < 100 || date.tm_year > 199 || !set_Date(date))
        disp_Comment(TXT_CHANGE_NOT_POSSIBLE);
    return 1;
}

u16 hmi_Date() {
    static T_SettingsPage page{MENU_TIME, nullptr, CONSTANTS, is_Machine_Running};
    const std::tm now = local_Time();
    const auto line = [&](i32 comment, const char* format) {
        return line_Text(comment, text_Of(now, format)).edit([=] { return edit_Date(comment, format); });
    };
    return page.run({line(TXT_DATE, "%d.%m.%Y"), line(TXT_TIME_OF_DAY, "%H.%M")});
}
