#include "runtime/file.h"

#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace runtime {

std::string readFile(const std::filesystem::path& file) {
  std::ifstream stream(file, std::ios::binary);
  std::error_code noSize;  // set for devices
  const auto size = file_size(file, noSize);
  std::string bytes(noSize ? 0 : size, '\0');
  stream.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  bytes.resize(static_cast<std::size_t>(stream.gcount()));
  // Reads on to the end, since devices and growing files contain more than their size says.
  if (stream) bytes.append(std::istreambuf_iterator<char>(stream), {});
  if (!stream.good() && !stream.eof()) throw std::runtime_error(file.string() + ": can't be read");
  return bytes;
}

static bool writeInPlace(const std::filesystem::path& file, std::string_view bytes) {
  std::ofstream stream(file, std::ios::binary);
  stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  stream.close();
  return !stream.fail();
}

// Writes a new file next to the old one, and then replaces the old one by it.
static bool writeAndReplace(const std::filesystem::path& file, std::string_view bytes) {
  const std::filesystem::path newFile = file.string() + "." + std::to_string(getpid()) + ".new";
  std::error_code error;
  const bool isWritten = writeInPlace(newFile, bytes);
  if (isWritten) rename(newFile, file, error);
  if (isWritten && !error) return true;
  remove(newFile, error);
  return false;
}

void writeFile(const std::filesystem::path& file, std::string_view bytes) {
  std::error_code ignored;
  const std::filesystem::file_status status = symlink_status(file, ignored);
  // Devices and links must not be replaced by a regular file.
  const bool isReplaceable = !exists(status) || is_regular_file(status);
  const bool isWritten = isReplaceable ? writeAndReplace(file, bytes) : writeInPlace(file, bytes);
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
  const auto fail = [&](int error) {
    throw std::runtime_error(file.string() + ": can't be written: " + std::strerror(error));
  };
  const std::string newFile = file.string() + ".new";
  ::unlink(newFile.c_str());  // may be left over from a crash
  constexpr int onlyForUser = 0600;
  const int descriptor = ::open(newFile.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, onlyForUser);
  if (descriptor < 0) fail(errno);
  const bool isWritten =
      ::write(descriptor, bytes.data(), bytes.size()) == ssize_t(bytes.size()) && ::fsync(descriptor) == 0;
  const int writeError = errno;  // `close` may change it
  ::close(descriptor);
  if (!isWritten) fail(writeError);

  const bool isReplaced = ::rename(newFile.c_str(), file.c_str()) == 0 && syncFolder(file.parent_path());
  if (!isReplaced) fail(errno);
}

std::string randomHexDigits() {
  std::array<unsigned char, 16> bits;
  if (getrandom(bits.data(), bits.size(), 0) != static_cast<ssize_t>(bits.size())) {
    throw std::runtime_error(std::string("no random bits: ") + std::strerror(errno));
  }
  std::string text;
  for (const unsigned char byte : bits) {
    constexpr char digits[] = "0123456789abcdef";
    text += {digits[byte >> 4], digits[byte & 15]};
  }
  return text;
}

}  // namespace runtime
