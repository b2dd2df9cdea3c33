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
    runtime::PicturePtr avatar;  // kept when the replay is restarted
  };
  struct Move {
    enum class Event { turn, pass, skip, unknown };  // `turn`: a card was played
    int turn = 0;
    int player = 0;
    Event event = Event::unknown;
    std::string cardID;  // the card that left the hand
    int cardIndex = 0;
    int cellID = 0;
    std::string fetchedCardID;  // empty if nothing was drawn
  };

  // Also seeds the battle's random generator. Throws std::runtime_error if the record can't be read.
  void Init(runtime::RecordPtr record);
  void Clear(bool restarting);

  runtime::RecordPtr content;  // the unchanged record, for a restart
  std::array<Player, 2> players;
  std::vector<Move> log;
  std::string map, result, timeData;
  std::uint32_t seed = 0;
  int firstTurn = 0;

 private:
  void ReadPlayer(std::size_t side);
  void ReadLog(const std::string& text);

  Game& game_;
};

}  // namespace battle
