#pragma once
// Settings pages by a table: the text of each line, the value that it edits, bounds, conditions. `run` shows the page
// once, edits the line that the operator chooses, writes the settings back when something has changed, and returns the
// code for the navigation, which then shows the page again. Main thread.
//
//     u16 ctrl_Const_Clean() {
//         static T_SettingsPage page{MENU_CLEANING, update_Variables_Clean}; // its title, its writer
//         return page.run({
//             line_YesNo(TXT_PERIODIC_CLEANING, Clean.Enable), // text, field
//             line_Value(TXT_CLEANING_PASSES, Clean.Nb, 1, 1000).shown(Clean.Enable),
//         });
//     }
//
//     u16 ctrl_Conf_YarnTraps(u8* restart) {
//         static T_SettingsPage page{MENU_YARN_TRAPS,
//                                    write_All<update_Variables_YarnTraps, update_Variables_YarnPicks>,
//                                    CONFIGURATION};
//         page.Restart = restart;
//         return page.run({
//             line_YesNo(TXT_TRAPS_ON_BED, YarnTrap.With_OnBed).locked(),
//             line_Value(TXT_NB_LEFT_TRAPS, YarnTrap.Nb_L, 0, 16).locked(is_Machine_Running).restarts(),
//         });
//     }
//
// - The table is built anew each time the page is shown, so bounds and `shown` are plain expressions. `locked` may be
//   a function: it is called when the line is chosen, because the carriage may have started in the meantime.
// - For actions after every visit, call `run` first: const u16 key = page.run(...).
// - tests/machine/SettingsPages_test.cpp changes every line of a page and reads the file again: add the page.
// - The writer derives counts and the like from the values (config/Settings.h), so a page never does.
#include "Types.h"
#include "config/Settings.h"
#include "hmi/TextNames.h"
#include <functional>
#include <string>
#include <vector>

// The value that a line edits. Made from any integer field, atomic or not, or from two functions: {get, set}. `set`
// returns false when it refuses the value; it then tells the operator why.
struct T_LineValue {
    std::function<i32()> Get;
    std::function<bool(i32)> Set;

    T_LineValue() = default;
    template <class T, class = std::enable_if_t<std::is_constructible_v<T_Field, T*>>>
    T_LineValue(T& field)
        : Get([&field] { return static_cast<i32>(T_Field(&field).get()); }), Set([&field](i32 value) {
              T_Field(&field).set(value);
              return true;
          }) {}
    template <class G, class S>
    T_LineValue(G get, S set)
        : Get(std::move(get)), Set([set](i32 value) {
              if constexpr (std::is_void_v<std::invoke_result_t<S, i32>>) {
                  set(value);
                  return true;
              } else {
                  return static_cast<bool>(set(value));
              }
          }) {}
};

// Conditions for `locked`, of lines and whole pages, beside is_Machine_Running (records/Work.h):
bool while_Driven();   // a run is on, and the carriage is not in mode stop
bool while_Knitting(); // a run is on, and the carriage moves

struct T_PageLine {
    enum T_Kind : u8 { EMPTY, TEXT, YES_NO, VALUE, CHOICE } Kind = EMPTY;
    i32 Comment = 0;      // text of the line
    i32 Edit_Comment = 0; // title of the dialog, 0 = the same
    T_LineValue Field;
    i32 Min = 0, Max = 0;
    std::vector<i32> Choices;                     // text ids as for get_Choice_Value_FromHMI
    std::string Label, Value;                     // TEXT: what is shown; Label replaces the comment text
    std::string Param, Behind;                    // for the %s or %d of the comment text; text behind it
    bool Shown = true;                            // hidden lines cannot be chosen
    std::function<bool()> Locked;                 // asked when the line is chosen
    i32 Locked_Comment = TXT_CHANGE_NOT_POSSIBLE; // "This change is not possible"
    bool Any_Answer = false;                      // counts as a change also when the value stayed the same
    bool Restarts = false;                        // after a change the application must start again
    std::function<i32()> Edit;                    // own editor instead of the dialog; number of changes
    std::function<void()> Changed;                // after a change of this line

    T_PageLine& shown(bool on) { return Shown = on, *this; }
    T_PageLine& locked() {
        return locked([] { return true; });
    }
    T_PageLine& locked(std::function<bool()> when, i32 comment = TXT_CHANGE_NOT_POSSIBLE) {
        Locked = std::move(when);
        Locked_Comment = comment;
        return *this;
    }
    T_PageLine& any_answer() { return Any_Answer = true, *this; }
    T_PageLine& restarts() { return Restarts = true, *this; }
    T_PageLine& asked(i32 comment) { return Edit_Comment = comment, *this; }
    T_PageLine& param(i32 n) { return Param = std::to_string(n), *this; }
    T_PageLine& param(std::string text) { return Param = std::move(text), *this; }
    T_PageLine& behind(std::string text) { return Behind = std::move(text), *this; } // a name, say
    T_PageLine& bounded() { // the bounds behind the label
        return behind("[" + std::to_string(Min) + "; " + std::to_string(Max) + "]");
    }
    T_PageLine& edit(std::function<i32()> fn) { return Edit = std::move(fn), *this; }
    T_PageLine& changed(std::function<void()> fn) { return Changed = std::move(fn), *this; }
};

T_PageLine line_Empty();
T_PageLine line_Text(i32 comment, std::string value);             // read only unless .edit() follows
T_PageLine line_Label(std::string label, std::string value = ""); // a text of the caller's own
T_PageLine line_YesNo(i32 comment, T_LineValue value);
// unit: the line shows and asks value / unit (whole numbers).
T_PageLine line_Value(i32 comment, T_LineValue value, i32 min, i32 max, i32 unit = 1);
T_PageLine line_Choice(i32 comment, T_LineValue index, std::vector<i32> texts); // the index of the text

// Values with the same bounds on every page.
T_PageLine line_Needle(i32 comment, T_LineValue value);
T_PageLine line_Stitch(i32 comment, T_LineValue value);
T_PageLine line_Car_Speed(i32 comment, T_LineValue value);
T_PageLine line_TkDw(i32 comment, T_LineValue value);
T_PageLine line_Jersey(i32 comment, u8& with, u8& front); // none, front, back; none keeps `front`

// Anybody may change constants; a configuration asks for the access code before an edit.
enum T_PageKind : u8 { CONSTANTS, CONFIGURATION };

struct T_SettingsPage {
    i32 Title;           // menu text for the path line, 0 = none
    i32 (*Write_Back)(); // after a change; -1 = the application must start again
    T_PageKind Kind = CONSTANTS;
    std::function<bool()> Locked = nullptr; // refuses every line, as T_PageLine::Locked
    u8* Restart = nullptr;                  // flag of the navigation: becomes 1 when a restart is needed
    i32 Choice = 0;                         // line of the cursor; pages are static to keep it

    u16 run(const std::vector<T_PageLine>& lines);
};

// Several writers as one, in their order.
template <i32 (*... Writers)()> i32 write_All() {
    bool restart = false;
    ((restart |= Writers() == -1), ...);
    return restart ? -1 : 0;
}
