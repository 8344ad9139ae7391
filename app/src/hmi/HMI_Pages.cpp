/*
 * Runs hand-driving pages and button menus and hands back the key that ended them. The list page
 * and the menu fill the shared menu_gen between init_GenericMenu and free_GenericMenu, so an
 * action of a list page must not open another page that fills it. run_ListPage and run_PicturePage
 * loop until ends_Page agrees, while run_Menu returns after a single choice.
 */
#include "hmi/HMI_Pages.h"
#include "gui/DFB_Image.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Menu.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include "records/Screen.h"
#include <algorithm>

bool ends_Page(u16 key) {
    return key == KEY_ESC || key == KEY_ROOT || is_IconKey(key) || Screen.GoRoot || !McState.Run;
}

bool may_Drive() {
    const bool stands = carriage_Stands();
    if (McState.Run) disp_Comment(stands ? 0 : TXT_CARRIAGE_MOVES);
    return stands;
}

u16 run_ListPage(i32 prompt, i32* choice, i32 lines, const std::function<void()>& fill,
                 const std::vector<T_PageKey>& keys) {
    if (prompt) cat_Prompt(prompt);
    i32 last = 0;
    // Places are counted up to the highest function key used: F1 and F4 give 4, so F2 and F3 get
    // places too.
    for (const T_PageKey& key : keys) last = std::max(last, is_FnKey(key.Key) ? key.Key - KEY_F1 + 1 : 0);
    init_GenericMenu(&menu_gen, lines, last);
    for (const T_PageKey& key : keys)
        if (is_FnKey(key.Key)) dfb_fn_enable(&menu_gen, key.Function, key.Key);
    fill();
    u16 code;
    // ends_Page also looks at Screen.GoRoot and McState.Run, so a key that arrives while the pages
    // close runs no action.
    while (!ends_Page(code = Menu_manage(choice))) {
        // A line code such as NAV_ENTRY + 2 counts as KEY_ENTER; the action learns the line from
        // *choice.
        const u16 pressed = is_FnKey(code) ? code : u16{KEY_ENTER};
        for (const T_PageKey& key : keys) {
            if (key.Key != pressed || *choice < 0) continue;
            if (is_FnKey(pressed))
                disp_Function_Str_N(pressed, menu_gen.FnKey.Text[pressed - KEY_F1].data(), -1, 8);
            key.Action(*choice);
        }
    }
    free_GenericMenu(&menu_gen);
    clear_Comment();
    return code;
}

static u16 wait_Key(const T_PicturePage& page) {
    u16 key;
    do key = get_Touch_Function(get_Keycode());
    while (key == KEY_NONE && McState.Run && !Screen.GoRoot && !(page.Idle && page.Idle()));
    return key;
}

u16 run_PicturePage(const T_PicturePage& page) {
    clear_Menu();
    clear_AllFunctions();
    if (page.Prompt) cat_Prompt(page.Prompt);
    page.Build();
    begin_TouchPause(); // its pictures drive devices at once
    u16 key;
    do {
        {
            // The inner block ends the frame before wait_Key starts to wait.
            DisplayFrame frame;
            page.Draw();
        }
        key = wait_Key(page);
        i32 picture;
        if (key == KEY_TOUCH_PRESS && page.Touched && get_Touch_Index_Image(&picture) && may_Drive())
            page.Touched(picture);
        // In a do loop, continue goes to the ends_Page test: ESC leaves, a touch or KEY_NONE leads
        // to a new Draw.
        if (!is_FnKey(key)) continue;
        if (!page.Pressed) break;
        page.Pressed(key);
    } while (!ends_Page(key));
    if (page.Free) page.Free();
    clear_Comment();
    return key;
}

u16 run_Menu(const T_MenuLook& look, i32* choice, const std::vector<T_MenuEntry>& entries, u16 key,
             i32 function) {
    init_GenericMenu(&menu_gen, static_cast<i32>(entries.size()), key ? key - KEY_F1 + 1 : 0);
    if (key) dfb_fn_enable(&menu_gen, function, key);
    i32 line = 0;
    for (const T_MenuEntry& entry : entries) {
        line++;
        if (entry.Text != 0) Menu_set_Text(line, entry.Text);
        // An entry without text still uses up its line, so the third entry gives NAV_ENTRY + 3
        // even when the second is unused.
        Menu_enable(line, entry.Text != 0 && entry.Shown);
        Menu_set_Image(line, entry.Picture);
    }
    Menu_Graphic(1);
    if (look.Light) Menu_Graphic_Light(1);
    Menu_Graph_Mode(look.Light);
    Menu_Graph_Size(look.Columns, look.Width, look.Height, look.Gap_X, look.Gap_Y);
    Menu_set_Title(1, look.Titles[0]);
    Menu_set_Title(2, look.Titles[1]);
    const u16 code = Menu_manage(choice);
    free_GenericMenu(&menu_gen);
    return code;
}
