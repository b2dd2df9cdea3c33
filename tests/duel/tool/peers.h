// The two ends of one duel, each the other's opponent. They never run at the same pace.
#pragma once

#include "scenario.h"

namespace duel {

struct Difference : Failure {
  using Failure::Failure;
};

// Prints the lines of side 0's end. Throws a Difference where the ends differ.
void playPeers(const Library& library, const Record& scenario, std::ostream& out);

// Whole duels with random decks and moves, on all cores. Gives the number of those whose ends differed.
int playRandom(const Library& library, int duels, std::uint64_t seed, std::ostream& out);

}  // namespace duel
