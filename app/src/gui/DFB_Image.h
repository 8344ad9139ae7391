#pragma once
// Pictures and bar graphs on the pages that show the machine. A page takes slots when it opens, keeps their numbers
// and frees them when it closes. Main thread, under mutex_Display.
#include "gui/DFB_Buttons.h"

// Three pictures of one size: empty, full, full for values drawn from the middle. Stacked for a horizontal
// bar, side by side for a vertical one.
struct T_BarGraphEntry {
    u8 Show = 0;
    u8 Sens = 0; // fills from 0 left or top, 1 right or bottom
    u8 Vertical = 0;
    i32 Value = 0; // 0 to Den
    i32 Den = 100;
    i32 Begin = 0;  // value where the filled part starts, -1 = centred
    i32 Offset = 0; // pixels left empty at both ends
    u16 Img_X = 0, Img_Y = 0;
    i32 X = 0, Y = 0, Width = 20, Height = 20;
    T_Rgb Color_Back = {}, Color_Fore = {};
    IDirectFBSurface* Source = nullptr;
    IDirectFBSurface* Target = nullptr; // null = `primary`
};
inline T_BarGraphEntry BarGraph[7];
inline u8 flag_BarGraph_Free[7] = {};

struct T_ImageEntry {
    u8 Show = 0;
    u8 ClearMode = 1; // 1 = hiding erases the picture
    u8 ImgPack = 0;
    u16 Img0_X = 0, Img0_Y = 0; // first picture of a strip of states, for the screen that owns the entry
    u16 Img_X = 0, Img_Y = 0;   // in the picture pack
    u16 X = 0, Y = 0, Width = 0, Height = 0;
};
inline T_ImageEntry Image[50];
inline u8 flag_Image_Free[50] = {};

void init_Index_Image();
void init_Index_BarGraph();
i32 get_Index_Image(i32* index); // 1, or 0 when all are taken
i32 get_Index_BarGraph(i32* index);
i32 free_Index_Image(i32 index); // 1 when it was taken; the picture stays on the screen
i32 free_Index_BarGraph(i32 index);

void dfb_init_BarGraph(IDirectFBSurface* target, T_BarGraphEntry* bar);
void dfb_BarGraph_set_imgpack_Multi_Hori(T_BarGraphEntry* bar, u16 x, u16 y, u16 w, u16 total_h);
void dfb_BarGraph_set_imgpack_Multi_Vert(T_BarGraphEntry* bar, u16 x, u16 y, u16 total_w, u16 h);
void dfb_BarGraph_show(T_BarGraphEntry* bar, u8 show);
void dfb_BarGraph_set_position(T_BarGraphEntry* bar, i32 x, i32 y);
void dfb_BarGraph_set_begin(T_BarGraphEntry* bar, i32 begin);
void dfb_BarGraph_set_sens(T_BarGraphEntry* bar, u8 sens);
void dfb_BarGraph_set_offset(T_BarGraphEntry* bar, i32 offset);
void dfb_BarGraph_set_state(T_BarGraphEntry* bar, i32 value);
void dfb_BarGraph_set_den(T_BarGraphEntry* bar, i32 den);
// The filled part, in pixels from the bar's left or top.
void dfb_BarGraph_get_part(const T_BarGraphEntry* bar, i32* start, i32* length);
i32 get_Touch_Index_BarGraph(i32* index, i32* value); // the bar under the last touch, and its value there

void dfb_init_Image(T_ImageEntry* image);
void dfb_Image_set_clearMode(T_ImageEntry* image, u8 mode);
void dfb_Image_set_imgpack_Multi(T_ImageEntry* image, u16 x, u16 y, u16 width, u16 height);
void dfb_Image_set_position(T_ImageEntry* image, u16 x, u16 y);
void dfb_Image_show(T_ImageEntry* image, u8 show);
void dfb_Clear_Image(const T_ImageEntry* image);
i32 get_Touch_Index_Image(i32* index);

i32 Show_H_Line(u16 x, u16 y); // 628 wide; 0 when no picture slot was free
void Show_V_Line(u16 x, u16 y, i32 height);
void Show_Img_Part(i32 sx, i32 sy, i32 width, i32 height, i32 x, i32 y);
