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

// Throws the error's message, and frees the error.
[[noreturn]] void throwBroken(zip_error_t& error) {
  const std::string reason = zip_error_strerror(&error);
  zip_error_fini(&error);
  throwBroken(reason);
}

// The bytes have to exist as long as the archive is open.
ArchivePtr openArchive(std::string_view bytes) {
  zip_error_t error;
  zip_error_init(&error);
  zip_source_t* source = zip_source_buffer_create(bytes.data(), bytes.size(), /*freep=*/0, &error);
  if (!source) throwBroken(error);
  zip_t* archive = zip_open_from_source(source, ZIP_RDONLY, &error);
  if (!archive) {
    zip_source_free(source);  // an archive that was opened frees its source itself
    throwBroken(error);
  }
  zip_error_fini(&error);
  return {archive, zip_discard};  // closes it without writing anything
}

// Throws if the file has more than `max_bytes`, even if the archive claims another size.
std::string unpackFile(zip_t* archive, zip_uint64_t index, std::size_t max_bytes) {
  zip_file_t* opened = zip_fopen_index(archive, index, /*flags=*/0);
  if (!opened) throwBroken(zip_strerror(archive));
  const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> file(opened, zip_fclose);

  std::string bytes;
  std::array<char, 65536> part;
  for (;;) {
    const zip_int64_t size = zip_fread(file.get(), part.data(), part.size());
    if (size < 0) throwBroken(zip_file_strerror(file.get()));
    if (size == 0) return bytes;  // the file's end
    bytes.append(part.data(), static_cast<std::size_t>(size));
    if (bytes.size() > max_bytes) throw std::runtime_error("an archive is too long");
  }
}

}  // namespace

Files unpackArchive(std::string_view archive, std::size_t limit) {
  const ArchivePtr opened = openArchive(archive);
  const zip_int64_t num_entries = zip_get_num_entries(opened.get(), /*flags=*/0);
  std::size_t bytes_left = limit;
  Files files;
  for (zip_int64_t i = 0; i < num_entries; ++i) {
    const auto index = static_cast<zip_uint64_t>(i);
    const char* name_or_null = zip_get_name(opened.get(), index, /*flags=*/0);
    if (!name_or_null) continue;
    const std::string name = name_or_null;
    const bool is_folder = name.ends_with('/');
    if (name.empty() || is_folder) continue;

    std::string bytes = unpackFile(opened.get(), index, bytes_left);
    bytes_left -= bytes.size();
    files[name] = std::make_shared<const std::string>(std::move(bytes));
  }
  return files;
}

}  // namespace models
