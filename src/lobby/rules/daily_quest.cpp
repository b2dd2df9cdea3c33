#include "lobby/rules/daily_quest.h"

#include "lobby/rules/user_keys.h"
#include "runtime/log.h"

namespace lobby {

constinit const QuestType QuestType::rows_[] = {
    {.id = "daily_boss_fights",
     .statistic = StatisticKey::BOSS_KILLS,
     .mark = "wg_boss_fights_icon",
     .back = "wg_back_boss",
     .description = {"Каждый день за %1 над боссами на Карте Мира вы получите:",
                     "For beating %1 on the World Map each day you'll receive:"},
     .ru = {"победу", "победы", "побед"},
     .en = {"boss", "bosses", "bosses"}},
    {.id = "daily_raids",
     .statistic = StatisticKey::RAIDS_MADE,
     .mark = "wg_raid_icon",
     .back = "wg_back_raids",
     .description = {"Каждый день за %1 игроков в режиме Рейда вы получите:",
                     "For %1 each day you'll receive:"},
     .ru = {"грабеж", "грабежа", "грабежей"},
     .en = {"player raid", "player raids", "player raids"}},
    {.id = "daily_duels",
     .statistic = StatisticKey::DUELS_PLAYED,
     .mark = "wg_duel_icon",
     .back = "wg_back_duels",
     .description = {"Каждый день за %1 в режиме PvP вы получите:",
                     "For %1 with other players each day you'll receive:"},
     .ru = {"дуэль", "дуэли", "дуэлей"},
     .en = {"duel", "duels", "duels"}},
    {.id = "daily_upgrades",
     .statistic = StatisticKey::CARD_UPGRADE_ATTEMPTS,
     .mark = "wg_upgrade_icon",
     .back = "wg_back_raids",
     .description = {"Каждый день за %1 апгрейда любых карт вы получите:", "For %1 each day you'll receive:"},
     .ru = {"попытку", "попытки", "попыток"},
     .en = {"card upgrade attempt", "card upgrade attempts", "card upgrade attempts"}},
    {.id = "daily_trophies",
     .statistic = StatisticKey::TROPHIES_OPENED,
     .mark = "wg_trophy_icon",
     .back = "wg_back_boss",
     .description = {"Каждый день за открытие %1 вы получите:", "For opening %1 each day you'll receive:"},
     .ru = {"трофейного ларца", "трофейных ларцов", "трофейных ларцов"},
     .en = {"trophy chest", "trophy chests", "trophy chests"}},
    {.id = "daily_duel_victories",
     .statistic = StatisticKey::DUEL_VICTORIES,
     .mark = "wg_victories_icon",
     .back = "wg_back_duels",
     .description = {"Каждый день за %1 в дуэлях вы получите:",
                     "For %1 in duel mode each day you'll receive:"},
     .ru = {"победу", "победы", "побед"},
     .en = {"victory", "victories", "victories"}},
};
const std::span<const QuestType> QuestType::all_known = rows_;

const QuestType* QuestType::find(std::string_view id) {
  for (const QuestType& quest : all_known) {
    if (quest.id == id) return &quest;
  }
  return nullptr;
}

std::string QuestType::Description(std::string_view id, std::uint32_t threshold,
                                   const core::Language& language) {
  const QuestType* quest = find(id);
  ASSERT(quest, std::string(id).c_str());
  const auto count = static_cast<std::int32_t>(threshold);
  const std::string task = language.trCount(count, quest->ru, quest->en);  // such as "3 duels"
  return language.tr(quest->description, {task});
}

}  // namespace lobby
