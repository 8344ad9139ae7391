/*
 * Keeps three linked piece counters on the screen, where the total is the sum of done and to do,
 * and draws the progress of the piece in hand. The boxes hold copies; `Work` holds the real
 * counters, which a run changes meanwhile. `show` has to come first, because it sets up the boxes
 * that the other methods read. After that `manage` writes an entry to `Work`, `follow` tells
 * whether the boxes lag behind, and `refresh` brings values and limits up to date.
 */
#include "screens/production/Counters.h"
#include "Clock.h"
#include "gui/DFB_Theme.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/CmdStruct.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "screens/run/Gauges.h"
#include <algorithm>

namespace {
struct T_Bounds {
    i32 Done_Max, ToDo_Min, Total_Min;
};
} // namespace

// The piece in hand is always still to do.
static T_Bounds bounds() {
    const i32 done = Work.Pieces_Done, total = done + Work.Pieces_ToDo,
              running = is_Machine_Running() ? 1 : 0;
    return {std::max(total - running, 0), running, done + running};
}

void T_Counters::show(i32 x, i32 y, i32 step, const i32 (&titles)[3]) {
    const T_Bounds b = bounds();
    const i32 done = Work.Pieces_Done, to_do = Work.Pieces_ToDo;
    SelectVal_Init(&Done, 0, b.Done_Max, done, 1);
    SelectVal_Init(&ToDo, b.ToDo_Min, PIECES_MAX, to_do, 1);
    // The upper limit moves with the done pieces, so that total minus done can't exceed
    // PIECES_MAX.
    SelectVal_Init(&Total, b.Total_Min, done + PIECES_MAX, done + to_do, 1);
    static constexpr i32 LABELS[] = {FN_DONE, FN_TO_DO, FN_TOTAL};
    T_SelectVal* boxes[] = {&Done, &ToDo, &Total};
    for (i32 i = 0; i < 3; i++) {
        const i32 left = x + i * step;
        char label[TEXT_SIZE];
        get_TextFunction(LABELS[i], label);
        {
            DisplayLock lock(mutex_Display);
            DFB_Set_L_Context();
            DFB_Align_Str_Center(current_ctx, static_cast<u16>(left + 85), static_cast<u16>(y - 25), label);
            DFB_Set_Default_Context();
        }
        SelectVal_Format(boxes[i], "%4i", nullptr, 0, 0);
        SelectVal_Editor(boxes[i], static_cast<u32>(titles[i]));
        SelectVal_Show(boxes[i], static_cast<u16>(left), static_cast<u16>(y), 170);
    }
}

static void set_Box(T_SelectVal* box, i32 min, i32 max, i32 value) {
    // An unchanged box is left alone, so calling this repeatedly costs nothing.
    if (box->Min == min && box->Max == max && box->Value == value) return;
    box->Min = min; // at once, so that no value in between is drawn
    box->Max = max;
    SelectVal_Set_Value(box, value);
}

void T_Counters::refresh() {
    const T_Bounds b = bounds();
    const i32 done = Work.Pieces_Done, to_do = Work.Pieces_ToDo;
    set_Box(&Done, 0, b.Done_Max, done);
    set_Box(&ToDo, b.ToDo_Min, PIECES_MAX, to_do);
    set_Box(&Total, b.Total_Min, done + PIECES_MAX, done + to_do);
}

bool T_Counters::follow() const {
    // Total needs no comparison, since it is derived from the other two.
    return is_Machine_Running() && (Work.Pieces_Done != Done.Value || Work.Pieces_ToDo != ToDo.Value);
}

bool T_Counters::manage() {
    if (SelectVal_Manage(&Done)) {
        Work.Pieces_Done = Done.Value;
        // A new done count keeps the total: with 8 in total, changing done from 5 to 2 leaves 6 to
        // do. The cap matters when done is lowered under a large total.
        Work.Pieces_ToDo = std::min<i32>(Total.Value - Done.Value, PIECES_MAX);
    } else if (SelectVal_Manage(&ToDo)) {
        Work.Pieces_ToDo = ToDo.Value;
    } else if (SelectVal_Manage(&Total)) { // a run may have counted on during the entry
        // Uses the live done count, not the box. If total 6 is entered while done goes from 5 to
        // 6, the difference is 0, but a running machine keeps 1 to do.
        Work.Pieces_ToDo = std::max(Total.Value - Work.Pieces_Done, bounds().ToDo_Min);
    } else {
        return false;
    }
    return true;
}

std::string text_of_Time(const char* format, i32 seconds) {
    char text[40];
    // 3725 seconds give 1, 2 and 5.
    snprintf(text, sizeof text, format, seconds / 3600, seconds % 3600 / 60, seconds % 60);
    return text;
}

i32 piece_Time() {
    const i32 start = Work.Time_Start;
    return Work.RunCalc && start ? static_cast<i32>(clock_Time() - start) : 0;
}

void ask_Reset(void (*reset)()) {
    disp_Function_Nb(KEY_F1, FN_RESET, 8);
    if (get_Str_Confirmation(function_Text(FN_RESET).c_str(), TXT_PRESS_OK, ASK_CHOICE) == 1) reset();
    disp_Function_Nb(KEY_F1, FN_RESET, 0);
}

void put_Progress(i32 bar, i32 x, i32 y, i32 seconds, i32 last) {
    std::string left, right;
    i32 value = 0, total = 0;
    const i32 current = CmdManage.READ_CurrentIndex;
    // INT32_MAX or a value below 1 means that no duration is known; the passes are then used
    // instead.
    if (Work.RunCalc && last != INT32_MAX && last >= 1) {
        total = last;
        value = seconds;
        left = text_of_Time("%6i:%02i'%02i", value);
        right = text_of_Time("%i:%02i'%02i", total);
    } else if (Work.RunCalc && current >= 0 && current <= 2) {
        const i32 pass = static_cast<i32>(CmdStruct[current].PassNum),
                  passes = Sample.Data[Sample.Current].ModParam.NbPass;
        if (passes > 0 && pass > 0 && pass < passes) {
            total = passes;
            value = pass;
            char text[12];
            snprintf(text, sizeof text, "%6i", pass);
            left = text;
            right = std::to_string(passes);
        }
    }
    DisplayFrame frame;
    // A total of 0 hides the bar; the range is still at least 1.
    set_Progress_BarGraph(bar, total > 0, std::max(total, 1), value);
    DFB_Set_L_Context();
    const auto put = [y](i32 at_X, const std::string& text) {
        SGR_PutStr(static_cast<u16>(at_X), static_cast<u16>(y + 1), text.c_str(), 1);
    };
    // Twelve blanks cover the longest usual left text, six places of hours plus minutes and
    // seconds, so that no old digits remain beside a shorter text.
    const std::string blanks(12, ' ');
    put(x - 5 - SGR_StrWidth(blanks.c_str()), blanks);
    put(x + 335, blanks);
    put(x - 5 - SGR_StrWidth(left.c_str()), left);
    put(x + 335, right);
    DFB_Set_Default_Context();
}
