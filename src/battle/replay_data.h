// A finished duel, read from its record: how it began, and each of its moves.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "bridge/session.h"

namespace battle {

class ReplayData {
 public:
  struct Player {
    std::string name;
    int rating = 0;
    int hp = 0;
    std::vector<std::string> hand, skills;
    std::vector<std::string> drawn;  // every card that the player drew, in order
    bridge::Grinds grinds;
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

  // Throws std::runtime_error if a value is missing or invalid.
  void Init(runtime::RecordPtr record);
  void Clear();  // forgets players and moves; Init can read them again from `content`

  runtime::RecordPtr content;
  std::array<Player, 2> players;
  std::vector<Move> log;
  std::string map;
  std::string result;      // such as "P1_VICTORY"
  std::string timeData;    // when the duel took place, such as "24.12.2025 18:5"
  std::uint32_t seed = 0;  // of the duel's random generator
  int firstTurn = 0;       // the player who began

 private:
  void ReadPlayer(std::size_t side);
  void ReadLog(const std::string& text);
};

}  // namespace battle
