// Reads and writes whole files.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace runtime {

// All functions throw std::runtime_error naming the file.

std::string readFile(const std::filesystem::path& file);  // returns the whole content
// Replaces the file's content. If this fails, the old content stays.
void writeFile(const std::filesystem::path& file, std::string_view bytes);
// As `writeFile`, but the new content also survives a power failure once this has returned. Only the user may
// read the file.
void writeDurably(const std::filesystem::path& file, std::string_view bytes);

}  // namespace runtime
