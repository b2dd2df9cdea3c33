// Where a program finds its own files, and those that it keeps for its user.
#pragma once

#include <filesystem>
#include <string>

namespace runtime {

// The names of files are relative paths, such as "assets/data/cards.json".
class Files {
 public:
  // `folder` contains the program's files, `userFolder` those of its user. If they are empty, they are the
  // folder of the program file, and the system's folder for user data.
  Files(std::filesystem::path folder, std::filesystem::path userFolder);

  std::filesystem::path path(const std::string& name) const { return folder_ / name; }
  std::filesystem::path userPath(const std::string& name) const;

  std::string readText(const std::string& name) const;  // throws std::runtime_error naming the file

 private:
  std::filesystem::path folder_, userFolder_;
};

}  // namespace runtime
