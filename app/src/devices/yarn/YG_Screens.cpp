// Settings pages of the yarn guides, and their initialisation by hand.
#include "comm/Download.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "devices/Device.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/AccessCodes.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "program/Save.h"
#include "records/McState.h"
#include "records/Sample.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <cstdio>
#include <cstdlib>

u16 hmi_Init_YarnGuides_All() {
    return hmi_Init_Device(MENU_YARN_GUIDE, [] { return init_YarnGuides_All(4); });
}

// ---- Configuration

static i32 write_Configuration() {
    u8 restart = 0;
    // While the machine runs this step is left out, so the tensions that a program has set stay in
    // force.
    if (!is_Machine_Running()) calc_Variables_YarnFeeder(); // it also clears the tensions set by a program
    if (YF_All.Nb > 0) ctrl_Conf_Board_YarnFedeer(&restart);
    update_Variables_YarnGuides();
    update_Variables_YarnFeeders();
    // The result is -1 when the check of the feeder boards has asked for a restart, else 0.
    return restart ? -1 : 0;
}

static void tell_Motors(u32 parameter, u16 value) {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const u16 motor = YG[i].Mot.ID_St;
        // Only a motor that exists is sent the value, but the configuration file is updated for
        // the motors of all guides, present or not.
        if (component_exists(motor)) update_Conf_OnSlave(motor, parameter, value);
        update_Components_ConfigFile(motor, "Conf", parameter, &value);
    }
}

// The three speeds as text, "30 75 120". Each must be at least as fast as the one before; an invalid one isn't changed.
static i32 edit_Speeds() {
    // Returns how many speeds have changed, 0 when the input is given up. The numbers are judged
    // from left to right, since each limit depends on the speed stored before it.
    auto& mot = YG_All.Mot;
    // Three numbers of three digits, two spaces and the closing zero take 12 characters.
    char text[13];
    // The unary plus reads each Atomic as a plain integer, which the variable arguments of
    // snprintf need.
    snprintf(text, sizeof text, "%u %u %u", +mot.Speed_1, +mot.Speed_2, +mot.Speed_3);
    if (get_String_Value_FromHMI(TXT_GUIDE_SPEEDS, text, sizeof text - 1, 1, 0) != 1) return 0;
    // A number that sscanf doesn't find stays -1, which is below the lowest limit, so that speed
    // keeps its value.
    i32 entered[3] = {-1, -1, -1}, lowest = 10, changes = 0;
    sscanf(text, "%i %i %i", &entered[0], &entered[1], &entered[2]);
    Atomic<u16>* const speeds[] = {&mot.Speed_1, &mot.Speed_2, &mot.Speed_3};
    // With 30 75 120 stored, the input "50 40 130" changes two speeds: 50 is taken, 40 is refused
    // because it is below 50, and 130 is taken because it is above the 75 that stayed.
    for (i32 k = 0; k < 3; k++) {
        if (entered[k] >= lowest && entered[k] <= 200 && entered[k] != *speeds[k]) {
            *speeds[k] = static_cast<u16>(entered[k]);
            changes++;
        }
        // The limit comes from the stored speed, not from the input, so a refused number has no
        // effect on the next one.
        lowest = *speeds[k];
    }
    return changes;
}

