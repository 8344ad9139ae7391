/*
 * Puts questions to the operator and hands the answer back to the caller, whichever thread asks.
 * The dialog code is wrapped in a lambda and given to ask_Operator, which runs it at once on the
 * main thread or passes it through one shared slot to serve_Questions. The calling thread blocks
 * meanwhile, so a lambda may write its answer straight into the caller's variables. The
 * confirmations and lists end in show_Lines; the number and text entries open dialogs of their
 * own. Texts shared with other threads are copied under mutex_Display before a dialog opens.
 */
#include "hmi/Questions.h"
#include "Clock.h"
#include "Log.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/Alarms.h"
#include "records/McState.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

// ---- The slot in which other threads hand their questions to the main thread
//
//   another thread                                    main thread, in its key poll
//     takes the slot (one question at a time)
//     POSTED                                ----->      ASKING: the operator answers
//     waits                                 <-----      DONE
//     takes the result, frees the slot
//
// When the application stops, a question that nobody has begun to ask is withdrawn.

static const std::thread::id main_Thread = std::this_thread::get_id();

enum T_QuestionState : u8 { FREE, POSTED, ASKING, DONE };
// Mutex guards the other three fields. Ask points to the asking thread's own function object; it
// stays valid because that thread doesn't return before DONE, unless it withdraws a question that
// is still POSTED.
static struct {
    std::mutex Mutex;
    T_QuestionState State = FREE;
    const std::function<i32()>* Ask = nullptr;
    i32 Result = 0;
} slot;

// Returns the question's result, or `stopped` when the application ends before the question was
// begun. The main thread must call directly: it is the one that serves the slot, so it would wait
// for itself.
i32 ask_Operator(const std::function<i32()>& question, i32 stopped) {
    if (std::this_thread::get_id() == main_Thread) return question();
    bool mine = false;
    for (;;) {
        {
            std::lock_guard<std::mutex> lock(slot.Mutex);
            // Tested before the stop, so that an answer already given still reaches the caller
            // when the application ends at the same time.
            if (mine && slot.State == DONE) {
                slot.State = FREE;
                return slot.Result;
            }
            // In state ASKING the caller must go on waiting even after a stop: the main thread is
            // still running the lambda, which uses the caller's variables.
            if (!McState.Run && (!mine || slot.State == POSTED)) {
                if (mine) slot.State = FREE;
                return stopped;
            }
            if (!mine && slot.State == FREE) {
                slot.State = POSTED;
                slot.Ask = &question;
                mine = true;
            }
        }
        // Outside the lock, otherwise the main thread could hardly get at the slot to answer.
        sleep_ms(10);
    }
}

void serve_Questions() {
    const std::function<i32()>* ask = nullptr;
    {
        std::lock_guard<std::mutex> lock(slot.Mutex);
        if (slot.State != POSTED) return; // also ASKING: the question's own dialog polls keys
        slot.State = ASKING;
        ask = slot.Ask;
    }
    // Runs without the mutex. The dialog polls keys and so comes back into this function, which
    // would lock the same non-recursive mutex again; state ASKING makes that inner call return.
    const i32 result = (*ask)();
    std::lock_guard<std::mutex> lock(slot.Mutex);
    slot.Result = result;
    slot.State = DONE;
}

// ---- Confirmations

i32 get_UserConfirmationFn_v0(i32 comment, u32 mode) {
    // The hook Confirm_Fn sees each polled key, may replace it, and ends the wait by returning 1.
    // It is removed afterwards, so it serves a single question. ESC and a stop of the application
    // give 0; any other key left by the hook gives 1.
    return ask_Operator([=]() -> i32 {
        (void)mode; // the text layout has no buttons
        disp_Comment(comment);
        drain_Keys();
        u16 key;
        do {
            key = get_Keycode();
            if (ErrState.Confirm_Fn && ErrState.Confirm_Fn(&key, ErrState.Confirm_Ctx) == 1) break;
        } while (key != KEY_ESC && key != KEY_OK && McState.Run);
        ErrState.Confirm_Fn = nullptr;
        clear_Comment();
        return key != KEY_ESC && McState.Run;
    });
}

