#include "runtime/file.h"

#include <fcntl.h>
#include <unistd.h>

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

// Writes a new file next to the old one, and then replaces the old one by it. Returns false if this fails.
static bool writeAndReplace(const std::filesystem::path& file, std::string_view bytes) {
  const std::string processId = std::to_string(getpid());  // other processes may be writing the same file
  const std::filesystem::path newFile = file.string() + "." + processId + ".new";
  std::error_code error;
  const bool isWritten = writeInPlace(newFile, bytes);
  if (isWritten) {
    rename(newFile, file, error);
    if (!error) return true;
  }
  remove(newFile, error);
  return false;
}

void writeFile(const std::filesystem::path& file, std::string_view bytes) {
  std::error_code ignored;
  const std::filesystem::file_status status = symlink_status(file, ignored);
  // Devices and links must not be replaced by a regular file.
  const bool isReplaceable = !exists(status) || is_regular_file(status);
  const auto write = isReplaceable ? writeAndReplace : writeInPlace;
  const bool isWritten = write(file, bytes);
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

// `error` is the value of `errno`.
[[noreturn]] static void throwWriteError(const std::filesystem::path& file, int error) {
  throw std::runtime_error(file.string() + ": can't be written: " + std::strerror(error));
}

void writeDurably(const std::filesystem::path& file, std::string_view bytes) {
  const std::string newFile = file.string() + ".new";
  ::unlink(newFile.c_str());  // may be left over from a crash
  constexpr int onlyForUser = 0600;
  const int descriptor = ::open(newFile.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, onlyForUser);
  if (descriptor < 0) throwWriteError(file, errno);

  const ssize_t numWritten = ::write(descriptor, bytes.data(), bytes.size());
  const bool isWritten = numWritten == static_cast<ssize_t>(bytes.size());
  const bool isOnDisk = isWritten && ::fsync(descriptor) == 0;
  const int writeError = errno;  // `close` may change it
  ::close(descriptor);
  if (!isOnDisk) throwWriteError(file, writeError);

  const bool isRenamed = ::rename(newFile.c_str(), file.c_str()) == 0;
  const bool isReplaced = isRenamed && syncFolder(file.parent_path());
  if (!isReplaced) throwWriteError(file, errno);
}

}  // namespace runtime
