#pragma once
// Small helpers for tests that work on the room's files.
#include <fstream>
#include <sstream>
#include <string>

inline void write_File(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
inline std::string read_File(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}