// restart must point to a valid flag: the line for the automatic adjustment writes through it.
u16 ctrl_Conf_YarnGuides(u8* restart) {
    static T_SettingsPage page{MENU_YARN_GUIDE, write_Configuration, CONFIGURATION};
    // The page is static and outlives the call, so it must be given the caller's flag anew each
    // time.
    page.Restart = restart;
    const bool motors = YG_All.With_Motor;
    const i32 gauge = Mc.Gauge;
    // The line shows the opposite of With_Motor. Its setter does nothing, as the line is locked.
    const T_LineValue solenoids = {[] { return !YG_All.With_Motor; }, [](i32) {}};
    // The page shows quarters of a needle, the variable holds counts. With 16 counts per needle, 8
    // counts are shown as 2, and an input of 3 stores 12.
    const T_LineValue error_Quarters = {
        [] { return YG_All.Mot.MaxErrSync * 4 / Cnt.Per_Needle; },
        [](i32 quarters) { YG_All.Mot.MaxErrSync = static_cast<u16>(quarters * Cnt.Per_Needle / 4); }};
    const auto tell_Error = [] { tell_Motors(IDP::MaxErrSync, YG_All.Mot.MaxErrSync); };
    const std::string speeds = std::to_string(YG_All.Mot.Speed_1) + " " + std::to_string(YG_All.Mot.Speed_2) +
                               " " + std::to_string(YG_All.Mot.Speed_3);
    // Both ends of the range of adjustment sensors must exist; otherwise a change of the automatic
    // adjustment asks for a restart.
    const bool sensors =
        component_exists(YGS_ADJUSTEMENT_SENSOR_FIRST) && component_exists(YGS_ADJUSTEMENT_SENSOR_LAST);
    // The guide offsets are in half needles and the gauge in needles per inch, so limits of 2 and
    // 12 times the gauge mean one and six inches. One model also accepts negative offsets, up to
    // ten inches either way. Lines that depend on the kind of guide are hidden, not left out.
    return page.run({
        line_YesNo(TXT_SOLENOID_GUIDES, solenoids).locked(),
        line_Value(TXT_NB_GUIDES, YG_All.Nb, 0, 64).locked(),
        (is_Model(MODEL_QUILMO) ? line_Value(TXT_GUIDE_OFFSET, YG_All.Offset_Std, -20 * gauge, 20 * gauge)
                                : line_Value(TXT_GUIDE_OFFSET, YG_All.Offset_Std, 2 * gauge, 12 * gauge))
            .locked(is_Machine_Running), // used by passes that are calculated already
        line_Value(TXT_PLATING_GUIDE_OFFSET, YG_All.Offset_Plating, 2 * gauge, 12 * gauge)
            .shown(!motors)
            .locked(is_Machine_Running),
        line_Value(motors ? TXT_GUIDES_BEYOND_RIGHT : TXT_CARRIAGE_BEYOND_RIGHT, YG_All.Extend_R, 0, 1000)
            .locked(is_Machine_Running),
        line_Value(motors ? TXT_GUIDES_BEYOND_LEFT : TXT_CARRIAGE_BEYOND_LEFT, YG_All.Extend_L, 0, 1000)
            .locked(is_Machine_Running),
        line_Value(TXT_TRACK_DISTANCE, YG_All.Dist_SameTrack, 0, 1000),
        line_Value(TXT_INIT_SPEED, YG_All.Mot.Vel_Init, 10, 130).shown(motors).changed([] {
            // The motors hold their own copy of this speed, so a change has to be passed on to
            // them.
            tell_Motors(IDP::Vel_Init, YG_All.Mot.Vel_Init);
        }),
        line_Value(TXT_LARGEST_SYNC_ERROR, error_Quarters, 2, 4 * gauge).shown(motors).changed(tell_Error),
        line_Empty(),
        line_Value(TXT_OFFSET_OVER_TRAP, YG_All.Offset_OnTrap, has_Ten_Cams() ? -4 * gauge : gauge,
                   12 * gauge)
            .shown(motors),
        line_Value(TXT_OFFSET_CHANGE_WIDTH, YG_All.Synch_Test_Disable, 0, 50).shown(motors),
        line_Text(TXT_GUIDE_SPEEDS, speeds).shown(motors).edit(edit_Speeds),
        line_Empty(),
        line_Value(TXT_NB_FEEDERS, YF_All.Nb, 0, 12).locked(is_Machine_Running),
        line_Choice(TXT_YARN_FEEDER, YF_All.Type,
                    {TXT_WITHOUT_LENGTH, TXT_WITH_LENGTH, TXT_WITH_LENGTH_AND_CALIBRATION}),
        line_YesNo(TXT_AUTOMATIC_GUIDE_ADJUSTMENT, YG_All.Auto_Adjust).changed([=] {
            if (!sensors) *restart = 1; // only ever set: another page may have asked for a restart
        }),
        line_YesNo(TXT_CORRECT_POP_UP_CAMS, YG_All.Popup).shown(YG_All.Auto_Adjust),
    });
}

