/*
 * Turns a table of line records into a menu and carries out at most one edit per call. The line_
 * functions build the records and tie each editable one to its variable through a getter and a
 * setter. T_SettingsPage::run prints all lines through the getters, lets the operator choose one,
 * checks the locks and has edit_Line store the answer through the setter. Only a real change leads
 * on to the line's own action, the writer and the restart flag.
 */
#include "hmi/HMI_Settings.h"
#include "gui/utf8.h"
#include "hmi/AccessCodes.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Work.h"
#include <cstdlib>

// A hidden line still takes up its place in the table, so the lines after it keep their numbers.
T_PageLine line_Empty() {
    T_PageLine line;
    line.Shown = false;
    return line;
}
T_PageLine line_Text(i32 comment, std::string value) {
    T_PageLine line;
    line.Kind = T_PageLine::TEXT;
    line.Comment = comment;
    line.Value = std::move(value);
    return line;
}
T_PageLine line_Label(std::string label, std::string value) {
    T_PageLine line = line_Text(0, std::move(value));
    line.Label = std::move(label);
    return line;
}

static T_PageLine line_Of(T_PageLine::T_Kind kind, i32 comment, T_LineValue value) {
    T_PageLine line;
    line.Kind = kind;
    line.Comment = comment;
    line.Field = std::move(value);
    return line;
}
T_PageLine line_YesNo(i32 comment, T_LineValue value) {
    return line_Of(T_PageLine::YES_NO, comment, std::move(value));
}
// min and max are in the unit shown, and unit must not be 0. With unit 10 a stored 57 shows as 5,
// and entering 6 stores 60. The wrappers copy the old functions before `value` is replaced, so
// they do not call themselves.
T_PageLine line_Value(i32 comment, T_LineValue value, i32 min, i32 max, i32 unit) {
    if (unit != 1)
        value = {[get = value.Get, unit] { return get() / unit; },
                 [set = value.Set, unit](i32 n) { return set(n * unit); }};
    T_PageLine line = line_Of(T_PageLine::VALUE, comment, std::move(value));
    line.Min = min;
    line.Max = max;
    return line;
}
T_PageLine line_Choice(i32 comment, T_LineValue index, std::vector<i32> texts) {
    T_PageLine line = line_Of(T_PageLine::CHOICE, comment, std::move(index));
    line.Choices = std::move(texts);
    return line;
}

T_PageLine line_Needle(i32 comment, T_LineValue value) {
    return line_Value(comment, std::move(value), 1, Mc.NbNeedles);
}
T_PageLine line_Stitch(i32 comment, T_LineValue value) {
    return line_Value(comment, std::move(value), Stitch.Bound_Min, Stitch.Bound_Max);
}
T_PageLine line_Car_Speed(i32 comment, T_LineValue value) {
    return line_Value(comment, std::move(value), Car_Speed.Vel_Min, Car_Speed.Vel_Max);
}
T_PageLine line_TkDw(i32 comment, T_LineValue value) { return line_Value(comment, std::move(value), 0, 100); }
// Maps two flags to the choices 0 none, 1 front and 2 back. The functions refer to the caller's
// variables, which must outlive the line.
T_PageLine line_Jersey(i32 comment, u8& with, u8& front) {
    const auto get = [&] { return with ? front ? 1 : 2 : 0; };
    const auto set = [&](i32 choice) {
        with = choice != 0;
        if (with) front = choice == 1;
    };
    return line_Choice(comment, {get, set},
                       {FROM_MENU + MENU_NO, FROM_MENU + MENU_FRONT, FROM_MENU + MENU_BACK});
}

bool while_Driven() { return is_Machine_Running() && McState.CarMode != CAR_MODE_STOP; }
bool while_Knitting() { return is_Machine_Running() && McState.CarMvt != 0; }

static std::string text_Of(const T_PageLine& line) {
    if (!line.Label.empty() || line.Comment == 0) return line.Label;
    const std::string format = comment_Text(line.Comment);
    if (line.Param.empty()) return format;
    // A translation may have %d or %s.
    char text[TEXT_SIZE];
    // `directive` is the position after the percent sign. In "Needle %d" it is 8, where the 'd'
    // makes the parameter a number; an 's' there passes it as text. Without a percent sign the sum
    // wraps to 0 and the argument goes unused.
    if (const size_t directive = format.find('%') + 1; directive < format.size() && format[directive] != 's')
        utf8_sprintf(text, format.c_str(), std::atoi(line.Param.c_str()));
    else
        utf8_sprintf(text, format.c_str(), line.Param.c_str());
    return text;
}

static std::string label_Of(const T_PageLine& line) {
    return line.Behind.empty() ? text_Of(line) : text_Of(line) + " " + line.Behind;
}

