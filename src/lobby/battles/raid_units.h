// The six units of one side in a raid: its best ones, whether they are in its deck or not.
#pragma once

#include <string>
#include <vector>

#include "lobby/data/raid_candidate.h"
#include "runtime/prng.h"

namespace lobby {

// In the order of the hand: three that are strong at the left and right, three at the top and bottom
std::vector<std::string> extract_best_units(const AllItemsDatabase& items, std::uint32_t league,
                                            const RaidForces& forces, runtime::PRNG& chance,
                                            bool toss_whole_hand = false);

}  // namespace lobby
