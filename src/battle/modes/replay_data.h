// The record of a finished duel, read once per start.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "bridge/session.h"

namespace battle {

class Game;

class ReplayData {
 public:
  explicit ReplayData(Game& game) : game_(game) {}

  struct Player {
    std::string name;
    int rating = 0;
    int hp = 0;
    std::vector<std::string> hand, skills;
    std::vector<std::string> drawn;  // every card that the player drew, in order
    bridge::Grinds grinds;
    runtime::PicturePtr avatar;
  };
  struct Move {
    int player = 0;
    bool pass = false, skip = false;
    std::string cardID;
    int cardIndex = 0, cellID = 0;
    std::string fetchedCardID;  // none: nothing was drawn
    int passCardIndex = 0;
    std::string passCardID;
  };

  // Throws std::runtime_error for a record that can't be read.
  void Init(const runtime::Record& content);
  void Clear(bool restarting);

  runtime::Record content;
  std::array<Player, 2> players;
  std::vector<Move> log;
  std::string map, setting, timeData;
  std::uint32_t seed = 0;
  int firstTurn = 0;

 private:
  Game& game_;
};

}  // namespace battle
