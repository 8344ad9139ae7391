// Control screens of the stitch cams: a picture of the transfer cams, a list of all outputs, the grid of the
// eight-cam systems, and the function test with its pictures.
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "comm/Component_General.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/SystCams.h"
#include "gui/DFB_Image.h"
#include "gui/DFB_Modal.h"
#include "gui/DFB_Theme.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/HMI.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Run.h"
#include "hmi/HMI_Texts.h"
#include "hmi/HMI_v0.h"
#include "network/Network.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "screens/Pictures.h"
#include <cstdio>
#include <directfb.h>
#include <vector>

// Runs the pages on which an operator switches stitch cams by hand. hmi_Control_SystCams_General
// picks the page, and the loops written out here share one pattern: show, wait for a key, leave on
// ends_Page, otherwise act. The output list and the function test share T_CamList, the chosen line
// List_Choice and the menu menu_gen. In the function test the chosen function, system and
// direction become one code, which is sent to the cams, and the returned status decides how the
// picture is drawn. Menus and pictures are released before a page returns its key.
u16 hmi_Init_SystCams_All() { return hmi_Init_Device(73, init_SystCams_All); }

// Kinds 3 and 6 have two pages: the plain output list while Work.RunCalc is set, the function test
// otherwise. An unlisted kind answers KEY_ESC, as if its page had been left.
u16 hmi_Control_SystCams_General() {
    switch (kind_TransfCam()) {
    case 0:
    case 1: return hmi_Control_SystCams();
    case 3:
    case 6: return Work.RunCalc ? hmi_Control_SystCams_OBX() : hmi_Control_SystCams_GUI();
    case 4: return hmi_Control_SystCams_OBX();
    case 5: return hmi_Control_SystCams_NV2();
    default: return KEY_ESC;
    }
}

void hmi_Set_SystCams_Error(i32 component) { Set_Image_Cam_Ctrl_Error_NV2(component); }
void hmi_Reset_SystCams_Error(i32 component) { Reset_Image_Cam_Ctrl_Error_NV2(component); }
// Whatever is not 1 becomes 1, so the start value 255 turns on at the first touch; after that 1
// and 0 alternate. The index is not checked here.
void modify_SystCams_State(u8* states, i32 index) { states[index] = states[index] != 1; }

// ---- Transfer cams

u16 hmi_Control_SystCams() {
    my_assert(SystCams.Nb > 0);
    // 255 is neither on nor off: the cam has not been switched since the page opened.
    u8 states[6] = {255, 255, 255, 255, 255, 255};
    const auto touched = [&](i32 picture) {
        const i32 cam = get_IDSt_SystCams(picture);
        // The touched picture yields a component, which is looked up among the outputs. The second
        // limit keeps the index inside states when there are more than six cams.
        for (i32 i = 0; i < SystCams.Nb && i < 6; i++) {
            if (SystCams.ID_St_Cmd[i] != cam) continue;
            modify_SystCams_State(states, i);
            set_Out_General(SystCams.ID_St_Cmd[i], states[i]);
        }
    };
    return run_PicturePage(
        {73, init_Disp_SystCams_Ctrl, [&] { disp_SystCams_State(states); }, touched, free_Image_SystCams});
}

// ---- All outputs, one a line

i32 hmi_SystCamsOBX_Str(u16 component, char* line, u8 modified) {
    // line must have room for TEXT_SIZE characters. The blanks are as long as the mark, so both
    // forms have the same length.
    return std::snprintf(line, TEXT_SIZE, "%s               %s", COMPONENTS_TABLE_Names[component],
                         modified ? "MODIFIE" : "       ");
}

namespace {
// The lines of the list page, with a mark on every cam that was switched.
struct T_CamList {
    // Sized when the page creates its list, so marks start empty at each visit and SystCams.Nb
    // must be known by then.
    std::vector<u8> Modified = std::vector<u8>(static_cast<size_t>(SystCams.Nb), 0);

