#include "server/replays.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "server/game.h"

using runtime::Record, runtime::toNumber;
using Table = server::Database::Table;

namespace server {

static constexpr std::size_t checkedAtOnce = 3;

bool Replays::isOld(double unixTime) const {
  return unixTime + game_.rules.number("rules.database.replay_days") * core::MS_IN_DAY <
         game_.clock.unixTime();
}

// The total size of all duels is saved, since computing it means reading them all.

static constexpr char sizeOfDuelsKey[] = "duels_kept";

std::uint64_t Replays::sizeOfDuels() const {
  const std::optional<Record> saved = game_.database.find(Table::state, sizeOfDuelsKey);
  return saved ? (*saved)["bytes"].get<std::uint64_t>() : game_.database.size(Table::duels);
}

void Replays::setSizeOfDuels(std::uint64_t bytes) {
  game_.database.save(Table::state, sizeOfDuelsKey, {{"bytes", bytes}});
}

void Replays::keep(const std::string& uuid, const Record& duel) {
  const std::uint64_t before = sizeOfDuels();
  game_.database.save(Table::duels, uuid, duel);
  setSizeOfDuels(before + game_.database.size(Table::duels, uuid));

  const std::uint64_t limit = std::uint64_t{game_.rules.number("rules.database.replay_mb")} << 20;  // bytes
  if (sizeOfDuels() <= limit) return;
  // More than the chat's 50 lines, since duels to which they link are kept.
  static constexpr std::size_t mostAtOnce = 60;
  for (const std::string& oldest : game_.database.oldestDuels(mostAtOnce)) {
    if (sizeOfDuels() > limit) forgetDuelUnlessInChat(oldest);
  }
}

// Deletes a duel, unless the chat still offers to watch it.
void Replays::forgetDuelUnlessInChat(const std::string& uuid) {
  if (game_.database.mentions(Table::chats, Chat::events, uuid)) return;
  const std::uint64_t all = sizeOfDuels(), freed = game_.database.size(Table::duels, uuid);
  setSizeOfDuels(all - std::min(all, freed));
  game_.database.remove(Table::duels, uuid);
}

void Replays::forgetOldDuels() {
  static constexpr const char* pathOfTime[] = {"creation"};
  const std::vector<std::string> ids = game_.database.idsAfter(Table::duels, lastCheckedDuel_, checkedAtOnce);
  lastCheckedDuel_ = ids.empty() ? "" : ids.back();  // "" begins again with the first duel
  for (const std::string& id : ids) {
    if (isOld(toNumber(game_.database.values(Table::duels, id, pathOfTime)[0]))) forgetDuelUnlessInChat(id);
  }
}

void Replays::forgetOldWars() {
  const std::vector<std::string> ids = game_.database.idsAfter(Table::wars, lastCheckedWar_, checkedAtOnce);
  lastCheckedWar_ = ids.empty() ? "" : ids.back();  // "" begins again with the first war
  for (const std::string& id : ids) {
    const ClanWar war(game_.rules, *game_.database.find(Table::wars, id));
    const bool isOldWar = war.over() && isOld(toNumber(war.snapshot()["reg_date"]));
    if (isOldWar && !isLinkedInLogOrMail(id, war)) game_.database.remove(Table::wars, id);
  }
}

// Whether a clan's log or a fighter's mail still offers to watch the war
bool Replays::isLinkedInLogOrMail(const std::string& id, const ClanWar& war) const {
  for (const std::uint32_t team : {0u, 1u}) {
    if (game_.database.mentions(Table::clans, Clan::keyOf(war.tag(team)), id)) return true;
  }
  return std::ranges::any_of(war.fighters(), [&](const ClanWar::Fighter& fighter) {
    return game_.database.mentions(Table::mailboxes, fighter.id, id);
  });
}

}  // namespace server
