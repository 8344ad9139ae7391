/*
 * Moves the operating counters between `McState`, which holds seconds, and two stores that hold
 * minutes: the section Machine/Stat and a text file of the machine's own. read_Statistics
 * overwrites the counters, while read_StatFile only raises them, so the text file has to be read
 * second to have an effect. update_Statistics_ConfigFile writes both stores. Each text file is
 * built beside the old one by create_File and replaces it in close_File, so an interrupted write
 * leaves the old file whole.
 */
#include "config/Statistics.h"
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "config/Sample.h"
#include "config/Settings.h"
#include "config/Version.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {
// First line of each file written here; read_StatFile takes nothing from a file that begins
// otherwise. It is read back into a u16, so it must stay below 65536.
constexpr u32 FAMILY = 4699;
constexpr i32 MINUTE = 60;
constexpr char PART[] = ".part";

// The counters that are kept in minutes, in the order of the statistics file.
struct T_Counter {
    const char* Name;
    Atomic<i32>* Seconds;
};
const T_Counter TURN_ON{"mn_TurnOn", &McState.Stat_TurnOn}, CAR_MOVE{"mn_CarMove", &McState.Stat_CarMove},
    MODIF_TURN_ON{"mn_Modif_TurnOn", &McState.Stat_Modif_TurnOn},
    MODIF_CAR_MOVE{"mn_Modif_CarMove", &McState.Stat_Modif_CarMove};

// Keeps the larger value, so reading the same file twice, or one with smaller values, changes
// nothing.
void raise(Atomic<i32>* counter, i32 value) { *counter = std::max<i32>(*counter, value); }

// Path of the statistics file. A slash in the type name would lead to another folder.
void name_StatFile(char (&path)[130]) {
    snprintf(path, sizeof path, "/home/user/%s-%05u.txt", Mc.McType, Mc.SN);
    // Starts behind the folder, whose own slashes must stay: type "A/B" with number 42 gives
    // /home/user/A_B-00042.txt.
    for (char* p = path + strlen("/home/user/"); *p; ++p)
        if (*p == '/') *p = '_';
}

// Begins a new file beside the old one, with its four header lines; close_File puts it in place.
FILE* create_File(const char* path) {
    FILE* file = fopen((std::string(path) + PART).c_str(), "w");
    if (!file) return nullptr;
    const time_t now = clock_Time();
    my_assert_Text(now != static_cast<time_t>(-1), "TimeSystem != (time_t) -1");
    tm local{};
    localtime_r(&now, &local);
    char date[20] = "", version[40];
    // Date and time take 19 characters and the closing zero the 20th. When strftime returns 0 the
    // buffer's content is undefined, so it is emptied before it is printed.
    if (!strftime(date, sizeof date, "%d.%m.%Y %H:%M:%S", &local)) date[0] = 0;
    snprintf(version, sizeof version, "%i.%i.%i", APPL_VERSION_MAJOR, APPL_VERSION_MINOR, APPL_VERSION_SUB);
    // read_StatFile checks this line and skips the next three unread; a header line added or
    // removed here must be counted there too.
    fprintf(file, "%-6u\n", FAMILY);
    fprintf(file, "%-12lld      # Creation date of the file (time_t) : %s\n", static_cast<long long>(now),
            date);
    fprintf(file, "%-12s      # Version of the Application\n", version);
    fprintf(file, "0                 # File format\n");
    return file;
}
void close_File(FILE* file, const char* path) {
    const std::string part = std::string(path) + PART;
    // Buffered text may reach the disk only in fclose, so a full disk can show up here; the part
    // is then deleted and the old file stays.
    if (fclose(file) == 0)
        put_in_Place(part.c_str(), path);
    else
        remove(part.c_str());
}
}

void read_Statistics() {
    McState.Stat_Modif_Nb = 0;
    McState.StopAlarm_Delay = 0;
    for (const T_Counter& counter : {TURN_ON, CAR_MOVE, MODIF_TURN_ON, MODIF_CAR_MOVE}) {
        // The value passes through a local variable, so the counter itself doesn't hold minutes in
        // between: 90 in the file becomes 5400 seconds.
        u32 minutes = 0;
        const T_Setting table[] = {{counter.Name, SET_DWORD, &minutes}};
        read_Settings({"Machine", "Stat"}, table);
        *counter.Seconds = static_cast<i32>(minutes * MINUTE);
    }
    const T_Setting table[] = {{"mn_Modif_Nb", &McState.Stat_Modif_Nb},
                               {"mn_StopAlarm", &McState.StopAlarm_Delay}};
    read_Settings({"Machine", "Stat"}, table);
}

