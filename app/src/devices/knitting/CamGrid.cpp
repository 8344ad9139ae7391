// Control page of the eight-cam systems. It shows one bed of one system at a time; the tabs choose it. Six
// cams of a bed have a picture: touched, it asks for the cam to go in or out, and the next drawing sends the
// request. Lamps beside them compare the control inputs with what was asked for.
//
// Columns: 0 system 1 front, 1 system 1 back, 2 system 2 front ... The back bed lies mirrored.
#include "Atomic.h"
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Pictures.h"
#include "gui/DFB_Theme.h"
#include "hmi/Slots.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Screen.h"
#include "records/Work.h"
#include <cstdio>

constexpr i32 ROWS = 6, COLUMNS = 6, UNKNOWN = -1, MISMATCH = 2;
constexpr u16 GRID_TOP = 186;

namespace {
// The bus reader writes the atomic fields too, when cams answer or raise an alarm.
struct T_St_SystCams_NV2 {
    i32 Img;
    Atomic<i32> State[COLUMNS], Cmd[COLUMNS];
    i32 Sent[COLUMNS];
    struct {
        i32 Img;
        Atomic<i32> State[COLUMNS]; // 0, 1 confirmed; 2 the input contradicts the request
        Atomic<i32> Comp[COLUMNS];
    } Ctrl[2];
    T_St_SystCams_NV2() { clear(); }
    void clear() {
        Img = -1;
        for (i32 c = 0; c < COLUMNS; c++) State[c] = Sent[c] = Cmd[c] = -1;
        for (auto& ctrl : Ctrl) {
            ctrl.Img = -1;
            for (i32 c = 0; c < COLUMNS; c++) ctrl.State[c] = ctrl.Comp[c] = -1;
        }
    }
};

struct T_GridRow {
    T_PackRect Picture; // of the unknown state; the others lie below
    u16 X, Y;
    i32 Cam[2];     // of the bed, from 1: front, back
    i32 Ctrl[2][2]; // control input of the bed, from 1, 0 none: front A and B, back A and B
};
} // namespace

static T_St_SystCams_NV2 St_SystCams_NV2[ROWS];
static i32 idx_Image_SystCams_Back[COLUMNS] = {-1, -1, -1, -1, -1, -1}; // tabs

static constexpr T_GridRow GRID[ROWS] = {
    {{0, 1608, 140, 100}, 130, 200, {2, 6}, {{0, 0}, {0, 0}}},
    {{140, 1608, 165, 115}, 174, 207, {1, 7}, {{2, 1}, {6, 7}}},
    {{305, 1608, 120, 140}, 380, 200, {8, 8}, {{5, 4}, {5, 4}}},
    {{425, 1608, 190, 175}, 345, 370, {4, 4}, {{3, 0}, {3, 0}}},
    {{615, 1608, 155, 115}, 550, 207, {7, 1}, {{6, 7}, {2, 1}}},
    {{770, 1608, 140, 100}, 613, 200, {6, 2}, {{0, 0}, {0, 0}}},
};
// Lamp of a control input of the front bed, from 1; the back bed's use the same places.
static constexpr struct {
    u16 X, Y;
} LAMPS[] = {{260, 325}, {285, 190}, {372, 390}, {436, 350}, {436, 190}, {580, 190}, {600, 325}};

static i32 nb_Columns() { return 2 * System.Nb < COLUMNS ? 2 * System.Nb : COLUMNS; }

void init_Variable_SystCams_Ctrl_NV2() {
    for (T_St_SystCams_NV2& row : St_SystCams_NV2) row.clear();
    for (i32& tab : idx_Image_SystCams_Back) tab = -1;
}

static void set_Components(i32 r) {
    T_St_SystCams_NV2& row = St_SystCams_NV2[r];
    for (i32 c = 0; c < nb_Columns(); c++) {
        row.Cmd[c] = CAM_1_CMD_S1_F + 10 * c + GRID[r].Cam[c % 2] - 1;
        for (i32 k = 0; k < 2; k++) {
            const i32 input = GRID[r].Ctrl[c % 2][k];
            row.Ctrl[k].Comp[c] = input ? CAM_1_CTRL_S1_F + 8 * c + input - 1 : -1;
        }
    }
}