    void show(i32 cam) const {
        char line[TEXT_SIZE];
        hmi_SystCamsOBX_Str(SystCams.ID_St_Cmd[cam], line, Modified[static_cast<size_t>(cam)]);
        // Menu lines count from 1, cams from 0.
        Menu_set_Line(cam + 1, line);
    }
    void show_All() const {
        for (i32 cam = 0; cam < SystCams.Nb; cam++) show(cam);
    }
    // An index outside the list is ignored. The line is redrawn at the first switch only, because
    // the mark tells that a cam was touched, not its present level.
    void switch_Cam(i32 cam, u8 on) {
        if (cam < 0 || cam >= SystCams.Nb) return;
        u8& modified = Modified[static_cast<size_t>(cam)];
        if (!modified) {
            modified = 1;
            show(cam);
        }
        set_Out_General(SystCams.ID_St_Cmd[cam], on);
    }
};
} // namespace

// Kept between visits and shared by the list page and function 0 of the function test.
static i32 List_Choice;

u16 hmi_Control_SystCams_OBX() {
    my_assert(SystCams.Nb > 0);
    cat_Prompt(73);
    init_GenericMenu(&menu_gen, SystCams.Nb, 5);
    dfb_fn_enable(&menu_gen, 26, KEY_F2);
    dfb_fn_enable(&menu_gen, 27, KEY_F5);
    T_CamList list;
    // Fills the menu's lines, so init_GenericMenu has to come first.
    list.show_All();
    u16 key;
    do {
        key = Menu_manage(&List_Choice);
        if (ends_Page(key)) break;
        // Checked after ends_Page: the page can be left while the carriage moves, but no cam is
        // switched then.
        if (carriage_Stands()) list.switch_Cam(List_Choice, key == KEY_F2);
    } while (McState.Run);
    free_GenericMenu(&menu_gen);
    clear_Comment();
    return key;
}

// ---- Grid

// A key, or KEY_NONE when the states are to be read again.
static u16 wait_Key_or_Refresh() {
    // States are read again after about one second while the machine runs and after five while it
    // stands. KEY_NONE also comes back when the screen is to return to the root or McState.Run
    // ends.
    const std::time_t until = clock_Time() + (is_Machine_Running() ? 1 : 5);
    u16 key = KEY_NONE;
    while (key == KEY_NONE && !Screen.GoRoot && McState.Run && clock_Time() < until) key = get_Keycode();
    return key;
}

// Inputs are read and outputs switched outside mutex_Display: a board that does not answer opens a dialog.
u16 hmi_Control_SystCams_NV2() {
    clear_Menu();
    clear_AllFunctions();
    cat_Prompt(73);
    init_Disp_SystCams_Ctrl_NV2();
    i32 column = 0;
    u16 key;
    do {
        // Reading comes before drawing in each round, so a touch that changes the column shows up
        // with fresh states in the next one.
        Get_Image_Cam_Ctrl_NV2(column);
        disp_SystCams_NV2(column);
        key = wait_Key_or_Refresh();
        i32 picture = -1;
        if (key == KEY_TOUCH_PRESS && get_Touch_Index_Image(&picture))
            column = Set_Image_Cam_State_NV2(picture, column);
    } while (!ends_Page(key));
    free_Image_SystCams_NV2();
    clear_Comment();
    return key;
}

// ---- Function test

// Cells of the shown system at rest and in every function. 15 MB: it is there only while the screen shows it.
static IDirectFBSurface* ImageCams = nullptr;
// Keeps its value when the picture is freed; init_HMI_SysCams therefore tests ImageCams as well
// before it skips loading.
static i32 System_of_ImageCams = -1;

// Loads just the columns of one system: with a width of 610, system 0 starts at column 610 and the
// other one at 0. If the file is missing or cannot be loaded, ImageCams ends up null and
// disp_SysCams leaves the picture area empty.
static void init_HMI_SysCams(i32 system, i32 width) {
    constexpr char PICTURE[] = "/home/user/save/config/cams.png"; // the second system comes first
    if (ImageCams && system == System_of_ImageCams) return;
    System_of_ImageCams = system;
    if (!FileExists(PICTURE) || DFB_Load_Columns(PICTURE, system == 0 ? width : 0, width, &ImageCams) != 0)
        free_HMI_SysCams();
}
void free_HMI_SysCams() {
    if (ImageCams) ImageCams->Release(ImageCams);
    // The null pointer makes a second call do nothing and makes the next drawing load the picture
    // again.
    ImageCams = nullptr;
}

namespace {
// Texts and geometry, fixed for one visit. The index in Functions, Systems and Directions is the
// number that the command and drawing functions take. Width and Height are the size of one picture
// cell, X and Y its corner on the screen.
struct T_CamGui {
    std::vector<std::string> Functions, Systems, Directions = {"<-", "->"};
    i32 Width = 0, Height = 350, X = 0, Y = 0;

