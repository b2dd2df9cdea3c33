// Values of the server's records that may be missing. One of the wrong type throws an error that names its
// key.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/record.h"

namespace lobby {

std::uint32_t countIn(const runtime::Record& record, std::string_view key);  // a missing one is 0
std::optional<double> numberIn(const runtime::Record& record, std::string_view key);
std::optional<double> secondsIn(const runtime::Record& record, std::string_view key);  // from milliseconds
std::optional<std::string> textIn(const runtime::Record& record, std::string_view key);
// A text cut into its items. A missing text has none, and neither has an empty one.
std::vector<std::string> listIn(const runtime::Record& record, std::string_view key,
                                std::string_view separator = ";");

}  // namespace lobby
