#pragma once
// Short forms of the display library's calls, for the sources of this folder.
#include "gui/DFB_Theme.h"
#include <algorithm>
#include <directfb.h>

inline void set_Color(IDirectFBSurface* s, const T_Rgb& c, u8 alpha = 255) {
    s->SetColor(s, c[0], c[1], c[2], alpha);
}

inline IDirectFBSurface* surface_of(const T_TextCtx* ctx) { return ctx->Surface ? ctx->Surface : primary; }

// Pictures may be transparent and are blended; the background picture isn't and is copied, which is faster.
inline void set_Blending(IDirectFBSurface* to, IDirectFBSurface* from) {
    to->SetBlittingFlags(to, from == bgnd ? DSBLIT_NOFX : DSBLIT_BLEND_ALPHACHANNEL);
}
inline DFBResult blit(IDirectFBSurface* to, IDirectFBSurface* from, i32 sx, i32 sy, i32 w, i32 h, i32 x,
                      i32 y) {
    const DFBRectangle source = {sx, sy, w, h};
    if (to == nullptr || from == nullptr || w <= 0 || h <= 0) return DFB_OK;
    set_Blending(to, from);
    return to->Blit(to, from, &source, x, y);
}
inline DFBResult stretch(IDirectFBSurface* to, IDirectFBSurface* from, i32 sx, i32 sy, i32 sw, i32 sh, i32 x,
                         i32 y, i32 w, i32 h) {
    const DFBRectangle source = {sx, sy, sw, sh}, target = {x, y, w, h};
    if (to == nullptr || from == nullptr || sw <= 0 || sh <= 0 || w <= 0 || h <= 0) return DFB_OK;
    set_Blending(to, from);
    return to->StretchBlit(to, from, &source, &target);
}
inline void flip_All(IDirectFBSurface* s) {
    if (s != nullptr) s->Flip(s, nullptr, DSFLIP_NONE);
}
inline void flip_Region(IDirectFBSurface* s, i32 x1, i32 y1, i32 x2, i32 y2, DFBSurfaceFlipFlags flags) {
    const DFBRegion region = {x1, y1, x2, y2};
    if (s != nullptr) s->Flip(s, &region, flags);
}

// A font of a height in pixels, with a fixed width when advance is not 0. Null when it cannot be loaded.
IDirectFBFont* create_Font(const char* path, i32 height, i32 advance);

// A window at a place of the screen, fully transparent until it is shown.
IDirectFBWindow* open_Window(i32 x, i32 y, i32 width, i32 height, IDirectFBSurface** surface);
void show_Window(IDirectFBWindow* window, u8 opacity);
void close_Window(IDirectFBWindow* window, IDirectFBSurface* surface);

// Takes the next waiting event: of a key, or of a touch. Both buffers may get the events of one device, so events of
// the other kind are skipped.
bool next_Event(IDirectFBEventBuffer* buffer, bool keys, DFBInputEvent* event);
