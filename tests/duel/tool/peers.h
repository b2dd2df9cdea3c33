// Plays duels between two copies of the game, one for each player. They run at different speeds, like two
// devices.
#pragma once

#include <set>

#include "scenario.h"

namespace duel {

struct Difference : Failure {
  using Failure::Failure;
};

// Plays a scenario, and prints what side 0 sees. Throws a Difference if the boards of the two sides differ.
void playPeers(const Library& library, const Record& scenario, std::ostream& out);

// A duel with random decks and moves.
struct PlayedDuel {
  int moves = 0;
  double seconds = 0;  // sum of the seconds that have passed in both sides' games
  Record replay;       // the recorded duel, as the server stores it
  Record battle;       // the battle's description, as the server sends it to both players
  int mover = 0;       // the side that would have moved next
  Record lastState;    // the last state of the board, as seen by side 0
  // The values of both sides that decided the duel; null if a side skipped too many turns, or if both hands
  // are empty
  Record end;
  std::set<std::string> acted;  // the special cards played, and the units whose skill has acted
};
PlayedDuel playRandomDuel(const Library& library, std::uint64_t seed);

// Plays many random duels on all cores. Returns the number of duels in which the boards differed or the
// server's referee disagreed, and prints the cards that never acted.
int playRandom(const Library& library, int duels, std::uint64_t seed, std::ostream& out);

}  // namespace duel
