// The computer opponent against a player who plays at random.
#pragma once

#include <set>

#include "scenario.h"

namespace duel {

struct Outcome {
  bool playerWins = false;
  std::string reason;  // what ended the duel
  int turns = 0;
  std::set<std::string> specials;  // special cards that the computer has played
};
// Plays one duel, and prints the board before every move of the player.
Outcome playPractice(const Library& library, const Record& scenario, std::uint64_t seed, std::ostream& out);

// Plays many duels, and returns the number of duels that failed. Prints how often each side has won and what
// ended the duels. A single duel is also printed move by move.
int playPractices(const Library& library, const Record& scenario, int duels, std::uint64_t seed,
                  std::ostream& out);

}  // namespace duel
