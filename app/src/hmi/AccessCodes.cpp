#include "hmi/AccessCodes.h"
#include "Clock.h"
#include "hmi/Zones.h"
#include <cstdio>
#include <ctime>

enum T_Entry : u8 { LEFT, NO_NUMBER, NUMBER };

static T_Entry enter_Code(i32 max_length, u32* code) {
    char text[10] = "---";
    if (get_String_Value_FromHMI(204, text, max_length, 0, 0) != 1) return LEFT;
    return std::sscanf(text, "%u", code) == 1 ? NUMBER : NO_NUMBER;
}

static u8 judge(T_Entry entry, bool right) {
    right = right && entry == NUMBER;
    disp_Comment(entry == LEFT || right ? 0 : 205);
    return right;
}

static u32 code_OfToday() {
    const std::time_t now = clock_Time();
    struct tm date {};
    localtime_r(&now, &date);
    const i32 day = (date.tm_year + 1900) * 10000 + (date.tm_mon + 1) * 100 + date.tm_mday;
    return static_cast<u32>((static_cast<u64>(day) * Conf_Code_Factor + Conf_Code_Offset) % 10000000);
}

u8 ctrl_Conf_PassWord() {
    if (Screen.Conf_Unlocked) return 1;
    u32 code = 0;
    const T_Entry entry = enter_Code(7, &code);
    if (judge(entry, code == code_OfToday())) Screen.Conf_Unlocked = 1;
    return Screen.Conf_Unlocked;
}

u8 ctrl_TS_PassWord() {
    u32 code = 0;
    const T_Entry entry = enter_Code(7, &code);
    return judge(entry, code == TouchLock_Code);
}
