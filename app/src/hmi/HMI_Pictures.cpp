/*
 * Installs the pictures that match the machine model, and shows the picture of the current program
 * with its unknitted part darkened. hmi_Display_Sample draws the picture once and keeps its place
 * on the screen. It then polls keys and, when the command buffer in use changes, resizes a mask
 * window lying over that place. The window and its surface belong to that function from the first
 * mask until the page ends.
 */
#include "hmi/HMI_Pictures.h"
#include "Files.h"
#include "gui/Draw.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Pages.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/CmdStruct.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <algorithm>
#include <string>
#include <unistd.h>

// ---- Pictures of the model

void init_Mac_Images() {
    static const struct {
        const char *Variant, *Generic;
        u16 Types[3]; // T_Model
        i32 Gauge;    // 0 any
    } VARIANTS[] = {
        {"Image_Rotka.png", "Image.png", {36, 38}, 0},    {"Image_Rotkai.png", "Image.png", {39, 41}, 0},
        {"Image_Pelv.png", "Image.png", {42, 44, 45}, 0}, {"Image_Velkor.png", "Image.png", {43, 49}, 0},
        {"Image_Quilmo.png", "Image.png", {46}, 0},       {"Image_Mirsa.png", "Image.png", {47, 48}, 0},
        {"BIG_Rotka.png", "BIG.png", {36, 38}, 0},        {"BIG_Pelv.png", "BIG.png", {42, 44, 45}, 0},
        {"BIG_Velkor.png", "BIG.png", {43, 49}, 0},       {"BIG_Quilmo.png", "BIG.png", {46}, 0},
        {"BIG_Mirsa.png", "BIG.png", {47, 48}, 0},        {"fond_Rotka.png", "fond.png", {36, 38}, 0},
        {"fond_Pelv.png", "fond.png", {42, 44, 45}, 0},   {"fond_Quilmo.png", "fond.png", {46}, 0},
        {"fond_Velkor.png", "fond.png", {43, 49}, 0},     {"fond_Mirsa.png", "fond.png", {47, 48}, 0},
        {"cams_NV2P_03.png", "cams.png", {45}, 0},        {"cams_OBX_07.png", "cams.png", {43}, 7},
        {"cams_OBX_12.png", "cams.png", {43}, 12},
    };
    // Mc.DEZ_Type and Mc.Gauge must be set before this loop, because variants for other models are
    // deleted without being copied. On type 43 with gauge 12, cams_OBX_12.png replaces cams.png
    // and is then removed, while cams_OBX_07.png is just removed.
    const std::string folder = "/home/user/save/config/";
    for (const auto& v : VARIANTS) {
        const std::string variant = folder + v.Variant;
        if (!FileExists(variant.c_str())) continue;
        const bool ours = std::find(v.Types, v.Types + 3, Mc.DEZ_Type) != v.Types + 3 &&
                          (v.Gauge == 0 || v.Gauge == Mc.Gauge);
        // A variant is needed only once. When copying failed it stays, for the next start.
        if (!ours || cp(variant.c_str(), (folder + v.Generic).c_str()) == 0) unlink(variant.c_str());
    }
}

// ---- Picture of the program

// Darkens the part of the picture that is still to be knitted. The caller keeps window and surface, null at first.
static void dfb_show_mask_Progress_PNG(IDirectFBWindow** window, IDirectFBSurface** surface, i32 x, i32 y,
                                       i32 width, i32 height, i32 masked_width, i32 masked_height, i32 row) {
    // An empty size must leave here, since std::clamp needs an upper limit that is not below 0.
    if (!dlayer || width <= 0 || height <= 0) return;
    masked_width = std::clamp(masked_width, 0, width);
    masked_height = std::clamp(masked_height, 0, height);
    DisplayLock lock(mutex_Display);
    if (!*window) *window = open_Window(x, y, width, height, surface);
    IDirectFBSurface* mask = *surface;
    // The window is used again for each row and the mask gets smaller, so the old one is wiped to
    // fully transparent first.
    mask->Clear(mask, 255, 255, 255, 0);
    // Without blending, the fill writes its alpha of 125 into the surface as it is, which leaves
    // the picture visible through the mask.
    mask->SetDrawingFlags(mask, DSDRAW_NOFX);
    mask->SetColor(mask, 1, 1, 1, 125);
    if (masked_width > 0 && masked_height > 0) mask->FillRectangle(mask, 0, 0, masked_width, masked_height);
    flip_All(mask);
    (*window)->MoveTo(*window, x, y);
    show_Window(*window, 255);

    char text[20];
    // The longest i32 has 11 characters, so at most 4 + 11 + 1 = 16 of the 20 bytes are used.
    std::snprintf(text, sizeof text, "Rxy=%5i", row);
    SGR_PutStr(static_cast<u16>(Screen.Menu.Pos[0].X + 4),
               Screen.Menu.Pos[std::max(Screen.Menu.Lines - 2, 0)].Y_End, text, 1);
}

