// What a touch on the screen before a run changes: where the run takes its needles from, the kind of standard
// run, the pieces, the guides and needle bounds of press-on and press-off.
#include "exec/sequences/PressSettings.h"
#include "hmi/Questions.h"
#include "program/Package.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Work.h"
#include "screens/run/BeforeKnit.h"
#include "screens/run/NeedleBedPicture.h"

// Steps through 1, 2, 3, 4 and back to 1: 0 % 4 + 1 = 1, and 4 % 4 + 1 = 1 again. In any other run
// it goes back to 0.
static void change_Run_Mode(const T_Info_Panel& info) {
    mode_Mode_Run = info.Mode == RUN_STANDARD ? mode_Mode_Run % 4 + 1 : 0;
}

static bool is_PressOff(i32 mode) { return mode == RUN_PRESSOFF || mode == RUN_PRESSOFF_PROGRAM; }

// The screen has a single bar, so its index is only checked for being valid. Press-on and
// press-off switch between the needles of the program and their own.
u8 BarGraph_B4_Knit_Pressed(i32 bar, i32, const T_Info_Panel& info) {
    if (bar < 0) return 0;
    if (info.Mode == RUN_PRESSON)
        change_PressOn_SampleBased();
    else if (is_PressOff(info.Mode))
        change_PressOff_SampleBased();
    else
        return info.Mode == RUN_STANDARD ? (change_Run_Mode(info), u8(0)) : u8(0);
    return 1;
}

// ---- Pieces

static u8 edit_Pieces(const T_Info_Panel& info) {
    const i32 current = Package.Current;
    // Entries of Package.Panel count from 1 to Nb; anything else is treated as a single program.
    if (info.Batch && current >= 1 && current <= Package.Nb) {
        // The value is edited in the panel itself and can't go below the pieces already made. The
        // panels left are chosen anew only if it was accepted.
        T_PackagePanel& panel = Package.Panel[current];
        if (get_Short_Value_FromHMI(TXT_TOTAL_PIECES, &panel.Cycle, panel.Current, PIECES_MAX) == 1)
            choose_Panel_Left();
        return 1;
    }
    // The operator enters the total, while only the rest is stored: 3 done and 7 to do show 10,
    // and entering 12 leaves 9. The lower limit keeps the rest from becoming negative.
    i32 total = Work.Pieces_ToDo + Work.Pieces_Done;
    if (get_Int_Value_FromHMI(TXT_TOTAL_PIECES, &total, Work.Pieces_Done, Work.Pieces_Done + PIECES_MAX) != 1)
        return 0;
    Work.Pieces_ToDo = total - Work.Pieces_Done;
    return 1;
}

// ---- Needle bounds

// The entered needle replaces the bound taken from the program. Returns the number of settings changed.
static i32 edit_Needle(i32 mode, bool last) {
    const bool on = mode == RUN_PRESSON;
    if (!on && !is_PressOff(mode)) return 0;
    i32 needle = on ? (last ? PressOn.LastNeedle : PressOn.FirstNeedle)
                    : (last ? PressOff.LastNeedle : PressOff.FirstNeedle);
    if (get_Int_Value_FromHMI(last ? TXT_LAST_NEEDLE : TXT_FIRST_NEEDLE, &needle, 1, Mc.NbNeedles) != 1)
        return 0;
    // Added rather than joined with ||, so that both setters run.
    if (on)
        return (last ? set_PressOn_LastNeedle : set_PressOn_FirstNeedle)(needle) + set_PressOn_SampleBased(0);
    return (last ? set_PressOff_LastNeedle : set_PressOff_FirstNeedle)(needle) + set_PressOff_SampleBased(0);
}

static void update_Variables_First_Last_Needle(i32 mode) {
    if (mode == RUN_PRESSON)
        update_Variables_PressOn();
    else if (is_PressOff(mode))
        update_Variables_PressOff();
}

u8 Image_B4_Knit_Pressed(i32 picture, const T_Info_Panel& info) {
    // Pictures without a slot have index -1, so a negative value would match one of them below.
    if (picture < 0) return 0;
    if (picture == index_Image_Context) return info.Mode == RUN_KNIT ? edit_Pieces(info) : u8(0);
    if (picture == index_Image_Mode) return change_Run_Mode(info), u8(0);
    if (picture == index_Image_YG_L || picture == index_Image_YG_R) {
        if (get_PressOn_YG_List(info.Mode) <= 0) return 0;
        update_Variables_PressOn();
        return 1;
    }
    // The right marks stand for the first needle and the left ones for the last. The inner marks
    // don't react.
    const bool first = picture == index_Image_Mark_Down_R || picture == index_Image_Mark_Up_R,
               last = picture == index_Image_Mark_Down_L || picture == index_Image_Mark_Up_L;
    // Outside press-on and press-off edit_Needle returns 0 without asking. The variables are
    // updated only after a real change.
    if ((!first && !last) || edit_Needle(info.Mode, last) == 0) return 0;
    update_Variables_First_Last_Needle(info.Mode);
    return 1;
}
