/*
 * Builds the text of an alarm, asks for the header to be redrawn with it, logs it and hands its
 * number to the network. build_AlarmString starts the line in `Screen.Alarm.Text`,
 * append_AlarmString adds details, and disp_AlarmText marks it as pending and writes the log; the
 * functions for boards and components take these steps in this order. They hold `mutex_Display`
 * throughout while the steps lock it again, so the lock must be recursive. hold_Alarm copies the
 * line into `Waiting`, and shown_Alarm chooses between that copy and the newest alarm.
 */
#include "hmi/HMI_Alarm.h"
#include "Clock.h"
#include "Log.h"
#include "config/Components.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/Alarms.h"
#include "records/Bus.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <ctime>
#include <string>

void append_AlarmString(const char* format, ...) {
    char text[1024];
    va_list args;
    va_start(args, format);
    std::vsnprintf(text, sizeof text, format, args);
    va_end(args);
    DisplayLock lock(mutex_Display);
    // The text is passed as an argument, not as the format, so a percent sign in it stays as it
    // is.
    utf8_append(Screen.Alarm.Text, sizeof Screen.Alarm.Text, "%s", text);
}

// ---- The line

void build_AlarmString(i32 alarm) {
    DisplayLock lock(mutex_Display);
    auto& line = Screen.Alarm;
    char text[TEXT_SIZE];
    if (line.MaxLen == 0) { // first alarm, or another language
        disp_Header_v0();
        get_TextAlarm(ALARM_TITLE, text);
        std::string plain; // the text becomes part of a format: double its percent signs
        for (const char* c = text; *c != 0; c++) plain.append(*c == '%' ? 2 : 1, *c);
        utf8_print(line.Format, sizeof line.Format, "%s (%%d) : %%s", plain.c_str());
        // For the title "Alarm" the format is "Alarm (%d) : %s", 15 characters, so 80 columns
        // leave 60 for the text. The lower limit of 1 also keeps MaxLen off 0, which would build
        // the format anew each time.
        line.MaxLen = static_cast<u32>(std::max(1, Screen.Columns - utf8_strlen(line.Format) - 5));
    }
    // The line keeps the requested number even when the text is the general one.
    if (get_TextAlarm(alarm, text) == 0) get_TextAlarm(ALARM_UNSPECIFIED, text);
    char cut[4 * TEXT_SIZE + 1];
    utf8_strncpy(cut, text, static_cast<i32>(std::min<u32>(line.MaxLen, TEXT_SIZE)));
    utf8_snprintf(line.Text, TEXT_SIZE, line.Format, alarm, cut);
    NC_Set_Alarm(alarm);
    line.Number = static_cast<u32>(alarm);
}

void disp_AlarmText() {
    DisplayLock lock(mutex_Display);
    Screen.Alarm.Pending = 1;
    Screen.Header_Refresh = 1;
    NC_Save_Alarm();
    // The alarm is shown all the same; only the log entry is left out.
    if (Screen.Alarm.Logged) return;

    constexpr size_t LOG_LINE = 140; // with its end
    // One byte more than the limit, so that strcat can add the line end to a full line.
    char line[LOG_LINE + 1];
    const std::time_t seconds = clock_Time();
    struct tm now {};
    localtime_r(&seconds, &now);
    std::strftime(line, LOG_LINE, "%d.%m.%Y %H:%M ", &now);
    utf8_append(line, LOG_LINE, "%s", Screen.Alarm.Text);
    write_AlarmLog(std::strcat(line, "\n"));

    const i32 slot = std::clamp<i32>(Sample.Current, 0, 11);
    std::string program = Sample.Data[slot].Name;
    // For the log, a name with this beginning is replaced by the sample's name and the ModName of
    // the panel in the same slot.
    if (program.rfind(".PACK/", 0) == 0)
        program = std::string(Sample.Name) + ", " + Package.Panel[slot].ModName;
    if (!program.empty() && is_Machine_Running()) {
        utf8_print(line, LOG_LINE, "   %s : %s", comment_Text(TXT_RUNNING).c_str(), program.c_str());
        write_AlarmLog(std::strcat(line, "\n"));
    }
}

void hold_Alarm() {
    const DisplayLock lock(mutex_Display);
    // A copy, so that a new alarm can overwrite the line without changing it. Without a pending
    // alarm an empty one is stored, and shown_Alarm passes over it.
    Screen.Alarm.Waiting = Screen.Alarm.Pending ? Screen.Alarm : T_AlarmLine();
    Screen.Header_Refresh = 1;
    ErrState.Key = KEY_NONE;
    ErrState.Displayed = 1;
    McState.StopAlarm_Deadline = 0; // the time for an answer begins anew with each alarm
}

