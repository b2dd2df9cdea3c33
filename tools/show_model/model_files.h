// The files of one model: itself, and beside it its animations. knight_walk.animation is the knight's walk,
// knight+greet.animation comes in addition to others.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <string>

namespace viewer {

struct ModelFiles {
  using File = std::shared_ptr<const std::string>;
  explicit ModelFiles(
      const std::filesystem::path& file);  // throws std::runtime_error naming what can't be read

  static File read(const std::filesystem::path& file);

  std::string name;
  File model;
  std::map<std::string, File> animations, additions;  // by the part of their names behind the model's
};

}  // namespace viewer
