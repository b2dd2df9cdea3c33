// Whole files.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace runtime {

// They throw std::runtime_error naming the file.
std::string readFile(const std::filesystem::path& file);
void writeFile(const std::filesystem::path& file,
               std::string_view bytes);  // all of it, or it stays as it was
// The same, and it outlasts a power cut once this has returned. Nobody but the user may read the file.
void writeDurably(const std::filesystem::path& file, std::string_view bytes);

std::string randomHexDigits();  // 32 that nobody can guess, of 0 to f: names what never repeats

}  // namespace runtime
