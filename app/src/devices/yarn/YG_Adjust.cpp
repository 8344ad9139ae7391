// Yarn guide motors by hand: the adjustment of their positions at both ends of the bed, and the test page.
#include "Clock.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/Download.h"
#include "comm/MT_Conf.h"
#include "config/Components.h"
#include "devices/Power.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/YarnGuides.h"
#include "gui/utf8.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>

// ---- The scale

static i32 rounded(i32 value, i32 divisor) { // halves away from zero
    // Division cuts towards zero, so half the divisor is added with the sign of the value: 7 by 2
    // gives (7 + 1) / 2 = 4, and -7 gives -4. The divisor must be positive.
    return (value + (value > 0 ? divisor : -divisor) / 2) / divisor;
}

// Finds the scale for which steps = (counts + Offset) * Num / (4 * 2^(Den & 15)) fits both ends.
// Example: 101 needles, Per_Needle 32, Half_Needle 16, Cnt.Offset 0, Den 3 and ends at 1000 and
// 6000 give Num 50 and Offset 608; needle 1, at 32 counts, is then 640 * 50 / 32 = 1000 steps.
T_GuideScale calc_GuideScale(i32 guide) {
    auto& mot = YG[guide].Mot;
    // Equal ends would make the span 0, so the left one is moved on by a step, in the record
    // itself.
    if (mot.Offset_L <= mot.Offset_R) mot.Offset_L++;
    const i32 k = 1 << (YG_All.Mot.Den & 15), spaces = std::max(Mc.NbNeedles - 1, 1);
    const i32 span = 4 * (mot.Offset_L - mot.Offset_R) * k;
    // Half a needle per space is added to round to the nearest: (160000 + 1600) / 32 / 100 = 50 in
    // the example.
    const u16 num = static_cast<u16>((span + spaces * Cnt.Half_Needle) / Cnt.Per_Needle / spaces);
    T_GuideScale scale;
    scale.Num = std::max(num, u16{1});
    scale.Den = YG_All.Mot.Den;
    // Sum of the counts of the first and the last needle, 32 + 3232 = 3264. The sum of both ends
    // in counts is 224000 / 50 = 4480; the difference, 1216, is twice the offset and is halved
    // below, again away from zero.
    const i32 both_Ends = Cnt.Per_Needle + static_cast<u16>(Mc.NbNeedles * Cnt.Per_Needle) + 2 * Cnt.Offset;
    const i32 doubled = rounded(4 * (mot.Offset_R + mot.Offset_L) * k, scale.Num) - both_Ends;
    scale.Offset = static_cast<i16>((doubled + (doubled > 0 ? 1 : -1)) / 2);
    return scale;
}

T_GuideScale stored_GuideScale(i32 guide) {
    const u16 motor = YG[guide].Mot.ID_St;
    T_GuideScale scale;
    read_Components_ConfigFile(motor, "Const", IDP::Num, &scale.Num);
    read_Components_ConfigFile(motor, "Conf", IDP::Den, &scale.Den);
    read_Components_ConfigFile(motor, "Const", IDP::Offset, &scale.Offset);
    return scale;
}

void store_GuideScale(i32 guide, const T_GuideScale& scale) {
    u16 num = scale.Num;
    i16 offset = scale.Offset;
    update_Components_ConfigFile(YG[guide].Mot.ID_St, "Const", IDP::Num, &num);
    update_Components_ConfigFile(YG[guide].Mot.ID_St, "Const", IDP::Offset, &offset);
}

// Turns the reported counts back into motor steps with the stored scale, then interpolates between
// the adjusted ends: Offset_R gives Pos_First, Offset_L gives Pos_Last. So the rounding of Num
// doesn't shift the place. With equal ends, which would divide by zero, the reported value is
// returned.
i16 place_of_Guide(i32 guide, i16 reported) {
    const auto& mot = YG[guide].Mot;
    if (YG_All.New_Board_Soft != 1 || mot.Offset_L == mot.Offset_R) return reported;
    const T_GuideScale scale = stored_GuideScale(guide);
    const double steps = (reported + scale.Offset) * scale.Num / (4.0 * (1 << (scale.Den & 15)));
    const double bed = static_cast<i16>(Cnt.Pos_Last) - static_cast<i16>(Cnt.Pos_First);
    return static_cast<i16>(static_cast<i16>(Cnt.Pos_First) +
                            std::lround((steps - mot.Offset_R) * bed / (mot.Offset_L - mot.Offset_R)));
}

