// The parameters of a dungeon run: the lobby's configuration, and the values of heroes, enemies and bosses,
// such as health and damage.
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
class RandomNumbers;

// Classes of heroes and enemies. Knights can block hits, and assassins can evade them. The heroes' classes
// belong to the elements fire, water, earth and air, in this order.
enum DungeonClass { nobody = -1, knight, mage, ranger, assassin };

struct DungeonStat {
  int hp = 0;
  double hp_mult = 1;
  int damage = 0;
  int speed = 1, range = 1;              // in cells
  int crit = 0, evasion = 0, block = 0;  // chances in percent
  std::vector<std::string> listIDs;      // ids of the unit cards with these values

  const std::string& onlyCard() const { return listIDs[0]; }  // for heroes and bosses, which have one card
  int health() const { return static_cast<int>(hp * hp_mult); }
};

class Dungeon {
 public:
  // Throws std::runtime_error if a value is invalid. An unknown boss is logged and ignored.
  Dungeon(const runtime::Record& configuration, const Cards& cards, runtime::Log& log);
  // Draws a configuration for a run that the lobby hasn't configured.
  static runtime::RecordPtr RandomConfiguration(RandomNumbers& random);

  // Rooms and conditions of the run
  std::string bossName;  // empty: there is no boss
  int bossRoom = -1, treasureRoom = -1;
  enum { chest, recipe } bossReward = chest;  // the prize that the boss drops
  // Hero classes that may enter. If it is empty, the player can only retreat.
  std::vector<int> classesAvailable{knight, mage, ranger, assassin};
  double difficulty = 1;
  bool isTest = false;  // test run: enemies have 1 health, and every room is the boss's room
  // The name of the first room's map, set by tools. If it is empty, the map is random. Ignored if the first
  // room is the boss's or the treasure room.
  std::string firstRoom;

  // Health, damage and other values of the units
  std::array<DungeonStat, 4> playerStats;                              // by class
  static const std::array<DungeonStat, 4> enemiesStats;                // by class
  static const std::array<std::array<DungeonStat, 4>, 5> bossesStats;  // by tier and class
  static std::vector<std::string> heroes();                            // ids of the heroes' cards
  static std::vector<std::string> enemies();  // ids of the enemies' and bosses' cards
  // Factors by which the health and the damage of enemies grow from room to room. Rooms count from 0.
  double healthScale(int room) const;
  double powerScale(int room) const;
};

}  // namespace battle
