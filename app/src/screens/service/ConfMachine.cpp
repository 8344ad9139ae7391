// The machine itself: identity, needle bed, carriage, knitting systems, covers.
#include "Log.h"
#include "carriage/SecuritySettings.h"
#include "comm/CmdNow.h"
#include "config/Carriage.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "config/NeedleBed.h"
#include "config/Settings.h"
#include "config/Statistics.h"
#include "config/Systems.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/Brushes.h"
#include "hmi/HMI_Settings.h"
#include "hmi/SlaveSoftware.h"
#include "hmi/Zones.h"
#include "program/Save.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Work.h"
#include "screens/service/Service.h"
#include <algorithm>

u16 ctrl_Conf_Machine(u8*) {
    static T_SettingsPage page{MENU_MACHINE, update_Variables_Machine, CONFIGURATION};
    const T_LineValue number = {[] { return static_cast<i32>(Mc.SN); },
                                [](i32 value) { // operating times are stored by serial number
                                    // The order matters. The current times are saved while Mc.SN
                                    // still holds the old number, and those of the new number are
                                    // read after the change. Written after the change, the times
                                    // of the old number would land under the new one.
                                    write_StatFile();
                                    Mc.SN = static_cast<u32>(value);
                                    read_StatFile();
                                }};
    char type[40];
    snprintf(type, sizeof type, "%s%02i", Mc.McType, Mc.Gauge);
    return page.run({
        line_Text(TXT_MACHINE_TYPE, type),
        line_Text(TXT_HEADS, std::to_string(Mc.NbHeads)),
        line_Empty(),
        line_Value(TXT_SERIAL_NUMBER, number, 1, 999999999),
        line_Value(TXT_YEAR, Mc.Year, 2000, 2050),
    });
}

// Section Machine holds a copy of gauge and needles, from which the boards are configured.
static i32 write_NeedleBed() {
    const T_Setting bed[] = {{"Gauge", &Mc.Gauge}, {"NbNeedles", &Mc.NbNeedles}};
    write_Settings({"Machine", "Conf"}, bed);
    return update_Variables_NeedleBed();
}

// Both values reach "config.txt" twice through write_NeedleBed, once in section Machine and once
// by update_Variables_NeedleBed. Since the boards are configured from the copy, a new value needs
// a restart.
u16 ctrl_Conf_NeedleBed(u8* restart) {
    constexpr i32 MOST_NEEDLES = 1350; // of a selection
    static T_SettingsPage page{MENU_NEEDLE_BED, write_NeedleBed, CONFIGURATION, is_Machine_Running};
    page.Restart = restart;
    return page.run({
        line_Value(TXT_GAUGE, Mc.Gauge, 5, 18).any_answer().restarts(),
        line_Value(TXT_NEEDLES, Mc.NbNeedles, 1, MOST_NEEDLES).any_answer().restarts(),
    });
}

// Above 130 cm/s only when the carriage motor is geared for it.
static bool set_Vel_Max(i32 speed) {
    u16 factor = 0;
    if (speed > 130) {
        // Up to 130 the components are not consulted. Above that the factor must be readable and
        // below 200: with 199 a speed of 150 is accepted, with 200 it is refused with a message. A
        // failed read refuses as well, but without this message.
        if (read_Components_ConfigFile(CAR_MOT, "Const", IDP::Vel_Num, &factor) != 0) return false;
        if (factor >= 200) {
            disp_Comment(TXT_CHANGE_NOT_POSSIBLE);
            return false;
        }
    }
    Car_Speed.Vel_Max = static_cast<i16>(speed);
    return true;
}

