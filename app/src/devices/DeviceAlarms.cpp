/*
 * Turns device faults into text on the alarm line. A typical function takes the display lock,
 * starts the line with build_AlarmString, appends what identifies the culprit and shows it with
 * disp_AlarmText. The lock covers the whole sequence because the line is shared, and another
 * thread could otherwise mix its own text in. Component numbers become names through the component
 * name or the records of load-up motors, yarn guides and yarn traps. Selector shorts also fill
 * lines of the menu area, and program alarms take their row number from the pass being read.
 */
#include "devices/DeviceAlarms.h"
#include "comm/MT_Generic_Out.h"
#include "config/Vocabulary.h"
#include "devices/fabric/LoadUp.h"
#include "devices/knitting/Stitch.h"
#include "devices/yarn/YarnTraps.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Bus.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <cstdio>
#include <string>

// ---- Stitch cams and motors

// Names of cams and their inputs end in the system and the bed: "CAM_9_CMD_S2_F", "CAM_TRANSF_R_CTRL_S1_B".
void build_Alarm_SystCams(u64, u16 component) {
    // "CAM_9_CMD_S2_F" gives system 2, front and "N° 9". "CAM_TRANSF_R_CTRL_S1_B" gives system 1,
    // back and right, without a number, because no digits follow "CAM_". The name must not be
    // empty, since its last character selects the bed.
    const std::string name = get_Component_Name(component);
    const auto has = [&](const char* part) { return name.find(part) != name.npos; };
    DisplayLock lock(mutex_Display);
    build_AlarmString(ALARM_STITCH_CAM);
    // A name with neither "_S3_" nor "_S2_" counts as system 1.
    append_AlarmString(has("_S3_") ? " 3 " : has("_S2_") ? " 2 " : " 1 ");
    append_AlarmString(menu_Text(name.back() == 'F' ? MENU_FRONT : MENU_BACK));
    if (has("TRANSF_R_")) append_AlarmString(" " + menu_Text(MENU_RIGHT));
    if (has("TRANSF_L_")) append_AlarmString(" " + menu_Text(MENU_LEFT));
    i32 number = 0;
    if (std::sscanf(name.c_str(), "CAM_%d", &number) == 1) append_AlarmString(" N° %d", number);
}

void disp_Alarm_SystCams(u64 slaves, u16 component) {
    // Held from building to showing. build_Alarm_SystCams takes the same lock again, so one thread
    // must be able to nest it.
    DisplayLock lock(mutex_Display);
    build_Alarm_SystCams(slaves, component);
    disp_AlarmText();
}

static void append_Stitch_Mot(u16 component) {
    char name[2 * TEXT_SIZE + 16] = "";
    add_Stitch_Mot_Name(name, component);
    // The name goes through "%s" so that a percent sign in it isn't read as a format.
    append_AlarmString("%s", name);
}

void disp_Alarm_Stitch_Init(u64, u16 component) {
    DisplayLock lock(mutex_Display);
    build_AlarmString(ALARM_STITCH_MOTOR_NOT_READY);
    append_Stitch_Mot(component);
    disp_AlarmText();
}

// "Movement time-out Stitch motor fault": what happened to a motor, then which kind of motor.
static void build_MotorFault(i32 motor_alarm, u8 fault) {
    // Time-out and busy are put before the text of the motor kind. Any other code shows that text
    // alone.
    if (fault != MOTOR_FAILS && fault != MOTOR_BUSY) {
        build_AlarmString(motor_alarm);
        return;
    }
    build_AlarmString(fault == MOTOR_FAILS ? ALARM_MOVEMENT_TIME_OUT : ALARM_MOTOR_BUSY);
    // The line was started with the cause, so the motor's text is fetched separately and appended
    // to it.
    char text[TEXT_SIZE];
    get_TextAlarm(motor_alarm, text);
    append_AlarmString(" %s", text);
}

void disp_Alarm_Stitch(u16 component, u8 fault) {
    DisplayLock lock(mutex_Display);
    build_MotorFault(ALARM_STITCH_MOTOR, fault);
    append_Stitch_Mot(component);
    disp_AlarmText();
}

