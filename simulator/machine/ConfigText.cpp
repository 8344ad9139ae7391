/*
 * Looks up settings by plain text search, without building a tree. The file is read at the first
 * query and kept, so later edits go unseen. config_Number has config_Tags cut out the start tags,
 * then config_Text search each for the attribute.
 */
#include "ConfigText.h"
#include <cctype>
#include <cstdlib>
#include <fstream>
#include <sstream>

static const std::string& file() {
    // Never deleted, so it can still be read while static objects are destroyed. An unreadable
    // file leaves it empty, and lookups then find nothing.
    static const std::string& text = *new std::string([] {
        std::ifstream stream("/home/user/save/config/config.txt");
        std::stringstream all;
        all << stream.rdbuf();
        return all.str();
    }());
    return text;
}

// Keeps "<Def" from matching "<Default". The cast is needed because isspace is undefined for
// negative values.
static bool ends_Name(char c) { return std::isspace(static_cast<u8>(c)) || c == '>' || c == '/'; }

// Place of "<name" from `at` on, before `end`.
static size_t find_Tag(const std::string& text, const std::string& name, size_t at, size_t end) {
    while ((at = text.find("<" + name, at)) < end && !ends_Name(text[at + name.size() + 1])) ++at;
    return at < end ? at : std::string::npos;
}

std::vector<std::string> config_Tags(const std::string& section, const std::string& child) {
    const std::string& text = file();
    std::vector<std::string> tags;
    const auto take = [&](size_t at) { tags.push_back(text.substr(at, text.find('>', at) - at)); };
    const size_t first = find_Tag(text, section, 0, text.size());
    if (first == std::string::npos) return tags;
    if (child.empty()) {
        take(first);
        return tags;
    }
    // Without a closing tag npos is cut to the text's length, and the section runs to the end.
    const size_t last = std::min(text.find("</" + section + ">", first), text.size());
    for (size_t at = first; (at = find_Tag(text, child, at, last)) != std::string::npos; ++at) take(at);
    return tags;
}

std::string config_Text(const std::string& tag, const std::string& name) {
    for (size_t at = 0; (at = tag.find(name, at)) != std::string::npos; at += name.size()) {
        const size_t equals = tag.find_first_not_of(" \t\r\n", at + name.size());
        // A whole name only: "Pos" is passed over in Pos_R="3", since "_" follows it, not "=".
        if (!std::isspace(static_cast<u8>(tag[at - 1])) || equals == std::string::npos || tag[equals] != '=')
            continue;
        const size_t from = tag.find('"', equals), to = tag.find('"', from + 1);
        if (to != std::string::npos) return tag.substr(from + 1, to - from - 1);
    }
    return "";
}

i32 config_Number(const std::string& section, const std::string& child, const std::string& attribute,
                  i32 missing) {
    for (const std::string& tag : config_Tags(section, child)) {
        const std::string text = config_Text(tag, attribute);
        // An empty value counts as missing and the next tag is tried; text that is no number gives
        // 0.
        if (!text.empty()) return std::atoi(text.c_str());
    }
    return missing;
}
