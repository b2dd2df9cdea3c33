#include "models/archive.h"

#include <zip.h>

#include <array>
#include <stdexcept>

namespace models {

namespace {

[[noreturn]] void refuse(zip_error_t* error) {
  const std::string reason = zip_error_strerror(error);
  zip_error_fini(error);
  throw std::runtime_error("an archive is broken: " + reason);
}

std::string read(zip_t* archive, zip_uint64_t index, std::size_t limit) {
  const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> file(zip_fopen_index(archive, index, 0),
                                                               zip_fclose);
  if (!file) throw std::runtime_error("an archive is broken: " + std::string(zip_strerror(archive)));
  std::string bytes;
  std::array<char, 65536> part;
  zip_int64_t size = 0;
  while ((size = zip_fread(file.get(), part.data(), part.size())) > 0) {
    bytes.append(part.data(), static_cast<std::size_t>(size));
    if (bytes.size() > limit) throw std::runtime_error("an archive is too long");
  }
  if (size < 0)
    throw std::runtime_error("an archive is broken: " + std::string(zip_file_strerror(file.get())));
  return bytes;
}

}  // namespace

Files unpackArchive(std::string_view archive, std::size_t limit) {
  zip_error_t error;
  zip_error_init(&error);
  zip_source_t* source = zip_source_buffer_create(archive.data(), archive.size(), 0, &error);
  if (!source) refuse(&error);
  const std::unique_ptr<zip_t, void (*)(zip_t*)> opened(zip_open_from_source(source, ZIP_RDONLY, &error),
                                                        zip_discard);
  if (!opened) {
    zip_source_free(source);
    refuse(&error);
  }
  zip_error_fini(&error);
  Files files;
  for (zip_int64_t i = 0; i < zip_get_num_entries(opened.get(), 0); ++i) {
    const char* text = zip_get_name(opened.get(), static_cast<zip_uint64_t>(i), 0);
    const std::string name = text ? text : "";
    if (name.empty() || name.ends_with('/')) continue;  // skips folders
    auto bytes = std::make_shared<const std::string>(read(opened.get(), static_cast<zip_uint64_t>(i), limit));
    limit -= bytes->size();
    files[name] = std::move(bytes);
  }
  return files;
}

}  // namespace models
