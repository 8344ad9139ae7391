// The numeric value dialog, for numbers between bounds and for IPv4 addresses.
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Modal.h"
#include "hmi/Zones.h"
#include <cstdio>
#include <cstring>

namespace {
// A title wider than the theme allows is cut at a blank (else at a character) and goes on in a second line.
struct T_Title {
    char First[200] = "";
    // Points into the text given to cut_Title, which must therefore outlive the title. Empty when
    // one line is enough.
    const char* Rest = "";
    i32 Width = 0;
};
} // namespace

// Shortens First step by step until it fits, and lets Rest start where the last cut was made. Rest
// is not cut again; Width grows with it.
static T_Title cut_Title(const T_TextCtx& ctx, const char* text) {
    T_Title title;
    std::snprintf(title.First, sizeof title.First, "%s", text);
    const i32 whole = width_of(ctx, title.First);
    i32 first = whole;
    std::size_t n = std::strlen(title.First);
    while (first > Theme.Param.MaxWidth && n > 0) {
        title.First[n] = 0;
        if (const char* blank = std::strrchr(title.First, ' ')) {
            // The blank belongs to neither line: "Speed limit" cut at index 5 gives "Speed" and a
            // Rest that begins at index 6.
            n = static_cast<std::size_t>(blank - title.First);
            title.Rest = text + n + 1;
        } else {
            // Bytes of the form 10xxxxxx continue a UTF-8 character, so stepping back over them
            // keeps the cut from splitting one.
            do n--;
            while (n > 0 && (text[n] & 0xC0) == 0x80);
            title.Rest = text + n;
        }
        title.First[n] = 0;
        first = width_of(ctx, title.First);
    }
    // The rest is not measured but taken as a difference: 500 in all and 300 in the first line
    // give max(300, 200) = 300. Uncut, the difference is 0.
    title.Width = std::max(first, whole - first);
    return title;
}

// Edits the address as fixed text with three digits for each part; typed digits overwrite. Returns
// 1 only if Enter confirms an address that differs from the old one. Otherwise `address` stays as
// it was and the result is 0.
static i32 get_IP_Value_OnModal(T_TextCtx* ctx, u16 x, u16 y, u16* address) {
    static constexpr i32 FIRST = 1, LAST = 15; // digits; every fourth place is a dot
    char line[32];
    utf8_sprintf(line, " %03u.%03u.%03u.%03u", address[0] & 0xFF, address[1] & 0xFF, address[2] & 0xFF,
                 address[3] & 0xFF);
    i32 cursor = FIRST, changed = 0;
    const auto move = [&](i32 step) {
        cursor += step;
        // From 3 a step right lands on the dot at 4 and goes on to 5. From 1 a step left reaches
        // 0, then -1, and the clamp brings it back to 1.
        if (cursor % 4 == 0) cursor += step;
        cursor = std::clamp(cursor, FIRST, LAST);
    };
    while (McState.Run) {
        {
            DisplayLock lock(mutex_Display);
            const char under[] = {line[cursor], 0};
            SGR_PutStr2(ctx, x, y, line, 1);
            SGR_PutStr2(ctx, static_cast<u16>(x + cursor * Screen.CharWidth), y, under, 0);
        }
        u16 key;
        while ((key = get_Keycode()) == KEY_NONE && McState.Run) {
        }
        if (key >= '0' && key <= '9') {
            line[cursor] = static_cast<char>(key);
            move(1);
        } else if (key == KEY_RIGHT) {
            move(1);
        } else if (key == KEY_LEFT || key == KEY_DELETE) {
            move(-1);
        } else if (key == KEY_ESC || key == KEY_ROOT) {
            break;
        } else if (key == KEY_ENTER || key == KEY_ENTER_PAD) {
            u16 parts[4];
            clear_Comment();
            // %3hu reads decimal, so "010" is 10 and not octal. The keys can replace only digits,
            // so all four parts are found.
            std::sscanf(line, " %3hu.%3hu.%3hu.%3hu", &parts[0], &parts[1], &parts[2], &parts[3]);
            // Three digits allow up to 999. The typed text stays in `line`, so the operator can
            // correct it.
            if (*std::max_element(parts, parts + 4) > 255) {
                disp_Comment(TXT_PART_0_TO_255);
                continue;
            }
            changed = !std::equal(parts, parts + 4, address);
            std::copy(parts, parts + 4, address);
            break;
        }
    }
    clear_Comment();
    return changed;
}

