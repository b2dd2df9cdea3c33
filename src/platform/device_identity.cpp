#include "platform/device_identity.h"

#include <dirent.h>
#include <sys/file.h>

#include <cerrno>
#include <cstring>
#include <fstream>
#include <memory>

#include "runtime/crypto.h"
#include "runtime/file.h"

namespace platform {

// Creates the file with the device's identity, and returns the identity.
static std::string createIdentity(const std::filesystem::path& file) {
  const std::filesystem::path folderPath = file.parent_path();
  std::filesystem::create_directories(folderPath);
  // Locks the folder. If two instances of the game are started for the first time at once, the second one
  // reads the identity that the first one has written. The lock ends when `folder` is closed.
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(folderPath.c_str()), closedir);
  if (folder) flock(dirfd(folder.get()), LOCK_EX);

  std::string identity;
  std::ifstream stream(file);
  const bool wasWrittenMeanwhile = static_cast<bool>(std::getline(stream, identity));
  if (wasWrittenMeanwhile) return identity;

  identity = runtime::randomHexDigits();
  runtime::writeDurably(file, identity + "\n");
  return identity;
}

std::string readOrCreateIdentity(const std::filesystem::path& file) {
  std::ifstream stream(file);
  if (!stream) {
    const bool isFirstStart = errno == ENOENT;  // there is no such file
    if (isFirstStart) return createIdentity(file);
    throw std::runtime_error(file.string() + ": can't be read: " + std::strerror(errno));
  }
  std::string identity;
  const bool isRead = static_cast<bool>(std::getline(stream, identity));  // false after an input error
  if (!isRead || identity.empty()) throw std::runtime_error(file.string() + ": contains no id of the device");
  return identity;
}

}  // namespace platform