// The pointers in `texts` refer to the strings in `lines`, which must stay unchanged until the
// dialog has closed. parameter: the alarm number, or for ASK_LIST the preselected place.
static u16 show_Lines(const std::vector<std::string>& lines, u32 buttons, i32 parameter) {
    std::vector<const char*> texts;
    for (const std::string& line : lines) texts.push_back(line.c_str());
    texts.push_back(nullptr);
    return dfb_show_modal_confirmation(texts.data(), static_cast<u16>(buttons), parameter);
}

// The dialog also takes over one waiting message and shows it above the question.
i32 get_UserConfirmationFn_v1(i32 comment, u32 mode) {
    return ask_Operator([=]() -> i32 {
        std::vector<std::string> lines;
        i32 alarm = 0;
        bool pending;
        {
            // An alarm goes before a menu message, and that before a comment. Only the flag of the
            // message taken is cleared; the others keep waiting. The texts are copied here so that
            // the lock is free again while the dialog is open.
            DisplayLock lock(mutex_Display);
            pending = Screen.Alarm.Pending;
            if (pending) {
                Screen.Alarm.Pending = 0;
                lines.push_back(Screen.Alarm.Text);
                if (*Screen.Alarm.Text2) lines.push_back(Screen.Alarm.Text2);
                *Screen.Alarm.Text2 = 0;
                alarm = static_cast<i32>(Screen.Alarm.Number);
            } else if (Screen.Menu.Msg.Shown) {
                Screen.Menu.Msg.Shown = 0;
                lines.push_back(Screen.Menu.Msg.Text);
            } else if (Screen.Comment.Pending) {
                Screen.Comment.Pending = 0;
                lines.push_back(Screen.Comment.Text);
            }
        }
        lines.push_back(comment_Text(comment));
        const u16 key = show_Lines(lines, pending ? mode | ASK_ALARM : mode, alarm);
        // Only after the answer: the alarm stays set as long as the operator is reading it.
        if (pending) {
            NC_Set_Alarm(0);
            NC_Save_Alarm();
        }
        return key != KEY_ESC;
    });
}

i32 get_UserConfirmation(i32 comment) { return get_UserConfirmationFn(comment, ASK_OK); }
i32 get_UserCancel(i32 comment) { return get_UserConfirmationFn(comment, ASK_ESC) == 0; }
i32 get_UserConfirmationChoice(i32 comment) { return get_UserConfirmationFn(comment, ASK_CHOICE); }

// Splits src at the last blank that leaves at most n bytes before it. With n = 80 and blanks at 74
// and 83, src keeps bytes 0 to 73 and dst begins with byte 75. dst needs n + 1 bytes; a longer
// rest is cut. Null, with src unchanged, when it fits or has no such blank.
char* split_txt_if_necessary(char* src, char* dst, i32 n) {
    my_assert_Text(src != nullptr && dst != nullptr, "(src != ((void *)0)) && (dst != ((void *)0))");
    if (static_cast<i32>(std::strlen(src)) <= n) return nullptr;
    i32 blank = n;
    while (blank >= 0 && src[blank] != ' ') blank--;
    if (blank < 0) return nullptr;
    utf8_copy(dst, src + blank + 1, static_cast<size_t>(n) + 1);
    src[blank] = 0;
    return dst;
}

static u16 ask_Lines(const std::string& first, i32 second, u32 buttons, i32 alarm) {
    std::vector<std::string> lines{first};
    char text[TEXT_SIZE] = "", rest[TEXT_SIZE];
    if (second != 0) get_TextComment(second, text);
    // Before `text` is added to the lines, because the split shortens it in place.
    const char* more = split_txt_if_necessary(text, rest, 80);
    lines.push_back(text);
    if (more) lines.push_back(more);
    return show_Lines(lines, buttons, alarm);
}

// text: an alarm number if is_alarm, otherwise a comment number. An alarm is set in the NC for as
// long as its dialog is open. A stop before the dialog opens counts as ESC.
u16 get_UserConfirmation_Modal(i32 text, i32 second, u32 buttons, u8 is_alarm) {
    const auto ask = [=]() -> i32 {
        if (!is_alarm) return ask_Lines(comment_Text(text), second, buttons, 0);
        std::string line;
        {
            // Building and copying share one lock, so that no other thread's alarm text can get in
            // between.
            DisplayLock lock(mutex_Display);
            build_AlarmString(text);
            line = Screen.Alarm.Text;
        }
        NC_Set_Alarm(text);
        NC_Save_Alarm();
        const u16 key = ask_Lines(line, second, buttons, text);
        NC_Set_Alarm(0);
        NC_Save_Alarm();
        return key;
    };
    return static_cast<u16>(ask_Operator(ask, KEY_ESC));
}