// ---- Constants

static std::string tenths_Text(i32 tenths) {
    // The sign is written separately because the division would lose it for values between -9 and
    // -1: -5 becomes "-0.5", while -5 / 10 alone is 0.
    return (tenths < 0 ? "-" : "") + std::to_string(std::abs(tenths) / 10) + "." +
           std::to_string(std::abs(tenths) % 10);
}

// An offset in mm, stored in tenths: "-2.5" gives -25. No number, or more than 5 mm, changes nothing.
static i32 edit_Offset_10th(T_YG& yg) {
    char text[6];
    const i32 old = yg.Offset_10th_mm;
    // The longest offset that can be entered, such as "-5.0", fits with room for one more
    // character.
    snprintf(text, sizeof text, "%s", tenths_Text(old).c_str());
    if (get_String_Value_FromHMI(TXT_GUIDE_OFFSET_MM, text, sizeof text - 1, 1, 0) != 1) return 0;
    char* end;
    const double mm = std::strtod(text, &end);
    // strtod leaves end at the start of the text when it finds no number; without this test such
    // an input would count as 0.
    if (end == text || mm > 5 || mm < -5) return 0;
    // The tiny addition keeps a product that falls just short of a whole number from losing a
    // tenth. It has the sign of mm because the cast cuts towards zero: -2.58 gives -25.
    yg.Offset_10th_mm = static_cast<i32>(mm * 10 + (mm < 0 ? -1e-6 : 1e-6)); // hundredths are cut off
    return yg.Offset_10th_mm != old;
}

static u16 ctrl_Const_YarnGuides_Out_Offsets() {
    static T_SettingsPage page{MENU_OFFSETS, update_Variables_YarnGuides};
    // The lines are built anew at each call, so they show the present offsets and number of
    // guides, although the page itself is static.
    std::vector<T_PageLine> lines;
    for (i32 i = 1; i <= YG_All.Nb; i++)
        lines.push_back(
            line_Text(TXT_GUIDE_OFFSET_MM, tenths_Text(YG[i].Offset_10th_mm)).behind(YG[i].Name).edit([i] {
                return edit_Offset_10th(YG[i]);
            }));
    return page.run(lines);
}

static i32 adjust_Guide(i32 guide) {
    cancel_Panel_Saved();
    // Only a result of 0 marks the motor as initialised. After any other the state stays as it
    // was, and the alarm and the menu are cleared.
    if (ctrl_Adjust_Offsets_YG_Mot(guide) == 0) {
        YG[guide].Mot.State = YG_MOT_INITIALISED;
    } else {
        confirm_Alarm();
        clear_Menu();
    }
    return 1; // "config.txt" must be written: the boards have the new values already
}

static u16 ctrl_Const_YarnGuides_Mot_Offsets() {
    static T_SettingsPage page{MENU_OFFSETS, update_Variables_YarnGuides, CONSTANTS, is_Machine_Running};
    std::vector<T_PageLine> lines;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const T_YG& yg = YG[i];
        const auto& mot = yg.Mot;
        const i32 comment = yg.Type == GUIDE_WEAVING ? TXT_WEAVING_GUIDE_BOTH_ENDS
                            : yg.Type == GUIDE_WEAVING_CAM_OLD || yg.Type == GUIDE_WEAVING_CAM
                                ? TXT_WEAVING_CAM_BOTH_ENDS
                            : yg.Type == GUIDE_POPUP     ? TXT_POP_UP_GUIDE_BOTH_ENDS
                            : yg.Type == GUIDE_POPUP_CAM ? TXT_POP_UP_CAM_BOTH_ENDS
                                                         : TXT_GUIDE_BOTH_ENDS;
        // The two offsets, left and right, are shown only for an initialised motor; in any other
        // state a text takes their place.
        const std::string value = mot.State == YG_MOT_INITIALISED
                                      ? std::to_string(mot.Offset_L) + " " + std::to_string(mot.Offset_R)
                                      : comment_Text(TXT_NOT_OK);
        // The edit function keeps its own copy of i, because it is called from run, when the loop
        // is over. Guides without a motor component get a hidden line.
        lines.push_back(line_Text(comment, value).param(yg.Name).shown(component_exists(mot.ID_St)).edit([i] {
            return adjust_Guide(i);
        }));
    }
    return page.run(lines);
}