// Sends the scales of all fitted guides in one exchange: for each motor Den, Offset and Num, then
// torque off. scale_of is called while the chain is built, for fitted guides alone.
i32 set_GuideScales(const std::function<T_GuideScale(i32 guide)>& scale_of) {
    return exchange_Static(WAIT_CONF, [&](i32 buffer) {
        T_Chain chain;
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            if (!is_Guide_Fitted(i)) continue;
            const u16 motor = YG[i].Mot.ID_St;
            const T_GuideScale scale = scale_of(i);
            const auto set = [&](u32 parameter, i32 value) {
                // High byte first; a negative offset goes as two's complement, -2 as FF FE.
                const u8 bytes[] = {static_cast<u8>(value >> 8), static_cast<u8>(value)};
                chain.add(cmd_setConf_IDParam(buffer, boards_of(motor), motor, static_cast<u16>(parameter),
                                              bytes, 2));
            };
            set(IDP::Den, scale.Den);
            set(IDP::Offset, scale.Offset);
            set(IDP::Num, scale.Num);
            chain.add(cmd_setMot_EnableTorque(buffer, boards_of(motor), ANSWER_WANTED, motor, POS_NOW, 0));
        }
        return chain.pFirst;
    });
}

static void send_Scale(u16 motor, const T_GuideScale& scale) {
    update_Conf_OnSlave(motor, IDP::Den, scale.Den);
    update_Conf_OnSlave(motor, IDP::Num, scale.Num);
    update_Conf_OnSlave(motor, IDP::Offset, static_cast<u16>(scale.Offset));
}

// ---- The ends of the bed

static i32 go(u16 motor, i32 target, u8 relative = 0) {
    return move_Mot_Static(motor, static_cast<i16>(target), static_cast<i16>(YG_All.Mot.Vel_Init),
                           YG_MOT_RAMP, relative);
}
// Moves by `away`, then to the target: so the target is always approached from the same distance, without play.
static i32 approach(u16 motor, i32 target, i32 away) {
    const i32 status = go(motor, away, 1);
    return status != 0 ? status : go(motor, target);
}

static std::string position_Text(i32 position) {
    char text[TEXT_SIZE];
    utf8_sprintf(text, comment_Text(TXT_MOTOR_POSITION_IS).c_str(), position);
    return text;
}
static bool is_Taken(i32 position) {
    return get_Str_Confirmation(position_Text(position).c_str(), TXT_TAKE_THIS_POSITION, ASK_CHOICE) == 1;
}

// The operator moves the guide to the end of the bed by keys, in motor steps.
static void step_Guide(u16 motor, i16& offset, i32 slack) {
    // Positive steps lead to the left, where the offset is larger. The work is done on a copy;
    // offset changes when the operator takes the position on leaving.
    static constexpr struct {
        const char* Label;
        i32 Steps;
    } KEYS[] = {{"<= 10", 10}, {"<= 5", 5}, {"<= 1", 1}, {"1 =>", -1}, {"5 =>", -5}, {"10 =>", -10}};
    i32 position = offset, choice = 0;
    const auto show = [&] { Menu_set_Line(1, position_Text(position).c_str()); };
    const auto fill = [&] {
        show();
        for (size_t k = 0; k < std::size(KEYS); k++)
            utf8_copy(menu_gen.FnKey.Text[k].data(), KEYS[k].Label, FN_LABEL_SIZE);
    };
    std::vector<T_PageKey> keys;
    for (u16 k = 0; k < std::size(KEYS); k++)
        keys.push_back({static_cast<u16>(KEY_F1 + k), 0, [&, k](i32) {
                            const i32 steps = KEYS[k].Steps;
                            // The first move goes against the step, so the guide reaches the
                            // target in the direction of the step: from 100 with +5 and slack 20
                            // it goes to 80, then to 105.
                            const i32 status = approach(motor, position + steps, steps > 0 ? -slack : slack);
                            // After a failure, position keeps its last good value. The next target
                            // is calculated from it and is absolute, so a half-done move doesn't
                            // add up.
                            if (show_Guide_Status(status, motor) == 0)
                                position += steps;
                            else
                                confirm_Alarm();
                            show();
                        }});
    const u16 key = run_ListPage(0, &choice, 1, fill, keys);
    if (key != KEY_ROOT && McState.Run && position != offset && is_Taken(position))
        offset = static_cast<i16>(position);
}

