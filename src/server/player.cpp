#include "server/player.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/rules/achievements_set.h"
#include "lobby/rules/daily_quest.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "server/clan.h"
#include "server/rules.h"

using lobby::DailyQuest, lobby::Resource, lobby::resourceOf, lobby::ResourceType;
using lobby::ItemKey, lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber, runtime::toText,
    runtime::toUnsigned;

namespace server {

Player::Player(const Rules& rules, std::string id, Record saved, double unixTime)
    : id(std::move(id)),
      now(unixTime - toNumber(member(member(saved, "user"), UserKey::REG_DATE))),  // since the registration
      formerClan(toText(member(member(saved, "user"), UserKey::CLAN_TAG))),
      formerCoinsEarned(
          toUnsigned(member(member(member(saved, "user"), UserKey::STATS), "softcurrency_earned"))),
      rules(rules),
      record(std::move(saved)) {  // after the members that read `saved`
  applyPassedTime();
}

Record& Player::user() { return record["user"]; }
Record& Player::session() { return record["session"]; }
const Record& Player::user() const { return member(record, "user"); }
const Record& Player::session() const { return member(record, "session"); }

std::string Player::name() const { return toText(member(member(session(), UserKey::PERSONAL_DATA), "name")); }

std::uint32_t Player::coinsEarned() const {
  return toUnsigned(member(member(user(), UserKey::STATS), "softcurrency_earned"));
}

// The actual time is saved, too, since new players may begin with an earlier REG_DATE, that of their model.
double Player::registrationTime() const {
  const Record& actualTime = member(record, "registered");
  return toNumber(actualTime.is_null() ? member(user(), UserKey::REG_DATE) : actualTime);
}

static std::uint32_t sumWithoutOverflow(std::uint32_t one, std::uint32_t other) {
  return one + std::min(other, std::numeric_limits<std::uint32_t>::max() - one);
}

std::uint32_t increase(Record& counter, std::uint32_t amount) {
  const std::uint32_t sum = sumWithoutOverflow(toUnsigned(counter), amount);
  counter = sum;
  return sum;
}

std::uint32_t countEvent(Record& period, double now, double length) {
  // A start in the far future was saved while the system clock was ahead.
  const bool isCurrent = period.is_object() && std::abs(now - toNumber(period["begun"])) < length;
  if (!isCurrent) period = {{"begun", now}, {"times", 0}};
  return increase(period["times"], 1);
}

// A sliding window, such as 24 hours, is saved as a list of parts (hours), each with its start and its sum.
static constexpr double partsPerWindow = 24;
static constexpr std::size_t partStart = 0, partSum = 1;

static bool isOutsideWindow(const Record& part, double now, double windowLength) {
  const double sinceStart = now - toNumber(part[partStart]), partLength = windowLength / partsPerWindow;
  const bool hasLeftWindow = sinceStart >= windowLength + partLength;  // 24 hours after the part's end
  // If the system clock was set back since, a part begins in the future. It still counts, so that small
  // corrections don't reset any limits, but not if the clock was ahead by more than a window.
  const bool isFarInFuture = sinceStart < -windowLength;
  return hasLeftWindow || isFarInFuture;
}

double recentSum(const Record& recent, double now, double length) {
  double sum = 0;
  for (const Record& part : recent) {
    if (!isOutsideWindow(part, now, length)) sum += toNumber(part[partSum]);
  }
  return sum;
}

// Adds to the newest part, or begins a new one. `recent` has a [start, sum] for each part, oldest first.
void addRecent(Record& recent, double amount, double now, double length) {
  if (!recent.is_array()) recent = Record::array();
  std::erase_if(recent.get_ref<Record::array_t&>(),
                [&](const Record& part) { return isOutsideWindow(part, now, length); });
  const double partLength = length / partsPerWindow;
  if (!recent.empty() && now < toNumber(recent.back()[partStart]) + partLength) {
    Record& sum = recent.back()[partSum];
    sum = toNumber(sum) + amount;
  } else {
    recent.push_back({now, amount});
  }
}

// Balances

std::uint32_t Player::total(std::string_view name) const {
  const Resource& resource = resourceOf(name);
  const std::uint32_t free = toUnsigned(member(user(), resource.free_key)),
                      bought = resource.bought_key ? toUnsigned(member(user(), resource.bought_key)) : 0;
  return sumWithoutOverflow(free, bought);
}

std::uint32_t Player::gain(std::string_view name, std::uint32_t amount) {
  const Resource& resource = resourceOf(name);
  if (resource.earned) increase(user()[UserKey::STATS][resource.earned->name], amount);
  if (resource.name == ResourceType::COINS) shareWithClan(amount);
  return receive(name, amount);
}

std::uint32_t Player::receive(std::string_view name, std::uint32_t amount) {
  increase(user()[resourceOf(name).free_key], amount);
  return total(name);
}

// Resources that weren't bought with money are spent first.
std::uint32_t Player::pay(std::string_view name, std::uint32_t amount) {
  const Resource& resource = resourceOf(name);
  const std::uint32_t reserved = resource.name == ResourceType::COINS ? coinsInBet : 0;
  rejectUnless(total(name) >= amount + reserved, "not enough");

  const std::uint32_t free = toUnsigned(member(user(), resource.free_key)), fromFree = std::min(free, amount),
                      fromBought = amount - fromFree;
  user()[resource.free_key] = free - fromFree;
  if (fromBought > 0) user()[resource.bought_key] = toUnsigned(user()[resource.bought_key]) - fromBought;
  spent[resource.name] += amount;
  return total(name);
}

void Player::updateTotals(Record& answer) const {
  for (const Resource& resource : lobby::resources) {
    for (const std::string_view name : {std::string_view(resource.total_key), resource.name}) {
      if (answer.contains(name)) answer[name] = total(resource.name);
    }
  }
  if (answer.contains("quest_update")) fillInQuestProgress(answer["quest_update"]);
}

// Fills in the current progress. The list has three values per quest: id, progress, start of the next day.
void Player::fillInQuestProgress(Record& questUpdate) const {
  static constexpr std::size_t valuesPerQuest = 3;
  for (std::size_t i = 0; i + valuesPerQuest <= questUpdate.size(); i += valuesPerQuest) {
    const std::string id = toText(questUpdate[i]);
    Record &progress = questUpdate[i + 1], &nextDay = questUpdate[i + 2];
    const Record& quest = member(member(session(), LoginKey::DAILY_QUESTS), id);
    progress = quest.is_null() ? Record(0) : quest[DailyQuest::PROGRESS];
    nextDay = member(session(), LoginKey::NEXT_DAY_TIME_MS);
  }
}

std::uint32_t Player::withBonuses(std::string_view name, std::uint32_t amount, bool inDuel) const {
  if (resourceOf(name).name != ResourceType::COINS) return amount;
  const std::uint32_t rank = amountOf(platform::StaticConfig::MILITARY_RANK_ID);
  return rules.variables.earnedCoins(amount, rank, vip(), inDuel);
}

std::uint32_t Player::earn(std::string_view name, std::uint32_t amount, bool inDuel) {
  const std::uint32_t earned = withBonuses(name, amount, inDuel);
  gain(name, earned);
  return earned;
}

// The clan's treasury gets an additional tenth of the income, and the player's honour a hundredth of that.
void Player::shareWithClan(std::uint32_t coins) {
  Clan* ownClan = clan();
  if (!ownClan) return;
  const std::uint32_t addition = coins / 10;
  ownClan->gain(addition);
  increase(user()[UserKey::PENDING_HONOR_X100], addition);  // a hundredth of a point for each coin
}

std::uint32_t Player::countedForAchievements(const char* statistic) const {
  return toUnsigned(member(member(user(), UserKey::STATS), statistic)) -
         toUnsigned(member(member(record, "unearned"), statistic));  // duels without a reward
}

void Player::increment(const char* statistic, bool earns) {
  increase(user()[UserKey::STATS][statistic], 1);
  if (!earns) increase(record["unearned"][statistic], 1);  // `countedForAchievements` subtracts these

  const std::string_view name = statistic;
  if (name == StatisticKey::BOSS_KILLS || name == StatisticKey::RESBOSS_KILLS) {
    // Revived bosses count towards the same quests and achievements as other bosses.
    const std::uint32_t allBosses = countedForAchievements(StatisticKey::BOSS_KILLS) +
                                    countedForAchievements(StatisticKey::RESBOSS_KILLS);
    advanceGoals(StatisticKey::BOSS_KILLS, allBosses, earns);
  } else {
    advanceGoals(name, countedForAchievements(statistic), earns);
  }
}

// Advances daily quests if `earns` is true, and marks the achievements that `total` is enough for.
void Player::advanceGoals(std::string_view statistic, std::uint32_t total, bool earns) {
  for (const lobby::QuestType& quest : lobby::QuestType::all_known) {
    if (earns && quest.statistic == statistic) advanceQuest(quest.id);
  }
  static constexpr std::pair<std::string_view, std::uint32_t> achievements[] = {
      {StatisticKey::TROPHIES_GOT, lobby::AchievementsSet::GATHERER},
      {StatisticKey::BOOSTERS_GOT, lobby::AchievementsSet::COLLECTOR},
      {StatisticKey::CARD_UPGRADE_ATTEMPTS, lobby::AchievementsSet::ENCHANTER},
      {StatisticKey::DUELS_PLAYED, lobby::AchievementsSet::DUELIST},
      {StatisticKey::RAIDS_MADE, lobby::AchievementsSet::RAIDER},
      {StatisticKey::BOSS_KILLS, lobby::AchievementsSet::HUNTER},
      {StatisticKey::PORTALS_COMPLETED, lobby::AchievementsSet::WALKER}};
  for (const auto& [statisticOfCategory, category] : achievements) {
    if (statisticOfCategory == statistic) updateAchievements(category, total);
  }
}

// Marks the achievements of a category that the player has reached. Each is a bit; a category has three.
void Player::updateAchievements(std::uint32_t category, std::uint32_t reached) {
  std::uint32_t achieved = toUnsigned(member(user(), UserKey::ACHIEVEMENTS));
  const auto& thresholds = rules.variables.achievement_thresholds[category];
  for (std::uint32_t tier = 0; tier < thresholds.size(); ++tier) {
    const std::uint32_t bit = 3 * category + tier;
    if (reached >= thresholds[tier]) achieved |= 1u << bit;
  }
  user()[UserKey::ACHIEVEMENTS] = achieved;
}

// Items

std::uint32_t Player::amountOf(const std::string& item) const { return itemValue(item, ItemKey::AMOUNT); }

std::uint32_t Player::itemValue(const std::string& item, const char* field) const {
  return toUnsigned(member(member(member(member(user(), UserKey::INV_ITEMS), "items"), item), field));
}

void Player::addItem(const std::string& item, std::uint32_t amount) {
  increase(user()[UserKey::INV_ITEMS]["items"][item][ItemKey::AMOUNT], amount);
}

// A golden card with a level is black.
bool Player::hasBlack(const std::string& card) const { return itemValue(card, ItemKey::LEVEL) > 0; }

void Player::addGoldenCards(const std::vector<std::string>& cards, Record& answer) {
  for (const std::string& card : cards) {
    addItem(card);
    turnBlackDuplicatesIntoScrolls(card, answer);
  }
}

void Player::blacken(const std::string& card, Record& answer) {
  static constexpr int blackLevel = 1;  // golden cards have level 0, and are used up when they are played
  if (amountOf(card) == 0) addItem(card);
  user()[UserKey::INV_ITEMS]["items"][card][ItemKey::LEVEL] = blackLevel;
  turnBlackDuplicatesIntoScrolls(card, answer);
}

// Turns all copies of a black card but one into scrolls. Other cards don't change.
void Player::turnBlackDuplicatesIntoScrolls(const std::string& card, Record& answer) {
  const std::uint32_t copies = amountOf(card);
  if (!hasBlack(card) || copies < 2) return;
  user()[UserKey::INV_ITEMS]["items"][card][ItemKey::AMOUNT] = 1;
  const std::uint32_t scrolls = (copies - 1) * rules.number("rules.scrolls_per_card");
  increase(answer["scrolls_gain"], scrolls);
  answer["scrolls"] = gain("scrolls", scrolls);
}

void Player::removeItem(const std::string& item) {
  const std::uint32_t owned = amountOf(item);
  rejectUnless(owned > 0, "no such item");
  Record& items = user()[UserKey::INV_ITEMS]["items"];
  if (owned > 1) {
    items[item][ItemKey::AMOUNT] = owned - 1;
  } else {
    items.erase(item);
    removeFromDecks(item);
  }
}

void Player::removeFromDecks(const std::string& card) {
  for (const char* key : {"deck1", "deck2", "deck3"}) {
    lobby::DeckPreset deck(rules.items);
    deck.deserialize(toText(member(user(), key)));
    if (deck.getCardsNumber(card) == 0) continue;
    deck.setCardsNumber(card, 0);
    user()[key] = deck.serialize();
  }
}

bool Player::ownsCard(const std::string& card) const {
  return amountOf(card) > 0 || runtime::holds(rules.items.default_cards, card);
}

bool Player::addShards(const std::string& card, std::uint32_t amount) {
  const std::string shards = lobby::AllItemsDatabase::ExtractShardId(card);
  addItem(shards, amount);
  const bool isComplete = amountOf(shards) >= rules.variables.CONQUEST_CARD_SHARDS_REQUIRED;
  // The skill of such a card is unlocked from the beginning.
  if (isComplete) user()[UserKey::INV_ITEMS]["items"][card] = {{ItemKey::AMOUNT, 1}, {ItemKey::SKILL, 1}};
  return isComplete;
}

static std::string keyOfCurrentDeck(const Record& user) {
  const std::uint32_t index = toUnsigned(member(user, UserKey::CURR_DECK_PRESET));
  return "deck" + std::to_string(index + 1);
}

lobby::DeckPreset Player::deck() const {
  lobby::DeckPreset deck(rules.items);
  deck.deserialize(toText(member(user(), keyOfCurrentDeck(user()))));
  return deck;
}

void Player::setDeck(const lobby::DeckPreset& deck) { user()[keyOfCurrentDeck(user())] = deck.serialize(); }

// VIP, league and rating

bool Player::vip() const {
  const double bonusTime = toNumber(member(user(), UserKey::VIP_BONUS_DAYS)) * core::MS_IN_DAY;
  return toNumber(member(session(), UserKey::VIP_ENDS_MS)) + bonusTime > now;
}

void Player::renewSubscription() {
  if (!member(record, "subscription").is_object()) return;
  Record& subscription = record["subscription"];
  const double formerEnd = toNumber(subscription["ends_ms"]);
  if (formerEnd > now) return;
  if (subscription["pending_cancel"] == true) {
    record.erase("subscription");
    return;
  }

  // Several periods may have begun while the player was away.
  const double period = std::max(1.0, toNumber(subscription["period_days"])) * core::MS_IN_DAY;
  const double begunPeriods = std::floor((now - formerEnd) / period) + 1, added = period * begunPeriods;
  subscription["ends_ms"] = formerEnd + added;
  // VIP may end later, by days that were bought separately. These follow the new period.
  const double vipEnd = toNumber(member(session(), UserKey::VIP_ENDS_MS));
  session()[UserKey::VIP_ENDS_MS] = std::max(formerEnd, vipEnd) + added;
}

double Player::prolongVip(std::uint32_t days) {
  double ends = toNumber(member(session(), UserKey::VIP_ENDS_MS));
  if (ends < now) {
    // Bonus days follow the others. Of three bonus days, two remain if the others ended yesterday.
    const double bonusDays = toNumber(member(user(), UserKey::VIP_BONUS_DAYS));
    ends = std::max(now, ends + bonusDays * core::MS_IN_DAY);
    user()[UserKey::VIP_BONUS_DAYS] = 0;  // `ends` includes them now
  }
  ends += days * core::MS_IN_DAY;
  session()[UserKey::VIP_ENDS_MS] = ends;
  return ends;
}

std::uint32_t Player::league() const { return toUnsigned(member(user(), UserKey::LEAGUE)); }

std::int32_t Player::changeRating(std::int32_t gain) {
  const std::int32_t before = toInteger(member(user(), UserKey::RATING)), rating = std::max(before + gain, 0);
  user()[UserKey::RATING] = rating;

  // A lower rating doesn't lower the league.
  const auto leagueOfRating = std::ranges::count_if(
      rules.variables.league_thresholds,
      [&](std::uint32_t threshold) { return static_cast<std::uint32_t>(rating) >= threshold; });
  user()[UserKey::LEAGUE] = std::max(league(), static_cast<std::uint32_t>(leagueOfRating));
  return rating - before;
}

std::optional<std::uint32_t> Player::clanBuildingLevel(const std::string& building) const {
  const Clan* ownClan = clan();
  return ownClan ? ownClan->building(building) : std::nullopt;
}

// No waiting time or upgrade is this long. One that ends later was saved while the system clock was ahead.
static constexpr double mostAhead = 30 * core::MS_IN_DAY;

// Called when the player is loaded, to catch up with the time since then
void Player::applyPassedTime() {
  renewSubscription();
  resetImpossibleWaits();

  const auto isOver = [this](const Record& endInSeconds) {  // 0 if nothing is waiting
    const double end = toNumber(endInSeconds) * 1000;
    const bool isImpossible = end > now + mostAhead;  // saved while the system clock was ahead
    return end != 0 && (now + clockTolerance >= end || isImpossible);
  };
  std::vector<std::string> upgraded;
  for (auto& [id, item] : user()[UserKey::INV_ITEMS]["items"].items()) {
    if (isOver(member(item, ItemKey::TIMER_END))) item[ItemKey::TIMER_END] = 0;
    if (isOver(member(item, ItemKey::UPGRADE_END))) upgraded.push_back(id);
  }
  for (const std::string& building : upgraded) completeUpgrade(building);
}

// Resets the starts and ends of waiting times that were saved while the system clock was ahead.
void Player::resetImpossibleWaits() {
  for (const char* wait :
       {LoginKey::DRAGONEGG_REGEN_TIME_MS, LoginKey::SECRET_END_TIME_MS, UserKey::WEEKLYEVENT_CD_END_MS,
        LoginKey::NEXT_FIRST_VICTORY_MS, UserKey::RAID_TRIALS_RESET_MS, LoginKey::LAST_TICKET_SENT_MS,
        LoginKey::LOTTERY_END_TIME_MS, UserKey::EXPTS_REGEN_START_MS, UserKey::RESPTS_REGEN_START_MS,
        UserKey::PORTAL_SHARD_REGEN_START_MS}) {
    if (toNumber(member(user(), wait)) > now + mostAhead) user()[wait] = 0;
  }
}

void Player::completeUpgrade(const std::string& building) {
  Record& item = user()[UserKey::INV_ITEMS]["items"][building];
  item[ItemKey::UPGRADE_END] = 0;
  item[ItemKey::LEVEL] = toUnsigned(member(item, ItemKey::LEVEL)) + 1;

  // The builder's achievements need a level that all mines have reached.
  std::uint32_t lowestMine = std::numeric_limits<std::uint32_t>::max();
  for (const std::string& mine : rules.items.mines) {
    const std::uint32_t level = amountOf(mine) > 0 ? itemValue(mine, ItemKey::LEVEL) : 0;
    lowestMine = std::min(lowestMine, level);
  }
  updateAchievements(lobby::AchievementsSet::BUILDER, lowestMine);
}

// Points

lobby::RegeneratingPool Player::pool(const std::string& name) const {
  lobby::RegeneratingPool pool{.regen_start_time = {}, .extra = toUnsigned(member(user(), name + "_extra"))};
  const Record& start = member(user(), name + "_regen_start_ms");
  if (start.is_number()) pool.regen_start_time = toNumber(start) * 0.001;  // in seconds
  return pool;
}

std::uint32_t Player::points(const std::string& name, lobby::RegeneratingPool::Rate rate) const {
  return pool(name).points(now * 0.001, rate);
}

void Player::spendPoints(const std::string& name, std::uint32_t amount, lobby::RegeneratingPool::Rate rate,
                         double since) {
  // For example, a player has used 5 points since noon (`since`), and had 3 at noon. These 3 are spent as of
  // noon, so that the pool has been regenerating from then on.
  lobby::RegeneratingPool pool = this->pool(name);
  const double start = since * 0.001;  // the pool's times are in seconds
  const std::uint32_t spentAtStart = std::min(amount, pool.points(start, rate));
  pool.consume(spentAtStart, start, rate);

  // The other 2 must have regenerated since noon, and are spent now.
  const std::uint32_t spentLater = amount - spentAtStart;
  double end = now * 0.001;
  const bool isTooEarly = pool.points(end, rate) < spentLater;
  if (isTooEarly) end = (now + clockTolerance) * 0.001;  // the client's clock may be ahead
  rejectUnless(pool.points(end, rate) >= spentLater, "not enough points");
  pool.consume(spentLater, end, rate);

  user()[name + "_extra"] = pool.extra;
  if (pool.regen_start_time) user()[name + "_regen_start_ms"] = *pool.regen_start_time * 1000;
}

// Daily quests

// Returns when the day that contains `time` has begun. Days begin at a fixed hour, such as 01:00 UTC. Both
// times are on the player's game clock, which is 0 at the registration.
double Player::startOfDay(double time) const {
  // Whole milliseconds, since a rounding error could otherwise lead to the day before.
  const double registration = std::ceil(toNumber(member(user(), UserKey::REG_DATE)));
  const double startOf1970 = rules.number("rules.day_begins_at") * core::MS_IN_HOUR - registration;
  return std::floor((time - startOf1970) / core::MS_IN_DAY) * core::MS_IN_DAY + startOf1970;
}

Record Player::beginDayIfDue() {
  Record& savedEnd = session()[LoginKey::NEXT_DAY_TIME_MS];
  // If days ended at 03:00 when this was saved, but now end at 01:00, the day ends at 01:00, too.
  const double dayEnd = startOfDay(toNumber(savedEnd));
  savedEnd = startOfDay(now) + core::MS_IN_DAY;
  if (now < dayEnd) return nullptr;

  Record gains = collectDueQuests();
  // The new quests follow the current rules.
  session()[LoginKey::DAILY_QUESTS] = rules.value("players.new.session.daily_quests");
  // Bonuses are counted instead of days, so players who stay away for days don't miss any.
  const bool hasLoggedInBefore = member(record, "logins") > 0;
  if (hasLoggedInBefore) {
    const std::size_t slots = std::max<std::size_t>(1, rules.variables.dailybonus_tab.size());
    session()[LoginKey::DAILYBONUS_SLOT] = toUnsigned(member(record, "bonuses")) % slots;
  }
  return gains;
}

// Pays completed quests whose reward the player hasn't collected, and returns the sums of what was paid.
Record Player::collectDueQuests() {
  const auto findDue = [this] {
    return std::ranges::find_if(lobby::QuestType::all_known, [this](const lobby::QuestType& quest) {
      return canCollectQuest(std::string(quest.id));
    });
  };
  Record gains;
  // Searches all quests again each time, since paying one may reveal another completed one.
  for (auto quest = findDue(); quest != lobby::QuestType::all_known.end(); quest = findDue()) {
    const Record reward = collectQuest(std::string(quest->id));
    for (const auto& [name, value] : reward.items()) {
      if (name.ends_with("_gain")) increase(gains[name], toUnsigned(value));
    }
  }
  return gains;
}

// Counts an event for a quest, even if the quest is still hidden behind a different one.
void Player::advanceQuest(std::string_view name) {
  Record& quests = session()[LoginKey::DAILY_QUESTS];
  if (!quests.contains(name)) return;
  Record& progress = quests[name][DailyQuest::PROGRESS];
  const bool isComplete = toUnsigned(progress) >= toUnsigned(quests[name][DailyQuest::THRESHOLD]);
  if (isComplete) return;
  increase(progress, 1);
  questUpdate_.push_back(name);
  questUpdate_.push_back(progress);
  questUpdate_.push_back(session()[LoginKey::NEXT_DAY_TIME_MS]);
}

void Player::addQuestProgress(Record& answer) const {
  if (!questUpdate_.is_null()) answer["quest_update"] = questUpdate_;
}

// Whether the reward can be collected: the quest is complete, not collected yet, and not hidden by another.
bool Player::canCollectQuest(const std::string& name) const {
  const Record& quests = member(session(), LoginKey::DAILY_QUESTS);
  const Record& quest = member(quests, name);
  const auto isCollected = [](const Record& quest) {
    return quest[DailyQuest::PROGRESS] == DailyQuest::CONSUMED;
  };
  if (quest.is_null() || isCollected(quest)) return false;

  const bool hasPrevious = quest.size() > DailyQuest::DEPENDS_ON;
  const Record& previous = member(quests, hasPrevious ? toText(quest[DailyQuest::DEPENDS_ON]) : "");
  const bool isHidden = !previous.is_null() && !isCollected(previous);
  const bool isComplete = toUnsigned(quest[DailyQuest::PROGRESS]) >= toUnsigned(quest[DailyQuest::THRESHOLD]);
  return isComplete && !isHidden;
}

Record Player::collectQuest(const std::string& name) {
  Record& quests = session()[LoginKey::DAILY_QUESTS];
  rejectUnless(canCollectQuest(name), "not all conditions are met");
  Record& quest = quests[name];
  quest[DailyQuest::PROGRESS] = DailyQuest::CONSUMED;
  increment(StatisticKey::QUESTS_DONE);

  Record answer;
  const std::pair<const char*, unsigned> rewards[] = {{"hardcurrency", DailyQuest::EMERALDS},
                                                      {"softcurrency", DailyQuest::COINS},
                                                      {"catalysts", DailyQuest::CATALYSTS}};
  for (const auto& [resource, field] : rewards) {
    const std::uint32_t amount = toUnsigned(quest[field]);
    if (amount == 0) continue;
    answer[std::string(resource) + "_gain"] = earn(resource, amount);
    answer[resource] = total(resource);
  }

  const std::uint32_t formerLeague = league();
  const bool isAtTop = formerLeague == lobby::LeagueType::TOP_LEAGUE;
  const std::int32_t rating = isAtTop ? 0 : toInteger(quest[DailyQuest::RATING]);
  if (rating != 0) {
    answer["rating_gain"] = changeRating(rating);
    answer["rating"] = user()[UserKey::RATING];
    if (league() != formerLeague) answer["new_league"] = league();
  }
  return answer;
}

}  // namespace server
