#pragma once
// The look of the screen. Theme files fill the record `Theme` (records/Screen.h) and the text contexts, which give
// every text its font and colours. Theme: main thread. Contexts: any thread that holds mutex_Display.
#include "gui/sgr2dfb.h"

// Where and how a text is drawn.
struct T_TextCtx {
    IDirectFBSurface* Surface = nullptr; // null = `primary`
    struct {
        i32 X = 0, Y = 0;
    } Origin; // of the surface on the screen
    IDirectFBFont* Font = nullptr;
    IDirectFBFont* Font_CJK = nullptr;
    T_Rgb Color_Text = {}, Color_Back = {};
    u8 Back_Mode = 0; // 1 = erasing restores the background picture
    T_Rgb Dflt_Text = {}, Dflt_Back = {};
    u8 Dflt_Mode = 0;
    i32 Y_Offset = 0;                         // of Latin text
    IDirectFBSurface* Back_Surface = nullptr; // erases buttons in place of `bgnd`
};

inline T_TextCtx dflt_ctx, date_ctx, hdr_ctx, but_ctx, alarm_ctx, prompt_ctx, comment_ctx, S_ctx, M_ctx,
    L_ctx, XL_ctx;
inline T_TextCtx* current_ctx = &dflt_ctx; // used by drawing calls without a context argument
inline IDirectFBSurface* bgnd = nullptr;   // background picture, null = none

// ---- Theme files
#define START_THEME "/home/user/save/config/theme_V2.txt"  // text layout, until the machine is initialised
#define TOUCH_THEME "/home/user/save/config/theme2_V2.txt" // touch layout, afterwards
void init_Theme_Values();                                  // sets the defaults
void init_DFB_Theme_From_File(const char* path);           // changes what the file names; it may be missing

i32 init_DFB_Theme_Header(T_ZonePos* zone); // these copy X, Y, Width, Height
i32 init_DFB_Theme_Prompt(T_ZonePos* zone);
i32 init_DFB_Theme_Comment(T_ZonePos* zone);
i32 init_DFB_Theme_Alarm(T_ZonePos* zone);
i32 init_DFB_Theme_FN_Pos(T_ZonePos* zone);
i32 init_DFB_Theme_Menu(T_ZonePos* zone); // first line
i32 init_DFB_Theme_Functions(u32* nb, u32* lines);
i32 init_DFB_Theme_Menu_Lines(u16* lines, u16* mid_line);
i32 init_DFB_Theme_Buttons();

// ---- Text contexts
void init_Theme_Ctx();
// Selects a context with its default colours.
void DFB_Set_Default_Context();
void DFB_Set_Date_Context();
void DFB_Set_Header_Context();
void DFB_Set_Alarm_Context();
void DFB_Set_Prompt_Context();
void DFB_Set_Comment_Context();
void DFB_Set_S_Context();
void DFB_Set_M_Context();
void DFB_Set_L_Context();
void DFB_Set_XL_Context();
void DFB_Set_Warning_L_Context();
void DFB_Set_Warning_M_Context();

// Colours of the selected context, until it is selected again.
void DFB_Set_Default_Color();
void DFB_Set_Text_Color(u8 r, u8 g, u8 b);
void DFB_Set_BG_Color(u8 r, u8 g, u8 b, u8 mode);
void DFB_Cpy_Text_ButtonColor();

void DFB_Set_Theme_Background(); // loads Theme.BG_Image into `bgnd`
T_TextCtx* get_dfb_button_ctx();

// Loads a picture file into *surface, which is replaced by a new one unless it has the picture's size. 0, or -1 and
// the old surface stays.
i32 DFB_Load_Image(const char* path, IDirectFBSurface** surface);
// Loads only the columns from x on, `width` pixels wide: a large sheet of pictures would fill the memory.
i32 DFB_Load_Columns(const char* path, i32 x, i32 width, IDirectFBSurface** surface);
