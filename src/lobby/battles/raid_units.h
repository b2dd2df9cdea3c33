// The six units of one side in a raid: its best ones, whether they are in its deck or not.
#pragma once

#include <string>
#include <vector>

#include "lobby/data/raid_candidate.h"
#include "runtime/prng.h"

namespace lobby {

// The order of the six units in the hand
enum class HandOrder {
  // First three units with strong left and right corners, which fight in round 1; then three with strong top
  // and bottom ones, which fight in round 2.
  by_round,
  toss_whole_hand,  // at random
};

// Returns the ids of the units.
std::vector<std::string> extract_best_units(const AllItemsDatabase& items, std::uint32_t league,
                                            const RaidForces& forces, runtime::PRNG& chance,
                                            HandOrder order = HandOrder::by_round);

}  // namespace lobby
