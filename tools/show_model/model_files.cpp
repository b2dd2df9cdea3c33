#include "model_files.h"

#include "runtime/file.h"

namespace viewer {

ModelFiles::File ModelFiles::read(const std::filesystem::path& file) {
  return std::make_shared<const std::string>(runtime::readFile(file));
}

ModelFiles::ModelFiles(const std::filesystem::path& file) : name(file.stem()), model(read(file)) {
  for (const auto& entry : std::filesystem::directory_iterator(absolute(file).parent_path())) {
    const std::string other = entry.path().stem();
    if (entry.path().extension() != ".animation" || !other.starts_with(name) ||
        other.size() < name.size() + 2)
      continue;
    const char kind = other[name.size()];
    if (kind == '_') animations[other.substr(name.size() + 1)] = read(entry.path());
    if (kind == '+') additions[other.substr(name.size() + 1)] = read(entry.path());
  }
}

}  // namespace viewer