const T_AlarmLine* shown_Alarm() {
    if (ErrState.Displayed && *Screen.Alarm.Waiting.Text) return &Screen.Alarm.Waiting;
    return Screen.Alarm.Pending ? &Screen.Alarm : nullptr;
}

void disp_Alarm_v0(i32 alarm) {
    DisplayLock lock(mutex_Display);
    build_AlarmString(alarm);
    disp_AlarmText();
}

void clear_Alarm_v0() {
    {
        DisplayLock lock(mutex_Display);
        Screen.Alarm.Pending = 0;
        *Screen.Alarm.Text = *Screen.Alarm.Text2 = 0;
        Screen.Header_Refresh = 1;
    }
    NC_Set_Alarm(0);
    NC_Save_Alarm();
}

// ---- Boards

// The one board of a mask; null for none or several.
static const T_Slave* one_Slave(u64 slaves) {
    if (get_NbSlavesFromMask(slaves) != 1) return nullptr;
    for (i32 i = 0; i < NbSlaves; i++)
        if (Slave[i].Mask == slaves) return &Slave[i];
    return nullptr;
}

static void disp_Error(i32 alarm, u16 error, u64 slaves) {
    DisplayLock lock(mutex_Display);
    build_AlarmString(alarm);
    append_AlarmString(" : %hu", error);
    if (const T_Slave* slave = one_Slave(slaves)) append_AlarmString(" - " + comment_Text(slave->CommentNum));
    disp_AlarmText();
}
void disp_Alarm_Generic(u16 error, u64 slaves) { disp_Error(ALARM_BOARD, error, slaves); }
void disp_Alarm_Internal(u16 error, u64 slaves) { disp_Error(ALARM_BOARD_INTERNAL_NUMBER, error, slaves); }

void disp_Alarm_Component(u16 component) {
    DisplayLock lock(mutex_Display);
    build_AlarmString(ALARM_COMPONENT);
    // The index must lie within both limits before the table of names is read; otherwise the
    // number is shown.
    if (component < NbComponents && component < NB_COMPONENT_NAMES)
        append_AlarmString(" : %s", COMPONENTS_TABLE_Names[component]);
    else
        append_AlarmString(" : %d", component);
    disp_AlarmText();
}

void disp_Alarm_Timeout(u64 slaves) {
    DisplayLock lock(mutex_Display);
    build_AlarmString(ALARM_NO_ANSWER);
    if (const T_Slave* slave = one_Slave(slaves)) {
        char text[80];
        get_TextComment(slave->CommentNum, text);
        // A board without a text is named by its two numbers instead.
        if (*text == 0) {
            append_AlarmString("  %d / %d", slave->AdFn, slave->AdFnBN);
        } else {
            append_AlarmString(" %s", text);
            const i32 group = slave->Broadcast;
            if (group >= 0 && group < NbBroadcasts && get_NbSlavesFromMask(Broadcast[group].Mask) > 1)
                append_AlarmString(" - %d", slave->AdFnBN);
        }
    }
    disp_AlarmText();
}

void disp_Alarm_FB(i32 alarm, u64 slaves) {
    DisplayLock lock(mutex_Display);
    build_AlarmString(alarm);
    // If the mask holds boards of both sides, the front is named.
    const bool front = (boards_of(CAR_BOARD_ENC_F) & slaves) != 0;
    if (front || (boards_of(CAR_BOARD_ENC_B) & slaves) != 0) { // other boards have neither front nor back
        const size_t length = std::strlen(Screen.Alarm.Text);
        if (length == 0 || Screen.Alarm.Text[length - 1] != ' ') append_AlarmString(" ");
        append_AlarmString(menu_Text(front ? MENU_FRONT : MENU_BACK));
    }
    disp_AlarmText();
}

void disp_Alarm_Board(i32 alarm, u64 slaves) {
    DisplayLock lock(mutex_Display);
    build_AlarmString(alarm);
    if (const T_Slave* slave = one_Slave(slaves)) {
        char text[80];
        get_TextComment(slave->CommentNum, text);
        // Changes ASCII letters only. The bytes of other UTF-8 characters lie outside a to z and
        // stay whole.
        for (char* c = text; *c != 0; c++)
            if (*c >= 'a' && *c <= 'z') *c = static_cast<char>(*c - 'a' + 'A');
        append_AlarmString(" - %s", text);
    }
    disp_AlarmText();
}

i32 get_Nb_Alarms_Display() {
    const DisplayLock lock(mutex_Display);
    i32 nb = 0;
    for (i32 row = 0; row < Alarms.Nb; row++) nb += Alarms.Active[row] != 0;
    return nb;
}
