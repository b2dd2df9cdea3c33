// Reads optional values of the server's records. If a value has the wrong type, throws an error that names
// its key.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/record.h"

namespace lobby {

std::uint32_t unsignedIn(const runtime::Record& record, std::string_view key);  // 0 if missing
std::optional<double> numberIn(const runtime::Record& record, std::string_view key);
// Converts a time that the record contains in milliseconds.
std::optional<double> secondsFromMs(const runtime::Record& record, std::string_view key);
std::optional<std::string> textIn(const runtime::Record& record, std::string_view key);
// Splits a text into its items. The list is empty if the text is missing or empty.
std::vector<std::string> listIn(const runtime::Record& record, std::string_view key,
                                std::string_view separator = ";");

}  // namespace lobby
