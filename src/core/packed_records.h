// Reads large records of the server, such as maps and replays. To save traffic, it packs their JSON: the text
// is compressed, then encoded as Base64.
#pragma once

#include <string>
#include <string_view>

#include "runtime/record.h"

namespace core {

std::string DecompressString(std::string_view packed);
runtime::Record DecompressJSON(std::string_view text);  // also accepts JSON that isn't packed

}  // namespace core
