#include "runtime/files.h"

#include <cstdlib>
#include <system_error>
#include <utility>

#include "runtime/file.h"

namespace runtime {

static std::filesystem::path folderOfThisProgram() {
  const std::filesystem::path programFile = std::filesystem::read_symlink("/proc/self/exe");
  return programFile.parent_path();
}

Files::Files(std::filesystem::path folder, std::filesystem::path userFolder)
    : folder_(folder.empty() ? folderOfThisProgram() : std::move(folder)),
      userFolder_(std::move(userFolder)) {}

// The path in this environment variable; empty if it isn't set.
static std::filesystem::path pathInEnvironment(const char* variable) {
  const char* value = std::getenv(variable);
  if (!value) return {};
  return value;
}

std::filesystem::path Files::userPath(const std::string& name) const {
  if (!userFolder_.empty()) return userFolder_ / name;

  std::filesystem::path dataFolder = pathInEnvironment("XDG_DATA_HOME");
  if (dataFolder.empty()) dataFolder = pathInEnvironment("HOME") / ".local/share";
  const std::filesystem::path folder = dataFolder / "Morvane";
  std::error_code ignored;  // ignored here, because writing a file to the folder will report the error
  create_directories(folder, ignored);
  return folder / name;
}

std::string Files::readText(const std::string& name) const { return readFile(path(name)); }

}  // namespace runtime
