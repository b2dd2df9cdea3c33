#include "server/daily_quests.h"

#include "lobby/rules/daily_quest.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "server/counters.h"
#include "server/player.h"
#include "server/rules.h"

using lobby::DailyQuest, lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toInteger, runtime::toText, runtime::toUnsigned;

namespace server {

// Returns the player's quests by their ids. Each is a list of values, in the order of DailyQuest::Place.
const Record& DailyQuests::records() const { return member(player_.session(), LoginKey::DAILY_QUESTS); }

static bool isQuestComplete(const Record& quest) {
  return toUnsigned(quest[DailyQuest::PROGRESS]) >= toUnsigned(quest[DailyQuest::THRESHOLD]);
}

static bool isQuestCollected(const Record& quest) {
  return quest[DailyQuest::PROGRESS] == DailyQuest::CONSUMED;
}

// New quests

Record DailyQuests::collectAndRenew() {
  Record gains = collectAll();
  // The new quests follow the current rules.
  player_.session()[LoginKey::DAILY_QUESTS] = player_.rules.value("players.new.session.daily_quests");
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
