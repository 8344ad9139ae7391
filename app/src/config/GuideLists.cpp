/*
 * Converts yarn guide lists between text and numbers, and filters a list down to the entries that
 * can be used, in their order.
 */
#include "config/GuideLists.h"
#include "records/YarnGuides.h"
#include <cstdlib>
#include <cstring>

std::vector<i32> guides_of_Text(const char* text) {
    std::vector<i32> guides;
    while (text) {
        const i32 guide = std::atoi(text);
        if (guide == 0) break;
        guides.push_back(guide);
        // A trailing space leaves an empty rest, for which atoi gives 0, so the loop ends.
        text = std::strchr(text, ' ');
        if (text) ++text;
    }
    return guides;
}

std::string text_of_Guides(const std::vector<i32>& guides) {
    std::string text;
    for (i32 guide : guides) text += (text.empty() ? "" : " ") + std::to_string(guide);
    return text;
}

static bool share_Track(i32 a, i32 b) {
    return YG[a].SameTrack == b || std::atoi(YG[a].Name) == std::atoi(YG[b].Name);
}

std::vector<i32> fit_Guides(const std::vector<i32>& guides, i32 limit, bool one_per_Track) {
    std::vector<i32> list;
    for (i32 guide : guides) {
        if (static_cast<i32>(list.size()) >= limit) break;
        // The range test comes first because share_Track indexes YG with the guide; with
        // one_per_Track, 1L is dropped once 1R is in the list.
        const bool fits =
            guide >= 1 && guide <= YG_All.Nb && std::none_of(list.begin(), list.end(), [=](i32 g) {
                return g == guide || (one_per_Track && share_Track(g, guide));
            });
        if (fits) list.push_back(guide);
    }
    return list;
}
