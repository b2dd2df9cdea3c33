/*
 * Reads a raid opponent from a record and checks it against the item database. RaidForces is
 * constructed first, so faulty units or levels are reported before the player's own values are
 * looked at. Each failed check throws, which means that a finished object has passed them all.
 */
#include "lobby/data/raid_candidate.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "lobby/data/records.h"
#include "lobby/rules/enums.h"

namespace lobby {

using runtime::member;

static void requireValid(bool is_valid, const char* key) {
  if (!is_valid) throw std::runtime_error(std::string("raid: \"") + key + "\" is missing or wrong");
}

RaidForces::RaidForces(const runtime::Record& record, const AllItemsDatabase& items) {
  const runtime::Record& unit_ids = member(record, "units");
  // Has to precede the loop, which would also run over an object or a single value.
  requireValid(unit_ids.is_array(), "units");
  for (const runtime::Record& value : unit_ids) {
    const std::string id = runtime::toText(value);
    const bool is_unit = items.find<InventoryUnitCardSKU>(id);
    requireValid(is_unit, "units");
    units.push_back(id);
  }

  const runtime::Record& levels = member(record, "grinds");  // the levels of upgraded cards, by card id
  requireValid(levels.is_object(), "grinds");
  for (const auto& [id, level] : levels.items()) {
    // Levels may belong to any known item, not just to units.
    const bool is_known = items.find(id);
    requireValid(is_known && level.is_number(), "grinds");
    card_levels[id] = runtime::toUnsigned(level);
  }
}

// Besides the forces, only "qvuid" is required. Missing numbers are 0.
RaidCandidate::RaidCandidate(const runtime::Record& record, const AllItemsDatabase& items)
    : RaidForces(record, items),
      qvuid(textIn(record, "qvuid").value_or("")),
      avatar(textIn(record, "avatar").value_or("")),
      name(textIn(record, "name")),
      rating(unsignedIn(record, "rating")),
      league(unsignedIn(record, "league")) {
  // A missing id has become an empty text by now and fails here too.
  const bool is_player_id = qvuid.find('@') != std::string::npos;  // such as "se@vera"
  requireValid(is_player_id, "qvuid");
  requireValid(league <= LeagueType::TOP_LEAGUE, "league");
}

}  // namespace lobby