// Builds the number from the keys, with `v` as the amount without its sign. Returns 1 and stores
// the number only when Enter finds it between min and max; Enter without input or outside the
// bounds ends the entry with 0, as Esc does.
static i32 get_Int_Value_OnModal(T_TextCtx* ctx, u16 x0, u16 y, i32* value, i32 min, i32 max) {
    const i32 cell = Screen.CharWidth, x = x0 + cell;
    i32 pos = 0; // characters typed, the sign included
    i64 v = 0;
    char sign = 0;
    put_Cell(ctx, x0 + 1, y, "        ");
    for (;;) {
        const u16 key = wait_Key_At_Cursor(ctx, pos * cell + x + 1, y);
        if (key == KEY_NONE || key == KEY_ESC || key == KEY_ROOT) return 0;
        const char character[] = {static_cast<char>(key), 0};
        if (key == KEY_ENTER || key == KEY_ENTER_PAD) {
            if (sign == '-') v = -v;
            if (pos == 0 || v < min || v > max) return 0;
            *value = static_cast<i32>(v);
            return 1;
        }
        if (key == 8 || key == KEY_DELETE) {
            if (pos == 0) continue;
            pos--;
            put_Cell(ctx, pos * cell + x, y, "  ");
            // Typing -12 gives pos 3 and v 12. Deleting leaves 1, then 0 with the sign alone, and
            // the third time the sign goes too.
            v = pos == 0 ? 0 : v / 10;
            if (pos == 0) sign = 0;
        } else if (key == '+' || (key == '-' && min < 0)) {
            if (pos > 1 || (pos == 1 && sign == 0)) continue; // a sign comes first
            sign = character[0];
            pos = 1;
            put_Cell(ctx, x, y, character);
        } else if (key >= '0' && key <= '9' && pos <= 8) {
            const i64 next = 10 * v + key - '0';
            // A digit that would pass the bound on its side is ignored: with min -50, a 1 after -5
            // would give -51. The other bound has to wait for Enter, since a 1 may be the start of
            // 150.
            if (sign == '-' ? -next < min : next > max) continue;
            v = next;
            put_Cell(ctx, pos * cell + x, y, character);
            pos++;
        }
    }
}

i32 dfb_show_modal_MDP(T_ValueRequest* request, u8 kind) {
    const auto& layout = Theme.Param;
    const bool number = kind == 0;
    T_Dialog dialog;
    open_Dialog(&dialog, layout.Color_Text, layout.Color_Back, 0);
    const T_Title title = cut_Title(dialog.Ctx, request->Title ? request->Title : "Unknown");
    const bool two_lines = *title.Rest != 0;

    char label[TEXT_SIZE], line[TEXT_SIZE + 20];
    const char* longest = !number ? "255.255.255.255" : request->Max <= 100000000 ? "+999999" : "999999999";
    i32 inner = title.Width;
    // Runs through all text numbers from the first label to TXT_NEW_VALUE, so a label counts for
    // the width only if its number lies between them.
    for (i32 comment = number ? TXT_CURRENT_VALUE : TXT_NEW_VALUE; comment <= TXT_NEW_VALUE; comment++) {
        get_TextComment(comment, label);
        utf8_sprintf(line, "%s : %s", label, longest);
        inner = std::max(inner, width_of(dialog.Ctx, line));
    }
    const i32 corner_w = Theme.Window.CornerW, corner_h = Theme.Window.CornerH;
    const i32 width = std::min(inner + 230, SCREEN_W), height = 2 * corner_h + 188;
    const i32 left = (SCREEN_W - width) / 2, top = (SCREEN_H - height) / 2;
    // For a number this is the distance from the first text line to the last, and the steps of `y`
    // below must add up to it. With a LineHeight of 30 and a Gap of 20, a title of one line gives
    // 110, and `y` starts at (188 - 110) / 2 = 39.
    const i32 block =
        number ? 3 * layout.LineHeight + layout.Gap * (two_lines ? 2 : 1) : 2 * layout.LineHeight;
    i32 y = (188 - block) / 2, entry_x;
    {
        DisplayLock lock(mutex_Display);
        open_Dialog_Window(&dialog, left, top, width, height, 0);
        const auto put = [&](const char* text) {
            DFB_PutStr(&dialog.Ctx, layout.Text_X, static_cast<u16>(y), 1, text, -1);
        };
        const auto put_Value = [&](i32 comment, i32 value) {
            get_TextComment(comment, label);
            utf8_sprintf(line, "%s : %d", label, value);
            put(line);
        };
        set_Color(dialog.Ctx.Surface, layout.Color_Label);
        if (request->Title != nullptr) put(title.First);
        if (two_lines) {
            y += layout.Gap;
            put(title.Rest);
        }
        y += layout.LineHeight;
        if (number) {
            set_Color(dialog.Ctx.Surface, {10, 85, 160});
            put_Value(TXT_CURRENT_VALUE, request->Value);
            set_Color(dialog.Ctx.Surface, layout.Color_Label);
            y += layout.LineHeight;
            put_Value(TXT_MINIMUM, request->Min);
            y += layout.Gap;
            put_Value(TXT_MAXIMUM, request->Max);
            y += layout.LineHeight;
        }
        get_TextComment(TXT_NEW_VALUE, label);
        utf8_sprintf(line, "%s : ", label);
        put(line);
        entry_x = layout.Text_X + width_of(dialog.Ctx, line);
        show_Dialog_Window(&dialog);
    }

    // The display lock is released by now, since typing may take long and other threads must be
    // able to draw meanwhile.
    drain_Keys();
    enable_virtual_kbd(left + width - corner_w - 182, top + corner_h + 4, "num");
    i32 result;
    if (number) {
        result = get_Int_Value_OnModal(&dialog.Ctx, static_cast<u16>(entry_x), static_cast<u16>(y),
                                       &request->Value, request->Min, request->Max);
    } else {
        result = get_IP_Value_OnModal(&dialog.Ctx, static_cast<u16>(entry_x), static_cast<u16>(y),
                                      request->Address);
    }
    disable_virtual_kbd();
    close_Dialog(&dialog);
    return result;
}

i32 get_IP(u16* address, i32 title_text) {
    char title[200];
    get_TextComment(title_text, title);
    T_ValueRequest request;
    request.Address = address;
    request.Title = title;
    return dfb_show_modal_MDP(&request, 1);
}
