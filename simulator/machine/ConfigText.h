#pragma once
// Reads the room's config.txt for the simulated machine, independently of the application's own reader.
#include "Types.h"
#include <string>
#include <vector>

// Start tags of a section's children of that name, e.g. ("Slaves", "Def"). An empty child: the section's own.
std::vector<std::string> config_Tags(const std::string& section, const std::string& child);
std::string config_Text(const std::string& tag, const std::string& attribute); // "" when missing
i32 config_Number(const std::string& section, const std::string& child, const std::string& attribute,
                  i32 missing);
