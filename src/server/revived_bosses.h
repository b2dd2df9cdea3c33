// Bosses on the world map that the player has revived, until one side has won the new fight. Each is known by
// the packed cell with the dead boss, by which clients identify it; the saved map has wilderness there since
// the revival.
#pragma once

#include <span>

#include "server/explored_world.h"

namespace server {

class Player;

class RevivedBosses {
 public:
  explicit RevivedBosses(Player& player) : player_(player) {}

  const runtime::Record& cells() const { return saved(); }  // in the order of their revival
  bool isAnyIn(std::span<const PackedCell> cells) const;    // compares only the coordinates

  void revive(PackedCell deadBoss);  // for a revival point; throws a Refusal if the player has none
  // Called if the boss has won the fight: it is dead again, and has to be revived for another one. Ignores
  // values that aren't the cell of a revived boss.
  void letDie(const runtime::Record& cell);
  // Called if the player has won the fight. Returns the boss's cell. Without a `cell`, it is the boss that
  // was revived last. Throws a Refusal if there is no such boss.
  PackedCell remove(const runtime::Record& cell);
  void clear();  // when the player begins a new world

 private:
  runtime::Record& saved() const;

  Player& player_;
};

}  // namespace server