    i32 count() const { return static_cast<i32>(Functions.size()); }
};
} // namespace

// max counts characters; one more is passed for the terminating zero, so max + 1 must not exceed
// TEXT_SIZE.
static std::string name_of(i32 (*get)(i32, char*, size_t), i32 text, size_t max) {
    char name[TEXT_SIZE];
    get(text, name, max + 1);
    return name;
}

static T_CamGui make_Gui() {
    const bool ten_cams = has_Ten_Cams();
    my_assert_Text(ten_cams || Mc.DEZ_Type == 45, "Mc.DEZ_Type == 45");
    // The position in this table is the function number. It has to agree with the cases of
    // get_cmd_SystCams_func and with the rows of the picture. Without ten cams the first five are
    // used.
    static constexpr i32 TEXTS[] = {60, 54, 57, 58, 59, 61, 62, 63, 64};
    T_CamGui gui;
    gui.Width = ten_cams ? 610 : 579;
    for (i32 i = 0; i < (ten_cams ? 9 : 5); i++)
        gui.Functions.push_back(name_of(get_TextFunction, TEXTS[i], 30));
    for (i32 text : {14, 16}) {
        std::string name = name_of(get_TextComment, text, 20);
        // Lower case ASCII letters lie 32 above the capitals: 97 becomes 65. Another first byte,
        // such as the start of a UTF-8 sequence, stays as it is.
        if (!name.empty() && name[0] >= 'a' && name[0] <= 'z') name[0] = static_cast<char>(name[0] - 32);
        gui.Systems.push_back(name);
    }
    const T_ZonePos &first = Screen.Menu.Pos[0], &last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    // Centred on the menu area: between 0 and 800 a width of 610 starts at 95. The picture then
    // sits 35 below the vertical middle.
    gui.X = (first.X + first.X_End - gui.Width) / 2;
    gui.Y = (first.Y + last.Y_End - gui.Height) / 2 + 35;
    return gui;
}

// Code of a function for a system and direction, -1 when it has none there.
static i32 get_cmd_SystCams_func(i32 direction, i32 system, i32 function) {
    const bool to_right = direction != 0;
    switch (function) {
    case 2: return 1;
    // Functions 3 and 4 exist in two of the four combinations. Function 3 is 13 for system 1 in
    // direction 0 and 14 for system 0 in direction 1; the other two give -1.
    case 3: return system != 0 && !to_right ? 13 : system == 0 && to_right ? 14 : -1;
    case 4: return system != 0 && to_right ? 15 : system == 0 && !to_right ? 16 : -1;
    default: break;
    }
    // For this type the list ends with function 4, so the codes below are not reached.
    if (Mc.DEZ_Type == 45) return 0;
    switch (function) {
    case 5: return system == 0 && to_right ? 20 : -1;
    case 6: return system != 0 && !to_right ? 22 : -1;
    case 7: return 23;
    case 8: return 21;
    default: return 0;
    }
}

static i32 cmd_SystCams_func(i32 direction, i32 system, i32 function, bool on) {
    // -1 is also the code for rest. A function that does not exist for this system and direction
    // therefore sends the same as switching off.
    const i32 code = on ? get_cmd_SystCams_func(direction, system, function) : -1;
    const u8 mask = direction == 1 ? 0x80 : 0;
    return Mc.DEZ_Type == 45 ? cmd_SystCams_NewVelkor_2P_static(mask, system, code)
                             : cmd_SystCams_Velkor_static(mask, system, code);
}
static i32 rest_All() {
    i32 result = 0;
    for (i32 system = 0; system < System.Nb; system++) result = cmd_SystCams_func(0, system, -1, false);
    return result;
}

static void clear_ImageBackground() {
    const T_ZonePos &top = Screen.Menu.Pos[3], &last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    SGR_Fill(top.X, top.Y, last.X_End, last.Y_End, 0);
}