u16 ctrl_Conf_Carriage(u8*) {
    static T_SettingsPage page{MENU_CARRIAGE, update_Variables_Carriage, CONFIGURATION};
    // The limits are taken when the lines are built. The other speeds are thus capped by the
    // maximum speed valid at that moment, while the calibration speed has its own limit of 35. The
    // deceleration positions may lie up to 100 beyond either end: with 1000 needles and a
    // SelCnt_Dist of 50 they range from -100 to 1150.
    const i32 fastest = Car_Speed.Vel_Max, last = Mc.NbNeedles + Sel_All.SelCnt_Dist + 100;
    return page.run({
        line_Value(TXT_MAX_SPEED, {[] { return Car_Speed.Vel_Max; }, set_Vel_Max}, 20, 160).bounded(),
        line_Value(TXT_CARRIAGE_MANUAL_SPEED, Car_Speed.Vel_Man, 20, fastest).bounded(),
        line_Value(TXT_INIT_SPEED, Car_Speed.Vel_Init, 20, fastest).bounded(),
        line_Value(TXT_COUNTER_SPEED, Car_Speed.Vel_Init_Cpt, 20, fastest).bounded(),
        line_Value(TXT_CALIBRATION_SPEED, Car_Speed.Vel_Adjust_Cpt, 20, 35).bounded(),
        line_Value(TXT_DECELERATION_RIGHT, Car_Speed.CarDecel_Pos_R, -100, last)
            .bounded()
            .locked(is_Machine_Running),
        line_Value(TXT_DECELERATION_LEFT, Car_Speed.CarDecel_Pos_L, -100, last)
            .bounded()
            .locked(is_Machine_Running),
        line_Value(TXT_DECELERATION_SPEED, Car_Speed.CarDecel_Vel, 20, fastest).bounded(),
        line_Value(TXT_DECELERATION_RAMP_LIMIT, Car_Speed.CarDecel_RampLimit, 20, fastest).bounded(),
    });
}

// Tells whether the sinker line is offered. The model must lie in the given range of types and not
// be the one with four cams. Sinkers that are already fitted settle the question; only without
// them is the software of the slave board checked, as the second operand is then evaluated.
static bool can_Have_Sinkers() {
    if (Mc.DEZ_Type < MODEL_ROTKA || Mc.DEZ_Type > MODEL_VELKOR_WEAVING || is_Model(MODEL_FOUR_CAMS))
        return false;
    return is_Sinker_with() || check_Slave_Software(3, "QDRT_03.1.6.0", 1, 0) == 0;
}