static std::string value_Of(const T_PageLine& line) {
    switch (line.Kind) {
    case T_PageLine::YES_NO:
        return choice_Text(line.Field.Get() != 0 ? FROM_MENU + MENU_YES : FROM_MENU + MENU_NO);
    case T_PageLine::VALUE: return std::to_string(line.Field.Get());
    case T_PageLine::CHOICE: {
        // An index without a matching text shows an empty value instead of reading past the list.
        const i32 i = line.Field.Get();
        return i >= 0 && i < static_cast<i32>(line.Choices.size()) ? choice_Text(line.Choices[i]) : "";
    }
    default: return line.Value;
    }
}

static void show_Line(i32 n, const T_PageLine& line) {
    char text[2 * TEXT_SIZE] = "";
    const std::string label = label_Of(line), value = value_Of(line);
    if (!label.empty()) utf8_print(text, sizeof text, "%2i) %s", n, label.c_str());
    // The colon is left out only for a text line with its own label and no value, which then reads
    // as a plain heading.
    if (!label.empty() && (line.Kind != T_PageLine::TEXT || !value.empty() || line.Comment != 0))
        utf8_append(text, sizeof text, " : %s", value.c_str());
    Menu_set_Line(n, text);
    Menu_enable(n, line.Shown);
}

// Lets the operator edit the line. Returns the number of changes.
static i32 edit_Line(const T_PageLine& line) {
    const T_TitleParam title_Param(line.Param);
    // A line with its own editor never touches Field, so Field may be empty there.
    if (line.Edit) return line.Edit();
    const i32 title = line.Edit_Comment != 0 ? line.Edit_Comment : line.Comment;
    const i32 before = line.Field.Get();
    i32 value = before, accepted = 0;
    if (line.Kind == T_PageLine::YES_NO) {
        u8 flag = before != 0;
        accepted = get_YesNo_Value_FromHMI(title, &flag);
        value = flag;
    } else if (line.Kind == T_PageLine::VALUE) {
        accepted = get_Int_Value_FromHMI(title, &value, line.Min, line.Max);
    } else if (line.Kind == T_PageLine::CHOICE) {
        accepted = get_Choice_Value_FromHMI(title, &value, line.Choices.data(),
                                            static_cast<i32>(line.Choices.size()));
    }
    if (!accepted) return 0;
    if (value == before) return line.Any_Answer; // not set: line_Value with a unit would lose the fraction
    // A setter that refuses the value returns false, which counts as 0 changes, so nothing is
    // written back.
    return line.Field.Set(value);
}

// The line's own lock is tested first because it has its own message. The access code comes last,
// so nobody is asked for it on a line that can't be changed anyway.
static bool is_Allowed(const T_SettingsPage& page, const T_PageLine& line) {
    const bool locked = line.Locked && line.Locked();
    if (locked || (line.Kind == T_PageLine::TEXT && !line.Edit) || (page.Locked && page.Locked())) {
        disp_Comment(locked ? line.Locked_Comment : TXT_CHANGE_NOT_POSSIBLE);
        return false;
    }
    return page.Kind == CONSTANTS || ctrl_Conf_PassWord();
}

u16 T_SettingsPage::run(const std::vector<T_PageLine>& lines) {
    if (Title) cat_Prompt(Title);
    init_GenericMenu(&menu_gen, static_cast<i32>(lines.size()), 1);
    dfb_fn_enable(&menu_gen, FN_EDIT, KEY_F1);
    for (size_t i = 0; i < lines.size(); i++) show_Line(static_cast<i32>(i + 1), lines[i]);

    u16 code = Menu_manage(&Choice);
    clear_Comment();
    if (Kind != CONFIGURATION) disp_Break_Point();
    // Menu lines count from 1, and a number outside the table means that there is nothing to edit.
    // The call gets the address of `code` and may change what is returned.
    const i32 n = Menu_Edit_Line(&code, Choice);
    free_GenericMenu(&menu_gen);
    if (n < 1 || n > static_cast<i32>(lines.size())) return code;

    const T_PageLine& line = lines[static_cast<size_t>(n - 1)];
    // The order matters: a hidden line gives no message, and the editor opens only after
    // is_Allowed agrees.
    if (!line.Shown || !is_Allowed(*this, line) || edit_Line(line) <= 0) return code;
    // Runs before the writer, so that settings adjusted here are already in place when it is
    // called.
    if (line.Changed) line.Changed();
    const bool needed = Write_Back && Write_Back() == -1;
    // The flag is only ever set here, so a restart requested by an earlier edit is kept.
    if (Restart && (needed || line.Restarts)) *Restart = 1;
    return code;
}
