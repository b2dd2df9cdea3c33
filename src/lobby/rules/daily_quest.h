// What the game server writes of a day's quests.
#pragma once

#include <cstdint>
#include <limits>

namespace lobby {

struct DailyQuest {
  // Where each value stands in its list
  enum Place : unsigned { PROGRESS, THRESHOLD, EMERALDS, RATING, COINS, CATALYSTS, DEPENDS_ON };

  // In place of its progress, once the reward has been collected
  static constexpr std::int32_t CONSUMED = std::numeric_limits<std::int32_t>::max();

  bool operator==(const DailyQuest&) const = default;
};

}  // namespace lobby
