#include "model_files.h"

#include "runtime/file.h"

namespace viewer {

ModelFiles::File ModelFiles::read(const std::filesystem::path& file) {
  return std::make_shared<const std::string>(runtime::readFile(file));
}

ModelFiles::ModelFiles(const std::filesystem::path& file) : name(file.stem()), model(read(file)) {
  for (const auto& entry : std::filesystem::directory_iterator(absolute(file).parent_path())) {
    const std::string other = entry.path().stem();
    if (entry.path().extension() != ".animation" || !other.starts_with(name)) continue;
    const std::string suffix = other.substr(name.size());  // such as "_walk" or "+greet"
    if (suffix.size() < 2) continue;
    const std::string animation = suffix.substr(1);
    if (suffix[0] == '_') animations[animation] = read(entry.path());
    if (suffix[0] == '+') additions[animation] = read(entry.path());
  }
}

}  // namespace viewer
