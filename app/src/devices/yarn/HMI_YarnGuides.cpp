// The window in which the operator picks yarn guides: one button each, right guides in the right half, left
// guides in the left half, columns of eight, growing from the bottom and away from the middle of the bed.
#include "devices/yarn/YarnGuides.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Modal.h"
#include "hmi/Questions.h"
#include "program/Guides.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <cstring>
#include <vector>

constexpr i32 ROWS = 8, ROW_HEIGHT = 36, GAP = 30, TOP = 66;
constexpr i32 BUTTON_DEL = 6, BUTTON_ESC = 7, BUTTON_OK = 8; // in `but`

// Set decides how Value is read. False: it points to one guide number, 0 for none. True: it points
// to YG_All.Nb + 1 flags indexed by guide number, so entry 0 belongs to no guide.
struct T_YG_Question {
    i32 Comment;
    i32* Value; // a guide, or flags by guide
    bool Set;
    // The first three disable buttons, see is_Offered. Sides is a mask: 2 shows the right guides,
    // 1 the left ones, 3 both. With Required the window can't be confirmed while no button is
    // pressed.
    u8 Able_To_Knit, Enabled, No_Weaving_Partner, Sides, Required;
};

struct T_YG_Layout {
    std::vector<i32> Right, Left; // guides shown
    i32 Groups = 0, Rows = 0, Columns = 0;
    i32 Width = 0, Height = 0, Button_Width = 0;
    char Title[TEXT_SIZE] = "", Caption_R[TEXT_SIZE] = "", Caption_L[TEXT_SIZE] = "";
};

static T_YG_Layout make_Layout(const T_YG_Question& q) {
    T_YG_Layout l;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const bool right = i <= YG_All.Nb_R;
        if (is_YG_type_cam(YG[i].Type) || !(q.Sides & (right ? 2 : 1))) continue;
        (right ? l.Right : l.Left).push_back(i);
    }
    utf8_copy(l.Title, title_Text(q.Comment).c_str(), sizeof l.Title);
    utf8_append(l.Title, sizeof l.Title, " : ");
    get_TextComment(TXT_RIGHT, l.Caption_R);
    get_TextComment(TXT_LEFT, l.Caption_L);

    const bool right = (q.Sides & 2) && YG_All.Nb_R > 0, left = (q.Sides & 1) && YG_All.Nb > YG_All.Nb_R;
    // The fuller side sets the grid for both. Eleven guides right and five left: nb = 11, Rows =
    // 8, two columns a side, Columns = 4.
    const i32 nb = static_cast<i32>(std::max(l.Right.size(), l.Left.size()));
    l.Groups = right && left ? 2 : 1;
    l.Rows = std::clamp(nb, 1, ROWS);
    l.Columns = std::max(1, (nb + ROWS - 1) / ROWS) * l.Groups;
    const i32 caption =
        std::max(right ? width_of(dflt_ctx, l.Caption_R) : 0, left ? width_of(dflt_ctx, l.Caption_L) : 0);
    // Each group has one gap more than it has columns: four columns in two groups take 30 * 6 =
    // 180. If the width is cut to 800, the buttons get (800 - 180) / 4 = 155.
    const i32 spaces = GAP * (l.Columns + l.Groups);
    l.Width = std::min(
        800,
        std::max({350, width_of(dflt_ctx, l.Title) + 20, (caption + GAP) * l.Groups + GAP,
                  l.Columns * (width_of(dflt_ctx, YG_All.Nb > 0 ? YG[YG_All.Nb].Name : "") + 20) + spaces}));
    l.Height = std::min(504, 104 + ROW_HEIGHT * (l.Rows + 2));
    l.Button_Width = (l.Width - spaces) / l.Columns;
    return l;
}

static bool is_Offered(const T_YG_Question& q, i32 guide) {
    if (q.Able_To_Knit && !is_YG_able_to_knit(guide)) return false;
    if (q.Enabled && !YG[guide].Enabled) return false;
    return !(q.No_Weaving_Partner && YG[guide].SameTrack > 0 && is_YG_Weaving(YG[guide].SameTrack));
}

