// The log beside each side's name: small pictures of what the side did in its latest turn.
#pragma once

#include <array>
#include <vector>

namespace battle {

class CardObject;
class Game;
class LogEntry;

class TurnLog {
 public:
  explicit TurnLog(Game& game) : game_(game) {}

  void Add(const CardObject& card);  // a card that has been played
  void AddPass(int team);
  void AddSkippedTurn(int team);
  void ClearPlayerLog() { Clear(/*team=*/0); }
  void ClearEnemyLog() { Clear(/*team=*/1); }

 private:
  void AddSymbol(int team, bool isSkipped);
  void AddEntry(LogEntry& entry);
  void Clear(int team);

  Game& game_;
  std::array<std::vector<LogEntry*>, 2> entries_;  // by team
};

}  // namespace battle
