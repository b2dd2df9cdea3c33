// Plays the two ends of one duel against each other. They never run at the same speed.
#pragma once

#include <set>

#include "scenario.h"

namespace duel {

struct Difference : Failure {
  using Failure::Failure;
};

// Prints the lines of side 0. Throws a Difference if the ends differ.
void playPeers(const Library& library, const Record& scenario, std::ostream& out);

// A duel with random decks and moves.
struct PlayedDuel {
  int moves = 0;
  double seconds = 0;  // of game time, both ends together
  Record replay;       // as the server stores it
  Record battle;       // as the server sends it to both players
  int mover = 0;       // the side that would have moved next
  Record lastState;    // as seen by side 0
  Record end;          // the values that both sides had at the end; null if a side skipped too many turns
  std::set<std::string> acted;  // the special cards played, and the units whose skill has acted
};
PlayedDuel playRandomDuel(const Library& library, std::uint64_t seed);

// Plays many of them on all cores. Returns the number of duels in which the ends or the server's referee
// differed, and prints the cards that never acted.
int playRandom(const Library& library, int duels, std::uint64_t seed, std::ostream& out);

}  // namespace duel
