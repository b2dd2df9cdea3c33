// Whole files.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace runtime {

// Both throw std::runtime_error naming the file.
std::string readFile(const std::filesystem::path& file);
void writeFile(const std::filesystem::path& file,
               std::string_view bytes);  // all of it, or it stays as it was

}  // namespace runtime
