#include "models/archive.h"

#include <zip.h>

#include <array>
#include <stdexcept>

namespace models {

namespace {

using ArchivePtr = std::unique_ptr<zip_t, void (*)(zip_t*)>;

[[noreturn]] void throwBroken(const std::string& reason) {
  throw std::runtime_error("an archive is broken: " + reason);
}

// Frees the error.
[[noreturn]] void throwBroken(zip_error_t& error) {
  const std::string reason = zip_error_strerror(&error);
  zip_error_fini(&error);
  throwBroken(reason);
}

ArchivePtr openArchive(std::string_view bytes) {
  zip_error_t error;
  zip_error_init(&error);
  zip_source_t* source = zip_source_buffer_create(bytes.data(), bytes.size(), 0, &error);
  if (!source) throwBroken(error);
  zip_t* archive = zip_open_from_source(source, ZIP_RDONLY, &error);
  if (!archive) {
    zip_source_free(source);  // an archive that was opened frees its source itself
    throwBroken(error);
  }
  zip_error_fini(&error);
  return {archive, zip_discard};
}

std::string unpackFile(zip_t* archive, zip_uint64_t index, std::size_t maxBytes) {
  const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> file(zip_fopen_index(archive, index, 0),
                                                               zip_fclose);
  if (!file) throwBroken(zip_strerror(archive));
  std::string bytes;
  std::array<char, 65536> part;
  for (;;) {
    const zip_int64_t size = zip_fread(file.get(), part.data(), part.size());
    if (size < 0) throwBroken(zip_file_strerror(file.get()));
    if (size == 0) return bytes;
    bytes.append(part.data(), static_cast<std::size_t>(size));
    if (bytes.size() > maxBytes) throw std::runtime_error("an archive is too long");
  }
}

}  // namespace

Files unpackArchive(std::string_view archive, std::size_t limit) {
  const ArchivePtr opened = openArchive(archive);
  std::size_t bytesLeft = limit;
  Files files;
  for (zip_int64_t i = 0; i < zip_get_num_entries(opened.get(), 0); ++i) {
    const auto index = static_cast<zip_uint64_t>(i);
    const char* nameOrNull = zip_get_name(opened.get(), index, 0);
    const std::string name = nameOrNull ? nameOrNull : "";
    const bool isFile = !name.empty() && !name.ends_with('/');
    if (!isFile) continue;
    auto bytes = std::make_shared<const std::string>(unpackFile(opened.get(), index, bytesLeft));
    bytesLeft -= bytes->size();
    files[name] = std::move(bytes);
  }
  return files;
}

}  // namespace models