u16 ctrl_Const_YarnGuides_Offsets() {
    // A guide with a motor has one offset for each end, found by an adjustment; one without has a
    // single offset that is typed in.
    return YG_All.With_Motor ? ctrl_Const_YarnGuides_Mot_Offsets() : ctrl_Const_YarnGuides_Out_Offsets();
}

u16 ctrl_Const_YarnGuides_Anticipations() {
    static T_SettingsPage page{MENU_ANTICIPATIONS, update_Variables_YarnGuides};
    std::vector<T_PageLine> lines;
    for (i32 i = 1; i <= YG_All.Nb; i++)
        lines.push_back(line_Value(TXT_GUIDE_ANTICIPATION, YG[i].Advance, 0, 255).behind(YG[i].Name));
    return page.run(lines);
}

// ---- Types

static i32 name_of_Type(i32 type) { // menu text
    // The old and the present weaving cam share a text, and so do the two pop-up types. A type
    // that isn't listed is shown as standard.
    switch (type) {
    case GUIDE_PLATING: return MENU_PLATING;
    case GUIDE_WEAVING: return MENU_WEAVING;
    case GUIDE_POPUP_ALONE:
    case GUIDE_POPUP: return MENU_POP_UP;
    case GUIDE_WEAVING_CAM_OLD:
    case GUIDE_WEAVING_CAM: return MENU_WEAVING_CAM;
    case GUIDE_WEAVE_KNIT: return MENU_WEAVE_KNITTING;
    case GUIDE_POPUP_CAM: return MENU_POP_UP_CAM;
    default: return MENU_STANDARD;
    }
}

// Guides form fixed pairs, odd with the next even one: 3 gives 4, and 4 gives 3. For an odd last
// guide the result lies beyond YG_All.Nb, so the caller has to check it.
static i32 beside(i32 guide) { return guide % 2 ? guide + 1 : guide - 1; }

// Sets the type. For a type with cam guide the neighbour becomes the cam guide; else the old cam guide is released.
static void couple(i32 guide, i32 type) {
    // The old type and partner must be read before the type is overwritten; they decide below
    // whether a cam guide is released and whether the names change.
    const i32 partner = beside(guide), old_type = YG[guide].Type, old_partner = YG[guide].Linked;
    YG[guide].Type = type;
    if (is_YG_type_with_cam(type)) {
        YG[partner].Type = get_cam_type(type);
        // The links must point at each other: move_Pair finds the second guide through Linked,
        // whichever of the two it starts from.
        YG[partner].Linked = guide;
        YG[guide].Linked = partner;
        clean_came_in_ygs_choices(partner);
        // A change from one type with cam guide to another leaves the names alone, as the pair was
        // named when it was formed.
        if (!is_YG_type_with_cam(old_type)) rename_ygs(guide, partner);
    } else if (old_partner) {
        // Both links and the type of the former cam guide go back to 0 together, so that neither
        // guide still refers to the other.
        YG[old_partner].Type = YG[old_partner].Linked = YG[guide].Linked = 0;
        clean_came_in_ygs_choices(old_partner);
        if (is_YG_type_with_cam(old_type)) rename_ygs(guide, old_partner);
    }
    // This comes last, when the types, links and names of both guides are final.
    calc_YG_Partners();
}