u16 ctrl_Conf_System(u8* restart) {
    // The page covers settings that belong to four sections, so one write has to run all four
    // update functions.
    static T_SettingsPage page{MENU_SYSTEM,
                               write_All<update_Variables_SystCams, update_Variables_System,
                                         update_Variables_Brushes, update_Variables_Sinker>,
                               CONFIGURATION, is_Machine_Running};
    page.Restart = restart;
    // The limits below are counted in half needles, the fields in counts of the carriage. Gauge is
    // needles per inch, so one inch is twice the gauge: 24 half needles for gauge 12.
    const i32 half = Cnt.Half_Needle, width = 2 * Sel_All.SelCnt_Dist, inch = 2 * Mc.Gauge;
    const auto half_Needles = [=](i32 comment, auto& field, i32 min, i32 max) {
        // Passing half as the unit lets the operator see and enter half needles while the field
        // keeps counts.
        return line_Value(comment, field, min, max, half);
    };
    const T_LineValue brushes = {machine_with_brushes, [](i32 on) { activate_brushes(on != 0); }};
    const T_LineValue sinkers = {is_Sinker_with, [](i32 on) { activate_sinker(on != 0); }};
    const T_LineValue point = {
        [] { return get_Sinker_optimization() < 2 ? i32(get_Sinker_optimization()) : 2; },
        [](i32 n) { set_Sinker_optimization(static_cast<u32>(n)); }};
    const T_LineValue cams = {[] { return kind_TransfCam() == 1; },
                              [](i32 on) { return set_TransfCam_Kind(on != 0) != 0; }};

    // The upper limit of the zero offset is the distance from the first alignment to the first
    // centre, converted to half needles: centre 400, alignment 100 and 10 counts per half needle
    // give 30. Without the max an alignment beyond the centre would give a negative limit.
    std::vector<T_PageLine> lines = {
        line_Text(TXT_KNITTING_SYSTEMS, std::to_string(System.Nb)),
        line_YesNo(TXT_BRUSHES_FITTED, brushes),
        half_Needles(TXT_STITCH_ZERO_OFFSET, System.Offset_0_Stitch, 0,
                     std::max(0, (System.Centre[0] - System.Align[0]) / half)),
    };
    // Lines for all three systems are added and those beyond System.Nb hidden. The operator sees
    // systems counted from 1.
    for (i32 s = 0; s < 3; s++)
        lines.push_back(half_Needles(TXT_SYSTEM_CENTRE, System.Centre[s], 0, width)
                            .param(s + 1)
                            .asked(TXT_THIS_SYSTEM_CENTRE)
                            .shown(s < System.Nb));
    // Align holds a pair for each system. Index 3 gives 3 / 2 + 1 = system 2 and 3 % 2 = 1, the
    // text after TXT_SYSTEM_ALIGN_LEFT; the two texts must therefore stay next to each other. The
    // range reaches two inches past the width on both sides.
    for (i32 i = 0; i < 6; i++)
        lines.push_back(
            half_Needles(TXT_SYSTEM_ALIGN_LEFT + i % 2, System.Align[i], -2 * inch, width + 2 * inch)
                .param(i / 2 + 1)
                .asked(TXT_THIS_SYSTEM_ALIGN)
                .shown(i / 2 < System.Nb));
    // Read once for the lines below: the inputs and the optimisation of the sinkers appear only
    // with active sinkers.
    const bool active = is_Sinker_active();
    lines.push_back(line_YesNo(TXT_SINKERS_FITTED, sinkers).shown(can_Have_Sinkers()));
    lines.push_back(line_YesNo(TXT_SINKER_INPUTS_FITTED, Sinker.Control).shown(active));
    lines.push_back(line_Choice(TXT_SINKER_OPTIMISATION, point, {TXT_FIRST, TXT_SECOND, TXT_NONE})
                        .shown(active && is_Weaving_Machine() && Mc.Gauge != 16));
    lines.push_back(line_YesNo(TXT_PLAIN_TRANSFER_CAMS, cams).shown(is_Mc_with_Came_Simple()));
    const u16 key = page.run(lines);
    // The sinker settings may have changed on the page, so the loaded program is checked against
    // them after every return of run, whichever key ended it.
    close_Unfit_Program(Sinker_Check());
    return key;
}

// In a run the cover's input is watched anew: a cover that is already open is reported at once.
static void apply_Cover(u16 input) {
    // Without the component, or with the machine at rest, nothing is sent. The input number is
    // captured by value because the command is put together inside send_Now.
    if (component_exists(input) && is_Machine_Running())
        send_Now([=](i32 buffer, T_Chain& chain) { chain.add(cmd_Watch(buffer, input, 1, 0)); });
}

// The line of the upper cover appears only on machines that have its input.
u16 ctrl_Conf_Security(u8* restart) {
    static T_SettingsPage page{MENU_SECURITY, update_Variables_Security, CONFIGURATION, while_Driven};
    page.Restart = restart;
    return page.run({
        line_YesNo(TXT_COVER_SECURITY, McState.Sec_Cover).changed([] {
            // The callback runs after the field has changed: it logs the new state and then passes
            // the cover's input on.
            LOG_USER(" Cover  Security : %s", McState.Sec_Cover ? "Enable" : "Disable");
            apply_Cover(COVER_SEC);
        }),
        line_YesNo(TXT_UPPER_COVER_SECURITY, McState.Sec_UpCover)
            .shown(component_exists(OPTICAL_UP_YARN_SEC))
            .changed([] {
                LOG_USER(" Upper  Security : %s", McState.Sec_UpCover ? "Enable" : "Disable");
                apply_Cover(OPTICAL_UP_YARN_SEC);
            }),
    });
}
