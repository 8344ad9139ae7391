// The languages page, and loading of a new texts file.
#include "Files.h"
#include "Log.h"
#include "config/Settings.h"
#include "gui/utf8.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "screens/HMI_Icons.h"
#include "screens/production/LoadFile.h"
#include <algorithm>
#include <cstring>
#include <iterator>
#include <unistd.h>

constexpr i32 NB_LANGUAGES = std::size(LANGUAGES);
constexpr i32 ENGLISH = 1;

static void show_NewTexts() {
    clear_Menu();
    Set_Main_Icons_Text();
    Update_Sub_Icon_Menu(6);
    disp_Header(); // "Batch" stands before the name of a batch
}

static void change_Language(const char* code) {
    // In this order a power cut leaves an index that fits the stored language, or none.
    unlink("/home/user/kelvarn/config/.struct-texts");
    {
        ConfigCursor cursor;
        my_assert(find_Path({"HMI"}) == 0);
        write_Attribute("Language", code);
    }
    utf8_copy(Text.Language, code, sizeof Text.Language);
    disp_ProcessRunning();
    update_ConfigFile();
    init_TextTable_All();
    end_init();
    show_NewTexts();
}

u16 hmi_Languages() {
    static i32 Choice;
    cat_Prompt(MENU_LANGUAGES);
    init_GenericMenu(&menu_gen, NB_LANGUAGES, 2);
    dfb_fn_enable(&menu_gen, FN_LOAD, KEY_F2);
    Choice = ENGLISH;
    for (i32 i = 0; i < NB_LANGUAGES; i++) {
        Menu_set_Text(i + 1, LANGUAGES[i].Name);
        Menu_set_Image(i + 1, LANGUAGES[i].Flag);
        if (std::strcmp(LANGUAGES[i].Code, Text.Language) == 0) Choice = i;
    }
    Menu_Graphic(1);
    Menu_Graph_Size(3, 100, 60, 40, 12);
    Menu_Graph_Mode(1);
    Menu_set_Title(1, MENU_LANGUAGES);
    u16 key = Menu_manage(&Choice);
    free_GenericMenu(&menu_gen);

    if (key > NAV_ENTRY && key <= NAV_ENTRY + NB_LANGUAGES) {
        const char* code = LANGUAGES[Choice >= 0 && Choice < NB_LANGUAGES ? Choice : ENGLISH].Code;
        if (std::strcmp(code, Text.Language) != 0) change_Language(code);
        key = KEY_NONE;
    } else if (key == KEY_F2) {
        // For the busy indicator, while no texts are loaded.
        get_TextComment(TXT_PLEASE_WAIT, DispProcess.Text1);
        get_TextComment(TXT_WORKING, DispProcess.Text2);
        hmi_Load_Texts();
        key = KEY_NONE;
    }
    return key;
}

// Where the texts that this application knows end.
static const struct {
    const T_TextSection* Section;
    size_t End;
} KNOWN[] = {
    {&Text.Menu, MENU_END}, {&Text.Function, FN_END}, {&Text.Comment, TXT_END}, {&Text.Alarm, ALARM_END}};

// Whether the texts loaded are those of an older application: this one would show empty questions and alarms.
static bool is_Of_OlderApplication() {
    return std::any_of(std::begin(KNOWN), std::end(KNOWN), [](const auto& known) {
        return known.Section->size() < known.End || (*known.Section)[known.End - 1].Offset < 1;
    });
}

static void forget_WorkingCopy() {
    close_TextFile();
    unlink("/home/user/kelvarn/config/texts.csv");
    unlink("/home/user/kelvarn/config/.struct-texts");
}

u16 hmi_Load_Texts() {
    const bool saved = FileExists(TEXT_KEPT) && copy_File(TEXT_KEPT, TEXT_BEFORE) == 0;
    char name[FILE_NAME_SIZE] = "";
    u16 key = KEY_NONE;
    if (load_File(name, LOAD_TEXTS, 1, &key) == 1) {
        forget_WorkingCopy();
        const std::string loaded = std::string("/home/user/save/config/") + name;
        if (loaded != TEXT_KEPT) rename(loaded.c_str(), TEXT_KEPT); // a USB key may have the name in capitals
        i32 refused = open_TextFile(0) == 0 && (!saved || FileExists(TEXT_BEFORE)) ? 0 : TXT_FILE_DAMAGED;
        if (!refused && saved && is_Of_OlderApplication()) {
            refused = TXT_CHANGE_NOT_POSSIBLE;
            forget_WorkingCopy();
            rename(TEXT_BEFORE, TEXT_KEPT);
            open_TextFile(0);
        }
        show_NewTexts();
        if (refused) get_Confirmation(refused, ASK_OK);
    }
    unlink(TEXT_BEFORE);
    return is_IconKey(key) ? key : KEY_NONE;
}
