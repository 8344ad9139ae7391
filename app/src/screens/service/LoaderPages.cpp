// Pages for the faults that the loader reports. Shown during the start, before the bus is open.
#include "Log.h"
#include "config/LoaderFiles.h"
#include "config/Markup.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Bus.h"
#include "records/McState.h"
#include "screens/service/Electronics.h"
#include "screens/service/Service.h"
#include <vector>

i32 disp_ReplaceMaster() {
    open_StartPage();
    disp_Alarm(ALARM_MASTER);
    get_Msg_Confirmation(TXT_REPLACE_MASTER, TXT_PRESS_OK, ASK_OK);
    return HALT_REQUEST;
}

// The name of the board, "Yarn guides 1 and 2  01".
static std::string name_Board(u8 device, u8 AdFn, u8 AdFnBN) {
    for (SlaveDefs def; def.next();) {
        char interface[200];
        u8 fn = 0, board = 0;
        u16 name = 0;
        i32 status = read_AttributeContent_String(&Config, "Device", interface);
        my_assert(status == 0);
        status = read_AttributeContent_Byte(&Config, "AdFn", &fn);
        my_assert(status == 0);
        read_AttributeContent_Byte(&Config, "AdFnBN", &board);
        if (fn != AdFn || board != AdFnBN || get_DeviceIndex(interface) != device) continue;
        status = read_AttributeContent_Word(&Config, "CommentNum", &name);
        my_assert(status == 0);
        char text[TEXT_SIZE], number[8];
        get_TextComment(name, text);
        string_Trunc(text, Screen_Menu_Width() - 40);
        utf8_print(number, sizeof number, "  %02d", AdFnBN);
        return std::string(text) + number;
    }
    my_assert_Text(false, "the board is in config.txt");
    return "";
}

// 0, or -495.
static i32 read_Boards(u16 count, std::vector<std::string>* names) {
    char line[LINE_SIZE];
    for (u16 i = 0; i < count; i++) {
        if (!read_Line(line)) {
            log_Status(ERR_READ, "Erreur de lecture.");
            return 0;
        }
        const i32 device = get_DeviceIndex(line);
        u16 AdFn, AdFnBN;
        if (device <= NO_INTERFACE) continue;
        if (std::sscanf(line, "%*s %hu %hu", &AdFn, &AdFnBN) != 2) return ERR_READ;
        names->push_back(name_Board(static_cast<u8>(device), static_cast<u8>(AdFn), static_cast<u8>(AdFnBN)));
    }
    return 0;
}

// Lists the boards page by page; OK shows the next page.
static void list_Boards(i32 title, const std::vector<std::string>& names) {
    const size_t lines = static_cast<size_t>(std::max(Screen.Menu.Lines - 3, 1));
    for (size_t first = 0; first < std::max<size_t>(names.size(), 1) && McState.Run; first += lines) {
        do {
            clear_Menu();
            show_Buttons(7);
            put_At(1, 0, comment_Text(title));
            for (size_t i = first; i < std::min(first + lines, names.size()); i++)
                put_At(static_cast<i32>(3 + i - first), 0, names[i]);
        } while (!get_UserConfirmationChoice(TXT_PRESS_OK) && McState.Run);
    }
}

i32 disp_LoaderSlavesErrors(i32 context) {
    assert_MoreLines();
    u16 count;
    if (!read_Number(&count)) {
        log_Status(ERR_READ, "Erreur de lecture.");
        return McState.ExitStatus;
    }
    if (count == 0) return 0;
    my_assert(count < 65535);
    if (context == 1) {
        manage_SlavesElectronics(2, 0, 0);
    } else {
        std::vector<std::string> names;
        const i32 status = read_Boards(count, &names);
        if (status != 0) return status;
        open_StartPage();
        disp_Alarm(ALARM_SLAVE_BOARD);
        list_Boards(context == 0 ? TXT_SAME_ADDRESS : TXT_REPLACE_BOARDS, names);
    }
    McState.ExitStatus = HALT_REQUEST;
    return HALT_REQUEST;
}
