// Control pages of the cam systems that have many cams: a list of all outputs to switch one by one, and the
// function test, which moves the cams of one system as a knitting function needs them and shows its picture.
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "comm/Component_General.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/Pictures.h"
#include "devices/knitting/SystCams.h"
#include "gui/DFB_Theme.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Screen.h"
#include <cstdio>
#include <directfb.h>
#include <vector>

// ---- All outputs, one a line

static i32 hmi_SystCamsOBX_Str(u16 component, char* line, u8 modified) {
    return std::snprintf(line, TEXT_SIZE, "%s               %s", COMPONENTS_TABLE_Names[component],
                         modified ? "MODIFIE" : "       ");
}

namespace {
// The lines of the list page, with a mark on every cam that was switched.
struct T_CamList {
    std::vector<u8> Modified = std::vector<u8>(SystCams.Nb, 0);

    void show(i32 cam) const {
        char line[TEXT_SIZE];
        hmi_SystCamsOBX_Str(SystCams.ID_St_Cmd[cam], line, Modified[cam]);
        Menu_set_Line(cam + 1, line);
    }
    void show_All() const {
        for (i32 cam = 0; cam < SystCams.Nb; cam++) show(cam);
    }
    void switch_Cam(i32 cam, u8 on) {
        if (cam < 0 || cam >= SystCams.Nb) return;
        u8& modified = Modified[cam];
        if (!modified) {
            modified = 1;
            show(cam);
        }
        confirm_Refusal(set_Out_General(SystCams.ID_St_Cmd[cam], on), SystCams.ID_St_Cmd[cam]);
    }
};
} // namespace

static i32 List_Choice;

u16 hmi_Control_SystCams_OBX() {
    my_assert(SystCams.Nb > 0);
    T_CamList list;
    const auto operate = [&](u8 on) {
        return [&list, on](i32 cam) {
            if (may_Drive()) list.switch_Cam(cam, on);
        };
    };
    return run_ListPage(
        MENU_STITCH_CAMS, &List_Choice, SystCams.Nb, [&] { list.show_All(); },
        {{KEY_F2, FN_ON, operate(1)}, {KEY_F5, FN_OFF, operate(0)}, {KEY_ENTER, 0, operate(0)}});
}

// ---- Function test

namespace {
// Code of a function by direction (to the left, to the right) and system, -1 where the system has none.
constexpr struct {
    i32 Name; // function text
    i8 Codes[2][2];
} FUNCTIONS[] = {
    {FN_LIST, {{0, 0}, {0, 0}}}, // the list of outputs
    {FN_NO_TRANSFER, {{0, 0}, {0, 0}}},    {FN_TRANSFER, {{1, 1}, {1, 1}}},
    {FN_CODE_13_14, {{-1, 13}, {14, -1}}}, {FN_CODE_15_16, {{16, -1}, {-1, 15}}},
    {FN_CODE_20, {{-1, -1}, {20, -1}}}, // from here on ten-cam systems only
    {FN_CODE_22, {{-1, 22}, {-1, -1}}},    {FN_CODE_23, {{23, 23}, {23, 23}}},
    {FN_CODE_21, {{21, 21}, {21, 21}}},
};

// What the operator chooses with F1, F2 and F3.
enum T_CamChoice { FUNCTION, SYSTEM, DIRECTION };

struct T_CamTest {
    std::vector<std::string> Names[3];
    i32 Chosen[3] = {};
    bool On = false;
    i32 Result = 0; // of the last movement
    bool Redraw = true;
    i32 Width = 0, Height = 350, X = 0, Y = 0; // picture

    bool lists_Outputs() const { return Chosen[FUNCTION] == 0; }
};
} // namespace

static i32 nb_Functions() { return is_Model(MODEL_PELV_2P) ? 5 : 9; }

static i32 get_cmd_SystCams_func(i32 direction, i32 system, i32 function) {
    return function < nb_Functions() ? FUNCTIONS[function].Codes[direction][system] : 0;
}

// `on` false brings all cams of the system to rest.
static i32 cmd_SystCams_func(i32 direction, i32 system, i32 function, bool on) {
    const i32 code = on ? get_cmd_SystCams_func(direction, system, function) : -1;
    const u8 mask = direction == 1 ? 0x80 : 0;
    return is_Model(MODEL_PELV_2P) ? cmd_SystCams_NewVelkor_2P_static(mask, system, code)
                                   : cmd_SystCams_Velkor_static(mask, system, code);
}