struct T_Pushed {
    u16 Motor;
    i16 Position;
};
// Called while the question is shown; 1 ends it, so that it is asked with the new position. A
// failed reading counts as not moved. The pause limits the readings to ten a second.
static i32 is_Pushed(u16*, void* context) {
    T_Pushed& guide = *static_cast<T_Pushed*>(context);
    i16 position;
    sleep_ms(100);
    if (get_Mot_Position_Static(guide.Motor, &position) != 0 || position == guide.Position) return 0;
    guide.Position = position;
    return 1;
}

// The operator pushes the guide to the end of the bed. False: he gave up.
static bool push_Guide(u16 motor, i16& offset, i32 slack) {
    set_Mot_EnableTorque_Static(motor, 0);
    T_Pushed guide{motor, offset};
    i16 shown;
    bool taken;
    do { // the question shows the position: it is asked again whenever the guide has moved
        shown = guide.Position;
        // The context is set before the function and cleared after it, because is_Pushed needs it
        // as soon as it can be called.
        ErrState.Confirm_Ctx = &guide;
        ErrState.Confirm_Fn = is_Pushed;
        taken = is_Taken(shown);
        ErrState.Confirm_Fn = nullptr;
        ErrState.Confirm_Ctx = nullptr;
    } while (guide.Position != shown && McState.Run);
    if (!taken) return false;
    if (shown != offset) {
        go(motor, shown);
        // Ends in the direction from the old end to the new one: pushed from 100 to 80, with slack
        // 20, the guide goes to 80, back to 100 and again to 80.
        approach(motor, shown, shown < offset ? slack : -slack);
        offset = shown;
    }
    return true;
}

// A cam guide is adjusted by the guide that it carries: that one goes to the same needle.
static void bring_Partner(i32 guide, i32 needle, u32 board_soft) {
    const i32 partner = YG[guide].Linked;
    if (!is_YG_type_cam(YG[guide].Type) || !partner) return;
    // The partner keeps its own scale while the guide is adjusted in raw steps, so New_Board_Soft
    // gets board_soft for this move and its present value back afterwards.
    const u32 raw = std::exchange(YG_All.New_Board_Soft, board_soft);
    move_Mot_Static_2(YG[partner].Mot.ID_St, needle_Pos(needle), static_cast<i16>(YG_All.Mot.Vel_Init),
                      YG_MOT_RAMP, 0, partner);
    YG_All.New_Board_Soft = raw;
}

static void adjust_Ends(i32 guide, u32 board_soft) {
    auto& mot = YG[guide].Mot;
    const i32 type = YG[guide].Type, slack = std::abs(mot.Offset_L - mot.Offset_R) / 50;
    const i32 comment =
        type == GUIDE_WEAVING                                        ? TXT_WEAVING_GUIDE_RIGHT_END
        : type == GUIDE_WEAVING_CAM_OLD || type == GUIDE_WEAVING_CAM ? TXT_WEAVING_CAM_RIGHT_END
        : type == GUIDE_POPUP                                        ? TXT_POP_UP_GUIDE_RIGHT_END
        : type == GUIDE_POPUP_CAM                                    ? TXT_POP_UP_CAM_RIGHT_END
                                  : TXT_GUIDE_RIGHT_END; // right end; the text of the left end follows it
    // Moving by keys needs a homed guide, or one whose position was taken after pushing. With at =
    // -1 the guide counts as standing at neither end, so the first choice drives it there.
    bool steps = mot.State == YG_MOT_INITIALISED;
    i32 choice = 0, at = -1;
    for (u16 code = KEY_NONE; !ends_Page(code);) {
        i16* const offsets[] = {&mot.Offset_R, &mot.Offset_L};
        init_GenericMenu(&menu_gen, 2, 2);
        for (i32 end : {0, 1}) {
            char label[TEXT_SIZE];
            utf8_sprintf(label, comment_Text(comment + end).c_str(), YG[guide].Name);
            Menu_set_Str_Int(end + 1, label, *offsets[end]);
        }
        if (steps) dfb_fn_enable(&menu_gen, FN_EDIT, KEY_F1);
        dfb_fn_enable(&menu_gen, FN_BY_HAND, KEY_F2);
        code = Menu_manage(&choice);
        free_GenericMenu(&menu_gen);
        if (code != KEY_F1 && code != KEY_F2) continue;
        bring_Partner(guide, choice ? Mc.NbNeedles : 1, board_soft);
        // Skipped when the same end is chosen again: the guide is then left where the last
        // adjustment put it.
        if (at != choice) go(mot.ID_St, *offsets[choice]);
        at = choice;
        if (code == KEY_F2)
            steps |= push_Guide(mot.ID_St, *offsets[choice], slack);
        else if (steps)
            step_Guide(mot.ID_St, *offsets[choice], slack);
        set_Mot_EnableTorque_Static(mot.ID_St, 0);
    }
}

