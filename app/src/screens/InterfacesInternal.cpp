#include "screens/InterfacesInternal.h"
#include "Clock.h"
#include "carriage/Alarms.h"
#include "carriage/CarriageButtons.h"
#include "carriage/ServiceMove.h"
#include "devices/Buzzer.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/Alarms.h"
#include "records/CmdStruct.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "screens/HMI.h"
#include "screens/HMI_Header.h"
#include "screens/TouchPanel.h"
#include "screens/service/HMI_Const.h"
#include <utility>

static bool InitLCD = true; // the next poll is the first
// Both in seconds of activity_Time.
static i64 EnableTS = 0; // last touch, 0 = the touch panel is locked
static i64 LcdOn = 0;    // last activity, 0 = the light is off
static i64 DateUpdate = 0;
static u8 CodeTS = 0;     // step of the unlocking gesture
static i64 Lock_Told = 0; // until then the message line says how to unlock the panel
static i64 Unkept = 0;    // last touch whose changes are not stored yet, 0 = all stored

// Seconds, from 1 on. Not the calendar clock: setting that must neither darken the screen nor lock it.
static i64 activity_Time() { return clock_ms() / 1000 + 1; }

// ---- Switching off by itself

constexpr i32 OFF_STEP = 5, OFF_STEPS = 13; // s

static void cancel_AutoOff() {
    McState.AutoOff = 0;
    McState.AutoOff_Time = 0;
    McState.AutoOff_Count = 0;
}

static bool is_SwitchingOff() { return McState.AutoOff == 1 && McState.AutoOff_Time != 0; }

static void manage_AutoOff(i64 now, bool alarm) {
    if (McState.AutoOff != 1) {
        McState.StopAlarm_Deadline = 0;
        return;
    }
    // Nobody has answered the alarm in time: stop the run once, and count down while the alarm is still shown.
    if (alarm && McState.StopAlarm_Delay != 0 && McState.AutoOff_Time == 0) {
        if (McState.StopAlarm_Deadline == 0) {
            McState.StopAlarm_Deadline = now + McState.StopAlarm_Delay * 60;
        } else if (now > McState.StopAlarm_Deadline) {
            ctrl_Run_Stop();
            McState.AutoOff_Time = now;
        }
    }
    if (McState.AutoOff_Time == 0 || now - McState.AutoOff_Time <= OFF_STEP) return;
    McState.AutoOff_Time += OFF_STEP;
    const i32 steps = ++McState.AutoOff_Count;
    {
        DisplayLock lock(mutex_Display);
        char format[TEXT_SIZE];
        get_TextComment(TXT_SWITCHES_OFF_IN, format);
        utf8_snprintf(Screen.Comment.Text, TEXT_SIZE, format, OFF_STEPS * OFF_STEP - OFF_STEP * steps);
        disp_CommentText();
    }
    if (steps < OFF_STEPS) return;
    cancel_AutoOff();
    McState.Run = 0;
}

// ---- Touches and keys

// Unlocks when a touch goes down low at the left edge of the screen and up again high there: a slide upwards.
static void follow_UnlockGesture(i64 now) {
    constexpr u16 EDGE = 60, UPPER = 250, LOWER = 350;
    if (mousepos.X > EDGE) return;
    if (CodeTS == 0) {
        if (mousepos.Y >= LOWER) CodeTS = 1;
    } else {
        if (mousepos.Y <= UPPER) EnableTS = now;
        CodeTS = 0;
    }
}

static u16 manage_Activity(u16 key, i64 now) {
    if (is_SwitchingOff()) {
        cancel_AutoOff();
        disp_Header();
        clear_Comment();
    }
    if (EnableTS == 0) Lock_Told = now + 5;
    if (LcdOn == 0) {
        KVR_Light(1);
        drop_Input(); // the touch that lights the screen does nothing else, except on the red stop key
        key = KEY_NONE;
    } else if (EnableTS == 0) {
        follow_UnlockGesture(now);
        key = KEY_NONE;
    } else {
        EnableTS = now;
        if (mousepos.Pressed && key == KEY_TOUCH_PRESS && mousepos.X <= 72 && mousepos.Y <= 62) { // the lamp
            manage_Control_MainLight(!McState.MainLight);
            key = KEY_NONE;
        } else if (key == KEY_CONTRAST_DOWN || key == KEY_CONTRAST_UP) {
            set_Contrast(McState.Contrast + (key == KEY_CONTRAST_UP ? 5 : -5));
            store_Contrast();
            key = KEY_NONE;
        }
    }
    LcdOn = Unkept = now;
    if (Buzzer.State) set_Buzzer_Off();
    return key;
}

// Stores the changes of a page that stays open, 3 s after the last touch. Not while a dialog is open: its value is not
// final yet.
static void keep_Idle(i64 now) {
    if (Unkept == 0 || now - Unkept < 3 || !Stop_Allowed || hmi_loop_str.Depth == 0) return;
    Unkept = 0;
    keep_Changes();
}

