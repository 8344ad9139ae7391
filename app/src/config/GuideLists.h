#pragma once
// Lists of yarn guides, written "2 3 5" in "config.txt" and on the settings pages. Their editor: choose_Guides in
// hmi/Questions.h.
//
//     char text[250];
//     if (read_Attribute("YG_List", SET_TEXT, &text) == 0)
//         store_Guides(PressOn.YG_List, PressOn.YG_Nb, fit_Guides(guides_of_Text(text), System.Nb, true));
#include "Types.h"
#include <algorithm>
#include <string>
#include <vector>

// Ends at the first word that is no number, or 0.
std::vector<i32> guides_of_Text(const char* text);
std::string text_of_Guides(const std::vector<i32>& guides);

// The valid entries of a list: guides that exist, none twice, at most `limit`. one_per_Track: of two guides that share
// a track (1R and 1L) only the first.
std::vector<i32> fit_Guides(const std::vector<i32>& guides, i32 limit, bool one_per_Track);

// Stores a list in the array of a record, with its count; the rest of the array becomes 0.
template <class T, std::size_t N, class Count>
void store_Guides(T (&field)[N], Count& count, const std::vector<i32>& guides) {
    std::fill(field, field + N, T{});
    count = static_cast<Count>(std::min(guides.size(), N));
    for (Count i = 0; i < count; i++) field[i] = static_cast<T>(guides[static_cast<std::size_t>(i)]);
}
