#pragma once
// A screen for a test, with an X server of its own, and an operator who sends touches and keys through that server.
//
// Dialogs wait for keys on the calling thread, so the operator lives in the key poll: when nothing has come
// in for a while, the next step of the list is done, and the one after it once the program has seen it.
#include "hmi/DFB_Modal.h"
#include "screens/TouchPanel.h"
#include <functional>
#include <string>
#include <vector>

class Operator {
  public:
    Operator(); // X server, DirectFB, texts, touch layout
    ~Operator();

    Operator& touch(i32 x, i32 y);
    Operator& touch(const T_Button& button);    // at its place at that time
    Operator& touch_Keyboard(const char* keys); // of the on-screen keyboard, separated by blanks
    Operator& press(i32 x, i32 y);              // and hold
    Operator& release();
    Operator& key(const std::string& names); // as xdotool calls them, separated by blanks: "1 2 ctrl+Down"
    Operator& dead_Key(const char* name);    // that gives no code
    Operator& then(std::function<void()> step);
    // Keeps a picture of the screen when the variable GALLERY names a folder.
    Operator& look(const char* name);
    // Plays all steps without a dialog. Returns the keys that the program got.
    std::vector<u16> play();
    u16 (*read)() = [] { return get_Keycode_DFB(0); }; // or get_Keycode_Internal, which may lock the panel
    bool done() const { return next == steps.size() && !waits_for && idle_polls >= 5; }

  private:
    friend u16 poll_Operator();
    struct Step {
        std::function<void()> act;
        std::function<bool()> seen;
    };
    std::vector<Step> steps;
    std::size_t next = 0;
    std::function<bool()> waits_for;
    i32 idle_polls = 0, keys_seen = 0;
    i64 last_action = 0;
};

u16 poll_Operator();
std::vector<u32> pixels(i32 x, i32 y, i32 w, i32 h); // of the main window, 0xRRGGBB
inline u32 pixel(i32 x, i32 y) { return pixels(x, y, 1, 1).at(0); }
