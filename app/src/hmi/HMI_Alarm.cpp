#include "hmi/HMI_Alarm.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CmdBuffers.h"
#include "config/Components.h"
#include "devices/knitting/Stitch.h"
#include "devices/yarn/YarnTraps.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/HMI_v0.h"
#include "network/Network.h"
#include "records/Bus.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"
#include "screens/run/HMI_Run.h"
#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <ctime>
#include <string>

constexpr i32 MENU_RIGHT = 53, MENU_LEFT = 54, MENU_FRONT = 56, MENU_BACK = 57, MENU_SYSTEM = 74;

void append_AlarmString(const char* format, ...) {
    char text[1024];
    va_list args;
    va_start(args, format);
    std::vsnprintf(text, sizeof text, format, args);
    va_end(args);
    DisplayLock lock(mutex_Display);
    utf8_append(Screen.Alarm.Text, sizeof Screen.Alarm.Text, "%s", text);
}

static void append(const std::string& text) { append_AlarmString("%s", text.c_str()); }

// ---- The line

void build_AlarmString_v0(i32 alarm) {
    DisplayLock lock(mutex_Display);
    auto& line = Screen.Alarm;
    char text[TEXT_SIZE];
    if (line.MaxLen == 0) { // first alarm, or another language
        disp_Header_v0();
        get_TextAlarm(0, text);
        std::string plain; // a translation is no format
        for (const char* c = text; *c != 0; c++) plain.append(*c == '%' ? 2 : 1, *c);
        utf8_print(line.Format, sizeof line.Format, "%s (%%d) : %%s", plain.c_str());
        line.MaxLen = static_cast<u32>(std::max(1, Screen.Columns - utf8_strlen(line.Format) - 5));
    }
    const size_t size = std::min<size_t>(sizeof text, line.MaxLen + 1);
    if (get_TextAlarm(alarm, text, size) == 0) get_TextAlarm(1, text, size);
    utf8_snprintf(line.Text, TEXT_SIZE, line.Format, alarm, text);
    NC_Set_Alarm(alarm);
    line.Number = static_cast<u32>(alarm);
}

void disp_AlarmText() {
    DisplayLock lock(mutex_Display);
    Screen.Alarm.Pending = 1;
    Screen.Header_Refresh = 1;
    NC_Save_Alarm();

    constexpr size_t LOG_LINE = 140; // with its end
    char line[LOG_LINE + 1];
    const std::time_t seconds = clock_Time();
    struct tm now {};
    localtime_r(&seconds, &now);
    std::strftime(line, LOG_LINE, "%d.%m.%Y %H:%M ", &now);
    utf8_append(line, LOG_LINE, "%s", Screen.Alarm.Text);
    write_AlarmLog(std::strcat(line, "\n"));

    const char* program = Sample.Data[std::clamp<i32>(Sample.Current, 0, 11)].Name;
    if (*program != 0 && is_Machine_Running()) {
        utf8_print(line, LOG_LINE, "   %s : %s", comment_Text(299).c_str(), program);
        write_AlarmLog(std::strcat(line, "\n"));
    }
}

void disp_Alarm_v0(i32 alarm) {
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(alarm);
    disp_AlarmText();
}

