// Finished duels and wars can be watched again for as long as the rules say, and for as long as a letter, a
// clan's log or the chat's events offer them. Within a change of the game.
#pragma once

#include <string>

namespace server {

class Game;

class Replays {
 public:
  explicit Replays(Game& game) : game_(game) {}

  // They look at a few old ones, others each time: whenever one is over, so that their number stays the same.
  void forgetOldDuels();
  void forgetOldWars();

 private:
  bool isOld(double unixTime) const;

  Game& game_;
  std::string duel_, war_;  // looked at last
};

}  // namespace server
