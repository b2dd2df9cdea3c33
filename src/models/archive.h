// Unpacks ZIP archives, even from untrusted sources.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace models {

// The unpacked files, by their names in the archive. These names are never used as paths.
using Files = std::map<std::string, std::shared_ptr<const std::string>>;

// Throws std::runtime_error if the archive is broken, or larger than the limit when it is unpacked.
Files unpackArchive(std::string_view archive, std::size_t limit = 64 << 20);

}  // namespace models
