// What a dungeon run goes by: the figures of heroes, enemies and bosses, and what the lobby says of the run.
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

// Of heroes and enemies. Knights block, assassins evade. A hero's class is also the number of his element:
// fire, water, earth, air.
enum DungeonClass { nobody = -1, knight, mage, ranger, assassin };

struct DungeonStat {
  int hp = 0;
  double hp_mult = 1;
  int damage = 0;
  int speed = 1, range = 1;              // in cells
  int crit = 0, evasion = 0, block = 0;  // chances in percent
  std::vector<std::string> listIDs;      // its cards

  int health() const { return static_cast<int>(hp * hp_mult); }
};

class Dungeon {
 public:
  // Throws std::runtime_error for a wrong number. An unknown boss counts as none.
  Dungeon(const runtime::Record& configuration, const Cards& cards, runtime::Log& log);
  static runtime::RecordPtr RandomConfiguration(FMath& random);  // a configuration for a run without one

  // The run
  std::string bossName;  // none: it has no boss
  int bossRoom = -1, treasureRoom = -1;
  bool bossReward = false;                                            // a recipe; otherwise a chest
  std::vector<int> classesAvailable{knight, mage, ranger, assassin};  // of heroes; none: nobody can enter
  double difficulty = 1;
  bool isTest = false;    // every enemy falls at the first hit, and every room is the boss's
  std::string firstRoom;  // for tools: its map, if it is an ordinary one

  // Figures
  std::array<DungeonStat, 4> playerStats;                              // by class
  static const std::array<DungeonStat, 4> enemiesStats;                // by class
  static const std::array<std::array<DungeonStat, 4>, 5> bossesStats;  // by tier and class
  static std::vector<std::string> heroes();                            // their cards
  static std::vector<std::string> enemies();                           // likewise, with the bosses
  double healthScale(int room) const;
  double powerScale(int room) const;
};

// Of the four skills, which one a charge is for. Some boss skills take it back by the same chances.
inline constexpr std::array chargesProbabilities{50, 30, 20, 10};
int DrawCharge(FMath& random);

}  // namespace battle
