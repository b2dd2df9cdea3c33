// The six units that a side of a raid fields: its best ones, whatever its deck holds.
#pragma once

#include <string>
#include <vector>

#include "lobby/data/raid_candidate.h"
#include "runtime/prng.h"

namespace lobby {

// In the order of the hand: three that are strong to the sides, three that are strong up and down
std::vector<std::string> extract_best_units(const AllItemsDatabase& items, std::uint32_t league,
                                            const RaidForces& forces, runtime::PRNG& chance,
                                            bool toss_whole_hand = false);

}  // namespace lobby
