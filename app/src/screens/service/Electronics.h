#pragma once
// Common parts of the pages about boards and their software. They are opened from the service menu, or by the start
// when it finds a fault. Main thread.
#include "Types.h"
#include "records/KeyCodes.h"
#include <algorithm>
#include <string>

// Decides whether a page stays open. ESC does not end one that the start has opened: the fault must be dealt with
// first.
struct T_ElectronicsPage {
    i32 Mode; // 0 from the menu, else why the start has opened it (service/Service.h)
    bool Leave = false;
    u16 Key = KEY_NONE; // the icon that ended it

    bool is_Open() const;
    void end_ByIcon(u16 key); // any other key leaves it open
    void end_ByKey(u16 key);  // ESC and back to the root, too
    i32 result() const;       // the icon, or the exit status of the application
};

void open_StartPage();        // an empty screen with its path
void show_Buttons(i32 field); // field: as for set_button_field; draws the buttons again
bool confirm_Halt();          // "Switch off": true when the operator means it; the application then ends
void end_Application(i32 exit_status);

// Navigation code for the menu, from the result of a page: an icon key or the exit status of the application.
u16 end_ElectronicsPage(i32 result);

// Texts on line `line` of the menu zone; x in pixels from its left end.
struct T_Column {
    i32 X = 0, Width = 0;
    i32 end() const { return X + Width; }
};
void put_At(i32 line, i32 x, const std::string& text, bool inverse = false);
void put_Centred(i32 line, const T_Column& column, const std::string& text, bool inverse = false);
void put_Label(i32 line, i32 x_end, const std::string& text); // ends there
void fill_Row(i32 line, bool selected);
void put_Status(i32 line, const T_Column& column, i32 comment); // in a box of its own
// Line and title above the details of the selected board.
void put_BoardZone();
i32 width_of_Comments(std::initializer_list<i32> comments); // the widest

// Waits for the next key; touches of function keys and of the scroll bar count as keys. row: the touched line of the
// menu zone, else -1.
u16 read_PageKey(i32* row);
