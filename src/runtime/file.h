// Reads and writes whole files.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace runtime {

// All functions throw std::runtime_error naming the file.

std::string readFile(const std::filesystem::path& file);  // returns the whole content
// Replaces the file's content. If this fails, the old content stays, except for devices and links.
void writeFile(const std::filesystem::path& file, std::string_view bytes);
// Replaces the file by one that only the user may read. Once this has returned, the new content also survives
// a power failure.
void writeDurably(const std::filesystem::path& file, std::string_view bytes);

}  // namespace runtime
