// The parameters of a dungeon run: the figures of heroes, enemies and bosses, and the lobby's configuration.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "runtime/record.h"

namespace runtime {
class Log;
}

namespace battle {

class Cards;
class FMath;

// Classes of heroes and enemies. Knights block, assassins evade. A hero's class is also the number of his
// element: fire, water, earth, air.
enum DungeonClass { nobody = -1, knight, mage, ranger, assassin };

struct DungeonStat {
  int hp = 0;
  double hp_mult = 1;
  int damage = 0;
  int speed = 1, range = 1;              // in cells
  int crit = 0, evasion = 0, block = 0;  // chances in percent
  std::vector<std::string> listIDs;      // ids of its cards

  int health() const { return static_cast<int>(hp * hp_mult); }
};

class Dungeon {
 public:
  // Throws std::runtime_error if a value is invalid. An unknown boss is logged and ignored.
  Dungeon(const runtime::Record& configuration, const Cards& cards, runtime::Log& log);
  static runtime::RecordPtr RandomConfiguration(FMath& random);  // for a run without a configuration

  // The run
  std::string bossName;  // empty: there is no boss
  int bossRoom = -1, treasureRoom = -1;
  bool bossReward = false;                                            // true: a recipe; false: a chest
  std::vector<int> classesAvailable{knight, mage, ranger, assassin};  // of heroes; empty: nobody can enter
  double difficulty = 1;
  bool isTest = false;    // enemies have 1 health, and every room is the boss's
  std::string firstRoom;  // for tools: map of the first room, unless that is the boss's or the treasure room

  // Figures
  std::array<DungeonStat, 4> playerStats;                              // by class
  static const std::array<DungeonStat, 4> enemiesStats;                // by class
  static const std::array<std::array<DungeonStat, 4>, 5> bossesStats;  // by tier and class
  static std::vector<std::string> heroes();                            // ids of their cards
  static std::vector<std::string> enemies();                           // ids of their cards, with the bosses
  double healthScale(int room) const;
  double powerScale(int room) const;
};

// A random number from 0 to 99 decides which skill gets a new charge: the last one whose threshold is above
// it, otherwise the first. The succubus steals charges by the same thresholds.
inline constexpr std::array chargesProbabilities{50, 30, 20, 10};
int DrawCharge(FMath& random);

}  // namespace battle
