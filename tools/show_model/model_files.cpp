#include "model_files.h"

#include "runtime/file.h"

namespace viewer {

ModelFiles::File ModelFiles::read(const std::filesystem::path& file) {
  return std::make_shared<const std::string>(runtime::readFile(file));
}

// Reads the model, and all animations in its folder whose names begin with the model's.
ModelFiles::ModelFiles(const std::filesystem::path& file) : name(file.stem()), model(read(file)) {
  const std::filesystem::path folder = absolute(file).parent_path();
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    const std::filesystem::path& path = entry.path();
    const std::string fileName = path.stem();
    const bool isAnimation = path.extension() == ".animation";
    if (!isAnimation || !fileName.starts_with(name)) continue;

    const std::string suffix = fileName.substr(name.size());  // such as "_walk" or "+greet"
    if (suffix.size() < 2) continue;
    const std::string animation = suffix.substr(1);
    if (suffix[0] == '_') animations[animation] = read(path);
    if (suffix[0] == '+') additions[animation] = read(path);
  }
}

}  // namespace viewer
