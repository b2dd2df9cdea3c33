// Finished duels and wars can be watched again for as long as the rules say, and for as long as a letter, a
// clan's log or the chat's events offer them. Duels take no more than a part of the disk. Within a change of
// the game.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"

namespace server {

class Game;

class Replays {
 public:
  explicit Replays(Game& game) : game_(game) {}

  void keep(const std::string& uuid, const runtime::Record& duel);
  // They look at a few old ones, others each time: whenever one is over, so that their number stays the same.
  void forgetOldDuels();
  void forgetOldWars();

 private:
  bool isOld(double unixTime) const;
  void forgetDuel(const std::string& uuid);  // unless it is offered
  std::uint64_t sizeOfDuels() const;
  void setSizeOfDuels(std::uint64_t bytes);

  Game& game_;
  std::string lastCheckedDuel_, lastCheckedWar_;  // looked at last
};

}  // namespace server
