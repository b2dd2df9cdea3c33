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
  std::string hero;          // the hero's card
  std::string goal;          // the boss's card or "treasure"
  std::string end;           // "prize", "treasure" or "death"
  int rooms = 0, turns = 0;  // rooms entered, and moves made
  int beaten = 0;            // killed enemies
  bool reachedGoal = false;  // true if the hero has met the boss or found the treasure room
  double seconds = 0;        // seconds that the run took in the game

  // The time that the hero spent in one room
  struct Stay {
    std::string map;
    double healthLost = 0;  // as a share of the hero's full health
    double waited = 0;      // seconds until the player could act again, in all turns
    int turns = 0;
  };
  std::vector<Stay> stays;
};

enum class Style { random, sensible };  // random moves, or those of a SensiblePlayer

// Plays one run. The seed also determines the hero and the goal.
PlayedRun playRun(const duel::Library& library, std::uint64_t seed, Style style, const Terms& terms);

// Plays many runs on all cores. Prints a summary, and returns the number of runs that failed.
int playRuns(const duel::Library& library, int runs, std::uint64_t seed, Style style, std::ostream& out,
             const Terms& terms = {});

}  // namespace crawl