// The order matters: refusals, free tracks, ends adjusted under the default scale, new scale
// stored and sent, homing, partner back to its place. Returns 0 if the ends were accepted, else -1
// or the result of show_Guide_Status.
i32 ctrl_Adjust_Offsets_YG_Mot(i32 guide) {
    auto& mot = YG[guide].Mot;
    clear_Menu();
    if (const i32 refusal = !component_exists(mot.ID_St) ? TXT_MOTOR_NOT_FITTED
                            : mot.State == 0             ? TXT_MOTOR_NOT_PHASED
                            : !Cnt.Adjusted              ? TXT_COUNTER_NOT_ADJUSTED // the scale depends on it
                                                         : 0) {
        disp_Menu_Msg(comment_Text(refusal).c_str());
        return -1;
    }
    if (ctrl_Power() != 1) return -1;
    // A cam guide moves together with its guide (bring_Partner), which may run on another track.
    const i32 partner = is_YG_type_cam(YG[guide].Type) ? YG[guide].Linked : 0;
    for (i32 moved : {guide, partner})
        if (clear_Track(moved) != 0) return -1;
    bool exchanged; // the ends are the wrong way round: the old ones are kept
    {
        // The block ends the life of raw after the new scale is sent and before the guide is homed
        // with it.
        const T_RawSteps raw;
        const i16 right = mot.Offset_R, left = mot.Offset_L;
        send_Scale(mot.ID_St, {});
        adjust_Ends(guide, raw.Before);
        exchanged = mot.Offset_L < mot.Offset_R;
        // Even with the old ends the scale must be sent again, since the board still has the
        // default one from above.
        if (exchanged) mot.Offset_R = right, mot.Offset_L = left;
        const T_GuideScale scale = calc_GuideScale(guide);
        store_GuideScale(guide, scale);
        send_Scale(mot.ID_St, scale);
        update_Conf_OnSlave(mot.ID_St, IDP::MaxErrSync, YG_All.Mot.MaxErrSync);
    }
    const i32 status = init_Mot_Shifted_Static(mot.ID_St, 1, mot.Pos, nullptr);
    if (status != 0) return show_Guide_Status(status, mot.ID_St);
    if (partner) {
        const u16 motor = YG[partner].Mot.ID_St;
        if (const i32 back = go(motor, YG[partner].Mot.Pos); back != 0) return show_Guide_Status(back, motor);
    }
    if (exchanged) disp_Menu_Msg(comment_Text(TXT_CHANGE_NOT_POSSIBLE).c_str());
    return exchanged ? -1 : 0;
}

// ---- Test page

// Runs `action`, shows its failure, and switches the torque off so that the guide can be pushed.
static void test_Guide(i32 guide, const std::function<i32(i32 guide)>& action) {
    const u16 motor = YG[guide].Mot.ID_St;
    if (!component_exists(motor)) return;
    // The torque is released after a failure too; the release's own status counts if the action
    // succeeded.
    i32 status = action(guide);
    const i32 released = set_Mot_EnableTorque_Static(motor, 0);
    if (status == 0) status = released;
    if (show_Guide_Status(status, motor) != 0) confirm_Alarm();
}

