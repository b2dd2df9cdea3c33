// The six units of one side in a raid: its best ones, whether they are in its deck or not.
#pragma once

#include <string>
#include <vector>

#include "lobby/data/raid_candidate.h"
#include "runtime/prng.h"

namespace lobby {

// Returns card ids in the order of the hand: first three units with strong left and right corners, then three
// with strong top and bottom ones. `toss_whole_hand` shuffles all six.
std::vector<std::string> extract_best_units(const AllItemsDatabase& items, std::uint32_t league,
                                            const RaidForces& forces, runtime::PRNG& chance,
                                            bool toss_whole_hand = false);

}  // namespace lobby