static void disp_SysCams(const T_CamGui& gui, i32 result, i32 system, i32 direction, i32 function) {
    DisplayFrame frame;
    disp_Title_Ctrl(73);
    clear_ImageBackground();
    const auto blit = [&](i32 row) {
        const DFBRectangle cell = {0, row * gui.Height, gui.Width, gui.Height};
        // The cell of a function is blended over the one at rest, so transparent parts let the
        // rest picture through. The flags are put back for later drawing.
        primary->SetBlittingFlags(primary, DSBLIT_BLEND_ALPHACHANNEL);
        primary->Blit(primary, ImageCams, &cell, gui.X, gui.Y);
        primary->SetBlittingFlags(primary, DSBLIT_NOFX);
    };
    init_HMI_SysCams(system, gui.Width);
    if (ImageCams) {
        blit(0);
        // A grey veil covers the picture if the last command failed or the function does not exist
        // for this system and direction.
        if (result != 0 || get_cmd_SystCams_func(direction, system, function) == -1) {
            primary->SetDrawingFlags(primary, DSDRAW_BLEND);
            primary->SetColor(primary, 160, 160, 160, 224);
            primary->FillRectangle(primary, gui.X, gui.Y, gui.Width, gui.Height);
            primary->SetDrawingFlags(primary, DSDRAW_NOFX);
        } else if (function != 0) {
            // Row 0 is rest, then come the functions of direction 0, then those of direction 1.
            // With nine names, function 3 is row 3 or, in direction 1, row 8 + 3 = 11.
            blit((gui.count() - 1) * direction + function);
        }
    }
}

// Changes menu_gen alone; the new text is drawn by refresh_AllFunctions.
static void set_Caption(u16 key, const std::string& text) {
    const i32 index = key - KEY_F1;
    menu_gen.FnKey.Enable[index] = 1;
    utf8_strncpy(menu_gen.FnKey.Text[index].data(), text.c_str(), 13);
}
static void refresh_AllFunctions() {
    clear_AllFunctions();
    for (i32 i = 0; i < menu_gen.FnKey.Nb; i++)
        if (menu_gen.FnKey.Enable[i])
            disp_Function_Str_N(static_cast<u16>(KEY_F1 + i), menu_gen.FnKey.Text[i].data(), 0,
                                menu_gen.FnKey.DispMode[i]);
}
static void show_Active(u16 key, bool active) { menu_gen.FnKey.DispMode[key - KEY_F1] = active; }

// A list above the key. The chosen name, or -1.
static i32 choose(u16 key, const std::vector<std::string>& names, i32 preselected) {
    // The pointers refer to the strings in names, which must stay unchanged while the list box is
    // open. The null added below ends the list.
    std::vector<const char*> items;
    for (const std::string& name : names) items.push_back(name.c_str());
    items.push_back(nullptr);
    const T_ZonePos& pos = Screen.Functions.Pos[key - KEY_F1];
    const u32 choice = dfb_show_listbox(items.data(), preselected, pos.X + pos.Width / 2, pos.Y - 2);
    // choice is unsigned, so one comparison rejects every value that is not an index.
    return choice < names.size() ? static_cast<i32>(choice) : -1;
}

static bool hmi_SysCams_Loop_exit(u16 start_key) {
    // The pause between two movements. The key read afterwards is used up here: a key that ends
    // pages ends the test run, and the page stays open.
    sleep_ms(500);
    u16 key = get_Keycode();
    if (key == KEY_TOUCH_PRESS) key = get_Touch_Function(key);
    return key == start_key || ends_Page(key);
}

// Every function of every system and direction in turn, each followed by the way back, until a key ends it.
static i32 hmi_SysCams_Loop(u16 start_key, i32 count) {
    while (get_Keycode() != KEY_NONE && !NC_Display_StopCode()) sleep_us(1);
    while (true) {
        for (i32 system = 0; system < System.Nb; system++)
            for (i32 direction = 0; direction < 2; direction++)
                for (i32 function = 1; function <= count; function++) {
                    const i32 on = cmd_SystCams_func(direction, system, function, true);
                    const i32 off = cmd_SystCams_func(direction, system, function, false);
                    // Rest is sent even if switching on failed, and a failure of either ends the
                    // run.
                    if (on || off) return on | off;
                    if (hmi_SysCams_Loop_exit(start_key)) return 0;
                }
    }
}

