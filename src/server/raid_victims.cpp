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

// Called if too few victims were found. Adds bots to them until each slot has one. These bots have different
// names, and the cards in the player's description. They aren't in the database. Their ratings are random,
// from `lowestRating` up to `ratingRange` points more.
static void addStandIns(Game& game, const Player& player, const Record& playersDescription,
                        std::uint32_t lowestRating, std::uint32_t ratingRange, std::vector<Record>& victims) {
  Record names = game.rules.value("rules.opponents");
  const std::string platform = player.id.substr(0, player.id.find('@'));
  while (victims.size() < numSlots) {
    const std::size_t drawn = game.randomBelow(names.size());
    const std::string name = toText(names[drawn]);
    const std::string id = botId(platform, name);
    names.erase(drawn);  // each name is drawn only once, even if it is skipped below
    const std::size_t emptySlots = numSlots - victims.size();
    const bool areOthersEnough = names.size() >= emptySlots;  // the remaining names
    const bool hasPlayersPicture = looksLike(player, id);
    if (hasPlayersPicture && areOthersEnough) continue;

    Record standIn = playersDescription;
    standIn["name"] = name;
    standIn["qvuid"] = id;
    standIn["avatar"] = lobby::UserPersonalData::EMPTY;
    standIn["rating"] = lowestRating + game.randomBelow(ratingRange);
    victims.push_back(std::move(standIn));
  }
}

// Returns a victim for each slot, with a rating similar to the player's: other players, and bots.
static std::vector<Record> findSimilarVictims(Game& game, const Player& player,
                                              const Record& playersDescription) {
  static constexpr std::uint32_t reach = 300;  // largest difference between the ratings
  const std::uint32_t rating = toUnsigned(playersDescription["rating"]);
  const std::uint32_t lowest = rating - std::min(rating, reach);
  const std::uint32_t highest = rating + reach;
  constexpr std::size_t mostCandidates = 2 * numSlots;  // more than needed, since some are skipped
  std::vector<Record> victims;
  for (const std::string& id : game.database.playersRated(lowest, highest, mostCandidates)) {
    if (victims.size() == numSlots) break;
    const bool isPlayer = id == player.id;
    const bool isBotWithPlayersPicture = isBot(id) && looksLike(player, id);
    if (isPlayer || isBotWithPlayersPicture) continue;
    const Player victim = loadVictim(game, id);
    victims.push_back(describeForRaid(game, victim));
  }
  addStandIns(game, player, playersDescription, lowest, /*ratingRange=*/2 * reach, victims);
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
  const Record playersDescription = describeForRaid(game, player);
  std::vector<Record> victims = findSimilarVictims(game, player, playersDescription);
  const auto ratingOf = [](const Record& victim) { return toUnsigned(victim["rating"]); };
  std::ranges::sort(victims, /*comparison=*/{}, ratingOf);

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
