#include "lobby/data/quest_tracker.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/fields.h"
#include "lobby/rules/enums.h"
#include "runtime/log.h"

namespace lobby {

const std::array<QuestType::Quest, 6> QuestType::all_known{{
    {"daily_boss_fights",
     {"Каждый день за %1 над боссами на Карте Мира вы получите:",
      "For beating %1 on the World Map each day you'll receive:"},
     {"победу", "победы", "побед"},
     {"boss", "bosses", "bosses"}},
    {"daily_raids",
     {"Каждый день за %1 игроков в режиме Рейда вы получите:", "For %1 each day you'll receive:"},
     {"грабеж", "грабежа", "грабежей"},
     {"player raid", "player raids", "player raids"}},
    {"daily_duels",
     {"Каждый день за %1 в режиме PvP вы получите:", "For %1 with other players each day you'll receive:"},
     {"дуэль", "дуэли", "дуэлей"},
     {"duel", "duels", "duels"}},
    {"daily_upgrades",
     {"Каждый день за %1 апгрейда любых карт вы получите:", "For %1 each day you'll receive:"},
     {"попытку", "попытки", "попыток"},
     {"card upgrade attempt", "card upgrade attempts", "card upgrade attempts"}},
    {"daily_trophies",
     {"Каждый день за открытие %1 вы получите:", "For opening %1 each day you'll receive:"},
     {"трофейного ларца", "трофейных ларцов", "трофейных ларцов"},
     {"trophy chest", "trophy chests", "trophy chests"}},
    {"daily_duel_victories",
     {"Каждый день за %1 в дуэлях вы получите:", "For %1 in duel mode each day you'll receive:"},
     {"победу", "победы", "побед"},
     {"victory", "victories", "victories"}},
}};

std::string QuestType::Description(std::string_view id, std::uint32_t threshold,
                                   const core::Language& language) {
  const auto quest = std::ranges::find(all_known, id, &Quest::id);
  ASSERT(quest != all_known.end(), std::string(id).c_str());
  return language.tr(quest->description,
                     {language.trCount(static_cast<std::int32_t>(threshold), quest->ru, quest->en)});
}

QuestTracker::QuestTracker(std::string id, const runtime::Record& entry) : id(std::move(id)) {
  if (!entry.is_array() || entry.size() < DailyQuest::DEPENDS_ON)
    throw std::runtime_error("not a list of seven values");
  core::read(entry[DailyQuest::PROGRESS], "progress", progress);
  core::read(entry[DailyQuest::THRESHOLD], "threshold", threshold);
  core::read(entry[DailyQuest::EMERALDS], "emeralds", hardcurrency_reward);
  core::read(entry[DailyQuest::RATING], "rating", rating_reward);
  core::read(entry[DailyQuest::COINS], "coins", softcurrency_reward);
  core::read(entry[DailyQuest::CATALYSTS], "catalysts", catalysts_reward);
  if (entry.size() > DailyQuest::DEPENDS_ON)
    core::read(entry[DailyQuest::DEPENDS_ON], "depends on", depends_on);
}

std::string QuestTracker::rewardResourceType() const {
  if (hardcurrency_reward) return ResourceType::EMERALDS;
  if (softcurrency_reward) return ResourceType::COINS;
  ASSERT(catalysts_reward > 0);
  return ResourceType::CATALYSTS;
}

std::uint32_t QuestTracker::rewardAmount() const {
  const std::uint32_t amount = hardcurrency_reward   ? hardcurrency_reward
                               : softcurrency_reward ? softcurrency_reward
                                                     : catalysts_reward;
  ASSERT(amount > 0);
  return amount;
}

}  // namespace lobby
