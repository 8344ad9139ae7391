/*
 * Lets the operator switch or move yarn guides, yarn pickers and load-up motors by hand. Each page
 * passes small functions to run_ListPage or run_PicturePage, to draw it and to act on keys. Before
 * an order these ask may_Drive, or may_Drive_AtRest for devices that the row itself moves. Outputs
 * and moves then hand their result to confirm_Refusal, while a homing goes out through send_Now.
 * On leaving, the picker and load-up pages order motors that their keys had moved to a fixed
 * place.
 */
#include "devices/hmi_Manual.h"
#include "Clock.h"
#include "comm/CmdNow.h"
#include "comm/Component_General.h"
#include "comm/MT_Generic_Out.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/Pictures.h"
#include "devices/fabric/LoadUp.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <cstring>
#include <vector>

// Starts a homing and does not wait for it.
static void home_Motor(u16 ID_St) {
    if (!component_exists(ID_St)) return;
    send_Now([=](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Init_Mot(buffer, boards_of(ID_St), 0, ID_St, POS_NOW, 1));
    });
}

// The row moves guides and load-up until the carriage has come to rest.
static bool moves_Row() {
    return while_Driven() || (is_Machine_Running() && McState.CarMvt == CAR_MVT_STOPPING);
}
static bool may_Drive_AtRest() {
    if (!moves_Row()) return may_Drive();
    disp_Comment(TXT_CARRIAGE_MOVES);
    return false;
}

// ---- Yarn guides with solenoids: six outputs per system, shared by eight guides

static constexpr i32 OUTPUTS = 6;

void hmi_Control_YG_Str(i32 i, char* pText, size_t Size, u8 Marked) {
    const i32 system = i / OUTPUTS, output = i % OUTPUTS;
    char Word[TEXT_SIZE], Guides[40];
    get_TextMenu(MENU_SYSTEM, Word);
    // Output 0 serves guides 1 and 7, output 5 guides 6 and 8. The second one is named only when
    // there are that many guides.
    const i32 also = output == 0 ? 7 : output == OUTPUTS - 1 ? 8 : 0; // the second guide of an output
    if (also && also <= YG_All.Nb)
        utf8_sprintf(Guides, " : %s %s", YG[output + 1].Name, YG[also].Name);
    else
        utf8_sprintf(Guides, " : %s", YG[output + 1].Name);
    utf8_snprintf(pText, Size, "%2d) %s %d %s", i + 1, Word, system + 1, Guides);

    // Static, so it lasts over the calls: hmi_Control_YarnGuides fills all lines before it marks
    // one, and the marks then stand in one column.
    static i32 Width; // of the longest line so far
    const i32 length = utf8_strlen(pText);
    Width = std::max(Width, length);
    if (!Marked) return;
    // The mark stands in the middle between the longest line and the right edge of the screen.
    get_TextComment(TXT_CHANGED, Word);
    // With 80 columns, a Width of 30, a word of 7 and a line of 25, (80 + 30 - 7 - 2) / 2 - 25
    // leaves 25 blanks. The maximum keeps the count from going below 0, which printf would read as
    // padding on the other side.
    const i32 blanks = std::max(0, (Screen.Columns + Width - utf8_strlen(Word) - 2) / 2 - length);
    utf8_append(pText, Size, "%*s%s", blanks, "", Word);
}

u16 hmi_Control_YarnGuides() {
    static i32 Choice;
    const i32 lines = System.Nb * OUTPUTS,
              fitted = std::min(System.Nb, 2) * OUTPUTS; // a third system has no guide outputs
    const auto show = [](i32 i, bool marked) {
        char line[TEXT_SIZE];
        hmi_Control_YG_Str(i, line, sizeof line, marked);
        Menu_set_Line(i + 1, line);
    };
    const auto fill = [=] {
        for (i32 i = 0; i < lines; ++i) {
            show(i, false);
            Menu_enable(i + 1, i < fitted);
        }
    };
    const auto operate = [=](u8 on) {
        return [=](i32 i) {
            if (!may_Drive_AtRest()) return;
            show(i, true);
            const u16 output = YG[i % OUTPUTS + 1].Out_ID[i / OUTPUTS];
            confirm_Refusal(set_Out_General(output, on), output);
        };
    };
    return run_ListPage(MENU_YARN_GUIDE, &Choice, lines, fill,
                        {{KEY_F2, FN_ON, operate(1)}, {KEY_F5, FN_OFF, operate(0)}});
}

// ---- Yarn pickers

enum PickState : i8 { HOMING = -1, HOMED = 0, AT_POS_2 = 1, AT_POS_1 = 2 };

// State is the place last ordered, not a measured one; a refused move leaves it as set.
struct Pick {
    u16 ID_St;
    PickState State;
};

