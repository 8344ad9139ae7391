#pragma once
// The texts that the operator reads: numbered entries in five sections of "texts.csv", which has all languages. The
// file stays open. An index of the selected language gives the place of each text, English where the language has
// none; it is cached in ".struct-texts". Any thread may read texts.
//
//     4699 1 1
//     [Comment]
//     21 en Press OK to confirm
//     21 de Mit OK bestätigen
#include "Types.h"
#include "hmi/MenuPictures.h"
#include "hmi/TextNames.h"
#include "records/Screen.h"
#include <cstdio>
#include <string>
#include <vector>

struct T_Language {
    char Code[3]; // in "texts.csv"
    T_MenuText Name;
    T_MenuPicture Flag;
};
inline constexpr T_Language LANGUAGES[] = { // in the order of the page where the operator chooses one
    {"fr", MENU_FRENCH, ICON_FRENCH},   {"en", MENU_ENGLISH, ICON_ENGLISH},
    {"it", MENU_ITALIAN, ICON_ITALIAN}, {"pt", MENU_PORTUGUESE, ICON_PORTUGUESE},
    {"es", MENU_SPANISH, ICON_SPANISH}, {"de", MENU_GERMAN, ICON_GERMAN},
    {"tr", MENU_TURKISH, ICON_TURKISH}, {"pl", MENU_POLISH, ICON_POLISH},
    {"ru", MENU_RUSSIAN, ICON_RUSSIAN}, {"cn", MENU_CHINESE, ICON_CHINESE},
    {"cs", MENU_CZECH, ICON_CZECH}};

struct T_TextEntry { // as in the cache file
    i32 Offset = 0;  // of the text in "texts.csv", 0 = no text
    u32 NbChar = 0, NbByte = 0;
};
using T_TextSection = std::vector<T_TextEntry>; // by number
struct T_Text {
    i32 Header2 = 0;
    u32 Header1 = 0;
    FILE* File = nullptr; // null = closed
    char Language[3] = "en";
    T_TextSection Menu, Function, Comment, Alarm, Buttons;
};
inline T_Text Text;

constexpr char TEXT_KEPT[] = "/home/user/save/config/texts.csv.gz"; // "texts.csv" is unpacked from it
// The former file, from the loading of new texts until they have been read; it comes back when they are damaged.
constexpr char TEXT_BEFORE[] = "/home/user/save/config/texts.csv.gz.before";

// 0; -894 given up by the operator, -888 not unpacked, -500 not readable, -499 not a texts file. quiet 0
// shows the busy indicator meanwhile.
i32 open_TextFile(u8 quiet);
void close_TextFile();
i32 init_TextTable_All(); // for `Text.Language`; writes the cache

// A text of the current language into a buffer of `size` bytes, cut between two characters; its length in
// bytes. Numbers without text: comments, alarms and buttons give an empty text, the others text 0. Menu texts are also
// cut to the width of the menu zone.
i32 get_TextComment(i32 n, char* buffer, size_t size);
i32 get_TextFunction(i32 n, char* buffer, size_t size);
i32 get_TextAlarm(i32 n, char* buffer, size_t size);
i32 get_TextButton(i32 n, char* buffer, size_t size);
i32 get_TextMenu(i32 n, char* buffer, size_t size);

// For arrays: get_TextComment(TXT_PRESS_OK, line).
template <size_t N> i32 get_TextComment(i32 n, char (&buffer)[N]) { return get_TextComment(n, buffer, N); }
template <size_t N> i32 get_TextFunction(i32 n, char (&buffer)[N]) { return get_TextFunction(n, buffer, N); }
template <size_t N> i32 get_TextAlarm(i32 n, char (&buffer)[N]) { return get_TextAlarm(n, buffer, N); }
template <size_t N> i32 get_TextButton(i32 n, char (&buffer)[N]) { return get_TextButton(n, buffer, N); }
template <size_t N> i32 get_TextMenu(i32 n, char (&buffer)[N]) { return get_TextMenu(n, buffer, N); }

// As strings, for lines that are composed.
inline std::string comment_Text(i32 n) {
    char text[TEXT_SIZE];
    get_TextComment(n, text);
    return text;
}
// Replaces the %s or %d in the titles of dialogs. T_TitleParam sets it while dialogs are open.
inline std::string Title_Param;
struct T_TitleParam {
    explicit T_TitleParam(const std::string& param) { Title_Param = param; }
    ~T_TitleParam() { Title_Param.clear(); }
};
std::string title_Text(i32 n); // comment text with Title_Param
inline std::string menu_Text(i32 n) {
    char text[TEXT_SIZE];
    get_TextMenu(n, text);
    return text;
}
inline std::string function_Text(i32 n) {
    char text[TEXT_SIZE];
    get_TextFunction(n, text);
    return text;
}
// Choices mix comment and menu texts.
inline std::string choice_Text(i32 id) {
    return id > FROM_MENU ? menu_Text(id - FROM_MENU) : comment_Text(id);
}

u16 hmi_Languages();  // page "6-5"
u16 hmi_Load_Texts(); // a new texts file from a key
