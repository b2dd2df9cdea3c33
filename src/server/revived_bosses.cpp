#include "server/revived_bosses.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/clan_record.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"
#include "server/player.h"
#include "server/regenerating_points.h"
#include "server/rules.h"

using runtime::Record, runtime::toUnsigned;

namespace server {

// Returns the list in the player's record.
Record& RevivedBosses::saved() const {
  Record& deadBosses = player_.record["revived"];
  if (!deadBosses.is_array()) deadBosses = Record::array();
  return deadBosses;
}

bool RevivedBosses::isAnyIn(std::span<const PackedCell> cells) const {
  for (const Record& boss : saved()) {
    const core::OffsetCoord placeOfBoss = placeOf(toUnsigned(boss));
    for (const PackedCell cell : cells) {
      if (placeOf(cell) == placeOfBoss) return true;
    }
  }
  return false;
}

// How many revival points the player can have, and how fast they regenerate. The limit depends on the level
// of the clan's fountain.
static lobby::RegeneratingPool::Rate revivalRate(const Player& player) {
  const lobby::ServerVariables& variables = player.rules.variables;
  const char* fountain = lobby::ClanBuildingType::FOUNTAIN;
  const std::optional<std::uint32_t> level = player.clanBuildingLevel(fountain);
  std::int32_t limit = 0;  // without a fountain
  if (level) limit = variables.buildingValue(fountain, *level);
  return {.cap = static_cast<std::uint32_t>(limit),
          .period = static_cast<double>(variables.RESSURECTION_POINTS_REGEN_SEC)};
}

void RevivedBosses::revive(PackedCell deadBoss) {
  const lobby::RegeneratingPool::Rate rate = revivalRate(player_);
  rejectUnless(pointsOf(player_, "respts", rate) > 0, "no revival points");
  spendPoints(player_, "respts", /*amount=*/1, rate, /*since=*/player_.now);
  player_.increment(lobby::StatisticKey::RESSURECTIONS);
  saved().push_back(deadBoss);
}

void RevivedBosses::letDie(const Record& cell) {
  Record& bosses = saved();
  const auto winner = std::ranges::find(bosses, cell);
  if (winner != bosses.end()) bosses.erase(winner);
}

PackedCell RevivedBosses::remove(const Record& cell) {
  Record& bosses = saved();
  const bool meansLast = cell.is_null() && !bosses.empty();
  const auto boss = meansLast ? std::prev(bosses.end()) : std::ranges::find(bosses, cell);
  rejectUnless(boss != bosses.end(), "no such boss was revived");
  const PackedCell removed = toUnsigned(*boss);
  bosses.erase(boss);
  return removed;
}

void RevivedBosses::clear() { player_.record.erase("revived"); }

}  // namespace server
