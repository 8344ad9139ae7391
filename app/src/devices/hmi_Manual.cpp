#include "devices/hmi_Manual.h"
#include "Clock.h"
#include "comm/CmdNow.h"
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "comm/MT_Generic_Out.h"
#include "config/Vocabulary.h"
#include "devices/Pictures.h"
#include "devices/fabric/LoadUp.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/HMI_v0.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"
#include "screens/HMI.h"
#include <algorithm>
#include <cstring>
#include <vector>

// Starts a homing and does not wait for it.
static void home_Motor(u16 ID_St) {
    if (!component_exists(ID_St)) return;
    send_Now([=](i32 Build, T_Chain& chain) {
        chain.add(cmd_Init_Mot(Build, Component[ID_St].Mask, 0, ID_St, POS_NOW, 1));
    });
}

// ---- Yarn guides with solenoids: six outputs per system, shared by eight guides

static constexpr i32 OUTPUTS = 6;

void hmi_Control_YG_Str(i32 i, char* pText, size_t Size, u8 Marked) {
    const i32 system = i / OUTPUTS, output = i % OUTPUTS;
    char Word[TEXT_SIZE] = "", Guides[40];
    get_TextMenu(74, Word);
    const i32 also = output == 0 ? 7 : output == OUTPUTS - 1 ? 8 : 0; // the guides that share the output
    if (also && also <= YG_All.Nb)
        utf8_sprintf(Guides, " : %s %s", YG[output + 1].Name, YG[also].Name);
    else
        utf8_sprintf(Guides, " : %s", YG[output + 1].Name);
    utf8_snprintf(pText, Size, "%2d) %s %d %s", i + 1, Word, system + 1, Guides);

    static i32 Width; // of the longest line so far
    const i32 length = utf8_strlen(pText);
    Width = std::max(Width, length);
    if (!Marked) return;
    // The mark stands in the middle of what the longest line leaves free.
    get_TextComment(52, Word);
    const i32 blanks = std::max(0, (Screen.Columns + Width - utf8_strlen(Word) - 2) / 2 - length);
    utf8_append(pText, Size, "%*s%s", blanks, "", Word);
}

u16 hmi_Control_YarnGuides() {
    static i32 Choice;
    cat_Prompt(66);
    const i32 lines = std::min(System.Nb, 2) * OUTPUTS; // a third system has no outputs for guides
    init_GenericMenu(&menu_gen, System.Nb * OUTPUTS, 6);
    dfb_fn_enable(&menu_gen, 26, KEY_F2);
    dfb_fn_enable(&menu_gen, 27, KEY_F5);
    char Line[TEXT_SIZE];
    for (i32 i = 0; i < System.Nb * OUTPUTS; ++i) {
        hmi_Control_YG_Str(i, Line, sizeof Line, 0);
        Menu_set_Line(i + 1, Line);
        if (i >= lines) Menu_enable(i + 1, 0);
    }

    std::vector<u8> Operated(static_cast<size_t>(System.Nb * OUTPUTS));
    u16 key;
    do {
        key = Menu_manage(&Choice);
        if (is_IconKey(key)) break;
        if ((key != KEY_F2 && key != KEY_F5) || !carriage_Stands() || Choice >= lines) continue;
        u8& Marked = Operated[static_cast<size_t>(Choice)];
        if (!Marked) {
            Marked = 1;
            hmi_Control_YG_Str(Choice, Line, sizeof Line, 1);
            Menu_set_Line(Choice + 1, Line);
        }
        const bool on = key == KEY_F2;
        disp_Function_Nb(key, on ? 26 : 27, 8);
        set_Out_General(YG[Choice % OUTPUTS + 1].Out_ID[Choice / OUTPUTS], on);
    } while (key != KEY_ESC && key != KEY_ROOT && McState.Run);
    free_GenericMenu(&menu_gen);
    clear_Comment();
    return key;
}

// ---- Yarn picks

enum PickState : i8 { HOMING = -1, HOMED = 0, AT_POS_2 = 1, AT_POS_1 = 2 };

struct Pick {
    u16 ID_St;
    PickState State;
};

static void draw_Picks(const Pick& left, const Pick& right) {
    DisplayFrame frame;
    disp_YarnPick_State(left.State, right.State);
}

