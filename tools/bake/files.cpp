/*
 * Moves whole files between disk and strings, with an error that names the file on failure, and
 * looks up the tool's own sources.
 */
#include "files.h"

#include <fstream>

std::string readText(const std::filesystem::path& file) {
  // Binary mode keeps every byte as it is, which matters because typefaces and textures are read
  // through here too.
  std::ifstream in(file, std::ios::binary);
  if (!in) throw std::runtime_error(file.string() + ": can't be read");
  // `end` is default-constructed, which marks the end of any stream.
  const std::istreambuf_iterator<char> begin(in), end;
  return {begin, end};
}

void writeText(const std::string& text, const std::filesystem::path& file) {
  std::ofstream out(file, std::ios::binary);
  out.write(text.data(), static_cast<std::streamsize>(text.size()));
  out.flush();  // otherwise, a full disk would only be noticed when the file is closed
  if (!out) throw std::runtime_error(file.string() + ": can't be written");
}

std::string nextWord(std::istream& text) {
  std::string word;
  text >> word;
  return word;
}

std::string sourceCode(const std::string& name) {
  const std::filesystem::path folder = SOURCE_FOLDER;  // set by CMakeLists.txt
  std::filesystem::path file = folder / name;
  if (!file.has_extension()) file += ".cpp";
  return readText(file);
}
