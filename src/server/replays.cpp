#include "server/replays.h"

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

void Replays::forgetOldDuels() {
  static constexpr const char* end[] = {"creation"};
  const std::vector<std::string> ids = game_.database.next(Table::duels, duel_, atOnce);
  duel_ = ids.empty() ? "" : ids.back();
  for (const std::string& id : ids) {
    if (isOld(toNumber(game_.database.values(Table::duels, id, end)[0])) &&
        !game_.database.mentions(Table::chats, Chat::events, id)) {
      game_.database.remove(Table::duels, id);
    }
  }
}

void Replays::forgetOldWars() {
  const std::vector<std::string> ids = game_.database.next(Table::wars, war_, atOnce);
  war_ = ids.empty() ? "" : ids.back();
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