static void write_Counters() {
    const time_t TimeSystem = clock_Time();
    my_assert_Text(TimeSystem != static_cast<time_t>(-1), "TimeSystem != (time_t) -1");
    // The time since the start is added only to the written value. Stat_TurnOn stays as it is, so
    // repeated calls don't count the same run twice. Half a minute is added to round: 3600 s plus
    // a run of 90 s gives 3720 / 60 = 62, a run of 89 s gives 61.
    const i32 run = static_cast<i32>(TimeSystem - McState.Time_StartMc);
    write_Attribute(TURN_ON.Name, SET_DWORD, (McState.Stat_TurnOn + run + MINUTE / 2) / MINUTE);
    write_Attribute(CAR_MOVE.Name, SET_DWORD, (McState.Stat_CarMove + MINUTE / 2) / MINUTE);
    if (McState.Stat_Modif_Nb != 0) {
        write_Attribute("mn_Modif_Nb", SET_INT, McState.Stat_Modif_Nb);
        // These two are cut to whole minutes, not rounded: 119 s gives 1.
        write_Attribute(MODIF_TURN_ON.Name, SET_DWORD, McState.Stat_Modif_TurnOn / MINUTE);
        write_Attribute(MODIF_CAR_MOVE.Name, SET_DWORD, McState.Stat_Modif_CarMove / MINUTE);
    }
    write_Attribute("mn_Greasing", SET_DWORD, Greasing.Next); // hours
    write_Attribute("mn_Gr_Delay", SET_WORD, Greasing.Delay);
    write_Attribute("mn_StopAlarm", SET_WORD, McState.StopAlarm_Delay);
}

i32 update_Statistics_ConfigFile() {
    // Until every setting has been read, the counters hold their defaults and must not be written.
    if (McState.Time_StartMc == 0 || !Settings_Loaded) return 0;
    {
        // The inner block ends the cursor's life before the statistics file is written, which
        // doesn't need the configuration.
        ConfigCursor cursor;
        // A missing section is no broken invariant here: this runs after every run.
        if (find_Path({"Machine", "Stat"}) == 0) write_Counters();
        if (find_Path({"Sample"}) == 0) {
            write_Attributes(SAMPLE_COUNTERS);
            write_Attributes(SAMPLE_SETTINGS);
        }
    }
    write_StatFile();
    return 0;
}

void write_StatFile() {
    char path[130];
    name_StatFile(path);
    if (FILE* file = create_File(path)) {
        // The lines carry no names: their order must match the list of counters in read_StatFile.
        // The third is a plain number, the others are minutes.
        fprintf(file, "%u\n%u\n%i\n%u\n%u\n", static_cast<u32>(McState.Stat_TurnOn) / MINUTE,
                static_cast<u32>(McState.Stat_CarMove) / MINUTE, McState.Stat_Modif_Nb.load(),
                static_cast<u32>(McState.Stat_Modif_TurnOn) / MINUTE,
                static_cast<u32>(McState.Stat_Modif_CarMove) / MINUTE);
        close_File(file, path);
    }
    constexpr char DISPLAY[] = "/home/user/A2g.txt";
    if (FILE* file = create_File(DISPLAY)) {
        fprintf(file, "%hu\n", McState.Contrast.load());
        close_File(file, DISPLAY);
    }
}

void read_StatFile() {
    char path[130], line[129];
    name_StatFile(path);
    if (ctrl_FilePresence(path) != 1) return;
    FILE* file = fopen(path, "r");
    if (!file) return;
    u16 family = 0;
    if (fgets(line, sizeof line, file) && sscanf(line, "%hu", &family) == 1 && family == FAMILY) {
        for (i32 i = 0; i < 3; ++i)
            if (!fgets(line, sizeof line, file)) break;
        for (Atomic<i32>* counter : {TURN_ON.Seconds, CAR_MOVE.Seconds, &McState.Stat_Modif_Nb,
                                     MODIF_TURN_ON.Seconds, MODIF_CAR_MOVE.Seconds}) {
            // A file that ends early leaves the remaining counters as they are; a line that can't
            // be read as a number passes over its own counter only.
            if (!fgets(line, sizeof line, file)) break;
            u32 value = 0;
            i32 number = 0;
            // Told apart by address, because this one is a count and isn't converted. For the
            // others a line "120" raises the counter to at least 7200 seconds.
            if (counter == &McState.Stat_Modif_Nb) {
                if (sscanf(line, "%i", &number) == 1) raise(counter, number);
            } else if (sscanf(line, "%u", &value) == 1) {
                raise(counter, static_cast<i32>(value * MINUTE));
            }
        }
    }
    fclose(file);
}
