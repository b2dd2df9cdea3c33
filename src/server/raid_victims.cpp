#include "server/raid_victims.h"

#include <algorithm>
#include <cstdlib>
#include <nlohmann/json.hpp>

#include "lobby/rules/card_rules.h"
#include "lobby/rules/player_records.h"
#include "lobby/rules/user_keys.h"
#include "server/bots.h"
#include "server/game.h"

using lobby::ItemKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr std::size_t numSlots = 3;
// The largest difference between the ratings of a player and a victim
static constexpr std::uint32_t ratingReach = 300;

Record describeForRaid(const Game& game, const Player& player) {
  const lobby::AllItemsDatabase& items = player.rules.items;
  Record fusedUnits = Record::array();
  Record levels = Record::object();
  for (const std::string& card : items.unit_cards) {
    const auto* kind = items.find<lobby::InventoryUnitCardSKU>(card);
    if (kind->tierless()) continue;
    if (kind->fused && player.ownsCard(card)) fusedUnits.push_back(card);  // everybody has the others
    const std::uint32_t level = player.itemValue(card, ItemKey::LEVEL);
    if (level > 0) levels[card] = level;
  }
  Record description = {{"qvuid", player.id},
                        {"rating", toUnsigned(member(player.user(), UserKey::RATING))},
                        {"league", player.league()},
                        {"units", fusedUnits},
                        {"grinds", levels}};
  const Record& personalData = member(player.session(), UserKey::PERSONAL_DATA);
  const std::string name = toText(member(personalData, "name"));
  const bool hasName = !name.empty() && name != lobby::UserPersonalData::EMPTY;
  if (hasName) description["name"] = name;
  const std::string picture = toText(member(personalData, "avatar_url"));
  description["avatar"] = game.pictures.allowedOrDefault(picture);
  return description;
}

// Loads only those values of another player that `describeForRaid` needs.
static Player loadVictim(Game& game, const std::string& id) {
  constexpr const char* paths[] = {"user.rating", "user.league", "user.inv_items", "session.personal_data"};
  const Record values = game.database.values(Database::Table::players, id, paths);  // in the same order
  const Record& rating = values[0];
  const Record& league = values[1];
  const Record& items = values[2];
  const Record& personalData = values[3];
  Record record = {
      {"user", {{UserKey::RATING, rating}, {UserKey::LEAGUE, league}, {UserKey::INV_ITEMS, items}}},
      {"session", {{UserKey::PERSONAL_DATA, personalData}}}};
  return {game.rules, id, std::move(record), game.clock.unixTime()};
}

static bool isInClanOf(const Player& player, const std::string& id) {
  const Clan* clan = player.clan();
  return clan && clan->has(id);
}

// Draws the name of a stand-in, and removes it from the list, so that each one is drawn only once. Skips bots
// that look like the player, unless too few others are left for the empty slots.
static std::string drawStandIn(Game& game, const Player& player, Record& names, std::size_t emptySlots) {
  const std::string platform = player.id.substr(0, player.id.find('@'));
  while (true) {
    const std::size_t drawn = game.randomBelow(names.size());
    const std::string id = botId(platform, toText(names[drawn]));
    names.erase(drawn);
    const bool areOthersEnough = names.size() >= emptySlots;
    const bool isSkipped = looksLike(player, id) && areOthersEnough;
    if (!isSkipped) return id;
  }
}

// Called if too few victims were found. Adds bots to them until each slot has one. These stand-ins aren't in
// the database, and get their cards later.
static void addStandIns(Game& game, const Player& player, std::uint32_t lowestRating,
                        std::vector<Record>& victims) {
  Record names = game.rules.value("rules.opponents");
  while (victims.size() < numSlots) {
    const std::string id = drawStandIn(game, player, names, /*emptySlots=*/numSlots - victims.size());
    const std::uint32_t rating = lowestRating + game.randomBelow(2 * ratingReach);
    victims.push_back({{"qvuid", id},
                       {"name", nameOfBot(id)},
                       {"avatar", lobby::UserPersonalData::EMPTY},
                       {"rating", rating}});
  }
}