static void dfb_disable_mask_Progress_PNG(IDirectFBWindow* window, IDirectFBSurface* surface) {
    // Both are still null when no row was ever masked.
    if (!window || !surface) return;
    DisplayLock lock(mutex_Display);
    close_Window(window, surface);
}

// A place in screen pixels; Width 0 means that no picture is shown, and then no mask is drawn
// either.
struct T_Place {
    i32 X, Y, Width, Height;
};

// Fits a picture into the menu zone.
static T_Place place_Picture(i32 width, i32 height) {
    const T_ZonePos &first = Screen.Menu.Pos[0], &last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    const i32 zone_w = first.X_End - first.X, zone_h = last.Y_End - first.Y;
    // Starts from a height of 400 and shrinks in proportion when the width passes a limit. A
    // picture of 800 x 400 in a zone 600 wide starts at 800 x 400, is cut to 500 x 250 by the
    // first limit, and passes the second. Width and height must be above 0, as both are divisors.
    i32 h = 400, w = h * width / height;
    for (const i32 limit : {zone_w - 100, 530}) {
        if (w <= limit) continue;
        w = limit;
        h = w * height / width;
    }
    return {first.X + (zone_w - w) / 2, first.Y + (zone_h - h) / 2, w, h};
}

static T_Place draw_Picture() {
    std::string path = "/var/kelvarn/sample.png";
    T_Place place{0, 0, 0, 0};
    DisplayFrame frame;
    IDirectFBSurface* picture = nullptr;
    if (FileExists(path.c_str())) {
        const i32 panel = Package.Current;
        // In a batch, panels 1 to 10 have pictures of their own, but they are looked for only when
        // the general sample.png exists.
        if (Package.Batch && panel >= 1 && panel <= 10)
            path = WORK_DIR ".PACK/sample" + std::to_string(panel) + ".png";
        if (dfb && DFB_Load_Image(path.c_str(), &picture) != 0) picture = nullptr;
    }
    const T_ZonePos &first = Screen.Menu.Pos[0], &last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    // The zone is cleared even without a picture, so nothing of an earlier page stays behind.
    SGR_Fill(first.X, first.Y, first.X_End, last.Y_End, 0);
    if (picture) {
        int width = 0, height = 0;
        picture->GetSize(picture, &width, &height);
        if (width > 0 && height > 0) {
            place = place_Picture(width, height);
            stretch(primary, picture, 0, 0, width, height, place.X, place.Y, place.Width, place.Height);
        }
        picture->Release(picture);
    }
    return place;
}

u16 hmi_Display_Sample() {
    cat_Prompt(MENU_PROGRAM);
    // The slot is remembered because a change of Sample.Current ends the loop below.
    const i16 slot = Sample.Current;
    clear_Menu();
    clear_AllFunctions();
    const T_Place place = draw_Picture();

    IDirectFBWindow* window = nullptr;
    IDirectFBSurface* surface = nullptr;
    i32 buffer = -1, row = -1; // last shown
    u16 key;
    do {
        const i32 current = CmdManage.READ_CurrentIndex;
        // Progress is looked at once per change of buffer, not on every poll; the index must be 0
        // to 2 before it is used on CmdStruct.
        if (Work.RunCalc && current >= 0 && current <= 2 && current != buffer) {
            buffer = current;
            const i32 now = CmdStruct[current].Row_Index,
                      rows = Sample.Data[std::clamp<i32>(slot, 0, 11)].Dir11_Max;
            // Rows outside 1 to rows - 1 leave the last mask as it was.
            if (place.Width > 0 && rows > 0 && now > 0 && now < rows && now != row) {
                row = now;
                // The dark part starts at the top and covers the rows still to come: with 200
                // rows, row 50 and a height of 400, it is 150 * 400 / 200 = 300 pixels high. The
                // printed number is RowNum, not the Row_Index used for the height.
                dfb_show_mask_Progress_PNG(&window, &surface, place.X, place.Y, place.Width + 1, place.Height,
                                           place.Width + 1, (rows - now) * place.Height / rows,
                                           CmdStruct[current].RowNum);
            }
        }
        key = get_Keycode();
    } while (!ends_Page(key) && Sample.Current == slot);
    dfb_disable_mask_Progress_PNG(window, surface);
    if (!ends_Page(key)) return KEY_NONE; // the next panel has begun: its picture is shown
    // Only icon keys are passed on; any other ending, KEY_ROOT included, is returned as KEY_ESC.
    return is_IconKey(key) ? key : u16{KEY_ESC};
}
