// Reads and writes whole files.
#pragma once

#include <filesystem>
#include <string>

std::string readText(const std::filesystem::path& file);
void writeText(const std::string& text, const std::filesystem::path& file);

// The source code of a part of this program. Its products must be made again when it changes.
std::string sourceCode(const std::string& name);