static void manage_Light(i64 now, bool alarm) {
    const bool quiet = !alarm && !NC_Waiting_StopCode() && !Buttons.Pressed && !is_SwitchingOff();
    if (!quiet) {
        if (LcdOn == 0) {
            KVR_Light(1);
            LcdOn = now;
        }
        if (Buttons.Pressed.exchange(0)) LcdOn = now;
    } else if (McState.BackLight != 0 && now - LcdOn > McState.BackLight * 60) {
        if (LcdOn != 0) KVR_Light(0);
        LcdOn = 0;
    } else if (McState.LockTS != 0 && EnableTS != 0 && now - EnableTS > McState.LockTS) {
        EnableTS = 0;
        CodeTS = 0;
    }
}

// ---- Alarms

static bool is_AlarmWaiting() {
    return McState.Break_Reached || ErrState.Displayed || ErrState.Displayed_Esc;
}

static void leave_BreakPoint() {
    clear_Comment();
    if (const i32 next = CmdManage.READ_NextIndex; next >= 0) CmdStruct[next].BreakPoint = 0;
    McState.Break_Time = 0;
    McState.Break_Pending = 0;
    McState.Break_Row = 0;
    McState.Break_Reached = 0; // last: now the bus reader looks again whether a stop is due
}

// The operator has answered with this key: ends a stop point and the shown alarm.
static void answer_Alarm(u16 key) {
    if (McState.Break_Reached) leave_BreakPoint();
    if (ErrState.Displayed) {
        ErrState.Key = key;
        ErrState.Displayed = 0;
        manage_Disp_Alarm_Rm_Diplayed();
    } else if (ErrState.Displayed_Esc && key == KEY_ESC) {
        ErrState.Key = KEY_ESC;
        ErrState.Displayed_Esc = 0;
        manage_Disp_Alarm_Rm_Diplayed();
    }
}

u16 acknowledge_Alarm(u16 key) {
    if (key != KEY_NONE) ErrState.Power_Went = 0;
    constexpr i32 NONE = -1;
    static i32 shown = NONE; // alarm on the screen; the next one must be read before a key answers it
    static T_TouchPause pause;
    const i32 waits = is_AlarmWaiting() ? get_IDSt_Alarm_Current_Display() : NONE;
    if (std::exchange(shown, waits) != waits) pause.begin();
    // An alarm whose cause persists comes back at once. Over an open question it takes only the first answer: the
    // next one answers the question.
    static bool took_Answer;
    if (Stop_Allowed) took_Answer = false;
    const bool header = key == KEY_TOUCH_PRESS && Header_Pressed();
    if (waits == NONE || NC_Waiting_StopCode() || (key != KEY_ESC && key != KEY_OK && !header) ||
        pause.refuses())
        return key;
    shown = NONE;
    if (header) key = KEY_ESC;
    answer_Alarm(key);
    if (!header && std::exchange(took_Answer, true)) return key;
    return is_touchMode_Mode_VIRTUAL_KBD() ? u16{KEY_ESC} : KEY_NONE;
}

// ---- Poll

// Comment text for the message line: notices that come before the pages' own comments, or that are shown when there is
// none. 0 = none.
static i32 get_Notice() {
    if (EnableTS == 0 && activity_Time() < Lock_Told) return TXT_LOCKED_SLIDE_UP;
    if (Screen.Comment.Pending) return 0;
    if (ErrState.Displayed || ErrState.Displayed_Esc)
        return ends_Run_Displayed() ? TXT_TOUCH_TO_END : TXT_TOUCH_TO_GO_ON;
    if (!is_Machine_Running()) return 0;
    const i32 awaited = carriage_Awaits();
    return Work.Stop & STOP_NOW || (McState.Stop_Asked && !awaited) ? TXT_MACHINE_STOPS : awaited;
}

void manage_Poll() {
    const i64 now = clock_Time();
    serve_Questions();
    Check_Header_Msg(get_Notice());
    if (McState.Break_Time != 0 && now >= McState.Break_Time) {
        McState.Break_Time = 0;
        McState.Break_Pending = 1;
    }
    if (now > DateUpdate || DateUpdate > now + 5) {
        manage_CurrentDate(now);
        DateUpdate = now + 5;
    }
    NC_Ask_StopCode();
}

u16 get_Keycode_Internal() {
    const i64 now = activity_Time();
    if (InitLCD) {
        InitLCD = false;
        init_Const_Display();
        EnableTS = LcdOn = now;
        CodeTS = 0;
        KVR_Light(1);
        return KEY_NONE;
    }
    manage_Poll();
    const bool asleep = LcdOn == 0 || EnableTS == 0; // only manage_Activity gets a touch then
    u16 key = get_Keycode_DFB(asleep);
    if (NC_Display_StopCode()) return KEY_ESC;
    if (key != KEY_NONE) {
        key = manage_Activity(key, now);
    } else {
        follow_Stop();
        const bool alarm = is_AlarmWaiting();
        manage_AutoOff(clock_Time(), alarm);
        if (Esc_Stops || mousepos.Pressed) EnableTS = now; // a finger that lies on a button gives no key yet
        manage_Light(now, alarm || Esc_Stops);
        keep_Idle(now);
    }
    if (asleep) mousepos.Pressed = 0; // pages read it as well
    key = acknowledge_Alarm(key);
    if (key == KEY_NONE) sleep_ms(10); // too short to be felt, long enough to keep the processor idle
    return key;
}

void reset_AlarmConfirmation() {
    if (ErrState.Displayed) answer_Alarm(KEY_ESC);
}
