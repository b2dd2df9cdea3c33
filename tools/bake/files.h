// Reads and writes files.
#pragma once

#include <filesystem>
#include <istream>
#include <string>

std::string readText(const std::filesystem::path& file);
void writeText(const std::string& text, const std::filesystem::path& file);

// Returns the next word of a text, or "" at its end.
std::string nextWord(std::istream& text);

// Returns the source code of a part of this program, such as "sound" (its .cpp file) or "sound.h". It is part
// of cache keys, so that files are made again when the code that makes them changes.
std::string sourceCode(const std::string& name);
