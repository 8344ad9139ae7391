// What the operator watches while the machine knits. Left: counters, three gauges, the keys that change their
// values. Right: place in the program, progress, and the systems in the pass under the carriage.
#include "screens/run/Running.h"
#include "devices/Pictures.h"
#include "gui/DFB_Theme.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Param.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Slots.h"
#include "hmi/Zones.h"
#include "program/Image.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "screens/production/Counters.h"
#include "screens/run/Gauges.h"
#include "screens/run/HMI_Run.h"
#include "screens/run/PassPictures.h"
#include <algorithm>
#include <cstring>
#include <string>

// Builds, refreshes and releases the pictures and bars of the running screen. The init reserves
// them and keeps their places in shared index variables, through which a refresh draws and the
// touch code recognises what was hit, so it has to run before the first refresh. A refresh hands
// one T_Info_Panel to the drawing helpers, and the run mode decides which of them take part. Texts
// are written over the old ones, so several helpers pad with blanks to cover what stood there.
static constexpr i32 LEFT = 25, RIGHT = 326, DEVICES_X = 324, DEVICES_Y = 157;

// Text rows are 18 pixels apart: row 2 lies 2 * 18 + 17 = 53 pixels below the top of the menu
// zone.
static i32 row_Y(i32 row) { return menu_Y() + 18 * row + 17; }
static void put(i32 x, i32 y, const char* text) {
    SGR_PutStr(static_cast<u16>(x), static_cast<u16>(y), text, 1);
}

namespace {
// Holds a pointer to the index variable, not its value, because the place in the picture table is
// known only once take_Picture has filled it in.
struct T_Part {
    i32* Slot;
    T_PackRect Picture;
    i32 X, Y; // in the menu zone
};
} // namespace

// The touch keys come last: what lies below them is touched first.
static const T_Part PARTS[] = {
    {&index_Image_CAR_RL, PICTURE_CAR_RL, 254, 255},
    {&index_Image_CAR_LR, PICTURE_CAR_LR, 601, 255},
    {&index_Image_CAR_RL_Empty, PICTURE_CAR_RL_EMPTY, 254, 255},
    {&index_Image_CAR_LR_Empty, PICTURE_CAR_LR_EMPTY, 601, 255},
    {&index_Image_Counting_Panel, {506, 1451, 220, 31}, 1, 1}, // moved when they are drawn
    {&index_Image_Counting_Batch, {506, 1451, 220, 31}, 1, 1},
    {&index_Image_TouchVChar, {296, 163, 74, 34}, 3, 428},
    {&index_Image_TouchVTkDwUp, {370, 163, 74, 34}, 83, 428},
    {&index_Image_TouchTorkDown, {518, 163, 74, 34}, 163, 428},
};

void init_Image_Infos_Knitting() {
    const i32 x = menu_X(), y = menu_Y();
    // Anything but 1 becomes 2, so a choice of time made in an earlier run survives.
    if (mode_BarGraph_Progress != 1) mode_BarGraph_Progress = 2;
    index_BarGraph_Progress = Prepare_Progress_BarGraph(x + RIGHT, y + 27);
    init_Image_Jauge(&index_BarGraph_VCar, x + 25, y + 157, Car_Speed.Vel_Max);
    init_Image_Jauge(&index_BarGraph_VTkDw, x + 105, y + 157, 100);
    // The full scale depends on what drives the gauge: 100 with a low take-down, otherwise 4000.
    init_Image_Jauge(&index_BarGraph_TkMotLow, x + 185, y + 157, TkDw_Low.With ? 100 : 4000);
    init_disp_YGs_exe();
    disp_SystCam_Background(x + DEVICES_X, y + DEVICES_Y);
    init_Disp_LoadUp(x + DEVICES_X, y + DEVICES_Y);
    init_Disp_SystCams(x + DEVICES_X, y + DEVICES_Y);
    init_Disp_Sinker(x + DEVICES_X, y + DEVICES_Y);
    for (const T_Part& part : PARTS) {
        take_Picture(part.Slot);
        set_Picture(*part.Slot, part.Picture);
        move_Picture(*part.Slot, x + part.X, y + part.Y);
    }
    // Has to follow the loop, which would otherwise put back the picture from PARTS.
    if (!TkDw_Low.With) set_Picture(index_Image_TouchTorkDown, {444, 163, 74, 34}); // torque of the comb
    Show_H_Line(static_cast<u16>(x + 25), static_cast<u16>(y + 127));
    Show_V_Line(static_cast<u16>(x + 301), static_cast<u16>(y + 17), 85);
}