static std::string name_of(i32 (*get)(i32, char*, size_t), i32 text, size_t max) {
    char name[TEXT_SIZE];
    get(text, name, max + 1);
    return name;
}

static T_CamTest make_Test() {
    const bool ten_cams = has_Ten_Cams();
    my_assert_Text(ten_cams || is_Model(MODEL_PELV_2P), "Mc.DEZ_Type == 45");
    T_CamTest test;
    for (i32 i = 0; i < nb_Functions(); i++)
        test.Names[FUNCTION].push_back(name_of(get_TextFunction, FUNCTIONS[i].Name, 30));
    for (i32 text : {TXT_TO_RIGHT, TXT_TO_LEFT}) {
        std::string name = name_of(get_TextComment, text, 20);
        if (!name.empty() && name[0] >= 'a' && name[0] <= 'z') name[0] = static_cast<char>(name[0] - 32);
        test.Names[SYSTEM].push_back(name);
    }
    test.Names[DIRECTION] = {"<-", "->"};
    const T_ZonePos &first = Screen.Menu.Pos[0], &last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    test.Width = ten_cams ? 610 : 579;
    test.X = (first.X + first.X_End - test.Width) / 2;
    test.Y = (first.Y + last.Y_End - test.Height) / 2 + 35;
    return test;
}

// ---- Picture of the function test

// Pictures of the shown system at rest and in every function. 15 MB, so it is loaded only while the page is open.
static IDirectFBSurface* ImageCams = nullptr;
static i32 System_of_ImageCams = -1;

static void free_HMI_SysCams() {
    if (ImageCams) ImageCams->Release(ImageCams);
    ImageCams = nullptr;
}
static void init_HMI_SysCams(i32 system, i32 width) {
    constexpr char PICTURE[] = "/home/user/save/config/cams.png"; // the second system comes first
    if (ImageCams && system == System_of_ImageCams) return;
    System_of_ImageCams = system;
    if (!FileExists(PICTURE) || DFB_Load_Columns(PICTURE, system == 0 ? width : 0, width, &ImageCams) != 0)
        free_HMI_SysCams();
}

static void clear_ImageBackground() {
    const T_ZonePos &top = Screen.Menu.Pos[3], &last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    SGR_Fill(top.X, top.Y, last.X_End, last.Y_End, 0);
}

// Grey after a failure, and when the system does not have the function.
static void disp_SysCams(const T_CamTest& test) {
    const i32 function = test.On ? test.Chosen[FUNCTION] : 0, system = test.Chosen[SYSTEM],
              direction = test.Chosen[DIRECTION];
    DisplayFrame frame;
    disp_Title_Ctrl(MENU_STITCH_CAMS);
    clear_ImageBackground();
    init_HMI_SysCams(system, test.Width);
    if (!ImageCams) return;
    const auto blit = [&](i32 row) {
        const DFBRectangle cell = {0, row * test.Height, test.Width, test.Height};
        primary->SetBlittingFlags(primary, DSBLIT_BLEND_ALPHACHANNEL);
        primary->Blit(primary, ImageCams, &cell, test.X, test.Y);
        primary->SetBlittingFlags(primary, DSBLIT_NOFX);
    };
    blit(0);
    if (test.Result != 0 || get_cmd_SystCams_func(direction, system, function) == -1) {
        primary->SetDrawingFlags(primary, DSDRAW_BLEND);
        primary->SetColor(primary, 160, 160, 160, 224);
        primary->FillRectangle(primary, test.X, test.Y, test.Width, test.Height);
        primary->SetDrawingFlags(primary, DSDRAW_NOFX);
    } else if (function != 0) {
        blit((nb_Functions() - 1) * direction + function);
    }
}

// ---- Keys of the function test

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

static void move(T_CamTest& test, bool on) {
    test.On = on;
    test.Result = cmd_SystCams_func(test.Chosen[DIRECTION], test.Chosen[SYSTEM], test.Chosen[FUNCTION], on);
    test.Redraw = true;
}
static void rest_All(T_CamTest& test) {
    for (i32 system = 0; system < System.Nb; system++) test.Result = cmd_SystCams_func(0, system, 0, false);
    test.On = false;
    test.Redraw = true;
    show_Active(KEY_F5, false); // read_Key does so only for a function, not for the list of outputs
    show_Active(KEY_F6, true);
}