static T_PackRect picture_of_Tab(i32 column, i32 selected) {
    return {static_cast<u16>(920 + 65 * (column / 2) + 130 * selected),
            static_cast<u16>(column % 2 ? 1608 : 1673), 65, 65};
}

void init_Disp_SystCams_Ctrl_NV2() {
    disp_Title_Ctrl(MENU_STITCH_CAMS);
    DisplayLock lock(mutex_Display);
    for (i32 r = 0; r < ROWS; r++) {
        if (!take_Picture(&St_SystCams_NV2[r].Img)) continue;
        set_Components(r);
        const T_PackRect& p = GRID[r].Picture;
        T_ImageEntry* image = &Image[St_SystCams_NV2[r].Img];
        dfb_Image_set_Pos_Source(image, p.X, p.Y, p.Width, p.Height);
        dfb_Display_Image_State(image, GRID[r].X, GRID[r].Y, UNKNOWN, 1);
    }
    for (i32 r = 0; r < ROWS; r++)
        for (i32 k = 0; k < 2; k++) {
            auto& ctrl = St_SystCams_NV2[r].Ctrl[k];
            ctrl.Img = -1;
            if (ctrl.Comp[0] == -1 || !take_Picture(&ctrl.Img)) continue;
            const auto& place = LAMPS[GRID[r].Ctrl[0][k] - 1];
            dfb_Image_set_Pos_Source(&Image[ctrl.Img], 910, 1608, 10, 10);
            dfb_Display_Image_State(&Image[ctrl.Img], place.X, place.Y, UNKNOWN, 1);
        }
    for (i32 c = 0; c < nb_Columns(); c++) {
        i32& tab = idx_Image_SystCams_Back[c];
        if (!take_Picture(&tab)) continue;
        set_Picture(tab, picture_of_Tab(c, 0));
        move_Picture(tab, 650 + 65 * (c / 2), c % 2 ? 400 : 465);
        show_Picture(tab, 1);
    }
    disp_Update_State_SystCams_NV2();
}

// Takes the states of the cams over from SystCams.State. Main thread and bus reader.
void disp_Update_State_SystCams_NV2() {
    for (T_St_SystCams_NV2& row : St_SystCams_NV2)
        for (i32 c = 0; c < nb_Columns(); c++)
            for (i32 i = 0; i < SystCams.Nb; i++) {
                if (row.Cmd[c] != SystCams.ID_St_Cmd[i]) continue;
                const u8 state = SystCams.State[i];
                row.State[c] = state != NOT_KNOWN ? state : UNKNOWN;
                break;
            }
}

// Reads the control inputs. Never under mutex_Display: a board that doesn't answer takes time and opens a dialog.
void Get_Image_Cam_Ctrl_NV2(i32 column) {
    const bool running = is_Machine_Running();
    for (T_St_SystCams_NV2& row : St_SystCams_NV2)
        for (auto& ctrl : row.Ctrl) {
            Atomic<i32>& state = ctrl.State[column];
            if (running) {
                if (state != MISMATCH) state = UNKNOWN;
                continue;
            }
            const i32 input = ctrl.Comp[column];
            if (input == -1) continue;
            const i32 level = !component_exists(input) ? -1 : get_In_Static(static_cast<u16>(input));
            if (level < 0)
                state = UNKNOWN; // an input that cannot be read confirms nothing
            else if (level)
                state = row.State[column] == 1 ? 1 : MISMATCH;
            else
                state = row.State[column] == 0 ? 0 : MISMATCH;
        }
}

static void put_Label(i32 x, i32 y, const char* text) {
    SGR_PutStr(static_cast<u16>(x), static_cast<u16>(y), text, 1);
}

