#pragma once
// A screen of its own for a test, and an operator who plays it through the X server with touches and keys.
//
// Dialogs wait for keys on the calling thread, so the operator lives in the key poll: whenever nothing has
// come in for a while, he does the next thing of his list.
#include "core/Binding.h"
#include "gui/DFB_Modal.h"
#include <functional>
#include <string>
#include <vector>

class Operator {
  public:
    Operator(); // X server, DirectFB, texts, touch layout
    ~Operator();

    using Step = std::function<void()>;
    Operator& touch(i32 x, i32 y);
    Operator& press(i32 x, i32 y); // and hold
    Operator& release();
    Operator& key(const char* name); // as xdotool names it: "Return", "ctrl+Down"
    Operator& type(const char* digits);
    Operator& then(Step step);
    // Keeps a picture of the screen when the variable GALLERY names a folder.
    Operator& look(const char* name);
    u16 wait(); // plays until a key comes; KEY_NONE when the list is done

  private:
    friend u16 poll_Operator();
    std::vector<Step> steps;
    std::size_t next = 0;
    i64 idle_since = 0;
};

// Colour of a pixel of the main window, 0xRRGGBB.
u32 pixel(i32 x, i32 y);
