// Files as texts.
#pragma once

#include <filesystem>
#include <string>

std::string readText(const std::filesystem::path& file);
void writeText(const std::string& text, const std::filesystem::path& file);

// The source of a part of this program: what it makes must be made anew when it changes.
std::string sourceCode(const std::string& name);
