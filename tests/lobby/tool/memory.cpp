#include "memory.h"

#include <algorithm>

#include "core/cell.h"
#include "runtime/bytes.h"
#include "runtime/encodings.h"

namespace lobby {

using runtime::Record;

// Returns the values that can increase in battles.
static Record progressOf(GameSession& session) {
  const User& user = session.user;
  Record progress = {{"duels won", user.stats.duel_victories},
                     {"raids", user.stats.raids_made},
                     {"bosses beaten", user.stats.boss_kills},
                     {"revived bosses beaten", user.stats.resboss_kills},
                     {"coins", user.softCurrency()}};
  for (std::uint32_t seal = 1; seal < 3; ++seal) {
    progress["shards of seal " + std::to_string(seal)] = user.getPortalSealProgress(seal);
  }
  return progress;
}

// Returns all values that only the player's own actions change.
static Record holdingsOf(GameSession& session) {
  User& user = session.user;
  Record all = {{"coins", user.softCurrency()},
                {"emeralds", user.hardCurrency()},
                {"catalysts", user.catalysts()},
                {"tomes", user.tomes()},
                {"scrolls", user.scrolls()},
                {"runes", user.runes()},
                {"honor", user.honor()},
                {"miners", user.miners()},
                {"chestkeys", user.chestkeys()},
                {"tickets", user.lotteryTickets()},
                {"rating", user.rating()},
                {"league", user.league()},
                {"clan", user.clanTag.value_or("")},
                {"deck", user.currentDeckIndex()},
                {"cards in it", user.currentDeck().serialize()}};
  for (const auto& [id, card] : user.cards()) {
    all[id] = {{"amount", card->amount}, {"level", card->level()}, {"limit", card->limit_bonus}};
  }
  for (const auto& [id, item] : user.inventory()) all[id] = item->amount;
  // The shards of a card don't count once the player owns it.
  for (const auto& [id, card] : user.cards()) all.erase(AllItemsDatabase::ExtractShardId(id));
  return all;
}

// Removes the deck from the holdings, since it is only saved when the player leaves its screen.
static void removeDeck(Record& holdings) {
  holdings.erase("deck");
  holdings.erase("cards in it");
}

// Whether nothing is missing: numbers may have increased, but all other values must be the same.
static bool hasKeptAll(const Record& before, const Record& now) {
  if (before.is_number()) return now.is_number() && now >= before;
  if (!before.is_object()) return now == before;
  for (const auto& [name, value] : before.items()) {
    if (!hasKeptAll(value, runtime::member(now, name.c_str()))) return false;
  }
  return true;
}

// Whether at least one number has increased.
static bool hasIncreased(const Record& before, const Record& now) {
  for (const auto& [name, value] : now.items()) {
    if (value > before[name]) return true;
  }
  return false;
}

// Reads the world map in a player's record on the server, which contains a list of packed cells.
static Places savedPlaces(const Record& player) {
  const std::string bytes = runtime::fromBase64(runtime::toText(runtime::member(player, "worldmap")));
  runtime::ByteReader reader(bytes);
  Places explored;
  while (reader.left() >= sizeof(std::uint32_t)) {
    const auto word = reader.read<std::uint32_t>();
    const std::uint32_t place = word & core::CellWord::COORD_BITS_MASK;
    const std::uint32_t state = core::Cell::DecodeState(core::CellWord::cell(word));
    // If the list contains a cell several times, the last one counts.
    if (state == core::Cell::STATE_DISCOVERED) {
      explored.insert(place);
    } else {
      explored.erase(place);
    }
  }
  return explored;
}

void Memory::rememberHoldings(GameSession& session, bool isFinal) {
  Record values = holdingsOf(session);
  if (!isFinal) {
    const bool isDeckUnsaved = !session.user.serializeDeckPresetsDelta().is_null();
    if (isDeckUnsaved) removeDeck(values);
  }
  players_[session.user.qvuid()].holdings = {std::move(values), isFinal};
}

void Memory::rememberResult(GameSession& session, bool wasDuel, bool wasWon) {
  players_[session.user.qvuid()].result = {wasDuel, wasWon, progressOf(session)};
}

void Memory::rememberMap(const std::string& player, Places explored) {
  players_[player].explored = std::move(explored);
}

void Memory::forgetAllButMap(const std::string& player) {
  const auto found = players_.find(player);
  if (found == players_.end()) return;
  Known& known = found->second;
  known.holdings.reset();
  known.result.reset();
}

std::string Memory::findLoss(GameSession& session, const Record& saved) const {
  const auto found = players_.find(session.user.qvuid());
  if (found == players_.end()) return "";
  const Known& known = found->second;

  std::string loss;
  if (known.result) loss = checkResult(*known.result, progressOf(session));
  if (loss.empty() && known.holdings) loss = checkHoldings(*known.holdings, holdingsOf(session));
  if (loss.empty()) loss = checkMap(known.explored, savedPlaces(saved));
  return loss;
}

// A duel must be counted as the victory or defeat that the player has seen. Any victory must bring something.
std::string Memory::checkResult(const Result& result, const Record& progress) {
  const Record& before = result.progressBefore;
  const std::string change = " has changed the values to: " + progress.dump() + ", from " + before.dump();
  const bool isCountedAsWon = progress["duels won"] > before["duels won"];
  if (result.wasDuel && result.wasWon && !isCountedAsWon) return "a duel that was won" + change;
  if (result.wasDuel && !result.wasWon && isCountedAsWon) return "a duel that was lost" + change;
  if (result.wasWon && !hasIncreased(before, progress)) return "a battle that was won" + change;
  return "";
}

std::string Memory::checkHoldings(const Holdings& before, Record now) {
  const bool isDeckKnown = before.values.contains("deck");
  if (!isDeckKnown) removeDeck(now);
  const bool isRight = before.isFinal ? now == before.values : hasKeptAll(before.values, now);
  if (isRight) return "";

  const Record newValues = Record::diff(before.values, now);
  const Record oldValues = Record::diff(now, before.values);
  return "the new session has other values: " + newValues.dump() + ", before " + oldValues.dump();
}

std::string Memory::checkMap(const Places& explored, const Places& saved) {
  const auto isLost = [&](std::uint32_t place) { return !saved.contains(place); };
  const auto lost = std::ranges::count_if(explored, isLost);
  if (lost == 0) return "";
  return std::to_string(lost) + " explored cells are covered by fog again";
}

}  // namespace lobby
