#pragma once
// The operator's 800 x 600 screen and its touch panel, over DirectFB: opening, drawing, reading touches. Main thread;
// the drawing calls (SGR_, DFB_) may be made by any thread that holds mutex_Display. Coordinates are screen pixels;
// rectangles given by two corners include both corners.
#include "Types.h"
#include "records/KeyCodes.h"
#include "records/Screen.h"
#include <mutex>

// Sources that call the display library themselves include <directfb.h>.
typedef struct _IDirectFB IDirectFB;
typedef struct _IDirectFBDisplayLayer IDirectFBDisplayLayer;
typedef struct _IDirectFBWindow IDirectFBWindow;
typedef struct _IDirectFBSurface IDirectFBSurface;
typedef struct _IDirectFBFont IDirectFBFont;
typedef struct _IDirectFBEventBuffer IDirectFBEventBuffer;

struct T_TextCtx;
struct T_Button;
struct T_menu_gen;

// Held around every drawing call, by every thread, and never while waiting for a key.
inline std::recursive_mutex mutex_Display;
using DisplayLock = std::lock_guard<std::recursive_mutex>; // DisplayLock lock(mutex_Display);

// ---- The screen
constexpr i32 SCREEN_W = 800, SCREEN_H = 600;

inline IDirectFB* dfb = nullptr;
inline IDirectFBDisplayLayer* dlayer = nullptr; // every window is created on it
inline IDirectFBWindow* mwindow = nullptr;      // the one full-screen window ...
inline IDirectFBSurface* primary = nullptr;     // ... and its surface, target of all pages

inline IDirectFBFont *dflt_font = nullptr, *date_font = nullptr, *alarm_font = nullptr,
                     *comment_font = nullptr, *prompt_font = nullptr, *hdr_font = nullptr,
                     *but_font = nullptr, *S_font = nullptr, *M_font = nullptr, *L_font = nullptr,
                     *XL_font = nullptr;
inline IDirectFBFont *chinese = nullptr, *but_chi = nullptr, *S_chi = nullptr, *M_chi = nullptr,
                     *L_chi = nullptr, *XL_chi = nullptr;

i32 init_Screen_DFB();  // 0, or a failure: there is no display, or a font is missing
i32 close_Screen_DFB(); // releases everything but `dfb`; 0
void Release_DFB();     // the last call of the process

// ---- Keys and touches
inline IDirectFBEventBuffer *ms_buffer = nullptr, *kb_buffer = nullptr;

struct T_MousePos { // last press or release that counted for the page shown
    u32 Pressed = 0;
    u16 X = 0, Y = 0;
};
inline T_MousePos mousepos;

constexpr i32 KEY_FIFO_SIZE = 10;
inline i32 _key_fifo_nb = 0; // waiting keys of released buttons
void push_Key_Fifo(u16 key); // dropped when the queue is full
u16 pop_Key_Fifo();          // KEY_NONE when it is empty

u16 read_Touch();  // the next waiting press or release, its place in `mousepos`; KEY_NONE when none waits
void drop_Input(); // drops waiting keys and touches, also one that hasn't ended; pages use drain_Keys

i32 init_Keyboard_DFB(); // 0; the input devices come with the screen
i32 close_Keyboard_DFB();
i32 get_TouchPos(u16* x, u16* y); // 1, or 0 with 0,0 when there was no touch yet
void wait_Touch_Released();
i32 Header_Pressed(); // 1 when the last touch lies in the header band
void PrintScreen_ARM();

// ---- Drawing
// Without a screen (text terminal, tests) these draw nothing, and a character is 8 pixels wide.
inline u8 _flip = 1; // every SGR_ call shows at once what it drew

void SGR_Clear(); // whole screen; hides the general buttons
// mode: 0 background (picture or colour), 8 light grey, else text colour
void SGR_Fill2(T_TextCtx* ctx, u16 x1, u16 y1, u16 x2, u16 y2, u8 mode);
void SGR_Fill(u16 x1, u16 y1, u16 x2, u16 y2, u8 mode);
// 1 when the text holds CJK characters. width and height may be null.
i32 DFB_String_Size2(const T_TextCtx* ctx, const char* text, u16* width, u16* height);
i32 DFB_String_Size(const char* text, u16* width, u16* height);
i32 width_of(const T_TextCtx& ctx, const char* text);
u16 SGR_StrWidth(const char* text);
// Text without a box, in the surface's colour. mixed: 1 = may hold CJK characters. length in bytes, -1 all.
void DFB_PutStr(const T_TextCtx* ctx, u16 x, u16 y, u8 mixed, const char* text, i16 length);
// Text on a box. mode: 1 normal, 0 inverse, 9 on light grey
void SGR_PutStr2(T_TextCtx* ctx, u16 x, u16 y, const char* text, u8 mode);
void SGR_PutStr(u16 x, u16 y, const char* text, u8 mode);
void SGR_Line(u16 x1, u16 y1, u16 x2, u16 y2, u8 slot); // slot of Theme.Color
void SGR_HLine(u16 x1, u16 x2, u16 y, u8 slot);
void DFB_Enable_Flip_Mode(u8 on); // 0 = drawing calls don't show their result yet; 1 = shows it all at once
struct DisplayFrame {             // what is drawn during its life appears at once at its end; holds the lock
    DisplayFrame() { DFB_Enable_Flip_Mode(0); }
    ~DisplayFrame() { DFB_Enable_Flip_Mode(1); }
    DisplayLock lock{mutex_Display};
};
i32 SGR_Lamp(u8 on);          // backlight; 1
void SGR_Contrast(i32 level); // 0 to 100