void disp_Alarm_LoadUp_Mot_Init(u64, u16 component) {
    DisplayLock lock(mutex_Display);
    build_AlarmString(ALARM_LOAD_UP_NOT_READY);
    append_AlarmString("%s", LoadUp.Mot[LoadUp_Motor(component)].Name);
    disp_AlarmText();
}

void disp_Alarm_LoadUp_Mot(u16 component, u8 fault) {
    DisplayLock lock(mutex_Display);
    build_MotorFault(ALARM_LOAD_UP_MOTOR, fault);
    const T_LoadUpMot& motor = LoadUp.Mot[LoadUp_Motor(component)];
    append_AlarmString(" " + menu_Text(is_Left(motor) ? MENU_LEFT : MENU_RIGHT) + " ");
    disp_AlarmText();
}

void disp_Alarm_Rack_Init() { disp_Alarm_v0(ALARM_RACKING_INIT); }

// ---- Yarn guides and traps

static i32 find_YG(u16 component) {
    // Guides stand in entries 1 to YG_All.Nb. When none has this motor the result is Nb + 1, so
    // callers must compare it with Nb before they use it as an index.
    i32 i = 1;
    while (i <= YG_All.Nb && YG[i].Mot.ID_St != component) i++;
    return i;
}

static void disp_YG(i32 alarm, u16 component) {
    const i32 i = find_YG(component);
    DisplayLock lock(mutex_Display);
    build_AlarmString(alarm);
    // An unknown component still raises the alarm, just without a name.
    if (i <= YG_All.Nb) append_AlarmString(" : %s", YG[i].Name);
    disp_AlarmText();
}
// The two phasing codes share one text; all other codes are shown as a fault of the guide motor.
void disp_Alarm_YarnGuides(u16 component, u8 fault) {
    disp_YG(fault == MOTOR_NOT_IN_PHASE || fault == MOTOR_NOT_PHASED ? ALARM_GUIDE_PHASING
                                                                     : ALARM_GUIDE_MOTOR,
            component);
}
void disp_Alarm_YG_OverCurrent(u16 component) { disp_YG(ALARM_OVER_CURRENT, component); }
void disp_Alarm_YG_Sync(u16 component) { disp_YG(ALARM_MOTOR_SYNC, component); }

// A trap unit has two components, movement and selection, and either one identifies it. If neither
// unit matches, the alarm appears without a side.
static void disp_YT(i32 alarm, u32 component) {
    const auto is_of = [component](const T_YarnTrapUnit& unit) {
        return unit.ID_Mvt == component || unit.ID_Sel == component;
    };
    // The presence check comes first, so the numbers of a unit that the machine lacks are not
    // compared.
    const bool left = is_YT_Mot_L() && is_of(YarnTrap.Mot_L), right = is_YT_Mot_R() && is_of(YarnTrap.Mot_R);
    DisplayLock lock(mutex_Display);
    build_AlarmString(alarm);
    if (left) append_AlarmString(" : " + comment_Text(TXT_LEFT_TRAP));
    if (right) append_AlarmString((left ? ", " : " : ") + comment_Text(TXT_RIGHT_TRAP));
    disp_AlarmText();
}
void disp_Alarm_YT_OverCurrent(u32 component) { disp_YT(ALARM_OVER_CURRENT, component); }
void disp_Alarm_YT_Sync(u32 component) { disp_YT(ALARM_MOTOR_SYNC, component); }

// ---- Selectors, shock, carriage, program

void disp_Alarm_Sel_SC(u64 slaves, u16 fault) {
    disp_Alarm_v0(ALARM_SELECTOR_SHORT);
    clear_Menu();
    // One board of the front bed in `slaves` is enough to make the whole message speak of the
    // front.
    const bool front = (boards_of(CAR_BOARD_ENC_F) & slaves) != 0;
    i32 line = 4;
    // Bits 2 and 3, and 6 and 7, change places so that "first" is listed before "second" for each
    // direction.
    for (const i32 bit : {0, 1, 3, 2, 4, 5, 7, 6}) {
        if ((fault & 1 << bit) == 0 || line >= Screen.Menu.Lines) continue;
        // The back bed reads the bits in mirrored order. Bit 0 means system 1, TXT_RL, first on
        // the front, but system 2, TXT_LR, first on the back. A front fault of 0x09 (bits 0 and 3)
        // fills two lines: system 1 TXT_RL first, then system 1 TXT_LR first.
        const i32 system = (bit < 4) == front ? 1 : 2;
        const bool first_direction = (bit % 4 < 2) == front;
        const std::string text =
            menu_Text(MENU_SYSTEM) + " " + std::to_string(system) + " " +
            menu_Text(front ? MENU_FRONT : MENU_BACK) + " " +
            comment_Text(first_direction ? TXT_RL : TXT_LR) + " " +
            comment_Text(bit == 0 || bit == 3 || bit == 4 || bit == 7 ? TXT_FIRST : TXT_SECOND);

        // The line advances only for bits that are set, so the list has no gaps.
        const T_ZonePos& zone = Screen.Menu.Pos[line++];
        DisplayLock lock(mutex_Display);
        SGR_Fill(zone.X, zone.Y, zone.X_End, zone.Y_End, 0);
        SGR_PutStr(zone.X, static_cast<u16>(zone.Y + 1), text.c_str(), 1);
    }
}