i32 get_Confirmation(i32 comment, u32 buttons) { return get_Msg_Confirmation(comment, 0, buttons); }
i32 get_Msg_Confirmation(i32 comment, i32 second, u32 buttons) {
    return get_UserConfirmation_Modal(comment, second, buttons, 0) == KEY_OK;
}
i32 get_Alarm_Confirmation(i32 alarm, i32 second, u32 buttons) {
    return get_UserConfirmation_Modal(alarm, second, buttons | ASK_ALARM, 1) == KEY_OK;
}
i32 get_Str_Confirmation(const char* text, i32 second, u32 buttons) {
    return ask_Operator([=]() -> i32 { return ask_Lines(text, second, buttons, 0) == KEY_OK; });
}
u16 get_UserConfirmation_String() {
    const auto ask = []() -> i32 {
        std::string text;
        {
            DisplayLock lock(mutex_Display);
            text = Screen.Comment.Text;
        }
        return show_Lines({text}, ASK_OK, 0);
    };
    return static_cast<u16>(ask_Operator(ask, KEY_ESC));
}

void confirm_Alarm() {
    get_UserConfirmation();
    clear_Alarm();
}

// 1 after the operator has confirmed the alarm, 0 at once when there is nothing to report.
u8 NoComponents() {
    if (!McState.NoComponents) return 0;
    disp_Alarm(ALARM_NO_COMPONENT);
    confirm_Alarm();
    return 1;
}

u16 wait_Key_Pressed() {
    const auto wait = []() -> i32 {
        drain_Keys();
        begin_TouchPause();
        u16 key;
        do key = get_Keycode();
        while (key == KEY_NONE && McState.Run);
        return key;
    };
    return static_cast<u16>(ask_Operator(wait, KEY_NONE));
}

// ---- Numbers and texts

i32 get_Int_Value_FromHMI_v1(i32 comment, i32* value, i32 min, i32 max) {
    return ask_Operator([=]() -> i32 {
        const std::string title = title_Text(comment);
        T_ValueRequest request;
        request.Min = min;
        request.Value = *value;
        request.Max = max;
        request.Title = title.c_str();
        const i32 accepted = dlayer ? dfb_show_modal_MDP(&request, 0) : 0;
        if (accepted == 1) *value = request.Value;
        return accepted;
    });
}

// 1 only when the value has changed: entering 5 over 5 gives 0, just like giving up. min and max
// must lie within T, since the number is cast: 40000 would become -25536 in an i16.
template <class T> static i32 get_Typed(i32 comment, T* value, i32 min, i32 max) {
    i32 number = static_cast<i32>(*value);
    if (get_Int_Value_FromHMI(comment, &number, min, max) != 1 || static_cast<T>(number) == *value) return 0;
    *value = static_cast<T>(number);
    return 1;
}
i32 get_Short_Value_FromHMI(i32 comment, i16* value, i32 min, i32 max) {
    return get_Typed(comment, value, min, max);
}
i32 get_WORD_Value_FromHMI(i32 comment, u16* value, i32 min, i32 max) {
    return get_Typed(comment, value, min, max);
}

// 1 only when the answer differs from *value. With *value 1, ESC stores 0 and returns 1, while a
// yes returns 0.
i32 get_YesNo_Value_FromHMI_v1(i32 comment, u8* value) {
    return ask_Operator([=]() -> i32 {
        const std::string line = title_Text(comment) + " : " + menu_Text(*value ? MENU_YES : MENU_NO);
        const u8 answer = show_Lines({line}, ASK_YES_NO, 0) != KEY_ESC;
        if (!McState.Run || answer == *value) return 0; // the end of the application isn't a "no"
        *value = answer;
        return 1;
    });
}