static void show_Guide(const T_YG_Question& q, const T_YG_Layout& l, T_TextCtx* ctx, i32 guide, i32 k) {
    const bool right = guide <= YG_All.Nb_R;
    // k counts within the guide's side. Dividing by ROWS here and by l.Rows below agrees, because
    // Rows is under 8 only when one column holds all.
    const i32 step = l.Button_Width + GAP, column = k / ROWS;
    // With a width of 800 and buttons of 155 the step is 185: right columns start at 430 and 615,
    // left ones at 215 and 30.
    const i32 x = right ? (l.Groups == 2 ? l.Width / 2 : 0) + GAP + column * step
                        : l.Width / l.Groups - (column + 1) * step;
    T_Button* b = &ilist[guide - 1];
    dfb_init_button(ctx, b);
    dfb_button_set_imgpack(b, 100, 1105, 103, 108);
    // Guide 1 has key '1', and guide 10 the character after '9'. wait_Choice and take_Choice turn
    // the key back into the number, so the three must agree.
    dfb_button_set_key(b, static_cast<u16>('0' + guide));
    dfb_button_toggle(b, 1);
    dfb_button_set_text(b, YG[guide].Name);
    // k = 0 gets the lowest row: with eight rows 66 + 36 * 8 = 354, and k = 7 gets 102. The strip
    // at TOP stays free for the captions.
    dfb_button_set_position(b, x, TOP + ROW_HEIGHT * (l.Rows - k % l.Rows));
    dfb_button_set_size(b, static_cast<u16>(l.Button_Width), ROW_HEIGHT);
    dfb_button_set_state(b, q.Set ? q.Value[guide] != 0 : *q.Value == guide);
    dfb_button_enable(b, is_Offered(q, guide));
    dfb_button_show(b, 1);
}

// list: context of the guides' buttons, which live as long as the window.
static void show_Window_YG(const T_YG_Question& q, const T_YG_Layout& l, T_Dialog* dialog, T_TextCtx* list) {
    DisplayLock lock(mutex_Display);
    open_Dialog_Window(dialog, (SCREEN_W - l.Width) / 2, (SCREEN_H - l.Height) / 2, l.Width, l.Height, 0);
    *list = dialog->Ctx;
    std::swap(list->Color_Text, list->Color_Back);
    set_Color(dialog->Ctx.Surface, Theme.Param.Color_Label);
    const auto put = [&](i32 at, i32 top, const char* text) {
        DFB_Align_Str_Center(&dialog->Ctx, static_cast<u16>(at), static_cast<u16>(top), text);
    };
    put(l.Width / 2, 28, l.Title);
    const i32 half = (l.Width - 120) / 4;
    if (l.Groups == 2) {
        put(half + 30, TOP, l.Caption_L);
        put(half + l.Width / 2 + 15, TOP, l.Caption_R);
    } else {
        put(l.Width / 2, TOP, l.Left.empty() ? l.Caption_R : l.Caption_L);
    }

    static constexpr struct {
        const char* Text;
        u16 Key;
    } KEYS[] = {{"DEL", KEY_DELETE}, {"ESC", KEY_ESC}, {"OK", KEY_OK}};
    // OK stands last in KEYS so that picking a single guide, where the guide's own key ends the
    // window, can leave it out.
    const i32 nb = q.Set ? 3 : 2;
    for (i32 i = 0; i < nb; i++) {
        T_Button* b = &but[BUTTON_DEL + i];
        dfb_init_button(&dialog->Ctx, b);
        dfb_button_set_imgpack(b, 88, 251, 79, 117);
        dfb_button_set_key(b, KEYS[i].Key);
        dfb_button_set_text_position(b, 0, 8);
        dfb_button_set_text(b, KEYS[i].Text);
        dfb_button_set_position(b, (l.Width - 30 - 78 * nb) / nb + 108 * i, l.Height - 56);
        dfb_button_enable(b, 1);
        dfb_button_show(b, 1);
    }
    DFB_Nb_Buttons = BUTTON_DEL + nb;

    // ilist is indexed by guide number - 1 throughout, and the later loops run over YG_All.Nb
    // entries, so each must be initialised.
    for (i32 i = 0; i < YG_All.Nb; i++) dfb_init_button(list, &ilist[i]); // cam guides keep an empty one
    for (size_t k = 0; k < l.Right.size(); k++) show_Guide(q, l, list, l.Right[k], static_cast<i32>(k));
    for (size_t k = 0; k < l.Left.size(); k++) show_Guide(q, l, list, l.Left[k], static_cast<i32>(k));
    DFB_Nb_ilist = YG_All.Nb;
    show_Dialog_Window(dialog);
}

static void close_Window_YG(T_Dialog* dialog) {
    {
        DisplayLock lock(mutex_Display);
        DFB_Nb_ilist = 0;
        for (i32 i = 0; i < YG_All.Nb; i++) dfb_destroy_button(&ilist[i]);
        for (i32 i = BUTTON_DEL; i <= BUTTON_OK; i++) dfb_destroy_button(&but[i]);
        DFB_Nb_Buttons = BUTTON_DEL;
    }
    close_Dialog(dialog);
}

static bool is_AnyPressed() {
    return std::any_of(ilist, ilist + YG_All.Nb,
                       [](const T_Button& b) { return dfb_button_get_state(&b) != 0; });
}

