#include "files.h"

#include <fstream>

std::string readText(const std::filesystem::path& file) {
  std::ifstream in(file, std::ios::binary);
  if (!in) throw std::runtime_error(file.string() + ": can't be read");
  return {std::istreambuf_iterator<char>(in), {}};
}

void writeText(const std::string& text, const std::filesystem::path& file) {
  std::ofstream out(file, std::ios::binary);
  if (!out.write(text.data(), static_cast<std::streamsize>(text.size())).flush())
    throw std::runtime_error(file.string() + ": can't be written");
}

std::string sourceCode(const std::string& name) {
  std::filesystem::path file = std::filesystem::path(SOURCE_FOLDER) / name;
  if (!file.has_extension()) file += ".cpp";
  return readText(file);
}
