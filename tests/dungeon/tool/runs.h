// Whole runs of the dungeon, played by somebody who taps at random or with some sense.
#pragma once

#include <map>

#include "crawl.h"

namespace crawl {

struct PlayedRun {
  std::string hero, boss, end;  // "prize", "treasure" or "death"
  int rooms = 0, turns = 0;
  double seconds = 0;  // of game time

  struct Stay {
    std::string map;
    double healthLost = 0, waited = 0;  // a share of the hero's health; seconds
    int turns = 0;
  };
  std::vector<Stay> stays;
};

enum class Style { random, plain };
PlayedRun playRun(const duel::Library& library, std::uint64_t seed, Style style);

// Many of them, on all cores. Sums up, and gives the number of those that failed.
int playRuns(const duel::Library& library, int runs, std::uint64_t seed, Style style, std::ostream& out);

}  // namespace crawl
