#include "server/daily_quests.h"

#include <algorithm>
#include <cmath>

#include "core/durations.h"
#include "lobby/rules/daily_quest.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "server/counters.h"
#include "server/player.h"
#include "server/rules.h"

using lobby::DailyQuest, lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber, runtime::toText,
    runtime::toUnsigned;

namespace server {

// Returns the player's quests by their ids. Each is a list of values, in the order of DailyQuest::Place.
const Record& DailyQuests::records() const { return member(player_.session(), LoginKey::DAILY_QUESTS); }

static bool isQuestComplete(const Record& quest) {
  return toUnsigned(quest[DailyQuest::PROGRESS]) >= toUnsigned(quest[DailyQuest::THRESHOLD]);
}

static bool isQuestCollected(const Record& quest) {
  return quest[DailyQuest::PROGRESS] == DailyQuest::CONSUMED;
}

// Days

// Returns when the day that contains `time` has begun. Days begin at a fixed hour, such as 01:00 UTC. Both
// times are on the player's game clock.
double DailyQuests::startOfDay(double time) const {
  // Whole milliseconds, since a rounding error could otherwise lead to the day before.
  const double wholeClockStart = std::ceil(player_.gameClockStart());  // Unix time
  const double hour = player_.rules.number("rules.day_begins_at");
  const double startOf1970 = hour * core::MS_IN_HOUR - wholeClockStart;  // on the player's game clock
  const double daysSince1970 = std::floor((time - startOf1970) / core::MS_IN_DAY);
  return daysSince1970 * core::MS_IN_DAY + startOf1970;
}

Record DailyQuests::beginDayIfDue() {
  const Rules& rules = player_.rules;
  Record& savedEnd = player_.session()[LoginKey::NEXT_DAY_TIME_MS];
  // The rules may have changed the hour at which days end. If it was 03:00 when the end was saved, and is
  // 01:00 now, this corrects the end to 01:00.
  const double endOfSavedDay = startOfDay(toNumber(savedEnd));
  const double endOfToday = startOfDay(player_.now) + core::MS_IN_DAY;
  savedEnd = endOfToday;
  const bool isStillSameDay = player_.now < endOfSavedDay;
  if (isStillSameDay) return nullptr;

  Record gains = collectAll();
  // The new quests follow the current rules.
  player_.session()[LoginKey::DAILY_QUESTS] = rules.value("players.new.session.daily_quests");

  const bool hasLoggedInBefore = toUnsigned(member(player_.record, "logins")) > 0;
  if (hasLoggedInBefore) {
    // Bonuses are counted instead of days, so players who stay away for days don't miss any.
    const std::uint32_t collectedBonuses = toUnsigned(member(player_.record, "bonuses"));
    const std::size_t slots = std::max<std::size_t>(1, rules.variables.dailybonus_tab.size());
    player_.session()[LoginKey::DAILYBONUS_SLOT] = collectedBonuses % slots;
  }
  return gains;
}

// Returns the id of the first quest whose reward can be collected; "" if there is none.
static std::string findQuestToCollect(const DailyQuests& quests) {
  for (const lobby::QuestType& quest : lobby::QuestType::all_known) {
    const std::string id(quest.id);
    if (quests.canCollect(id)) return id;
  }
  return "";
}

// Pays completed quests whose reward the player hasn't collected, and returns the sums of what was paid.
Record DailyQuests::collectAll() {
  Record gains;
  while (true) {
    // Searches all quests again each time, since paying one may reveal another completed one.
    const std::string quest = findQuestToCollect(*this);
    if (quest.empty()) return gains;

    const Record reward = collect(quest);
    for (const auto& [name, value] : reward.items()) {
      const bool isGain = name.ends_with("_gain");  // the other values are the new totals
      if (isGain) increase(gains[name], toUnsigned(value));
    }
  }
}

// Progress

void DailyQuests::countEvent(std::string_view statistic) {
  for (const lobby::QuestType& quest : lobby::QuestType::all_known) {
    if (quest.statistic == statistic) advance(quest.id);
  }
}

// Counts an event for a quest, even if the quest is still hidden behind a different one.
void DailyQuests::advance(std::string_view id) {
  Record& quests = player_.session()[LoginKey::DAILY_QUESTS];
  if (!quests.contains(id)) return;
  Record& quest = quests[id];
  if (isQuestComplete(quest)) return;
  Record& progress = quest[DailyQuest::PROGRESS];
  increase(progress, 1);

  // Clients read these three values for each quest.
  progress_.push_back(id);
  progress_.push_back(progress);
  progress_.push_back(player_.session()[LoginKey::NEXT_DAY_TIME_MS]);
}

void DailyQuests::addProgress(Record& answer) const {
  if (!progress_.is_null()) answer["quest_update"] = progress_;
}

// The list has three values for each quest: id, progress, and the start of the next day.
void DailyQuests::updateProgress(Record& questUpdate) const {
  static constexpr std::size_t valuesPerQuest = 3;
  for (std::size_t i = 0; i + valuesPerQuest <= questUpdate.size(); i += valuesPerQuest) {
    const std::string id = toText(questUpdate[i]);
    Record& progress = questUpdate[i + 1];
    Record& nextDay = questUpdate[i + 2];

    const Record& quest = member(records(), id);
    const bool existsToday = !quest.is_null();
    progress = existsToday ? quest[DailyQuest::PROGRESS] : Record(0);
    nextDay = member(player_.session(), LoginKey::NEXT_DAY_TIME_MS);
  }
}

// Rewards

bool DailyQuests::canCollect(const std::string& id) const {
  const Record& quest = member(records(), id);
  if (quest.is_null() || isQuestCollected(quest) || !isQuestComplete(quest)) return false;

  // Some quests are hidden until the reward of a different one was collected.
  const bool canBeHidden = quest.size() > DailyQuest::DEPENDS_ON;
  if (!canBeHidden) return true;
  const Record& previous = member(records(), toText(quest[DailyQuest::DEPENDS_ON]));
  return previous.is_null() || isQuestCollected(previous);
}

Record DailyQuests::collect(const std::string& id) {
  rejectUnless(canCollect(id), "not all conditions are met");
  Record& quest = player_.session()[LoginKey::DAILY_QUESTS][id];
  quest[DailyQuest::PROGRESS] = DailyQuest::CONSUMED;
  player_.increment(StatisticKey::QUESTS_DONE);

  Record answer;
  const std::pair<const char*, unsigned> rewards[] = {{"hardcurrency", DailyQuest::EMERALDS},
                                                      {"softcurrency", DailyQuest::COINS},
                                                      {"catalysts", DailyQuest::CATALYSTS}};
  for (const auto& [resource, index] : rewards) {
    const std::uint32_t amount = toUnsigned(quest[index]);
    if (amount == 0) continue;
    answer[std::string(resource) + "_gain"] = player_.gainWithBonuses(resource, amount);
    answer[resource] = player_.total(resource);
  }
  payRating(toInteger(quest[DailyQuest::RATING]), answer);
  return answer;
}

// Pays the part of a quest's reward that increases the rating. Players of the top league don't get it. Adds
// the changed values to the answer.
void DailyQuests::payRating(std::int32_t gain, Record& answer) {
  const std::uint32_t formerLeague = player_.league();
  if (gain == 0 || formerLeague == lobby::LeagueType::TOP_LEAGUE) return;
  answer["rating_gain"] = player_.changeRating(gain);
  answer["rating"] = player_.user()[UserKey::RATING];
  if (player_.league() != formerLeague) answer["new_league"] = player_.league();
}

}  // namespace server