static void move_Pick(const Pick& pick) {
    if (!component_exists(pick.ID_St)) return;
    // Each state but AT_POS_1 leads to Pos_2, so HOMING has to be dealt with before the call.
    const i16 target = pick.State == AT_POS_1 ? YarnPick.Pos_1 : YarnPick.Pos_2;
    confirm_Refusal(move_Mot_General(pick.ID_St, target, YarnPick.Vel, YPICK_MOT_RAMP, 0, manage_Alarm_Motor),
                    pick.ID_St);
}

u16 hmi_Control_YarnPick() {
    Pick left{YPICK_MOT_L_H1, AT_POS_2}, right{YPICK_MOT_R_H1, AT_POS_2};
    const auto draw = [&] { disp_YarnPick_State(left.State, right.State); };
    // F1 to F3 the left picker, F4 to F6 the right one: home, second position, first position.
    const auto pressed = [&](u16 key) {
        if (key > KEY_F6 || !may_Drive()) return;
        static constexpr PickState ORDERS[] = {HOMING, AT_POS_2, AT_POS_1};
        Pick& pick = key <= KEY_F3 ? left : right;
        // F5 lies 4 after F1 and 4 % 3 = 1, so the right picker goes to its second position. This
        // needs successive codes for F1 to F6.
        pick.State = ORDERS[(key - KEY_F1) % 3];
        if (pick.State != HOMING) {
            move_Pick(pick);
            return;
        }
        {
            // Drawn here because the handler itself waits below; the block ends the frame before
            // that wait.
            DisplayFrame frame;
            draw();
        }
        home_Motor(pick.ID_St);
        // A fixed time: no answer of the motor is read before State becomes HOMED.
        sleep_ms(300);
        pick.State = HOMED;
    };
    const u16 key = run_PicturePage(
        {MENU_YARN_PICKERS, init_Disp_YarnPick_Ctrl, free_Image_YarnPick, draw, nullptr, pressed});
    for (Pick* pick : {&right, &left}) { // out of the first position; the others stand as the row needs them
        if (pick->State != AT_POS_1) continue;
        pick->State = AT_POS_2;
        move_Pick(*pick);
    }
    return key;
}

// ---- Load-up motors

static void move_LoadUp(const T_LoadUpMot& motor, i16 Target) {
    if (!component_exists(motor.ID_Cmd)) return;
    note_LoadUp_Place(motor);
    confirm_Refusal(move_Mot_General(motor.ID_Cmd, bound_Pos_LoadUp_Mot(Target, motor.Offset),
                                     static_cast<i16>(LoadUp.Vel), LOAD_UP_MOT_RAMP, 0,
                                     manage_Alarm_LoadUp_Mot),
                    motor.ID_Cmd);
}

u16 hmi_Control_LoadUp_Mot() {
    static i32 Choice;
    cat_Prompt(MENU_LOAD_UP);
    if (!LoadUp.With_Motor) return KEY_NONE;
    const auto fill = [] {
        for (i32 m = 0; m < 2; ++m) {
            const T_LoadUpMot& motor = LoadUp.Mot[m];
            Menu_set_Text(m + 1, is_Left(motor) ? MENU_LEFT : MENU_RIGHT);
            Menu_enable(m + 1, is_Usable(motor));
        }
    };
    bool Moved[2] = {};
    // One target for both motors: after F5 on one line, ENTER on the other sends that motor up as
    // well. Until a first choice it is 0.
    i16 Target = 0;
    const auto move_To = [&](i16 target) {
        // target is copied because it ends with move_To, while Moved and Target are shared by
        // reference and last until the page returns.
        return [&, target](i32 m) {
            if (!may_Drive_AtRest()) return;
            Moved[m] = true;
            move_LoadUp(LoadUp.Mot[m], Target = target);
        };
    };
    const auto home = [](i32 m) {
        if (!may_Drive_AtRest()) return;
        note_LoadUp_Place(LoadUp.Mot[m]);
        home_Motor(LoadUp.Mot[m].ID_Cmd);
    };
    const auto repeat = [&](i32 m) { move_To(Target)(m); }; // ENTER on a line: the target chosen last
    const u16 key = run_ListPage(0, &Choice, 2, fill,
                                 {{KEY_F2, FN_DOWN, move_To(LoadUp.Down_NbSteps)},
                                  {KEY_F4, FN_INITIALISE, home},
                                  {KEY_F5, FN_UP, move_To(LoadUp.Up_NbSteps)},
                                  {KEY_ENTER, 0, repeat}});
    // A homing does not set Moved, so a motor that was only homed gets no order here.
    for (i32 m = 0; m < 2; ++m)
        if (Moved[m] && !moves_Row()) move_LoadUp(LoadUp.Mot[m], LoadUp.Up_NbSteps);
    return key;
}
