// Whom the server offers for a raid. Records that are cut or wrong throw an error that names the key.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/deck_preset.h"
#include "runtime/record.h"

namespace lobby {

// What one side can field, besides the base units that everybody has
struct RaidForces {
  RaidForces(const runtime::Record& record, const AllItemsDatabase& items);

  std::vector<std::string> units;  // fused ones
  DeckPreset::Cards grinds;        // levels; a card that is absent has 0
};

struct RaidCandidate : RaidForces {
  RaidCandidate(const runtime::Record& record, const AllItemsDatabase& items);

  std::string qvuid, avatar;
  std::optional<std::string> name;
  std::uint32_t rating, league;
};

}  // namespace lobby