static u16 wait_Choice(const T_YG_Question& q) {
    for (;;) {
        if (q.Set && q.Required) {
            DisplayLock lock(mutex_Display);
            dfb_button_enable(&but[BUTTON_OK], is_AnyPressed());
        }
        const u16 key = get_Keycode();
        // A stopped machine, Screen.GoRoot and the icon keys count as ESC, and take_Choice then
        // leaves the caller's value alone.
        if (!McState.Run || Screen.GoRoot || is_IconKey(key) || key == KEY_ESC) return KEY_ESC;
        // A key can name a guide whose button is hidden or disabled; that one is not accepted. Key
        // '3' looks at ilist[2]. This test comes before the one for Required, since no button need
        // be pressed here.
        if (!q.Set && key > '0' && key <= '0' + YG_All.Nb && ilist[key - '1'].Show && ilist[key - '1'].Enable)
            return key;
        // Where a choice is required, DEL only releases the buttons and the window stays open.
        if (q.Required && key == KEY_DELETE) {
            DisplayLock lock(mutex_Display);
            for (i32 i = 0; i < YG_All.Nb; i++) dfb_button_set_state(&ilist[i], 0);
            continue;
        }
        if (q.Required && !is_AnyPressed()) continue;
        if (key == KEY_DELETE || key == KEY_OK) return key;
    }
}

// Reads the buttons, so it must run before close_Window_YG. The result is 1 when DEL or a guide's
// key set Value, or when OK changed a flag; 0 when the caller has nothing new.
static i32 take_Choice(const T_YG_Question& q, u16 key) {
    if (key == KEY_ESC) return 0;
    if (!q.Set) {
        if (key == KEY_OK) return 0; // no guide was chosen
        *q.Value = key == KEY_DELETE ? 0 : key - '0';
        return 1;
    }
    if (key == KEY_DELETE) {
        std::fill(q.Value, q.Value + YG_All.Nb + 1, 0);
        return 1;
    }
    i32 changed = 0;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (is_YG_type_cam(YG[i].Type)) continue;
        const i32 pressed = dfb_button_get_state(&ilist[i - 1]) != 0;
        // A caller's flag may be any value other than 0, so both are compared as yes or no: a 2
        // that is still pressed becomes 1 without counting as a change.
        if ((q.Value[i] != 0) != (pressed != 0)) changed = 1;
        q.Value[i] = pressed;
    }
    return changed;
}

static i32 select_yg_from_hmi(const T_YG_Question& q) {
    return ask_Operator([&q]() -> i32 {
        if (!dlayer || YG_All.Nb <= 0) return 0;
        // A number out of range becomes 0 at once, and stays 0 even if the operator then leaves
        // with ESC.
        if (!q.Set && (*q.Value > YG_All.Nb || *q.Value < 0)) *q.Value = 0;
        const T_YG_Layout layout = make_Layout(q);
        T_Dialog dialog;
        T_TextCtx list;
        open_Dialog(&dialog, Theme.Color[0], Theme.Color[1], 1);
        show_Window_YG(q, layout, &dialog, &list);
        drain_Keys();
        const i32 result = take_Choice(q, wait_Choice(q));
        close_Window_YG(&dialog);
        return result;
    });
}

i32 get_Yarn_Guide_FromHMI(i32 comment, i32* guide, u8 able_to_knit, u8 enabled, u8 no_weaving_partner,
                           u8 sides, u8 required) {
    return select_yg_from_hmi(
        {comment, guide, false, able_to_knit, enabled, no_weaving_partner, sides, required});
}
i32 get_Yarn_Guides_FromHMI(i32 comment, i32* flags, u8 able_to_knit, u8 enabled, u8 no_weaving_partner,
                            u8 sides, u8 required) {
    return select_yg_from_hmi(
        {comment, flags, true, able_to_knit, enabled, no_weaving_partner, sides, required});
}

bool choose_Guides(i32 comment, std::vector<i32>& guides, bool knitting, u8 sides) {
    std::vector<i32> flags(static_cast<size_t>(YG_All.Nb) + 1);
    for (i32 guide : guides)
        if (guide >= 1 && guide <= YG_All.Nb) flags[static_cast<size_t>(guide)] = 1;
    // OK without a change also ends here, and guides keeps its order and duplicates: {5, 2} stays
    // {5, 2}. With 3 added it becomes {2, 3, 5}.
    if (get_Yarn_Guides_FromHMI(comment, flags.data(), knitting, 0, 0, sides, knitting) != 1) return false;
    guides.clear();
    for (i32 guide = 1; guide <= YG_All.Nb; guide++)
        if (flags[static_cast<size_t>(guide)]) guides.push_back(guide);
    return true;
}
