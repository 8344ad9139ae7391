#pragma once
// Pictures that a page shows and moves while it is open. Each takes an entry of the table `Image` (gui/DFB_Image.h);
// a global variable holds its number, -1 = none. All functions ignore -1, so when the table is full only pictures are
// missing. Where pictures overlap, a touch goes to the one that was taken first. Main thread.
#include "Types.h"
#include "gui/DFB_Image.h"
#include "records/CmdStruct.h"

struct T_PackRect { // in the picture pack
    u16 X, Y, Width, Height;
};

i32 take_Picture(i32* slot); // 1, or 0 and *slot -1 when the table is full. The entry is hidden and empty
void free_Picture(i32* slot);
void set_Picture(i32 slot, const T_PackRect& rect); // draws nothing
void move_Picture(i32 slot, i32 x, i32 y);
void show_Picture(i32 slot, u8 show);
void change_Picture(i32 slot, const T_PackRect& rect);              // shows another picture at its place
void place_Picture(i32 slot, const T_PackRect& rect, i32 x, i32 y); // shows it there, if it isn't yet
void draw_Once(const T_PackRect& rect, i32 x, i32 y);               // without an entry: can't be touched

// Pictures of a device's states -1 (unknown), 0, 1, 2, one below the other in the pack.
void dfb_Image_set_Pos_Source(T_ImageEntry* image, u16 x, u16 y, u16 width, u16 height);
void dfb_Display_Image_State(T_ImageEntry* image, u16 x, u16 y, i32 state, u8 show);
void dfb_Image_State_show(T_ImageEntry* image, i32 state, u8 show);

// Left and top of the menu zone, and of a picture in its middle.
i32 menu_X();
i32 menu_Y();
i32 centre_X(i32 width);
i32 centre_Y(i32 height);

// ---- Carriage arrows: running screen and sinker page
inline i32 index_Image_CAR_RL = -1, index_Image_CAR_LR = -1, index_Image_CAR_RL_Empty = -1,
           index_Image_CAR_LR_Empty = -1;
constexpr T_PackRect PICTURE_CAR_RL = {221, 1167, 70, 46}, PICTURE_CAR_LR = {291, 1167, 70, 46},
                     PICTURE_CAR_RL_EMPTY = {361, 1167, 70, 46}, PICTURE_CAR_LR_EMPTY = {431, 1167, 70, 46};

// ---- Transfer cams: system 1 to 3, front and back
inline i32 index_SystCams_S1_F = -1, index_SystCams_S1_B = -1, index_SystCams_S2_F = -1,
           index_SystCams_S2_B = -1, index_SystCams_S3_F = -1, index_SystCams_S3_B = -1;
inline i32* const SYSTCAMS_SLOTS[6] = {&index_SystCams_S1_F, &index_SystCams_S1_B, &index_SystCams_S2_F,
                                       &index_SystCams_S2_B, &index_SystCams_S3_F, &index_SystCams_S3_B};
void disp_SystCam_Background(i32 x, i32 y);
void init_Disp_SystCams(i32 x, i32 y);
void disp_SystCams_State_Traverse(const T_CmdSystem* systems);

// ---- Sinkers: of each system front left, front right, back left, back right
inline i32 index_Sinker_S1_F_L = -1, index_Sinker_S1_F_R = -1, index_Sinker_S1_B_L = -1,
           index_Sinker_S1_B_R = -1, index_Sinker_S2_F_L = -1, index_Sinker_S2_F_R = -1,
           index_Sinker_S2_B_L = -1, index_Sinker_S2_B_R = -1, index_Sinker_S3_F_L = -1,
           index_Sinker_S3_F_R = -1, index_Sinker_S3_B_L = -1, index_Sinker_S3_B_R = -1;
inline i32* const SINKER_SLOTS[12] = {&index_Sinker_S1_F_L, &index_Sinker_S1_F_R, &index_Sinker_S1_B_L,
                                      &index_Sinker_S1_B_R, &index_Sinker_S2_F_L, &index_Sinker_S2_F_R,
                                      &index_Sinker_S2_B_L, &index_Sinker_S2_B_R, &index_Sinker_S3_F_L,
                                      &index_Sinker_S3_F_R, &index_Sinker_S3_B_L, &index_Sinker_S3_B_R};
void init_Disp_Sinker(i32 x, i32 y);
void free_Image_Sinker();
