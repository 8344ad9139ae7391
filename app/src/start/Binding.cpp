/*
 * Looks up in the configuration which slave entry carries the screen and which the keyboard, then
 * points the function pointers for reading and closing at the fitting driver. find_Device does the
 * lookup for both, and the Device of the entry found selects the driver, so the Slave table must
 * be filled before init_Screen or init_Keyboard runs. The shutdown relies on Screen_Started and
 * the close pointers set here. init_HMI works apart from this: it resets Text, takes over the
 * language and opens the texts.
 */
#include "start/Binding.h"
#include "Files.h"
#include "Log.h"
#include "config/ConfigFile.h"
#include "config/Markup.h"
#include "gui/Keycode.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Bus.h"
#include "screens/InterfacesInternal.h"
#include "screens/InterfacesTtys.h"

constexpr i32 ERR_SECTION = -497, ERR_DAMAGED = -499, ERR_INTERFACE = -898;

struct T_Device_Texts { // log text of each step of the search that can fail; the status follows it
    const char *section, *markup, *index, *version;
    const char* no_slave; // null = nothing
};

// Logs the status behind the text and replaces a missing markup by the caller's code. Without an
// "HMI" section the result is -497; a status other than XML_RET_MARKUP_NOT_FOUND passes through
// unchanged.
static i32 fail(i32 status, i32 if_missing, const char* text) {
    LOG_ERROR("%s%i", text, status);
    return status == XML_RET_MARKUP_NOT_FOUND ? if_missing : status;
}

// Finds the slave entry that stands for the screen or the keyboard, and its kind of terminal.
static i32 find_Device(const char* markup, const T_Device_Texts& texts, i32* slave_index, char* version,
                       i32 size) {
    // The lock spans the whole search because the position in Config is shared: the attributes are
    // read from the markup found just before.
    const ConfigLock lock(mutex_Config);
    my_assert(Config.Length >= 0);
    Config.CurrentPos = 0;
    i32 status = find_Markup(&Config, "HMI", CONFIG_MARKUP_ROOT);
    if (status != 0) return fail(status, ERR_SECTION, texts.section);
    status = find_Markup(&Config, markup, "HMI");
    if (status != 0) return fail(status, ERR_SECTION, texts.markup);
    i32 index = 0;
    status = read_AttributeContent_Int(&Config, "SlaveIndex", &index);
    if (status != 0) return fail(status, ERR_DAMAGED, texts.index);
    // SlaveIndex is compared with the Index of the entries, not with their position. With Index
    // values 4, 9, 2 a SlaveIndex of 9 gives position 1, which is what the caller keeps.
    i32 i = 0;
    while (i < NbSlaves && Slave[i].Index != index) i++;
    if (i == NbSlaves) {
        if (texts.no_slave) LOG_ERROR("%s", texts.no_slave);
        return ERR_DAMAGED;
    }
    *slave_index = i;
    status = read_AttributeContent_String(&Config, "Version", version, size);
    return status != 0 ? fail(status, ERR_DAMAGED, texts.version) : 0;
}

i32 init_Screen() {
    static const T_Device_Texts texts = {
        "Error : find_Markup(&Config, CONFIG_MARKUP_HMI, CONFIG_MARKUP_ROOT) = ",
        "Error : find_Markup(&Config, CONFIG_MARKUP_SCREEN, CONFIG_MARKUP_HMI) = ",
        "Error : read_AttributeContent(ConfigFile, CONFIG_SCREEN_INDEX, ) = ",
        "Error : read_AttributeContent(ConfigFile, CONFIG_SCREEN_VERSION, ) = ",
        "Error : Screen info missing"};
    char version[80];
    i32 status = find_Device("Screen", texts, &Screen_SlaveIndex, version, sizeof version);
    if (status != 0) return status;
    const i32 kind = begins_with(version, "Kelvarn") ? 1 : begins_with(version, "Wyse") ? 2 : 0;
    switch (Slave[Screen_SlaveIndex].Device) {
    case STDOUT: status = init_Screen_ttyS(kind); break;
    case TTYS0:
    case TTYS1:
        close_Screen = close_Screen_ttyS;
        status = init_Screen_ttyS(kind);
        break;
    case LCD:
        close_Screen = close_Screen_DFB;
        status = init_Screen_DFB();
        break;
    default: LOG_ERROR("Erreur : interface inconnue"); status = ERR_INTERFACE;
    }
    // After a failed driver this stays 0, so exit_Screen skips close_Screen although it may
    // already be bound.
    Screen_Started = status == 0;
    return status;
}

void open_AnyScreen() {
    if (Screen_Started || init_Screen_DFB() != 0) return;
    close_Screen = close_Screen_DFB;
    Screen_Started = 1;
}

i32 init_Keyboard() {
    static const T_Device_Texts texts = {
        "Erreur : Status = ", "Erreur : Status = ", "Erreur : Status = ", "Erreur : Status = ", nullptr};
    char version[80];
    const i32 status = find_Device("Keyboard", texts, &Keyboard_SlaveIndex, version, sizeof version);
    if (status != 0) return status;
    const i32 kind = begins_with(version, "Kelvarn") ? 1 : begins_with(version, "Unix") ? 2 : 0;
    switch (Slave[Keyboard_SlaveIndex].Device) {
    case TTYS0:
    case TTYS1:
        // Bound before the driver starts, because exit_Keyboard calls close_Keyboard without
        // asking whether the start succeeded. It also compares the pointer with
        // close_Keyboard_ttyS to decide whether a reading thread may have to be joined.
        get_Keycode = get_Keycode_Buffer;
        close_Keyboard = close_Keyboard_ttyS;
        return init_Keyboard_ttyS(kind);
    case KEYPAD:
        get_Keycode = get_Keycode_Internal;
        close_Keyboard = close_Keyboard_DFB;
        return init_Keyboard_DFB();
    default: return ERR_INTERFACE;
    }
}

// Version and language of the operator interface; both may be missing.
static i32 read_HMI_Settings() {
    const ConfigLock lock(mutex_Config);
    my_assert(Config.Length >= 0);
    Config.CurrentPos = 0;
    i32 status = find_Markup(&Config, "HMI", CONFIG_MARKUP_ROOT);
    if (status != 0) return fail(status, ERR_SECTION, "Erreur : Status = ");
    i32 version = 0; // checked to be a number, otherwise unused
    status = read_AttributeContent_Int(&Config, "Version", &version);
    if (status != 0 && status != XML_RET_ATTR_NOT_FOUND) return fail(status, status, "Erreur : Status = ");
    char language[8];
    status = read_AttributeContent_String(&Config, "Language", language);
    if (status != 0 && status != XML_RET_ATTR_NOT_FOUND) return fail(status, status, "Erreur : Status = ");
    if (status == 0) utf8_copy(Text.Language, language, sizeof Text.Language);
    return 0;
}

i32 init_HMI() {
    // Must come before read_HMI_Settings, which writes Text.Language; without that attribute the
    // language keeps its value from this reset.
    Text = T_Text();
    i32 status = read_HMI_Settings();
    if (status != 0) return status;
    status = init_HMI_v0();
    my_assert(status == 0);
    return open_TextFile(1);
}