void free_Image_Infos_Knitting() {
    // Takes the lock itself, whereas init_Image_Infos_Knitting expects its caller to hold it.
    DisplayLock lock(mutex_Display);
    free_Index_BarGraph(index_BarGraph_Progress);
    // With -1, draw_Progress returns at once instead of reading a bar that has been given back.
    index_BarGraph_Progress = -1;
    free_Image_SystCams();
    free_Image_Sinker();
    free_Image_LoadUp();
    free_disp_YGs_exe();
    for (T_Jauge* gauge : {&index_BarGraph_VCar, &index_BarGraph_VTkDw, &index_BarGraph_TkMotLow})
        free_Index_Jauge(gauge);
    for (const T_Part& part : PARTS) {
        show_Picture(*part.Slot, 0);
        free_Picture(part.Slot);
    }
}

// ---- One refresh

static void draw_Stitch(i32 system, i16 value, bool front) {
    char text[24];
    // -1000 marks a bed without a value, so nothing is written.
    if (value == -1000) return;
    build_ParamString_Name(static_cast<u16>(value), text);
    if (std::strcmp(text, "A35 ") == 0) return; // a bed at rest
    build_ParamString(static_cast<u16>(value), text);
    text[11] = 0;
    // Centre of the text: 372 pixels from the left of the menu for system 0, 464 for system 1, 556
    // for system 2.
    const i32 x = menu_X() + DEVICES_X + 48 + 92 * system, y = menu_Y() + DEVICES_Y;
    u16 width = 0, height = 0;
    DFB_String_Size(text, &width, &height);
    DFB_Set_BG_Color(216, 223, 230, 0); // as the picture behind the text
    // Half the width is taken off to centre the text. The front value hangs below its line, while
    // the back value stands on its own, hence the subtracted height.
    put(x - width / 2, front ? y + 213 : y + 28 - height, text);
    DFB_Set_Default_Color();
}

static void draw_Count(i32 slot, i32 row, i32 comment, i32 done, i32 total) {
    char text[TEXT_SIZE];
    // Hidden before it moves and shown again at its new row, as the row of the pieces depends on
    // whether there is a batch.
    show_Picture(slot, 0);
    move_Picture(slot, menu_X() + LEFT, row_Y(row) - 6);
    show_Picture(slot, 1);
    get_TextComment(comment, text);
    utf8_append(text, sizeof text, " : %5i /%5i", done, total);
    put(menu_X() + LEFT + 8, row_Y(row), text);
}

static void draw_Counters(const T_Info_Panel& info) {
    // Without a batch these blanks wipe out the name of an earlier one.
    std::string title(29, ' ');
    if (info.Batch) {
        // Room for 28 characters of up to four bytes in UTF-8, and the final zero. The padding
        // below therefore counts characters, not bytes.
        char name[4 * 28 + 1];
        utf8_strncpy(name, info.Name, 28);
        title = name;
        for (i32 n = utf8_strlen(name); n < 28; n++) title += ' ';
    }
    put(menu_X() + LEFT, row_Y(0), title.c_str());
    DFB_Set_BG_Color(252, 199, 95, 0); // as the pictures behind the counts
    // With a batch, its count takes row 2 and the pieces move to row 4; without one, the pieces
    // stand in row 2.
    i32 row = 2;
    if (info.Batch) {
        draw_Count(index_Image_Counting_Batch, row, TXT_COUNT_OF_BATCHES, info.Batch_Done, info.Batch_Total);
        row += 2;
    }
    draw_Count(index_Image_Counting_Panel, row, TXT_COUNT_OF_PIECES, info.Count_Done, info.Count_Total);
    DFB_Set_Default_Context();
}

static void draw_Repeat(i32 row, i32 comment, i32 blanks, i32 nb, i32 done) {
    // The blanks come first and clear the row, so a cycle of one or no repeats leaves it empty.
    put(menu_X() + RIGHT, row_Y(row), std::string(blanks, ' ').c_str());
    if (nb <= 1) return;
    char text[TEXT_SIZE];
    build_ParamCycle(text, static_cast<u16>(nb), static_cast<i16>(done), comment, 347);
    put(menu_X() + RIGHT, row_Y(row), text);
}