// F1 to F3 open a list above the key.
static void choose(T_CamTest& test, u16 key) {
    const i32 what = key - KEY_F1;
    const std::vector<std::string>& names = test.Names[what];
    std::vector<const char*> items;
    for (const std::string& name : names) items.push_back(name.c_str());
    items.push_back(nullptr);
    const T_ZonePos& pos = Screen.Functions.Pos[what];
    const u32 choice = dfb_show_listbox(items.data(), test.Chosen[what], pos.X + pos.Width / 2, pos.Y - 2);
    if (choice >= names.size()) return; // the key that closed the list
    const bool listed = test.lists_Outputs();
    test.Chosen[what] = static_cast<i32>(choice);
    set_Caption(key, names[choice]);
    if (test.lists_Outputs() != listed) {
        cat_Prompt(MENU_STITCH_CAMS);
        clear_Menu();
    }
    rest_All(test);
}

static bool hmi_SysCams_Loop_exit(u16 start_key) {
    sleep_ms(500);
    u16 key = get_Keycode();
    if (key == KEY_TOUCH_PRESS) key = get_Touch_Function(key);
    return key == start_key || ends_Page(key);
}

// Moves the cams through all functions of all systems and directions, back to rest after each, until a movement fails
// or a key ends the loop.
static void hmi_SysCams_Loop(u16 start_key) {
    drain_Keys();
    while (true)
        for (i32 system = 0; system < System.Nb; system++)
            for (i32 direction = 0; direction < 2; direction++)
                for (i32 function = 1; function <= nb_Functions(); function++) {
                    const i32 on = cmd_SystCams_func(direction, system, function, true);
                    const i32 off = cmd_SystCams_func(direction, system, function, false);
                    if (on || off || hmi_SysCams_Loop_exit(start_key)) return;
                }
}

static void test_All(T_CamTest& test, u16 key) {
    rest_All(test);
    show_Active(KEY_F6, false);
    show_Active(key, true);
    refresh_AllFunctions();
    test.Result = -1;
    disp_SysCams(test);
    hmi_SysCams_Loop(key);
    show_Active(key, false);
    rest_All(test);
}

static u16 read_Key(T_CamTest& test) {
    if (test.Redraw) {
        show_Active(KEY_F5, test.On);
        show_Active(KEY_F6, !test.On);
        refresh_AllFunctions();
        disp_SysCams(test);
        test.Redraw = false;
    }
    const u16 key = get_Keycode(), touched = get_Touch_Function(key);
    return touched == KEY_NONE ? key : touched;
}

static bool touches_Picture(const T_CamTest& test) {
    u16 x = 0, y = 0;
    return get_TouchPos(&x, &y) && x >= test.X && x <= test.X + test.Width && y >= test.Y &&
           y <= test.Y + test.Height;
}

u16 hmi_Control_SystCams_GUI() {
    my_assert(SystCams.Nb > 0);
    cat_Prompt(MENU_STITCH_CAMS);
    clear_Menu();
    clear_AllFunctions();
    T_CamTest test = make_Test();
    init_GenericMenu(&menu_gen, SystCams.Nb, 6);
    for (u16 key : {KEY_F1, KEY_F2, KEY_F3}) set_Caption(key, test.Names[key - KEY_F1][0]);
    dfb_fn_enable(&menu_gen, FN_CYCLE, KEY_F4);
    dfb_fn_enable(&menu_gen, FN_ON, KEY_F5);
    dfb_fn_enable(&menu_gen, FN_OFF, KEY_F6);
    T_CamList list;
    list.show_All();

    u16 key;
    while (true) {
        for (u16 k : {KEY_F2, KEY_F3, KEY_F4}) Menu_Fn_enable(k, !test.lists_Outputs());
        key = test.lists_Outputs() ? Menu_manage(&List_Choice) : read_Key(test);
        if (ends_Page(key)) break;
        if (!carriage_Stands()) continue;
        if (key >= KEY_F1 && key <= KEY_F3)
            choose(test, key);
        else if (key == KEY_F4)
            test_All(test, key);
        else if (key == KEY_F5 || key == KEY_F6)
            test.lists_Outputs() ? list.switch_Cam(List_Choice, key == KEY_F5) : move(test, key == KEY_F5);
        else if (key == KEY_TOUCH_PRESS && !test.lists_Outputs() && touches_Picture(test))
            move(test, !test.On);
    }
    free_HMI_SysCams();
    free_GenericMenu(&menu_gen);
    clear_Comment();
    return key;
}