static i32 edit_Type_Mot(i32 guide) {
    constexpr i32 MOST_WEAVING = 4;
    if (!ctrl_Conf_PassWord()) return 0;
    T_YG& yg = YG[guide];
    // The type of a cam guide follows from the guide it belongs to, so it can't be chosen here.
    if (is_YG_type_cam(yg.Type)) {
        disp_Comment(TXT_NOT_AVAILABLE);
        return 0;
    }
    i32 offered[9], texts[9], types[9], nb = 0, choice = 0;
    // An entry of offered is the text of that type, or 0 if the type can't be chosen.
    fill_choices(offered, yg.Type);
    for (i32 type = 0; type < 9; type++) {
        if (!offered[type]) continue;
        // The list has no gaps, so the position in it differs from the type. If types 0, 2 and 5
        // are offered, a guide of type 5 starts with choice 2, and types[choice] leads back to 5.
        if (type == yg.Type) choice = nb;
        texts[nb] = offered[type];
        types[nb++] = type;
    }
    if (!get_Choice_Value_FromHMI(TXT_YARN_GUIDE, &choice, texts, nb)) return 0;
    const i32 type = types[choice];
    // A type with cam guide needs a neighbour, which an odd last guide doesn't have.
    if (type == yg.Type || (is_YG_type_with_cam(type) && beside(guide) > YG_All.Nb)) return 0;
    if (type == GUIDE_WEAVING) {
        i32 weaving = 0;
        // The edited guide isn't in this count, since its type still differs from GUIDE_WEAVING;
        // with four others the change is refused.
        for (i32 i = 1; i <= YG_All.Nb; i++) weaving += YG[i].Type == GUIDE_WEAVING;
        if (weaving >= MOST_WEAVING) return 0;
        // A guide that becomes a weaving guide starts without feeding offsets, whatever it had
        // before.
        yg.Offset_YarnFeeding_RL = yg.Offset_YarnFeeding_LR = 0;
    }
    couple(guide, type);
    return 1;
}

u16 ctrl_Const_YarnGuides_Type() {
    if (is_Refused()) return KEY_ESC;
    static T_SettingsPage page{MENU_TYPES, update_Variables_YarnGuides};
    std::vector<T_PageLine> lines;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& yg = YG[i];
        // With motors a new type can also change the neighbour, so it goes through edit_Type_Mot
        // and couple. Without them the choice is written directly into the guide.
        lines.push_back(YG_All.With_Motor
                            ? line_Text(TXT_YARN_GUIDE, menu_Text(name_of_Type(yg.Type))).edit([i] {
                                  return edit_Type_Mot(i);
                              })
                            : line_Choice(TXT_YARN_GUIDE, yg.Type, {TXT_STANDARD, TXT_PLATING}));
        lines.back().behind(yg.Name);
    }
    const u16 key = page.run(lines);
    // The check of the program is left out when run returns KEY_NONE; the offsets below are set in
    // either case.
    if (key != KEY_NONE) close_Unfit_Program(YG_Type_Check());
    set_YG_PlatingWeawed_Offset_Cste_YarnFeeding();
    return key;
}

// ---- Feeding offsets, one for each direction of the carriage

static i32 widest() { return 150 * Mc.Gauge / 127 * 2; } // 30 mm as half needles

i32 edit_YarnGuides_Mot_OffsetsPlating(i32 direction) {
    i16& offset = direction == 1 ? YG_All.Offset_Plating_RL : YG_All.Offset_Plating_LR;
    // The limit applies in both directions, so the offset may be negative.
    const i32 most = is_Model(MODEL_QUILMO) ? 50 : Mc.Gauge;
    if (!get_Short_Value_FromHMI(direction == 1 ? TXT_PLATING_OFFSET_RL : TXT_PLATING_OFFSET_LR, &offset,
                                 -most, most))
        return 0;
    // The derived offsets are set first, so that the update that follows already finds the new
    // values.
    set_YG_PlatingWeawed_Offset_Cste_YarnFeeding();
    update_Variables_YarnGuides();
    return 1;
}

