// Whole runs of the dungeon, played by somebody who taps at random or with some sense.
#pragma once

#include <map>

#include "crawl.h"

namespace crawl {

// What a run is like; by default as the game server has it for somebody of that health
struct Terms {
  int health = 400;  // from which each hero's own is made
  double difficulty = 0.8;
  int firstRoom = 3, lastRoom = 6;  // counted from 0: where the boss or the treasure may lie
};

struct PlayedRun {
  std::string hero, goal, end;  // a boss or "treasure"; "prize", "treasure" or "death"
  int rooms = 0, turns = 0, beaten = 0;
  bool reachedGoal = false;
  double seconds = 0;  // of game time

  struct Stay {
    std::string map;
    double healthLost = 0, waited = 0;  // a share of the hero's health; seconds
    int turns = 0;
  };
  std::vector<Stay> stays;
};

enum class Style { random, plain };
PlayedRun playRun(const duel::Library& library, std::uint64_t seed, Style style, const Terms& terms);

// Many of them, on all cores. Sums up, and gives the number of those that failed.
int playRuns(const duel::Library& library, int runs, std::uint64_t seed, Style style, std::ostream& out,
             const Terms& terms = {});

}  // namespace crawl