void disp_Alarm_Shock() {
    const bool front = (static_cast<u16>(Shock.Mask) & static_cast<u16>(boards_of(SEL_COUNT_F))) != 0;
    const i32 offset = front ? Sel_All.Offset_F : Sel_All.Offset_B;
    i32 half = Mc.NbNeedles + Sel_All.SelCnt_Dist;
    // The extra length applies to a front shock while Racking.Front is 0, or to a back shock while
    // it is not.
    if (YarnTrap.With_OnBed && front == (Racking.Front == 0)) half += offset + YarnTrap.Nb_L;
    // Copied once, so that the comparison and the number shown use the same position.
    const u16 pos = Shock.Pos;
    // From the middle on, the position also contains SelCnt_Dist, which is taken off again. With
    // 1200 needles, a distance of 40, an offset of 10 and no traps on the bed, the middle is 620:
    // position 500 shows 490, position 700 shows 650.
    const i32 correction = static_cast<u16>(half) / 2 > pos ? 0 : Sel_All.SelCnt_Dist;
    DisplayLock lock(mutex_Display);
    build_AlarmString(front ? ALARM_SHOCK_FRONT : ALARM_SHOCK_BACK);
    append_AlarmString(" %d (%d%%)", static_cast<u16>(pos - offset - correction),
                       static_cast<i32>(Shock.Level));
    disp_AlarmText();
}

// Shortens the line so that what follows stays in sight.
static void cut_AlarmLine() {
    // Keeps 13 character widths free at the right, as many as " (N° = 65535)" takes. Call it after
    // build_AlarmString and before the number is appended, or the number itself would be cut.
    string_Trunc(Screen.Alarm.Text, Screen.Alarm.Pos.X_End - 13 * Screen.CharWidth);
}

void disp_Alarm_Appl(u16 number) {
    DisplayLock lock(mutex_Display);
    build_AlarmString(ALARM_APPLICATION);
    cut_AlarmLine();
    append_AlarmString(" (N° = %hu)", number);
    disp_AlarmText();
}

// The pass that comes next has priority over the current one. With next = 1 and current = 0 the
// result is pass 1; with next = -1 and current = 2 it is pass 2. If both are -1, the clamp yields
// entry 0, so the index stays within the three passes.
static const T_CmdStruct& alarm_Pass() {
    const i32 next = CmdManage.READ_NextIndex, current = CmdManage.READ_CurrentIndex;
    return CmdStruct[std::clamp(next >= 0 ? next : current, 0, 2)];
}

void disp_Alarm_Car_OutOfBounds() {
    DisplayLock lock(mutex_Display);
    build_AlarmString(ALARM_TRAVEL_OUT_OF_RANGE);
    cut_AlarmLine();
    append_AlarmString(" (Rxy = %hu)", static_cast<u16>(alarm_Pass().RowNum));
    disp_AlarmText();
}

void disp_Alarm_Datatag() {
    DisplayLock lock(mutex_Display);
    build_AlarmString(ALARM_PROGRAM_DATA);
    cut_AlarmLine();
    // 0x80 draws the arrow to the right; any other mask draws it to the left.
    append_AlarmString(alarm_Pass().DirIndexMask == 0x80 ? " (Rxy = %hu -->)" : " (Rxy = %hu <--)",
                       static_cast<u16>(alarm_Pass().RowNum));
    disp_AlarmText();
}
