#include "hmi/HMI_Busy.h"
#include "Clock.h"
#include "Log.h"
#include "Platform.h"
#include "config/ConfigFile.h"
#include "config/Statistics.h"
#include "gui/DFB_Image.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include <unistd.h>

// ---- Spinner

void disp_SignalProcessing() {
    constexpr u16 SIZE = 26;
    if (platform_Thread_Priority(20) != 0) {
        LOG_ERROR("Error : modification of parametres of disp_SignalProcessing thread");
        ErrorClose();
        _exit(static_cast<u8>(-887));
    }
    i32 k = 0;              // picture of the wheel; the next job goes on from there
    constexpr i32 POLL = 5; // ms; end_init waits that long for the spinner's end
    while (McState.Run) {
        if (!DispProcess.Active) {
            sleep_ms(100);
            continue;
        }
        DispProcess.Ack = 0;
        const u16 x = DispProcess.X, y = DispProcess.Y, top = static_cast<u16>(y - 4);
        const bool pictures = DispProcess.Pictures;
        bool drawn = false; // false = the job ended first: there is nothing of ours to erase
        for (; DispProcess.Active && McState.Run; k = (k + 1) % 8) {
            {
                DisplayLock lock(mutex_Display);
                if (pictures) {
                    SGR_Fill2(&dflt_ctx, x, top, x + SIZE - 1, top + SIZE - 1, 0);
                    Show_Img_Part(180 + SIZE * k, 604, SIZE, SIZE, x, top);
                } else {
                    const char frame[] = {"|/-\\"[k % 4], 0};
                    SGR_PutStr2(&dflt_ctx, x, static_cast<u16>(y + 1), frame, 1);
                }
            }
            drawn = true;
            for (i32 ms = pictures ? 80 : 200; ms > 0 && DispProcess.Active && McState.Run; ms -= POLL)
                sleep_ms(POLL);
        }
        if (pictures && drawn) {
            DisplayLock lock(mutex_Display);
            SGR_Fill2(&dflt_ctx, x, top, x + SIZE - 1, top + SIZE - 1, 0);
        }
        DispProcess.Ack = 1;
    }
}

static void start_Spinner(i32 x, i32 y) {
    DispProcess.X = static_cast<u16>(x);
    DispProcess.Y = static_cast<u16>(y);
    DispProcess.Pictures = MultiSurface != nullptr && Theme.IconMode == 1;
    DispProcess.Active = 1;
}

void end_init() {
    if (!DispProcess.Active) return;
    DispProcess.Active = 0;
    while (!DispProcess.Ack && McState.Run) sleep_ms(1);
}

void disp_ProcessRunning() {
    end_init(); // a spinner that runs at another place must stop first
    clear_Comment();
    clear_Menu();
    const auto& menu = Theme.Menu;
    const i32 left = Screen.Menu.Pos[Screen.Menu.MidLine > 0 ? Screen.Menu.MidLine - 1 : 0].X,
              width = Screen_Menu_Width();
    const i32 y = menu.Pos.Y + static_cast<i32>(menu.Lines) * menu.Pos.LineHeight / 2;
    std::string wait = comment_Text(TXT_PLEASE_WAIT), working = comment_Text(TXT_WORKING);
    if (wait.empty()) wait = DispProcess.Text1;
    if (working.empty()) working = DispProcess.Text2;

    DisplayLock lock(mutex_Display);
    SGR_PutStr(static_cast<u16>(left + (width - SGR_StrWidth(working.c_str()) - 1) / 2),
               static_cast<u16>(y + 49), working.c_str(), 0);
    const i32 text_width = SGR_StrWidth(wait.c_str()),
              x = left + (width - text_width - 3 * Screen.CharWidth - 1) / 2;
    SGR_PutStr(static_cast<u16>(x), static_cast<u16>(y), wait.c_str(), 1);
    start_Spinner(x + text_width + Screen.CharWidth, y);
}

void show_init(i32* line, i32 comment) {
    const T_ZonePos& zone = Screen.Menu.Pos[*line < Screen.Menu.Lines ? *line : Screen.Menu.Lines - 1];
    {
        DisplayLock lock(mutex_Display);
        SGR_PutStr(static_cast<u16>(zone.X + 100), zone.Y, comment_Text(comment).c_str(), 1);
    }
    start_Spinner(zone.X + 70, zone.Y);
    (*line)++;
}

// ---- Date and carriage time

static Atomic<u8> DispCurrentDate;
static Atomic<i64> TimeSystem_Prev; // movement is counted up to this time; 0 = the carriage stands
static i32 NbLoops = 0;             // calls since the date was drawn

void DisplayCurrentDate(u8 on) {
    DispCurrentDate = on;
    if (on) disp_CurrentDate(clock_Time());
}

i64 manage_CurrentDate(i64 time) {
    if (!DispCurrentDate) return 0;
    if (time == 0) return TimeSystem_Prev;
    // Counted at every call, not at the end of the movement: a run may last for days. Stored once an hour, in case the
    // power fails.
    const i32 hours = McState.Stat_CarMove / 3600;
    if (TimeSystem_Prev != 0) McState.Stat_CarMove += static_cast<i32>(time - TimeSystem_Prev);
    if (McState.Stat_CarMove / 3600 != hours) {
        update_Statistics_ConfigFile();
        update_ConfigFile();
    }
    TimeSystem_Prev = McState.CarMode != CAR_MODE_STOP ? time : 0;
    if (NbLoops > 5) {
        disp_CurrentDate(time);
        NbLoops = 0;
    }
    NbLoops++;
    return 0;
}

i32 CarMov_Minutes() {
    const i64 start = manage_CurrentDate(0), now = clock_Time();
    return (McState.Stat_CarMove + 30) / 60 + (start != 0 ? static_cast<i32>((now - start) / 60) : 0);
}
