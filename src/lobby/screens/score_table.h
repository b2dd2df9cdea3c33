// The best hundred players or clans, as the server sends them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/language.h"

namespace lobby {

struct ScoreTableEntry {
  std::uint32_t value = 0;
  std::string qvuid;                           // for clans, the tag
  std::optional<std::uint32_t> loginplatform;  // not set for clans
  std::string display_name, display_value;
};

// Reads the server's text: "id\nname\bvalue\r" for each row, in any order. Returns the best first. `category`
// is a ScoreTableType.
std::vector<ScoreTableEntry> readScoreTable(const std::string& text, std::string_view category,
                                            const core::Language& language);

}  // namespace lobby
