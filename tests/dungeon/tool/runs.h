// Plays whole runs of the dungeon, at random or with some sense.
#pragma once

#include <map>

#include "crawl.h"

namespace crawl {

// Conditions of a run; by default those of the game server for a player with this health
struct Terms {
  int health = 400;  // base of each hero's health
  double difficulty = 0.8;
  int firstRoom = 3, lastRoom = 6;  // counted from 0; the boss or the treasure is in one of these
};

struct PlayedRun {
  std::string hero, goal, end;  // card; boss or "treasure"; "prize", "treasure" or "death"
  int rooms = 0, turns = 0, beaten = 0;
  bool reachedGoal = false;
  double seconds = 0;  // of game time

  struct Stay {
    std::string map;
    double healthLost = 0, waited = 0;  // share of the hero's health; seconds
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
