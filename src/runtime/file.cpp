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
  std::error_code unknown;  // set for devices, because they have no size
  const auto size = file_size(file, unknown);
  std::string bytes(unknown ? 0 : size, '\0');
  stream.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  bytes.resize(static_cast<std::size_t>(stream.gcount()));
  if (stream) bytes.append(std::istreambuf_iterator<char>(stream), {});
  if (!stream.good() && !stream.eof()) throw std::runtime_error(file.string() + ": can't be read");
  return bytes;
}

void writeFile(const std::filesystem::path& file, std::string_view bytes) {
  std::error_code error;
  // Devices and links are written in place. A regular file is replaced by a new one that is written next to
  // it.
  const auto status = symlink_status(file, error);
  const bool beside = !exists(status) || is_regular_file(status);
  const std::filesystem::path target =
      beside ? file.string() + "." + std::to_string(getpid()) + ".new" : file.string();
  std::ofstream stream(target, std::ios::binary);
  stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  stream.close();
  const bool written = !stream.fail();
  if (written && beside) rename(target, file, error);
  if (written && !(beside && error)) return;
  if (beside) remove(target, error);
  throw std::runtime_error(file.string() + ": can't be written");
}

static bool synced(const std::filesystem::path& place) {
  const int descriptor = ::open(place.c_str(), O_RDONLY | O_CLOEXEC);
  const bool done = descriptor >= 0 && ::fsync(descriptor) == 0;
  if (descriptor >= 0) ::close(descriptor);
  return done;
}

void writeDurably(const std::filesystem::path& file, std::string_view bytes) {
  const std::string draft = file.string() + ".new";
  ::unlink(draft.c_str());
  const int descriptor = ::open(draft.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  const bool written = descriptor >= 0 &&
                       ::write(descriptor, bytes.data(), bytes.size()) == ssize_t(bytes.size()) &&
                       ::fsync(descriptor) == 0;
  const std::string fault = written ? "" : std::strerror(errno);
  if (descriptor >= 0) ::close(descriptor);
  if (!written) throw std::runtime_error(file.string() + ": can't be written: " + fault);
  if (::rename(draft.c_str(), file.c_str()) == 0 && synced(file.parent_path())) return;
  throw std::runtime_error(file.string() + ": can't be written: " + std::strerror(errno));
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