// Works on a copy: the dialog empties its text when the operator gives up.
static i32 edit_Text(i32 comment, char* text, i32 max_length, u8 kind, u8 option) {
    return ask_Operator([=]() -> i32 {
        // The current text is shown whole, though it may be longer than a new one.
        std::vector<char> buffer(std::max(std::strlen(text), static_cast<size_t>(max_length)) + 1);
        // A text of 30 bytes with max_length 20 gets a buffer of 31 bytes, while the dialog is
        // told 21.
        utf8_copy(buffer.data(), text, buffer.size());
        const i32 accepted =
            dlayer == nullptr ? 0 : dfb_show_modal_Txt(comment, buffer.data(), max_length + 1, kind, option);
        // The caller's array must hold max_length + 1 bytes.
        if (accepted == 1) utf8_copy(text, buffer.data(), buffer.size());
        return accepted;
    });
}
i32 get_String_Value_FromHMI_v1(i32 comment, char* text, i32 max_length, u8 shown, u8 option) {
    return edit_Text(comment, text, max_length, shown == 1 ? 0 : 1, option);
}

// ---- Choices

// lines[0] is the title, positions[i] the caller's index of line i + 1.
static i32 ask_List(const std::vector<std::string>& lines, const std::vector<i32>& positions, i32* index) {
    // Converts between the caller's index and the place in the list, which differ once entries
    // were skipped. With positions {0, 2}, *index 2 preselects place 1, and choosing place 1 gives
    // 2 again. An index that isn't listed preselects -1.
    const auto current = std::find(positions.begin(), positions.end(), *index);
    const i32 preselected = current == positions.end() ? -1 : static_cast<i32>(current - positions.begin());
    const u16 chosen = show_Lines(lines, ASK_LIST, preselected);
    if (chosen >= positions.size()) return 0; // ESC, icon key, stop
    *index = positions[chosen];
    // Also when the operator chose the same entry again, unlike the number entries above.
    return 1;
}

i32 get_Choice_Value_FromHMI_v1(i32 comment, i32* index, const i32* texts, i32 count) {
    return ask_Operator([=]() -> i32 {
        std::vector<std::string> lines{title_Text(comment) + " : "};
        std::vector<i32> positions;
        // The title shows the current choice; an index out of range leaves it without one.
        if (*index >= 0 && *index < count) lines[0] += choice_Text(texts[*index]);
        for (i32 i = 0; i < count; i++) {
            if (texts[i] == 0) continue;
            lines.push_back(choice_Text(texts[i]));
            positions.push_back(i);
        }
        return ask_List(lines, positions, index);
    });
}

i32 get_Choice_Enum_Str_FromHMI_v1(i32 title, i32* index, const char* const* texts, i32 Nb_in) {
    my_assert(Nb_in <= 22);
    return ask_Operator([=]() -> i32 {
        // The empty string keeps the title's place: without it the first choice would be taken for
        // the title.
        std::vector<std::string> lines{title != 0 ? choice_Text(title) : ""};
        std::vector<i32> positions;
        for (i32 i = 0; i < Nb_in; i++) {
            if (!texts[i] || *texts[i] == 0) continue;
            lines.push_back(texts[i]);
            positions.push_back(i);
        }
        return ask_List(lines, positions, index);
    });
}

// Choices holds yarn guide numbers, 0 for an unused place; places from the ninth on are ignored.
// *index is a place in Choices, not a guide number: with {3, 0, 5} the second line gives 2.
i32 get_Choice_Enum_YGs_FromHMI_v1(i32 title, i32 item, i32* index, const i32* Choices, i32 count) {
    return ask_Operator([=]() -> i32 {
        const i32 nb = std::min(count, 8);
        std::vector<std::string> lines{choice_Text(title) + " : "};
        std::vector<i32> positions;
        if (*index >= 0 && *index < nb) lines[0] += choice_Text(item) + " " + std::to_string(Choices[*index]);
        for (i32 i = 0; i < nb; i++) {
            if (Choices[i] == 0) continue;
            my_assert((Choices[i] >= 1) && (Choices[i] <= YG_All.Nb));
            lines.push_back(choice_Text(item) + " " + YG[Choices[i]].Name);
            positions.push_back(i);
        }
        return ask_List(lines, positions, index);
    });
}