void clear_Alarm_v0() {
    {
        DisplayLock lock(mutex_Display);
        Screen.Alarm.Pending = 0;
        *Screen.Alarm.Text = 0;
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
    build_AlarmString_v0(alarm);
    append_AlarmString(" : %hu", error);
    if (const T_Slave* slave = one_Slave(slaves)) append(" - " + comment_Text(slave->CommentNum));
    disp_AlarmText();
}
void disp_Alarm_Generic_v0(u16 error, u64 slaves) { disp_Error(9, error, slaves); }
void disp_Alarm_Internal_v0(u16 error, u64 slaves) { disp_Error(45, error, slaves); }

void disp_Alarm_Component_v0(u16 component) {
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(46);
    if (component < NbComponents && component < NB_COMPONENT_NAMES)
        append_AlarmString(" : %s", COMPONENTS_TABLE_Names[component]);
    else
        append_AlarmString(" : %d", component);
    disp_AlarmText();
}

void disp_Alarm_Timeout_v0(u64 slaves) {
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(3);
    if (const T_Slave* slave = one_Slave(slaves)) {
        char text[80];
        get_TextComment(slave->CommentNum, text);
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

void disp_Alarm_FB_v0(i32 alarm, u64 slaves) {
    my_assert(((Component[CAR_BOARD_ENC_B].Mask | Component[CAR_BOARD_ENC_F].Mask) & slaves) != 0);
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(alarm);
    const size_t length = std::strlen(Screen.Alarm.Text);
    if (length == 0 || Screen.Alarm.Text[length - 1] != ' ') append(" ");
    append(menu_Text((Component[CAR_BOARD_ENC_F].Mask & slaves) != 0 ? MENU_FRONT : MENU_BACK));
    disp_AlarmText();
}

void disp_Alarm_Board_v0(i32 alarm, u64 slaves) {
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(alarm);
    if (const T_Slave* slave = one_Slave(slaves)) {
        char text[80];
        get_TextComment(slave->CommentNum, text);
        for (char* c = text; *c != 0; c++)
            if (*c >= 'a' && *c <= 'z') *c = static_cast<char>(*c - 'a' + 'A');
        append_AlarmString(" - %s", text);
    }
    disp_AlarmText();
}

// ---- Stitch cams and motors

struct T_Range {
    u16 first, last;
};
template <size_t N> static bool within(u16 id, const T_Range (&ranges)[N]) {
    return std::any_of(ranges, ranges + N, [id](const T_Range& r) { return id >= r.first && id <= r.last; });
}

void build_Alarm_SystCams_v0(u64, u16 component) {
    static constexpr T_Range SYSTEM_2[] = {{144, 151}, {154, 161}, {196, 199},
                                           {226, 229}, {232, 235}, {268, 283}};
    static constexpr T_Range SYSTEM_3[] = {{236, 239}};
    static constexpr T_Range FRONT[] = {{96, 97},   {124, 131}, {144, 151}, {186, 189}, {196, 197},
                                        {226, 229}, {236, 237}, {252, 259}, {268, 275}};
    static constexpr T_Range RIGHT[] = {{186, 187}, {192, 193}, {226, 227}, {232, 233}};
    static constexpr T_Range LEFT[] = {{188, 189}, {194, 195}, {228, 229}, {234, 235}};
    static constexpr T_Range NUMBERED[] = {{252, 283}};

    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(18);
    append_AlarmString(" %d ", within(component, SYSTEM_2) ? 2 : within(component, SYSTEM_3) ? 3 : 1);
    append(menu_Text(within(component, FRONT) ? MENU_FRONT : MENU_BACK));
    if (within(component, RIGHT)) append(" " + menu_Text(MENU_RIGHT));
    if (within(component, LEFT)) append(" " + menu_Text(MENU_LEFT));
    if (within(component, NUMBERED)) append_AlarmString(" N° %d", (component - 252) % 8 + 1);
}

void disp_Alarm_SystCams_v0(u64 slaves, u16 component) {
    DisplayLock lock(mutex_Display);
    build_Alarm_SystCams_v0(slaves, component);
    disp_AlarmText();
}

static void append_Stitch_Mot(u16 component) {
    char name[2 * TEXT_SIZE + 16] = "";
    add_Stitch_Mot_Name(name, component);
    append_AlarmString("%s", name);
}

void disp_Alarm_Stitch_Init_v0(u64, u16 component) {
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(19);
    append_Stitch_Mot(component);
    disp_AlarmText();
}

// "Movement time-out Stitch motor fault": what happened to a motor, then which kind of motor.
static void build_MotorFault(i32 motor_alarm, u8 fault) {
    if (fault != 128 && fault != 129) {
        build_AlarmString_v0(motor_alarm);
        return;
    }
    build_AlarmString_v0(fault == 128 ? 53 : 58);
    char text[TEXT_SIZE];
    get_TextAlarm(motor_alarm, text);
    append_AlarmString(" %s", text);
}

void disp_Alarm_Stitch_v0(u16 component, u8 fault) {
    DisplayLock lock(mutex_Display);
    build_MotorFault(59, fault);
    append_Stitch_Mot(component);
    disp_AlarmText();
}

void disp_Alarm_LoadUp_Mot_Init_v0(u64, u16 component) {
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(77);
    append_AlarmString("%s", LoadUp.Mot[component == LOAD_UP_MOT_CMD_1 ? 1 : 0].Name);
    disp_AlarmText();
}

void disp_Alarm_LoadUp_Mot_v0(u16 component, u8 fault) {
    DisplayLock lock(mutex_Display);
    build_MotorFault(78, fault);
    const T_LoadUpMot& motor =
        LoadUp.Mot[LoadUp.Mot[1].ID_Cmd == component && LoadUp.Mot[0].ID_Cmd != component];
    append(" " + menu_Text(motor.Type == 0 || motor.Type == 1 ? MENU_LEFT : MENU_RIGHT) + " ");
    disp_AlarmText();
}

void disp_Alarm_Rack_Init_v0() { disp_Alarm_v0(20); }

// ---- Yarn guides and traps

static i32 find_YG(u16 component) {
    i32 i = 1;
    while (i <= YG_All.Nb && YG[i].Mot.ID_St != component) i++;
    return i;
}

void disp_Alarm_YG_Mot_v0(u16 component, u8 fault) {
    const i32 i = find_YG(component);
    my_assert(i <= YG_All.Nb);
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(fault == 18 || fault == 146 ? 47 : 48);
    append_AlarmString(" : %s", YG[i].Name);
    disp_AlarmText();
}

static void disp_YG(i32 alarm, u16 component) {
    const i32 i = find_YG(component);
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(alarm);
    if (i <= YG_All.Nb) append_AlarmString(" : %s", YG[i].Name);
    disp_AlarmText();
}
void disp_Alarm_YG_OverCurrent_v0(u16 component) { disp_YG(54, component); }
void disp_Alarm_YG_Sync_v0(u16 component) { disp_YG(56, component); }

static void disp_YT(i32 alarm, u32 component) {
    const auto is_of = [component](const T_YarnTrapUnit& unit) {
        return unit.ID_Mvt == component || unit.ID_Sel == component;
    };
    const bool left = is_YT_Mot_L() && is_of(YarnTrap.Mot_L), right = is_YT_Mot_R() && is_of(YarnTrap.Mot_R);
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(alarm);
    if (left) append(" : " + comment_Text(630));
    if (right) append((left ? ", " : " : ") + comment_Text(622));
    disp_AlarmText();
}
void disp_Alarm_YT_OverCurrent_v0(u32 component) { disp_YT(54, component); }
void disp_Alarm_YT_Sync_v0(u32 component) { disp_YT(56, component); }

// ---- Selectors, shock, carriage, program

void disp_Alarm_Sel_SC_v0(u64 slaves, u16 fault) {
    disp_Alarm_v0(21);
    clear_Menu();
    const bool front = (Component[CAR_BOARD_ENC_F].Mask & slaves) != 0;
    i32 line = 4;
    for (const i32 bit : {0, 1, 3, 2, 4, 5, 7, 6}) {
        if ((fault & 1 << bit) == 0 || line >= Screen.Menu.Lines) continue;
        const i32 system = (bit < 4) == front ? 1 : 2;
        const bool first_direction = (bit % 4 < 2) == front;
        const std::string text = menu_Text(MENU_SYSTEM) + " " + std::to_string(system) + " " +
                                 menu_Text(front ? MENU_FRONT : MENU_BACK) + " " +
                                 comment_Text(first_direction ? 78 : 79) + " " +
                                 comment_Text(bit == 0 || bit == 3 || bit == 4 || bit == 7 ? 90 : 91);

        const T_ZonePos& zone = Screen.Menu.Pos[line++];
        DisplayLock lock(mutex_Display);
        SGR_Fill(zone.X, zone.Y, zone.X_End, zone.Y_End, 0);
        SGR_PutStr(zone.X, static_cast<u16>(zone.Y + 1), text.c_str(), 1);
    }
}

void disp_Alarm_Shock_v0() {
    const bool front = (static_cast<u16>(Shock.Mask) & static_cast<u16>(Component[SEL_COUNT_F].Mask)) != 0;
    const i32 offset = front ? Sel_All.Offset_F : Sel_All.Offset_B;
    i32 half = Mc.NbNeedles + Sel_All.SelCnt_Dist;
    if (YarnTrap.With_OnBed && front == (Racking.Front == 0)) half += offset + YarnTrap.Nb_L;
    const u16 pos = Shock.Pos;
    const i32 correction = static_cast<u16>(half) / 2 > pos ? 0 : Sel_All.SelCnt_Dist;
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(front ? 37 : 38);
    append_AlarmString(" %d (%d%%)", static_cast<u16>(pos - offset - correction),
                       static_cast<i32>(Shock.Level));
    disp_AlarmText();
}

// Shortens the line so that what follows stays in sight.
static void cut_AlarmLine() {
    string_Trunc(Screen.Alarm.Text, Screen.Alarm.Pos.X_End - 13 * Screen.CharWidth);
}

void disp_Alarm_Appl_v0(u16 number) {
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(50);
    cut_AlarmLine();
    append_AlarmString(" (N° = %hu)", number);
    disp_AlarmText();
}

static const T_CmdStruct& alarm_Pass() {
    const i32 next = CmdManage.READ_NextIndex, current = CmdManage.READ_CurrentIndex;
    return CmdStruct[std::clamp(next >= 0 ? next : current, 0, 2)];
}

void disp_Alarm_Car_OutOfBounds_v0() {
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(49);
    cut_AlarmLine();
    append_AlarmString(" (Rxy = %hu)", static_cast<u16>(alarm_Pass().RowNum));
    disp_AlarmText();
}

void disp_Alarm_Datatag_v0() {
    DisplayLock lock(mutex_Display);
    build_AlarmString_v0(76);
    cut_AlarmLine();
    append_AlarmString(alarm_Pass().DirIndexMask == 0x80 ? " (Rxy = %hu -->)" : " (Rxy = %hu <--)",
                       static_cast<u16>(alarm_Pass().RowNum));
    disp_AlarmText();
}