i32 edit_YarnGuides_Mot_OffsetsYarnFeeding(i32 guide, i32 direction, u8 write) {
    T_YarnFeeding_Offsets& offsets = YG[guide];
    i16& offset = direction == 1 ? offsets.Offset_YarnFeeding_RL : offsets.Offset_YarnFeeding_LR;
    const T_TitleParam title_Param(YG[guide].Name);
    // The upper limit is cut to whole needles: with gauge 14, 150 * 14 / 127 gives 16 needles, or
    // 32 half needles.
    if (!get_Short_Value_FromHMI(direction == 1 ? TXT_WEAVING_OFFSET_RL : TXT_WEAVING_OFFSET_LR, &offset, -9,
                                 widest()))
        return 0;
    // Positions are calculated from the counts, so these must be renewed with every change of the
    // half needles.
    offsets.Offset_YarnFeeding_RL_Cnt = static_cast<u16>(offsets.Offset_YarnFeeding_RL * Cnt.Half_Needle);
    offsets.Offset_YarnFeeding_LR_Cnt = static_cast<u16>(offsets.Offset_YarnFeeding_LR * Cnt.Half_Needle);
    // The assignment through the base class copies just the feeding offsets to the linked guide
    // and leaves its type, motor and links alone. Both then keep the same distance to the
    // carriage.
    if (const i32 cam = YG[guide].Linked) static_cast<T_YarnFeeding_Offsets&>(YG[cam]) = offsets;
    // With write at 0 the caller has to see to the update, as the page of the weaving offsets
    // does.
    if (write) update_Variables_YarnGuides();
    return 1;
}

u16 ctrl_Const_YarnGuides_Mot_OffsetsPlating() {
    // The page has no update function of its own, because each edit already does the update.
    static T_SettingsPage page{MENU_PLATING_OFFSETS, nullptr, CONSTANTS, while_Knitting};
    return page.run({
        line_Text(TXT_PLATING_OFFSET_RL, std::to_string(YG_All.Offset_Plating_RL)).edit([] {
            return edit_YarnGuides_Mot_OffsetsPlating(1);
        }),
        line_Text(TXT_PLATING_OFFSET_LR, std::to_string(YG_All.Offset_Plating_LR)).edit([] {
            return edit_YarnGuides_Mot_OffsetsPlating(2);
        }),
    });
}

u16 ctrl_Const_YarnGuides_Mot_OffsetsWeawed() {
    static T_SettingsPage page{MENU_WEAVE_KNITTING, update_Variables_YarnGuides, CONSTANTS, while_Knitting};
    // These offsets belong to no single guide, so each change is applied through this function at
    // once, before the page's own update.
    const auto apply = set_YG_PlatingWeawed_Offset_Cste_YarnFeeding;
    return page.run(
        {line_Value(TXT_WEAVE_KNITTING_OFFSET_RL, YG_All.Offset_Weawed_RL, -9, widest()).changed(apply),
         line_Value(TXT_WEAVE_KNITTING_OFFSET_LR, YG_All.Offset_Weawed_LR, -9, widest()).changed(apply)});
}

u16 ctrl_Const_YarnGuides_Mot_OffsetsYarnFeeding() {
    static T_SettingsPage page{MENU_WEAVING_OFFSETS, update_Variables_YarnGuides, CONSTANTS, while_Knitting};
    std::vector<T_PageLine> lines;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        // Cam guides have no lines here; they get their offsets together with those of their
        // weaving guide.
        if (YG[i].Type != GUIDE_WEAVING) continue;
        for (i32 direction : {1, 2})
            lines.push_back(
                line_Text(direction == 1 ? TXT_WEAVING_OFFSET_RL : TXT_WEAVING_OFFSET_LR,
                          std::to_string(direction == 1 ? YG[i].Offset_YarnFeeding_RL
                                                        : YG[i].Offset_YarnFeeding_LR))
                    .param(YG[i].Name)
                    .edit([=] { return edit_YarnGuides_Mot_OffsetsYarnFeeding(i, direction, 0); }));
    }
    return page.run(lines);
}