// Moves the guide to the needle that the operator enters, or by so many needles. Allowed is the range from its trap to
// the other end of the bed: the rail ends beyond.
static i32 move_to_Needle(i32 guide, u8 relative, u16 velocity) {
    if (!is_Counter_Adjusted()) return 0;
    // The trap may lie beyond either end: with 100 needles, a trap at -5 allows -5 to 100, one at
    // 108 allows 0 to 108.
    const i32 trap = pos_Needle(YG[guide].Mot.Pos), low = std::min(trap, 0),
              high = std::max<i32>(trap, Mc.NbNeedles);
    i16 place = 0;
    const i32 status = relative ? get_Mot_Position_Static(YG[guide].Mot.ID_St, &place) : 0;
    if (status != 0) return status;
    // A guide pushed beyond the range counts as standing at its limit, so that 0 stays a valid
    // entry. From needle 30, with limits -5 and 100, the operator may enter -35 to 70.
    const i32 from = relative ? std::clamp<i32>(pos_Needle(place), low, high) : 0;
    i32 needles = 0;
    if (!get_Int_Value_FromHMI(TXT_NEEDLE, &needles, low - from, high - from)) return 0;
    clear_Comment();
    // The failure is confirmed here; 0 keeps test_Guide from showing another.
    if (clear_Track(guide) != 0) return confirm_Alarm(), 0;
    return move_Mot_Static_2(YG[guide].Mot.ID_St,
                             relative ? static_cast<i16>(needles * Cnt.Per_Needle) : needle_Pos(needles),
                             static_cast<i16>(velocity), YG_MOT_RAMP, relative, guide);
}

static i32 test_Homing(i32 guide) {
    if (!is_Counter_Adjusted()) return 0; // the place of its trap isn't known
    const i32 status = init_Mot_Shifted_Static(YG[guide].Mot.ID_St, 1, YG[guide].Mot.Pos, nullptr);
    if (status == 0) YG[guide].Mot.State = YG_MOT_INITIALISED;
    return status;
}
static i32 test_Phasing(i32 guide) {
    const i32 status = Mot_Autophasing_Static(YG[guide].Mot.ID_St);
    // Phasing replaces the homed state, which comes back with test_Homing. After a failure, 0
    // makes ctrl_Adjust_Offsets_YG_Mot refuse the guide.
    YG[guide].Mot.State = status == 0 ? YG_MOT_PHASED : 0;
    return status;
}

u16 hmi_Test_Mot_YarnGuides() {
    static i32 Choice;
    cat_Prompt(MENU_YARN_GUIDE);
    cancel_Panel_Saved();
    if (!has_Power()) return KEY_ESC;
    u16 velocity = YG_All.Mot.Vel_Init;
    const auto fill = [] {
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            char line[TEXT_SIZE];
            utf8_print(line, sizeof line, "%2i) %s %s", i, menu_Text(MENU_YARN_GUIDE).c_str(), YG[i].Name);
            Menu_set_Line(i, line);
            Menu_enable(i, component_exists(YG[i].Mot.ID_St));
        }
    };
    const auto test = [](const std::function<i32(i32 guide)>& action) {
        // Lines count from 0, guides from 1. The action is copied, since the parameter may refer
        // to a temporary that is gone when the key is pressed.
        return [action](i32 line) { test_Guide(line + 1, action); };
    };
    const auto move = [&](u8 relative) {
        // velocity is captured by reference, so a speed entered later with F5 applies to these
        // moves; homing and phasing don't use it.
        return test([&velocity, relative](i32 guide) { return move_to_Needle(guide, relative, velocity); });
    };
    const auto ask_Velocity = [&](i32) {
        get_WORD_Value_FromHMI(TXT_GUIDE_SPEED, &velocity, 10, 200);
        return 0;
    };
    const u16 code = run_ListPage(0, &Choice, YG_All.Nb, fill,
                                  {{KEY_F1, FN_MOVE_TO, move(0)},
                                   {KEY_F2, FN_MOVE_BY, move(1)},
                                   {KEY_F4, FN_INITIALISE, test(test_Homing)},
                                   {KEY_F5, FN_SPEED, test(ask_Velocity)},
                                   {KEY_F6, FN_PHASING, test(test_Phasing)}});
    note_Guide_States();
    return code;
}
