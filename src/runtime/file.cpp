#include "runtime/file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace runtime {

std::string readFile(const std::filesystem::path& file) {
  std::ifstream stream(file, std::ios::binary);
  std::error_code sizeError;
  const std::uintmax_t size = file_size(file, sizeError);
  const bool hasSize = !sizeError;  // devices have none
  std::string bytes(hasSize ? size : 0, '\0');
  stream.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  const auto numRead = static_cast<std::size_t>(stream.gcount());
  bytes.resize(numRead);

  // Reads on to the end, since devices and growing files contain more than their size says.
  const std::istreambuf_iterator<char> end;
  if (stream) bytes.append(std::istreambuf_iterator<char>(stream), end);
  const bool isRead = stream.good() || stream.eof();
  if (!isRead) throw std::runtime_error(file.string() + ": can't be read");
  return bytes;
}

// Overwrites the file. Returns false if this fails.
static bool writeInPlace(const std::filesystem::path& file, std::string_view bytes) {
  std::ofstream stream(file, std::ios::binary);
  stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  stream.close();
  return !stream.fail();
}

// Creates a file that only the user may read, and waits until its content is on the disk. Returns false if
// this fails; `errno` then contains the reason.
static bool writeToDisk(const std::filesystem::path& file, std::string_view bytes) {
  ::unlink(file.c_str());  // may be left over from a crash, and have other access rights
  constexpr int onlyForUser = 0600;
  const int descriptor = ::open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, onlyForUser);
  if (descriptor < 0) return false;

  while (!bytes.empty()) {  // a nearly full disk first takes a part, and then reports the error
    const ssize_t numWritten = ::write(descriptor, bytes.data(), bytes.size());
    if (numWritten <= 0) break;
    bytes.remove_prefix(static_cast<std::size_t>(numWritten));
  }
  const bool isOnDisk = bytes.empty() && ::fsync(descriptor) == 0;
  const int error = errno;  // `close` may change it
  ::close(descriptor);
  errno = error;
  return isOnDisk;
}

// Creates a file, and asks the system to begin writing it to the disk, without waiting for it. Otherwise,
// some file systems would first replace the old file, and a power failure would leave an empty one. Returns
// false if the file can't be written.
static bool writeSoon(const std::filesystem::path& file, std::string_view bytes) {
  if (!writeInPlace(file, bytes)) return false;
  const int descriptor = ::open(file.c_str(), O_RDONLY | O_CLOEXEC);
  constexpr int start = 0, untilEnd = 0;
  ::sync_file_range(descriptor, start, untilEnd, SYNC_FILE_RANGE_WRITE);
  ::close(descriptor);
  return true;
}

using Writer = bool (*)(const std::filesystem::path& file, std::string_view bytes);

// Lets `write` create a new file next to the old one, and then replaces the old one by it. Returns false if
// this fails, and keeps the `errno` of the failure.
static bool replaceFile(const std::filesystem::path& file, std::string_view bytes, Writer write) {
  const std::string processId = std::to_string(getpid());  // other processes may be writing the same file
  const std::string newFile = file.string() + "." + processId + ".new";
  const bool isReplaced = write(newFile, bytes) && ::rename(newFile.c_str(), file.c_str()) == 0;
  if (isReplaced) return true;
  const int error = errno;  // `unlink` may change it
  ::unlink(newFile.c_str());
  errno = error;
  return false;
}

void writeFile(const std::filesystem::path& file, std::string_view bytes) {
  std::error_code ignored;
  const std::filesystem::file_status status = symlink_status(file, ignored);
  // Devices and links must not be replaced by a regular file.
  const bool isReplaceable = !exists(status) || is_regular_file(status);
  const bool isWritten = isReplaceable ? replaceFile(file, bytes, writeSoon) : writeInPlace(file, bytes);
  if (!isWritten) throw std::runtime_error(file.string() + ": can't be written");
}

// Waits until the folder's list of files is on the disk. Returns false if this fails.
static bool syncFolder(const std::filesystem::path& folder) {
  const int descriptor = ::open(folder.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return false;
  const bool isSynced = ::fsync(descriptor) == 0;
  ::close(descriptor);
  return isSynced;
}

void writeDurably(const std::filesystem::path& file, std::string_view bytes) {
  const std::filesystem::path folder = absolute(file).parent_path();
  const bool isWritten = replaceFile(file, bytes, writeToDisk) && syncFolder(folder);
  if (!isWritten) throw std::runtime_error(file.string() + ": can't be written: " + std::strerror(errno));
}

}  // namespace runtime
