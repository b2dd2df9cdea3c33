#include "server/seeker.h"

#include "runtime/lists.h"

namespace server {

bool Seeker::hasSameRules(const Seeker& other) const {
  return version == other.version && checksum == other.checksum;
}

// Unless all leagues meet, players meet in the same league, or in the next one if the player of the lower
// league accepts this: the league decides which cards they may have.
bool Seeker::isMatchFor(const Seeker& other, bool allLeaguesMeet) const {
  if (!hasSameRules(other)) return false;
  if (allLeaguesMeet || league == other.league) return true;

  const bool isLower = league < other.league;
  const Seeker& lower = isLower ? *this : other;
  const Seeker& higher = isLower ? other : *this;
  const bool areNeighbours = lower.league + 1 == higher.league;
  return areNeighbours && lower.acceptsNextLeague;
}

std::vector<std::string> Seeker::commonMaps(const Seeker& other) const {
  std::vector<std::string> common;
  for (const std::string& map : maps) {
    if (runtime::holds(other.maps, map)) common.push_back(map);
  }
  return common;
}

}  // namespace server
