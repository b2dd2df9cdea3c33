#include "runtime/file.h"

#include <unistd.h>

#include <fstream>
#include <iterator>
#include <stdexcept>

namespace runtime {

std::string readFile(const std::filesystem::path& file) {
  std::ifstream stream(file, std::ios::binary);
  std::string bytes{std::istreambuf_iterator<char>(stream), {}};
  if (!stream.good() && !stream.eof()) throw std::runtime_error(file.string() + ": can't be read");
  return bytes;
}

void writeFile(const std::filesystem::path& file, std::string_view bytes) {
  std::error_code error;
  // A device or a link stays what it is; a file gives way to one that was written beside it.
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

}  // namespace runtime
