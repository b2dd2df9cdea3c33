#include "server/replays.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "server/game.h"

using runtime::Record, runtime::toNumber;
using Table = server::Database::Table;

namespace server {

static constexpr std::size_t atOnce = 3;

bool Replays::isOld(double unixTime) const {
  return unixTime + game_.rules.number("rules.database.replay_days") * core::MS_IN_DAY <
         game_.clock.unixTime();
}

// The total size of all duels is saved, since computing it means reading them all.

static constexpr char duelsKept[] = "duels_kept";

std::uint64_t Replays::sizeOfDuels() const {
  const std::optional<Record> known = game_.database.find(Table::state, duelsKept);
  return known ? (*known)["bytes"].get<std::uint64_t>() : game_.database.size(Table::duels);
}

void Replays::setSizeOfDuels(std::uint64_t bytes) {
  game_.database.save(Table::state, duelsKept, {{"bytes", bytes}});
}

void Replays::keep(const std::string& uuid, const Record& duel) {
  const std::uint64_t before = sizeOfDuels(),
                      most = std::uint64_t{game_.rules.number("rules.database.replay_mb")} << 20;
  game_.database.save(Table::duels, uuid, duel);
  setSizeOfDuels(before + game_.database.size(Table::duels, uuid));
  // How many duels are considered for deletion. This is more than the chat can link to, so some are always
  // deleted.
  static constexpr std::size_t mostAtOnce = 60;
  if (sizeOfDuels() <= most) return;
  for (const std::string& old : game_.database.oldestDuels(mostAtOnce)) {
    if (sizeOfDuels() > most) forgetDuel(old);
  }
}

void Replays::forgetDuel(const std::string& uuid) {
  if (game_.database.mentions(Table::chats, Chat::events, uuid)) return;
  const std::uint64_t all = sizeOfDuels();
  setSizeOfDuels(all - std::min(all, game_.database.size(Table::duels, uuid)));
  game_.database.remove(Table::duels, uuid);
}

void Replays::forgetOldDuels() {
  static constexpr const char* end[] = {"creation"};
  const std::vector<std::string> ids = game_.database.next(Table::duels, lastCheckedDuel_, atOnce);
  lastCheckedDuel_ = ids.empty() ? "" : ids.back();
  for (const std::string& id : ids) {
    if (isOld(toNumber(game_.database.values(Table::duels, id, end)[0]))) forgetDuel(id);
  }
}

void Replays::forgetOldWars() {
  const std::vector<std::string> ids = game_.database.next(Table::wars, lastCheckedWar_, atOnce);
  lastCheckedWar_ = ids.empty() ? "" : ids.back();
  for (const std::string& id : ids) {
    const ClanWar war(game_.rules, *game_.database.find(Table::wars, id));
    if (!war.over() || !isOld(toNumber(war.snapshot()["reg_date"]))) continue;
    bool offered = false;
    for (const std::uint32_t team : {0u, 1u}) {
      offered |= game_.database.mentions(Table::clans, Clan::keyOf(war.tag(team)), id);
    }
    for (const ClanWar::Fighter& fighter : war.fighters()) {
      offered |= game_.database.mentions(Table::mailboxes, fighter.id, id);
    }
    if (!offered) game_.database.remove(Table::wars, id);
  }
}

}  // namespace server
