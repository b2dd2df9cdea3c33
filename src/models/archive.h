// ZIP archives from anywhere.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace models {

// By the names in the archive, which are keys and never paths
using Files = std::map<std::string, std::shared_ptr<const std::string>>;

// What is broken, or would grow beyond the limit, throws std::runtime_error.
Files unpackArchive(std::string_view archive, std::size_t limit = 64 << 20);

}  // namespace models