static void move_Pick(const Pick& pick) {
    if (component_exists(pick.ID_St))
        move_Mot_General(pick.ID_St, pick.State == AT_POS_1 ? YarnPick.Pos_1 : YarnPick.Pos_2, YarnPick.Vel,
                         YPICK_MOT_RAMP, 0);
}

u16 hmi_Control_YarnPick() {
    Pick left{YPICK_MOT_L_H1, AT_POS_2}, right{YPICK_MOT_R_H1, AT_POS_2};
    cat_Prompt(85);
    clear_Menu();
    clear_AllFunctions();
    init_Disp_YarnPick_Ctrl();

    u16 key;
    do {
        draw_Picks(left, right);
        key = wait_Key();
        if (is_IconKey(key)) break;
        if (key < KEY_F1 || key > KEY_F6 || !carriage_Stands()) continue;
        // F1 to F3 the left pick, F4 to F6 the right one: home, second position, first position.
        static constexpr PickState ORDERS[] = {HOMING, AT_POS_2, AT_POS_1};
        Pick& pick = key <= KEY_F3 ? left : right;
        pick.State = ORDERS[(key - KEY_F1) % 3];
        if (pick.State == HOMING) {
            draw_Picks(left, right);
            home_Motor(pick.ID_St);
            sleep_ms(300);
            pick.State = HOMED;
        } else
            move_Pick(pick);
    } while (key != KEY_ESC && key != KEY_ROOT && key != KEY_NONE);

    free_Image_YarnPick();
    clear_Comment();
    for (Pick* pick : {&right, &left}) { // one that was just homed stays there
        if (pick->State == HOMED) continue;
        pick->State = AT_POS_2;
        move_Pick(*pick);
    }
    return key;
}

// ---- Load-up motors

static void move_LoadUp(const T_LoadUpMot& motor, i16 Target) {
    if (!component_exists(motor.ID_Cmd)) return;
    move_Mot_General(motor.ID_Cmd, bound_Pos_LoadUp_Mot(Target, motor.Offset), static_cast<i16>(LoadUp.Vel),
                     LOAD_UP_MOT_RAMP, 0);
}

u16 hmi_Control_LoadUp_Mot() {
    static i32 Choice;
    cat_Prompt(110);
    if (!LoadUp.With_Motor) return KEY_NONE;
    init_GenericMenu(&menu_gen, 2, 5);
    dfb_fn_enable(&menu_gen, 28, KEY_F2);
    dfb_fn_enable(&menu_gen, 18, KEY_F4);
    dfb_fn_enable(&menu_gen, 38, KEY_F5);
    for (i32 m = 0; m < 2; ++m) {
        const T_LoadUpMot& motor = LoadUp.Mot[m];
        Menu_set_Text(m + 1, motor.Type == 0 || motor.Type == 1 ? 54 : 53);
        Menu_enable(m + 1, motor.With && motor.Enable && component_exists(motor.ID_Cmd));
    }

    bool Moved[2] = {};
    i16 Target = 0;
    u16 key;
    do {
        key = Menu_manage(&Choice);
        if (is_IconKey(key)) break;
        if (key == KEY_ESC || key == KEY_ROOT || !carriage_Stands()) continue;
        const T_LoadUpMot& motor = LoadUp.Mot[Choice];
        if (key == KEY_F4) {
            disp_Function_Nb(key, 18, 8);
            home_Motor(motor.ID_Cmd);
            continue;
        }
        if (key == KEY_F2 || key == KEY_F5) {
            disp_Function_Nb(key, key == KEY_F2 ? 28 : 38, 8);
            Moved[Choice] = true;
            Target = key == KEY_F2 ? LoadUp.Down_NbSteps : LoadUp.Up_NbSteps;
        }
        move_LoadUp(motor, Target); // a line that was only chosen goes to the last target
    } while (key != KEY_ESC && key != KEY_ROOT && McState.Run);

    free_GenericMenu(&menu_gen);
    clear_Comment();
    for (i32 m = 0; m < 2; ++m)
        if (Moved[m]) move_LoadUp(LoadUp.Mot[m], LoadUp.Up_NbSteps);
    return key;
}
