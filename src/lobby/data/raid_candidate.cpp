#include "lobby/data/raid_candidate.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "lobby/data/records.h"
#include "lobby/rules/enums.h"

namespace lobby {

using runtime::member;

static void demandValid(bool is_valid, const char* key) {
  if (!is_valid) throw std::runtime_error(std::string("raid: \"") + key + "\" is missing or wrong");
}

RaidForces::RaidForces(const runtime::Record& record, const AllItemsDatabase& items) {
  demandValid(member(record, "units").is_array(), "units");
  for (const runtime::Record& unit : member(record, "units")) {
    units.push_back(runtime::toText(unit));
    demandValid(items.find<InventoryUnitCardSKU>(units.back()), "units");
  }

  demandValid(member(record, "grinds").is_object(), "grinds");
  for (const auto& [card, level] : member(record, "grinds").items()) {
    demandValid(items.find(card) && level.is_number(), "grinds");
    card_levels[card] = runtime::toUnsigned(level);
  }
}

// Besides the forces, only "qvuid" is required. Missing numbers are 0.
RaidCandidate::RaidCandidate(const runtime::Record& record, const AllItemsDatabase& items)
    : RaidForces(record, items),
      qvuid(textIn(record, "qvuid").value_or("")),
      avatar(textIn(record, "avatar").value_or("")),
      name(textIn(record, "name")),
      rating(countIn(record, "rating")),
      league(countIn(record, "league")) {
  demandValid(qvuid.find('@') != qvuid.npos, "qvuid");  // a player's id, such as "se@vera"
  demandValid(league <= LeagueType::TOP_LEAGUE, "league");
}

}  // namespace lobby
