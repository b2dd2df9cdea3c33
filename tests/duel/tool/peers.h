// The two ends of one duel, each the other's opponent. They never run at the same pace.
#pragma once

#include <set>

#include "scenario.h"

namespace duel {

struct Difference : Failure {
  using Failure::Failure;
};

// Prints the lines of side 0's end. Throws a Difference where the ends differ.
void playPeers(const Library& library, const Record& scenario, std::ostream& out);

// A duel with random decks and moves.
struct PlayedDuel {
  int moves = 0;
  double seconds = 0;           // of game time, both ends together
  Record replay;                // as the server keeps it
  Record battle;                // as the server tells it to both players
  int mover = 0;                // who would have moved next
  Record lastState;             // at the end of side 0
  Record end;                   // the last values of both sides; null if somebody was away too often
  std::set<std::string> acted;  // the special cards played, and the units whose skill has acted
};
PlayedDuel playRandomDuel(const Library& library, std::uint64_t seed);

// Many of them, on all cores. Gives the number of those whose ends, or the server's referee, differed, and
// names the idle cards.
int playRandom(const Library& library, int duels, std::uint64_t seed, std::ostream& out);

}  // namespace duel
