#pragma once
// Small helpers for tests that work on the room's files.
#include "Process.h"
#include <fstream>
#include <sstream>
#include <string>

inline void write_File(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
inline std::string read_File(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}
// A sound archive; its name tells the kind.
inline void write_Archive(const std::string& path) {
    const std::string content = path.substr(0, path.rfind('.'));
    const bool bzip = path.back() == '2';
    write_File(content, "x");
    run_Program({bzip ? "bzip2" : "gzip", "-f", content});
    if (!bzip) std::rename((content + ".gz").c_str(), path.c_str()); // .GZ
}
