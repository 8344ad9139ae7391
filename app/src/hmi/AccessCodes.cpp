#include "hmi/AccessCodes.h"
#include "Clock.h"
#include "hmi/Zones.h"
#include <cstdio>
#include <ctime>

// 1 when the right code was entered. ESC shows no "wrong code".
static u8 ask_Code(u32 right) {
    char text[10] = "";
    u32 code = 0;
    const bool entered = get_String_Value_FromHMI(TXT_ACCESS_CODE, text, 7, 0, 0) == 1;
    const bool good = std::sscanf(text, "%u", &code) == 1 && code == right;
    disp_Comment(entered && !good ? TXT_WRONG_CODE : 0);
    return good;
}

static u32 code_OfToday() {
    const std::time_t now = clock_Time();
    struct tm date {};
    localtime_r(&now, &date);
    const i32 day = (date.tm_year + 1900) * 10000 + (date.tm_mon + 1) * 100 + date.tm_mday;
    return static_cast<u32>((static_cast<u64>(day) * Conf_Code_Factor + Conf_Code_Offset) % 10000000);
}

u8 ctrl_Conf_PassWord() {
    if (!Screen.Conf_Unlocked) Screen.Conf_Unlocked = ask_Code(code_OfToday());
    return Screen.Conf_Unlocked;
}

u8 ctrl_TS_PassWord() { return ask_Code(TouchLock_Code); }
