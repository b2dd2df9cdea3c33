// An opponent whom the server offers for a raid. Broken records throw an error that names the key.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/deck_preset.h"
#include "runtime/record.h"

namespace lobby {

// The fused units of one side in a raid, and its card levels. Everybody also has the base units.
struct RaidForces {
  // Reads the ids of the units from "units", and the levels from "grinds".
  RaidForces(const runtime::Record& record, const AllItemsDatabase& items);

  std::vector<std::string> units;  // ids
  DeckPreset::Cards card_levels;   // by card id; cards that aren't listed have level 0
};

struct RaidCandidate : RaidForces {
  RaidCandidate(const runtime::Record& record, const AllItemsDatabase& items);

  std::string qvuid, avatar;
  std::optional<std::string> name;
  std::uint32_t rating, league;
};

}  // namespace lobby
