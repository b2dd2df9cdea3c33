#include "lobby/data/raid_candidate.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "lobby/data/records.h"
#include "lobby/rules/enums.h"

namespace lobby {

using runtime::member;

static void demand(bool right, const char* key) {
  if (!right) throw std::runtime_error(std::string("raid: \"") + key + "\" is missing or wrong");
}

RaidForces::RaidForces(const runtime::Record& record, const AllItemsDatabase& items) {
  demand(member(record, "units").is_array(), "units");
  for (const runtime::Record& unit : member(record, "units")) {
    units.push_back(runtime::toText(unit));
    demand(items.find<InventoryUnitCardSKU>(units.back()), "units");
  }
  demand(member(record, "grinds").is_object(), "grinds");
  for (const auto& [card, level] : member(record, "grinds").items()) {
    demand(items.find(card) && level.is_number(), "grinds");
    grinds[card] = runtime::toUnsigned(level);
  }
}

RaidCandidate::RaidCandidate(const runtime::Record& record, const AllItemsDatabase& items)
    : RaidForces(record, items),
      qvuid(textIn(record, "qvuid").value_or("")),
      avatar(textIn(record, "avatar").value_or("")),
      name(textIn(record, "name")),
      rating(countIn(record, "rating")),
      league(countIn(record, "league")) {
  demand(qvuid.find('@') != qvuid.npos, "qvuid");
  demand(league <= LeagueType::TOP_LEAGUE, "league");
}

}  // namespace lobby
