// The daily quests. The game server and the lobby use the same rows: the server counts the progress, the
// lobby shows it.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <string>
#include <string_view>

#include "core/language.h"

namespace lobby {

struct QuestType {
  std::string_view id;
  std::string_view statistic;  // a StatisticKey: each increase advances the quest
  std::string_view mark;       // the symbol on its icon, in asset_mc_notification_quest
  std::string_view back;       // the background in asset_dlg_quest_tracker
  core::Text description;
  core::Plural ru, en;  // what is counted

  static const std::span<const QuestType> all_known;
  static const QuestType* find(std::string_view id);  // null if unknown
  // Returns the text above the quest's rewards, such as "For 3 duels with other players each day you'll
  // receive:". `threshold` is the number in it.
  static std::string Description(std::string_view id, std::uint32_t threshold,
                                 const core::Language& language);

 private:
  static const QuestType rows_[];
};

// The server's record of a quest is a list of values in this order.
struct DailyQuest {
  enum Place : unsigned { PROGRESS, THRESHOLD, EMERALDS, RATING, COINS, CATALYSTS, DEPENDS_ON };

  // Replaces the progress once the reward has been collected
  static constexpr std::int32_t CONSUMED = std::numeric_limits<std::int32_t>::max();
};

}  // namespace lobby
