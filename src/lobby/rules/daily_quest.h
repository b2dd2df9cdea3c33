// The quests of a day. Game server and lobby go by the same rows: the server counts, the lobby tells.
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
  std::string_view statistic;  // the StatisticKey that moves it
  std::string_view mark;       // on its icon, in asset_mc_notification_quest
  std::string_view back;       // the picture in asset_dlg_quest_tracker
  core::Text description;
  core::Plural ru, en;  // what is counted

  static const std::span<const QuestType> all_known;
  static const QuestType* find(std::string_view id);
  static std::string Description(std::string_view id, std::uint32_t threshold,
                                 const core::Language& language);

 private:
  static const QuestType rows_[];
};

// What the server writes of a quest: a list of values, each at its place
struct DailyQuest {
  enum Place : unsigned { PROGRESS, THRESHOLD, EMERALDS, RATING, COINS, CATALYSTS, DEPENDS_ON };

  // In place of its progress, once the reward has been collected
  static constexpr std::int32_t CONSUMED = std::numeric_limits<std::int32_t>::max();

  bool operator==(const DailyQuest&) const = default;
};

}  // namespace lobby
