#pragma once
// Texts in the operator's language as strings, for screens that compose their lines.
#include "hmi/HMI_Texts.h"
#include <string>

inline std::string comment_Text(i32 n) {
    char text[TEXT_SIZE];
    get_TextComment(n, text);
    return text;
}
inline std::string menu_Text(i32 n) {
    char text[TEXT_SIZE] = "";
    get_TextMenu(n, text);
    return text;
}