static void draw_Column(i32 column, const i32* states) {
    DisplayFrame frame;
    const T_ZonePos& last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    SGR_Fill(last.X, GRID_TOP, last.X_End, last.Y_End, 0); // the cams overlap: all are drawn anew
    for (const T_St_SystCams_NV2& row : St_SystCams_NV2) {
        show_Picture(row.Img, 0);
        for (const auto& ctrl : row.Ctrl) show_Picture(ctrl.Img, 0);
    }
    for (i32 r = 0; r < ROWS; r++)
        if (St_SystCams_NV2[r].Img >= 0) dfb_Image_State_show(&Image[St_SystCams_NV2[r].Img], states[r], 1);
    DFB_Set_S_Context();
    for (const T_St_SystCams_NV2& row : St_SystCams_NV2)
        for (const auto& ctrl : row.Ctrl) {
            if (ctrl.Img < 0) continue;
            T_ImageEntry* lamp = &Image[ctrl.Img];
            dfb_Image_State_show(lamp, ctrl.State[column], 1);
            char text[24];
            snprintf(text, sizeof text, "%i", ctrl.Comp[column] - 8 * column - CAM_1_CTRL_S1_F + 1);
            put_Label(lamp->X + 13, lamp->Y - 2, text);
        }
    DFB_Set_Default_Context();
    for (i32 c = 0; c < nb_Columns(); c++) {
        const i32 tab = idx_Image_SystCams_Back[c];
        if (tab < 0) continue;
        change_Picture(tab, picture_of_Tab(c, column));
        char text[24];
        snprintf(text, sizeof text, " %i%c", c / 2 + 1, c % 2 ? 'B' : 'F');
        put_Label(Image[tab].X + 15, Image[tab].Y + (c % 2 ? -20 : 66), text);
    }
}

// Draws under mutex_Display, then switches the outputs without it.
void disp_SystCams_NV2(i32 column) {
    i32 states[ROWS];
    for (i32 r = 0; r < ROWS; r++) states[r] = St_SystCams_NV2[r].State[column];
    draw_Column(column, states);
    for (i32 r = 0; r < ROWS; r++) {
        T_St_SystCams_NV2& row = St_SystCams_NV2[r];
        const i32 output = row.Cmd[column];
        if (carriage_Stands() && output >= 0 && component_exists(output) && row.Sent[column] != states[r] &&
            (states[r] == 0 || states[r] == 1))
            set_Out_General(static_cast<u16>(output), static_cast<u8>(states[r]));
        for (i32 c = 0; c < nb_Columns(); c++) row.Sent[c] = c == column ? states[r] : i32{row.State[c]};
    }
}

i32 Set_Image_Cam_State_NV2(i32 picture, i32 column) {
    if (picture < 0) return column;
    if (carriage_Stands())
        for (T_St_SystCams_NV2& row : St_SystCams_NV2)
            if (row.Img == picture) row.State[column] = row.State[column] != 1;
    for (i32 c = 0; c < nb_Columns(); c++)
        if (idx_Image_SystCams_Back[c] == picture) return c;
    return column;
}

void Set_Image_Cam_Ctrl_Error_NV2(i32 component) {
    for (T_St_SystCams_NV2& row : St_SystCams_NV2)
        for (auto& ctrl : row.Ctrl)
            for (i32 c = 0; c < nb_Columns(); c++)
                if (ctrl.Comp[c] == component && component >= 0) {
                    ctrl.State[c] = MISMATCH;
                    return;
                }
}
void Reset_Image_Cam_Ctrl_Error_NV2(i32 component) {
    for (T_St_SystCams_NV2& row : St_SystCams_NV2)
        for (auto& ctrl : row.Ctrl)
            for (i32 c = 0; c < nb_Columns(); c++)
                if (component == -1 || ctrl.Comp[c] == component) ctrl.State[c] = UNKNOWN;
}

void free_Image_SystCams_NV2() {
    DisplayLock lock(mutex_Display);
    for (T_St_SystCams_NV2& row : St_SystCams_NV2) {
        show_Picture(row.Img, 0);
        free_Picture(&row.Img);
        for (auto& ctrl : row.Ctrl) {
            show_Picture(ctrl.Img, 0);
            free_Picture(&ctrl.Img);
        }
    }
    for (i32& tab : idx_Image_SystCams_Back) free_Picture(&tab);
}
