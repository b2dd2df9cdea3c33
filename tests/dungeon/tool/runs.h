// Plays whole runs of the dungeon, either with random moves or like a sensible player.
#pragma once

#include <map>

#include "crawl.h"

namespace crawl {

// The conditions of a run. The defaults are those that the game server uses for a player with this health.
struct Terms {
  int health = 400;  // a hero's health, before it is multiplied by the factor of his class
  double difficulty = 0.8;
  // The boss or the treasure is in one of these rooms, which are counted from 0.
  int firstRoom = 3, lastRoom = 6;
};

struct PlayedRun {
  // The hero's card, then the boss's card or "treasure". `end` is "prize", "treasure" or "death".
  std::string hero, goal, end;
  int rooms = 0, turns = 0, beaten = 0;
  bool reachedGoal = false;
  double seconds = 0;  // seconds that the run took in the game

  struct Stay {
    std::string map;
    double healthLost = 0, waited = 0;  // lost health as a share of the hero's health; seconds
    int turns = 0;
  };
  std::vector<Stay> stays;
};

enum class Style { random, plain };
PlayedRun playRun(const duel::Library& library, std::uint64_t seed, Style style, const Terms& terms);

// Plays many runs on all cores. Prints a summary, and returns the number of runs that failed.
int playRuns(const duel::Library& library, int runs, std::uint64_t seed, Style style, std::ostream& out,
             const Terms& terms = {});

}  // namespace crawl