static void draw_Position(const T_Info_Panel& info) {
    char text[40];
    // Row number 0 means none: the label stays and blanks cover the previous number.
    snprintf(text, sizeof text, info.RowNum ? "Rxy     : %4u        " : "Rxy     :           ", info.RowNum);
    put(menu_X() + RIGHT, row_Y(2), text);
    draw_Repeat(3, TXT_MAIN_CYCLE, 43, info.RepNb_Out, info.Rep_Out);
    draw_Repeat(4, TXT_CYCLE, 46, info.RepNb_In, info.Rep_In);
}

static void draw_Progress(const T_Info_Panel& info) {
    if (index_BarGraph_Progress < 0) return;
    const T_BarGraphEntry& bar = BarGraph[index_BarGraph_Progress];
    const i32 left = bar.X, right = left + bar.Width, y = bar.Y - 18;
    // Time is shown for normal knitting of a panel that is not synthetic. Otherwise passes are
    // shown, while the operator's choice stays stored.
    const bool time = mode_BarGraph_Progress == 1 && info.Mode == RUN_KNIT && !Package.Synth_Panel;
    const i32 value = time ? info.Elapsed : info.Pass_Nb, total = time ? info.Ref_Time : info.Pass_Total;
    // The blanks behind the count cover leftover digits when it becomes shorter, as from 1000 to
    // 1.
    put(left, y, (time ? text_of_Time("%i:%02i'%02i", value) : std::to_string(value) + "         ").c_str());
    // Always ten characters wide, to cover the text before it.
    std::string goal(10, ' ');
    if (total >= 1) {
        const std::string text = time ? text_of_Time("%4i:%02i'%02i", total) : std::to_string(total);
        // Drops as many blanks as the text has characters: "250" leaves seven blanks and three
        // digits. The min keeps substr within the string if a text is longer than ten.
        goal = goal.substr(std::min(goal.size(), text.size())) + text;
    }
    // Without a known total the bar gets the range 1 to 100 and the value 0, so its range stays
    // valid.
    set_Progress_BarGraph(index_BarGraph_Progress, 1, total >= 1 ? total : 100, total >= 1 ? value : 0);
    put(right - SGR_StrWidth(goal.c_str()), y, goal.c_str());
}

static void draw_Gauge(const T_Jauge& gauge, i32 key, const T_ModDefParam* param) {
    dfb_Jauge_set_state(gauge.Bar, gauge.Value, gauge.Low, gauge.High, param);
    show_Picture(key, 1);
}

void disp_Infos_Knitting(const T_Info_Panel& info) {
    // Kind 0 has no step to show; what is on the screen stays.
    if (info.Step_Kind == 0) return;
    DFB_Set_Default_Context();
    disp_Corrections(info);
    disp_YGs_exe(info);
    disp_SystCams_State_Traverse(info.S);
    disp_Sinker_State_Traverse(info.S, info.Step_Kind);
    disp_LoadUp_State_Traverse(info.S);
    show_carriage_dir(info.Step_Kind);
    // Written after the cam pictures, because the values lie on top of them. Steps that are not
    // passes write no stitch values.
    for (i32 s = 0; is_Pass_Step(info.Step_Kind) && s < System.Nb; s++) {
        draw_Stitch(s, info.Stitch_F[s], true);
        draw_Stitch(s, info.Stitch_B[s], false);
    }
    // RUN_KNIT gets counters, position and progress, RUN_PRESSOFF the position alone, and
    // RUN_STANDARD none of the three.
    if (info.Mode == RUN_KNIT) draw_Counters(info);
    if (info.Mode != RUN_STANDARD) draw_Position(info);
    if (info.Mode != RUN_STANDARD && info.Mode != RUN_PRESSOFF) draw_Progress(info);
    draw_Gauge(index_BarGraph_VCar, index_Image_TouchVChar, info.pCarSpeed);
    draw_Gauge(index_BarGraph_VTkDw, index_Image_TouchVTkDwUp, info.pTkDw_Up);
    // The third gauge serves the low take-down or, without one, the comb, which must be enabled
    // and used by the current program.
    if (TkDw_Low.With || (Comb.Enable && Sample.Data[Sample.Current].WithComb))
        draw_Gauge(index_BarGraph_TkMotLow, index_Image_TouchTorkDown, info.pTorque_Low);
}
