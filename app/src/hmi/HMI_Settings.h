#pragma once
// Settings pages as a table: what stands on each line, which field it edits, within which bounds, when it is
// offered. `run_Settings` shows the page once, edits the line that the operator chose, writes the module's
// settings back when something changed, and returns the code for the navigation, which shows the page again.
// Main thread.
//
//     u16 ctrl_Const_Clean() {
//         static i32 Choice;
//         T_SettingsPage page{138, &Choice};                     // menu text of the title
//         page.Write_Back = update_Variables_Clean;              // after a change
//         return run_Settings(page, {
//             line_YesNo(309, Clean.Enable),                      // comment text, field
//             line_Value(310, Clean.Nb, 1, 1000).shown(Clean.Enable),
//         });
//     }
//
// The table is built anew at each showing, so bounds and conditions are plain expressions of the moment.
#include "Types.h"
#include <functional>
#include <string>
#include <vector>

struct T_PageLine {
    enum T_Kind : u8 { EMPTY, TEXT, YES_NO, VALUE, CHOICE } Kind = EMPTY;
    i32 Comment = 0;      // text of the line
    i32 Edit_Comment = 0; // title of the dialog, 0 = the same
    std::function<i32()> Get;
    std::function<void(i32)> Set;
    i32 Min = 0, Max = 0;
    std::vector<i32> Choices;      // text ids as for get_Choice_Value_FromHMI
    std::string Label, Value;      // TEXT: what is shown; Label replaces the comment text
    std::string Param;             // for the %s or %d of the comment text
    bool Shown = true;             // hidden lines cannot be chosen
    bool Locked = false;           // choosing it shows "This change is not possible"
    bool Free = false;             // needs no access code although the page asks for it
    bool Any_Answer = false;       // counts as a change also when the value stayed the same
    std::function<i32()> Edit;     // own editor instead of the dialog; number of changes
    std::function<void()> Changed; // after a change of this line

    T_PageLine& shown(bool on) {
        Shown = on;
        return *this;
    }
    T_PageLine& locked(bool on = true) {
        Locked = on;
        return *this;
    }
    T_PageLine& free() {
        Free = true;
        return *this;
    }
    T_PageLine& any_answer() {
        Any_Answer = true;
        return *this;
    }
    T_PageLine& asked(i32 comment) {
        Edit_Comment = comment;
        return *this;
    }
    T_PageLine& param(i32 n) {
        Param = std::to_string(n);
        return *this;
    }
    T_PageLine& param(const char* text) {
        Param = text;
        return *this;
    }
    T_PageLine& edit(std::function<i32()> fn) {
        Edit = std::move(fn);
        return *this;
    }
    T_PageLine& changed(std::function<void()> fn) {
        Changed = std::move(fn);
        return *this;
    }
};

struct T_SettingsPage {
    i32 Title = 0;                         // menu text
    i32* Choice = nullptr;                 // the page's cursor
    u8 Configuration = 0;                  // asks for the access code before an edit; clears the comment line
    u8 Not_While_Knitting = 0;             // refused while a run is on and the carriage moves
    std::function<i32()> Write_Back;       // after changes; -1 = the application must start again
    u8* Restart = nullptr;                 // flag of the navigation for that
    std::function<bool(i32 line)> Allowed; // last word before an edit; says itself why not
};

T_PageLine line_Empty();
T_PageLine line_Text(i32 comment, std::string value);             // read only unless .edit() follows
T_PageLine line_Label(std::string label, std::string value = ""); // a text of the caller's own

// `field`: any integer field, atomic or not. It must outlive the call of run_Settings.
template <class T> T_PageLine line_YesNo(i32 comment, T& field) {
    T_PageLine s;
    s.Kind = T_PageLine::YES_NO;
    s.Comment = comment;
    s.Get = [&field] { return static_cast<i32>(field); };
    s.Set = [&field](i32 v) { field = static_cast<u8>(v); };
    return s;
}
// unit: the line shows and asks field / unit (whole numbers).
template <class T> T_PageLine line_Value(i32 comment, T& field, i32 min, i32 max, i32 unit = 1) {
    T_PageLine s;
    s.Kind = T_PageLine::VALUE;
    s.Comment = comment;
    s.Min = min;
    s.Max = max;
    s.Get = [&field, unit] { return static_cast<i32>(field) / unit; };
    s.Set = [&field, unit](i32 v) { field = static_cast<T>(v * unit); };
    return s;
}
// The field holds the index of the chosen text.
template <class T> T_PageLine line_Choice(i32 comment, T& field, std::vector<i32> texts) {
    T_PageLine s = line_Value(comment, field, 0, 0);
    s.Kind = T_PageLine::CHOICE;
    s.Choices = std::move(texts);
    return s;
}

// changes (if given): number of changes made, before Write_Back.
u16 run_Settings(const T_SettingsPage& page, const std::vector<T_PageLine>& lines, i32* changes = nullptr);
