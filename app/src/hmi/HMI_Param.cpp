/*
 * Turns a value of a knitting program into text for the operator. get_p_ParamValue decides whether
 * the u16 is a reference, and the builders then print the parameter's value or short name, or the
 * plain number. Numbers are shown as i16, so 65535 reads -1.
 */
#include "hmi/HMI_Param.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "records/Adapt.h"
#include <algorithm>
#include <cstring>

constexpr u16 FIRST_STITCH = 30001, NB_STITCHES = 7, LAST_PARAM = 35536;

T_ModDefParam* get_p_ParamValue(u16 value) {
    if (value >= FIRST_STITCH && value < FIRST_STITCH + NB_STITCHES)
        return &Adapt.Std_Params.Stitch[value - FIRST_STITCH];
    // References count downwards: 35536 is Param[0], 35535 is Param[1]. Values above 35536 are the
    // negative numbers from -29999 up and must be refused here, or the index would be negative.
    if (value < FIRST_STITCH || value > LAST_PARAM || LAST_PARAM - value >= ModDefParams.Nb) return nullptr;
    return &ModDefParams.Param[LAST_PARAM - value];
}

// A short name of eight characters has no terminating 0.
static std::string code_Of(const T_ModDefParam& param) {
    return {param.Code, strnlen(param.Code, sizeof param.Code)};
}

i32 build_ParamString(u16 value, char* buffer) {
    const T_ModDefParam* param = get_p_ParamValue(value);
    if (!param) return utf8_print(buffer, 20, "%hd", static_cast<i16>(value));
    return utf8_print(buffer, 20, "%hd (%s)", static_cast<i16>(param->Value), code_Of(*param).c_str());
}

static i32 build_Name(u16 value, char* buffer, const char* behind) {
    const T_ModDefParam* param = get_p_ParamValue(value);
    return param ? utf8_print(buffer, 15, "%s%s", code_Of(*param).c_str(), behind)
                 : utf8_copy(buffer, "    ", 15);
}
i32 build_ParamString_Name(u16 value, char* buffer) { return build_Name(value, buffer, " "); }
i32 build_ParamString_Name_Bis(u16 value, char* buffer) { return build_Name(value, buffer, ""); }

i32 build_ParamCycle(char* buffer, u16 value, i16 current, i32 comment, i32 width) {
    const i32 length = get_TextComment(comment, buffer, TEXT_SIZE);
    const T_ModDefParam* param = get_p_ParamValue(value);
    if (!param)
        return utf8_append(buffer, TEXT_SIZE, " : %4hd/%hd", current, static_cast<i16>(value)) - length;
    utf8_append(buffer, TEXT_SIZE, " : %4hd/%hd (%s : ", current, static_cast<i16>(param->Value),
                code_Of(*param).c_str());

    // The tail loses its last character until it fits, and ends in "..)" then.
    std::string tail = std::string(param->Descr ? param->Descr : "?") + ")";
    const i32 room = width - SGR_StrWidth(buffer);
    while (tail.size() >= 4 && SGR_StrWidth(tail.c_str()) > room) {
        // Four bytes give way to three, so the tail shrinks in each round: "Sleeve)" becomes
        // "Sle..)", then "Sl..)". Stepping back over UTF-8 continuation bytes drops a character
        // whole. At "..)" the outer loop stops, even if there is still no room.
        size_t cut = tail.size() - 4;
        while (cut > 0 && (tail[cut] & 0xC0) == 0x80) cut--;
        tail = tail.substr(0, cut) + "..)";
    }
    return utf8_append(buffer, TEXT_SIZE, "%s", tail.c_str());
}
