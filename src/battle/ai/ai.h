// The computer opponent: plays side 1 through the same placement as a player.
#pragma once

#include <memory>

namespace battle {

class Game;

class AI {
 public:
  explicit AI(Game& game);
  ~AI();

  bool isFakePlayer = false;  // poses as a human: pauses and emotes
  bool canSandEmote = false;  // may answer the player's next one
  bool isSilent = false;      // a tool moves side 1 itself

  void Init();        // at the start of the first turn
  void StartSolve();  // chooses one move and plays it
  void StupidMove();  // any unit on any cell that takes it
  void AnswerToEmote(int emote);
  void Clear();

 private:
  struct Mind;
  Game& game_;
  std::unique_ptr<Mind> mind_;
};

}  // namespace battle