// Function 0 is the list of all outputs, the others show the system's picture.
u16 hmi_Control_SystCams_GUI() {
    my_assert(SystCams.Nb > 0);
    cat_Prompt(73);
    clear_Menu();
    clear_AllFunctions();
    const T_CamGui gui = make_Gui();
    // Before the captions and list lines, which are written into this menu.
    init_GenericMenu(&menu_gen, SystCams.Nb, 6);
    set_Caption(KEY_F1, gui.Functions[0]);
    set_Caption(KEY_F2, gui.Systems[0]);
    set_Caption(KEY_F3, gui.Directions[0]);
    dfb_fn_enable(&menu_gen, 42, KEY_F4);
    dfb_fn_enable(&menu_gen, 26, KEY_F5);
    dfb_fn_enable(&menu_gen, 27, KEY_F6);
    T_CamList list;
    list.show_All();

    // result is the status of the last command, on tells whether the function is applied. prompt,
    // reset and redraw are requests that a key leaves for the start of the next round.
    i32 function = 0, system = 0, direction = 0, result = 0;
    bool on = false, prompt = false, reset = false, redraw = true;
    u16 key;
    while (true) {
        for (u16 k : {KEY_F2, KEY_F3, KEY_F4}) Menu_Fn_enable(k, function != 0);
        if (prompt) {
            cat_Prompt(73);
            clear_Menu();
            prompt = false;
        }
        // A new function, system or direction first brings the cams to rest, so nothing of the old
        // choice stays applied. It comes before the drawing, which shows the result.
        if (reset) {
            result = rest_All();
            on = reset = false;
            redraw = true;
        }
        if (function == 0) {
            key = Menu_manage(&List_Choice);
        } else {
            if (redraw) {
                show_Active(KEY_F5, on);
                show_Active(KEY_F6, !on);
                refresh_AllFunctions();
                disp_SysCams(gui, result, system, direction, on ? function : 0);
                redraw = false;
            }
            key = get_Keycode();
            // A touch on a caption becomes its function key. A touch elsewhere stays
            // KEY_TOUCH_PRESS and is tested against the picture below.
            if (const u16 touched = get_Touch_Function(key);
                touched != KEY_NONE && touched != KEY_TOUCH_PRESS)
                key = touched;
        }
        if (ends_Page(key)) break;
        if (!carriage_Stands()) continue;

        i32 choice;
        switch (key) {
        case KEY_F1:
            choice = choose(key, gui.Functions, function);
            if (choice < 0) break;
            // True only for a change between the list and the pictures: 0 to 3 clears the menu, 3
            // to 5 does not.
            prompt = (choice == 0) != (function == 0);
            function = choice;
            set_Caption(KEY_F1, gui.Functions[static_cast<size_t>(function)]);
            reset = true;
            break;
        case KEY_F2:
            choice = choose(key, gui.Systems, system);
            if (choice < 0) break;
            system = choice;
            set_Caption(KEY_F2, gui.Systems[static_cast<size_t>(system)]);
            reset = true;
            break;
        case KEY_F3:
            choice = choose(key, gui.Directions, direction);
            if (choice < 0) break;
            direction = choice;
            set_Caption(KEY_F3, gui.Directions[static_cast<size_t>(direction)]);
            reset = true;
            break;
        case KEY_F4:
            rest_All();
            show_Active(KEY_F5, false);
            show_Active(KEY_F6, false);
            show_Active(KEY_F4, true);
            refresh_AllFunctions();
            // Result -1 draws the picture grey for as long as the test run lasts; the reset
            // afterwards brings the normal one back.
            disp_SysCams(gui, -1, system, direction, 0);
            hmi_SysCams_Loop(KEY_F4, gui.count());
            show_Active(KEY_F4, false);
            reset = true;
            break;
        case KEY_F5:
        case KEY_F6:
            redraw = true;
            on = key == KEY_F5;
            if (function == 0)
                list.switch_Cam(List_Choice, on);
            else
                result = cmd_SystCams_func(direction, system, function, on);
            break;
        case KEY_TOUCH_PRESS: {
            u16 x = 0, y = 0;
            // A touch on the picture, edges included, works as a switch between F5 and F6. In the
            // list it has no effect here.
            if (function == 0 || !get_TouchPos(&x, &y) || x < gui.X || x > gui.X + gui.Width || y < gui.Y ||
                y > gui.Y + gui.Height)
                break;
            redraw = true;
            on = !on;
            result = cmd_SystCams_func(direction, system, function, on);
            break;
        }
        default: break;
        }
    }
    free_HMI_SysCams();
    free_GenericMenu(&menu_gen);
    clear_Comment();
    return key;
}
