#include "memory.h"

#include <algorithm>

#include "core/cell.h"
#include "runtime/bytes.h"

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
  for (std::uint32_t seal = 1; seal < 3; ++seal)
    progress["shards of seal " + std::to_string(seal)] = user.getPortalSealProgress(seal);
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
    all[id] = {{"amount", card->amount}, {"level", card->level}, {"limit", card->limit_bonus}};
  }
  for (const auto& [id, item] : user.inventory()) all[id] = item->amount;
  // The shards of a card don't count once the player owns it.
  for (const auto& [id, card] : user.cards()) all.erase(AllItemsDatabase::ExtractShardId(id));
  return all;
}

static bool holdsAll(const Record& now, const Record& before) {
  if (before.is_number()) return now.is_number() && now >= before;
  if (!before.is_object()) return now == before;
  return std::ranges::all_of(before.items(), [&](const auto& item) {
    return holdsAll(runtime::member(now, item.key().c_str()), item.value());
  });
}

// Removes the deck from the holdings, since it is only saved when the player leaves its screen.
static void forgetDeck(Record& holdings) {
  for (const char* key : {"deck", "cards in it"}) holdings.erase(key);
}

// Reads the server's record of a map, a list of packed cells. If it contains a cell several times, the last
// one counts.
static Places exploredPlaces(const Record& record) {
  const std::string bytes = runtime::fromBase64(runtime::toText(runtime::member(record, "worldmap")));
  Places explored;
  for (runtime::ByteReader reader(bytes); reader.left() >= sizeof(std::uint32_t);) {
    const auto word = reader.read<std::uint32_t>();
    const std::uint32_t place = word & core::CellWord::COORD_BITS_MASK;
    const bool is_explored =
        core::Cell::DecodeState(core::CellWord::cell(word)) == core::Cell::STATE_DISCOVERED;
    is_explored ? void(explored.insert(place)) : void(explored.erase(place));
  }
  return explored;
}

void Memory::rememberHoldings(GameSession& session, bool all) {
  Record things = holdingsOf(session);
  if (!all && !session.user.serializeDeckPresetsDelta().is_null()) forgetDeck(things);
  players_[session.user.qvuid()].owned = {std::move(things), all};
}

void Memory::sawResult(GameSession& session, bool was_duel, bool was_won) {
  players_[session.user.qvuid()].result = {was_duel, was_won, progressOf(session)};
}

void Memory::sawMap(const std::string& player, Places explored) {
  players_[player].explored = std::move(explored);
}

std::string Memory::missing(GameSession& session, const Record& record) const {
  const auto found = players_.find(session.user.qvuid());
  if (found == players_.end()) return "";
  const auto& [owned, result, explored] = found->second;
  if (result) {
    const Record now = progressOf(session);
    const std::string counted =
        " has changed the values to: " + now.dump() + ", from " + result->before.dump();
    const bool is_won = now["duels won"] > result->before["duels won"];
    if (result->was_duel && is_won != result->was_won)
      return (result->was_won ? "a duel that was won" : "a duel that was lost") + counted;
    const auto& values = now.items();
    const bool brought = std::any_of(values.begin(), values.end(), [&](const auto& value) {
      return value.value() > result->before[value.key()];
    });
    if (result->was_won && !brought) return "a battle that was won" + counted;
  }
  if (owned) {
    Record now = holdingsOf(session);
    if (!owned->things.contains("deck")) forgetDeck(now);
    if (owned->all ? now != owned->things : !holdsAll(now, owned->things)) {
      return "the new session has other values: " + Record::diff(owned->things, now).dump() + ", before " +
             Record::diff(now, owned->things).dump();
    }
  }
  const Places stored = exploredPlaces(record);
  const auto lost = std::ranges::count_if(explored, [&](auto place) { return !stored.contains(place); });
  if (lost > 0) return std::to_string(lost) + " explored cells are covered by fog again";
  return "";
}

void Memory::forgetAllButMap(const std::string& player) {
  if (const auto known = players_.find(player); known != players_.end())
    known->second.owned.reset(), known->second.result.reset();
}

}  // namespace lobby
