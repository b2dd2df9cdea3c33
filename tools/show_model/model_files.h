// The files of a model: the model itself and the animations beside it. knight_walk.animation is the knight's
// walk; knight+greet.animation is played on top of other animations.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <string>

namespace viewer {

struct ModelFiles {
  using File = std::shared_ptr<const std::string>;
  // Throws std::runtime_error with the name of what can't be read.
  explicit ModelFiles(const std::filesystem::path& file);

  static File read(const std::filesystem::path& file);

  std::string name;
  File model;
  std::map<std::string, File> animations, additions;  // by the last part of the file name, such as "walk"
};

}  // namespace viewer