// Returns a victim for each slot, with a rating similar to the player's: players who aren't in the same clan,
// and bots.
static std::vector<Record> findSimilarVictims(Game& game, const Player& player) {
  const std::uint32_t rating = toUnsigned(member(player.user(), UserKey::RATING));
  const std::uint32_t lowest = rating - std::min(rating, ratingReach);
  const std::uint32_t highest = rating + ratingReach;
  constexpr std::size_t mostCandidates = 2 * numSlots;  // more than needed, since some are skipped
  std::vector<Record> victims;
  for (const std::string& id : game.database.playersRated(lowest, highest, mostCandidates)) {
    if (victims.size() == numSlots) break;
    const bool isPlayer = id == player.id;
    const bool isBotWithPlayersPicture = isBot(id) && looksLike(player, id);
    if (isPlayer || isBotWithPlayersPicture || isInClanOf(player, id)) continue;
    const Player victim = loadVictim(game, id);
    victims.push_back(describeForRaid(game, victim));
  }
  addStandIns(game, player, lowest, victims);
  return victims;
}

// Gives a bot the player's cards, `changedPercent` of them one level higher or, if it is negative, lower.
// Both are descriptions for clients.
static void copyCardsWithLevelChange(const Record& player, Record& bot, Game& game, int changedPercent) {
  for (const char* key : {"league", "units", "grinds"}) bot[key] = player[key];  // "grinds" has the levels
  const std::uint32_t highestLevel = lobby::altarMaxLevel(game.rules.variables);
  for (const std::string& card : game.rules.items.unit_cards) {
    const auto* kind = game.rules.items.find<lobby::InventoryUnitCardSKU>(card);
    if (kind->tierless()) continue;
    const int roll = static_cast<int>(game.randomBelow(100));
    const bool isChanged = roll < std::abs(changedPercent);
    if (!isChanged) continue;

    const std::uint32_t level = toUnsigned(member(player["grinds"], card));
    if (changedPercent > 0 && level < highestLevel) {
      bot["grinds"][card] = level + 1;
    } else if (changedPercent < 0 && level > 0) {
      bot["grinds"][card] = level - 1;
    }
  }
}

// Percentage points that are added to the share of better cards of the next victims
static constexpr char raidDifficultyKey[] = "raid_edge";

void updateRaidDifficulty(Player& player, bool victory) {
  const Record& rule = player.rules.value("rules.raid_edge");
  const int lowest = runtime::toInteger(rule["limits"][0]);
  const int highest = runtime::toInteger(rule["limits"][1]);
  const int change = runtime::toInteger(rule[victory ? "victory" : "defeat"]);
  const int before = runtime::toInteger(member(player.record, raidDifficultyKey));
  player.record[raidDifficultyKey] = std::clamp(before + change, lowest, highest);
}

std::vector<Record> findVictims(Game& game, const Player& player) {
  std::vector<Record> victims = findSimilarVictims(game, player);
  const auto ratingOf = [](const Record& victim) { return toUnsigned(victim["rating"]); };
  std::ranges::sort(victims, /*comparison=*/{}, ratingOf);

  const Record playersDescription = describeForRaid(game, player);
  // All bots get the player's cards. More of these have a higher level in later slots, and after victories.
  const int percentForVictories = runtime::toInteger(member(player.record, raidDifficultyKey));
  for (std::size_t slot = 0; slot < victims.size(); ++slot) {
    Record& victim = victims[slot];
    if (!isBot(toText(victim["qvuid"]))) continue;
    const Record& percentBySlot = game.rules.value("rules.raid_stand_ins");
    const int changedPercent = runtime::toInteger(percentBySlot.at(slot)) + percentForVictories;
    copyCardsWithLevelChange(playersDescription, victim, game, changedPercent);
  }
  return victims;
}

}  // namespace server
