#include "hmi/HMI_Settings.h"
#include "gui/utf8.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/HMI_v0.h"
#include "records/McState.h"
#include "records/Work.h"
#include "screens/HMI.h"
#include "screens/service/Service.h"
#include <cstdlib>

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

static std::string label_Of(const T_PageLine& line) {
    if (!line.Label.empty() || line.Comment == 0) return line.Label;
    const std::string format = comment_Text(line.Comment);
    if (line.Param.empty()) return format;
    // The parameter fits whichever directive the text has.
    char text[TEXT_SIZE];
    if (const size_t directive = format.find('%') + 1; directive < format.size() && format[directive] != 's')
        utf8_sprintf(text, format.c_str(), std::atoi(line.Param.c_str()));
    else
        utf8_sprintf(text, format.c_str(), line.Param.c_str());
    return text;
}

static std::string value_Of(const T_PageLine& line) {
    switch (line.Kind) {
    case T_PageLine::YES_NO: return choice_Text(line.Get() != 0 ? 1032 : 1031);
    case T_PageLine::VALUE: return std::to_string(line.Get());
    case T_PageLine::CHOICE: {
        const i32 i = line.Get();
        return i >= 0 && i < static_cast<i32>(line.Choices.size()) ? choice_Text(line.Choices[i]) : "";
    }
    default: return line.Value;
    }
}

static void show_Line(i32 n, const T_PageLine& line) {
    char text[2 * TEXT_SIZE] = "";
    const std::string label = label_Of(line), value = value_Of(line);
    if (!label.empty()) utf8_print(text, sizeof text, "%2i) %s", n, label.c_str());
    if (!label.empty() && (line.Kind != T_PageLine::TEXT || !value.empty() || line.Comment != 0))
        utf8_append(text, sizeof text, " : %s", value.c_str());
    Menu_set_Line(n, text);
    Menu_enable(n, line.Shown);
}

// Number of changes.
static i32 edit_Line(const T_PageLine& line) {
    if (line.Edit) return line.Edit();
    const i32 title = line.Edit_Comment != 0 ? line.Edit_Comment : line.Comment;
    if (line.Kind == T_PageLine::YES_NO) {
        u8 flag = line.Get() != 0;
        if (!get_YesNo_Value_FromHMI(title, &flag)) return 0;
        line.Set(flag);
        return 1;
    }
    if (line.Kind != T_PageLine::VALUE && line.Kind != T_PageLine::CHOICE) return 0;
    const i32 before = line.Get();
    i32 value = before;
    const i32 accepted = line.Kind == T_PageLine::VALUE
                             ? get_Int_Value_FromHMI(title, &value, line.Min, line.Max)
                             : get_Choice_Value_FromHMI(title, &value, line.Choices.data(),
                                                        static_cast<i32>(line.Choices.size()));
    if (!accepted || (value == before && !line.Any_Answer)) return 0;
    if (value != before) line.Set(value); // a value in whole units keeps its fraction when it stays
    return 1;
}

static bool is_Allowed(const T_SettingsPage& page, const T_PageLine& line, i32 n) {
    if (line.Locked || (line.Kind == T_PageLine::TEXT && !line.Edit) ||
        (page.Not_While_Knitting && Work.RunCalc && McState.CarMvt != 0)) {
        disp_Comment(174);
        return false;
    }
    if (page.Configuration && !line.Free && !ctrl_Conf_PassWord()) return false;
    return !page.Allowed || page.Allowed(n);
}

u16 run_Settings(const T_SettingsPage& page, const std::vector<T_PageLine>& lines, i32* changes) {
    cat_Prompt(page.Title);
    init_GenericMenu(&menu_gen, static_cast<i32>(lines.size()), 1);
    dfb_fn_enable(&menu_gen, 13, KEY_F1);
    for (size_t i = 0; i < lines.size(); i++) show_Line(static_cast<i32>(i + 1), lines[i]);

    u16 code = Menu_manage(page.Choice);
    page.Configuration ? clear_Comment() : disp_Break_Point();
    const i32 n = Menu_Edit_Line(&code, *page.Choice);
    i32 nb = 0;
    if (n >= 1 && n <= static_cast<i32>(lines.size())) {
        const T_PageLine& line = lines[static_cast<size_t>(n - 1)];
        if (line.Shown && is_Allowed(page, line, n)) nb = edit_Line(line);
        if (nb > 0 && line.Changed) line.Changed();
    }
    free_GenericMenu(&menu_gen);
    if (changes) *changes = nb;
    if (nb > 0 && page.Write_Back && page.Write_Back() == -1 && page.Restart) *page.Restart = 1;
    return code;
}
