/*
 * Decides by the running hours of the carriage when greasing is due, and carries it out. With both
 * pumps configured, calc_Greasing adds the outputs to a pass; the answer holds the carriage, and
 * set_Greasing_Done switches off, sets the next due time and releases the carriage. Without both
 * pumps, Greasing_Procedure keeps a run from starting until hmi_Greasing has been opened, which
 * moves the due time on.
 */
#include "devices/Greasing.h"
#include "Clock.h"
#include "Files.h"
#include "comm/CmdNow.h"
#include "comm/Component_General.h"
#include "comm/MsgPools.h"
#include "config/Components.h"
#include "config/Settings.h"
#include "config/Statistics.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "gui/DFB_Theme.h"
#include "gui/sgr2dfb.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Bus.h"
#include "records/Screen.h"
#include <directfb.h>

// Whole hours, rounded down: 119 minutes count as 1.
static i32 running_Hours() { return CarMov_Minutes() / 60; }

static void Greasing_set_Next_Time() { Greasing.Next = Greasing.Delay + running_Hours(); }

i32 init_Variables_Greasing() {
    // Greasing in a pass needs both pumps. Switching by hand also serves a single one.
    Greasing.With = component_exists(GREASING_FRONT) && component_exists(GREASING_BACK);
    const T_Setting stat[] = {
        {"mn_Greasing", SET_DWORD, &Greasing.Next, 0},
        {"mn_Gr_Delay", &Greasing.Delay, 24},
    };
    set_Defaults(stat);
    const i32 status = read_Settings({"Machine", "Stat"}, stat);
    // A due time can't lie further ahead than one interval, as it could after the interval was
    // shortened or the hours restarted. With a delay of 24 at 100 hours, a stored 200 becomes 124.
    // The running hours must be valid before this call.
    if (Greasing.Next > Greasing.Delay + running_Hours()) Greasing_set_Next_Time();
    return status;
}

// A delay of 0 turns greasing off. Otherwise it is due from the very hour on: Next = 124 at 124
// hours gives 1.
u8 Greasing_Delay_Overpassed() { return Greasing.Delay != 0 && Greasing.Next <= running_Hours(); }

u8 Greasing_Procedure() {
    // With pumps there is nothing to ask, because calc_Greasing does the work during the run.
    if (Greasing.With || !Greasing_Delay_Overpassed()) return 0;
    get_Alarm_Confirmation(ALARM_GREASING_DUE, TXT_PRESS_OK, ASK_OK | ASK_ALARM);
    return 1;
}

// ---- In a pass both outputs are on for 10 ms while the carriage stands at the reversal. The time starts with the
// answer of the second output; when it is over both are switched off and the carriage may go on.

static i32 set_Greasing_Done(u32) {
    const i32 running = CmdManage.READ_CurrentIndex;
    // Both outputs go off in one chain, and an answer is asked for with the last command.
    const bool sent = send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Out(buffer, GREASING_FRONT, 0));
        chain.add(cmd_Out(buffer, GREASING_BACK, 0, ANSWER_WANTED));
    });
    if (!sent) {
        // The chain could not be sent: the running pass tries again in 10 ms. Until then the
        // carriage stays held and the due time unchanged.
        if (running >= 0) start_Delay(CmdStruct[running].Greasing_Index, 10, set_Greasing_Done);
        return 0;
    }
    Greasing_set_Next_Time();
    // Ends the hold that set_DelayedAction_Greasing began.
    if (running >= 0) release_Carriage();
    return 0;
}

static i32 set_DelayedAction_Greasing(T_CmdEntry*) {
    // Held before the time starts, so the carriage can't leave the reversal while the pumps are
    // on.
    hold_Carriage();
    delay_or_Run(running_Pass().Greasing_Index, 10, set_Greasing_Done);
    return 0;
}

void calc_Greasing(T_CmdEntry**) {
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    if (!Greasing.With || calc_Pass().Kind != 2 || !Greasing_Delay_Overpassed()) return;
    accel(cmd_Out(buffer, GREASING_FRONT, 1, ANSWER_WANTED));
    wait_For(accel(cmd_Out(buffer, GREASING_BACK, 1, ANSWER_WANTED)))->pFn_AnsOK = set_DelayedAction_Greasing;
}

// ---- By hand

i32 set_Greasing_Out_All_General(u8 state) {
    i32 status = 0;
    // A failure at the front does not end the loop: the back pump is still switched, which matters
    // above all for switching off.
    for (u16 component : {GREASING_FRONT, GREASING_BACK})
        if (component_exists(component) && set_Out_General(component, state) != 0) status = -1;
    return status;
}

static void Greasing_Auto_Amorce(i32 pulses) {
    for (i32 i = 0; i < pulses; i++) {
        set_Greasing_Out_All_General(1);
        sleep_ms(10);
        set_Greasing_Out_All_General(0);
        // The pause applies to a series only. The calls block: three pulses take a little over 3
        // seconds, one about 10 ms.
        if (pulses > 1) sleep_ms(1000);
    }
}

static void show_Instructions() {
    static constexpr struct {
        i32 Comment;
        u16 Y;
    } LINES[] = {{TXT_GREASE_RAILS, 185},
                 {TXT_MOVE_TO_EACH_END, 210},
                 {TXT_WIPE_GREASE, 230},
                 {TXT_GREASING_DONE, 505}};
    // Copies, so that setting the colour to 0 here doesn't alter the shared contexts.
    T_TextCtx title = L_ctx, line = M_ctx; // other pages leave their colours in these
    for (u8& part : title.Color_Text) part = 0;
    for (u8& part : line.Color_Text) part = 0;
    char text[TEXT_SIZE];
    get_TextComment(TXT_GREASING, text);
    DFB_Align_Str_Center(&title, 450, 140, text);
    for (const auto& [comment, y] : LINES) {
        get_TextComment(comment, text);
        DFB_Align_Str_Left(&line, 130, y, text);
    }
}

u16 hmi_Greasing() {
    constexpr char PICTURE[] = "/home/user/save/config/greasing.png";
    Greasing_set_Next_Time(); // the visit counts as a greasing
    // Written at once, so that the new due time outlasts a restart.
    update_Statistics_ConfigFile();
    Screen.Header_Refresh = 1;
    clear_Menu();
    clear_AllFunctions();
    {
        DisplayFrame frame;
        IDirectFBSurface* picture = nullptr;
        // If the picture is missing or can't be loaded, the instructions are left out too.
        if (FileExists(PICTURE) && DFB_Load_Image(PICTURE, &picture) == 0) {
            primary->SetBlittingFlags(primary, DSBLIT_BLEND_ALPHACHANNEL);
            primary->Blit(primary, picture, nullptr, 125, 265);
            // The primary surface is shared, so blending is switched off again for later drawing.
            primary->SetBlittingFlags(primary, DSBLIT_NOFX);
            picture->Release(picture);
            show_Instructions();
        }
    }
    Greasing_Auto_Amorce(1);
    // The touch that opened the page must end first, or it could close the page at once.
    wait_Touch_Released();
    wait_Key_Pressed();
    return KEY_ESC;
}
