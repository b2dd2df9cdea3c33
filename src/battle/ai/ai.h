// The computer opponent: plays side 1 as soon as its phase begins, or with the pauses and emotes of a human.
#pragma once

#include <memory>

#include "runtime/timer.h"

namespace battle {

class CardObject;
class Game;
class Mind;
class SmallTalk;
struct Placement;

class AI {
 public:
  explicit AI(Game& game);
  ~AI();

  bool isFakePlayer = false;  // poses as a human
  bool canSandEmote = false;  // may answer the player's next one
  bool isDisabled = false;    // a tool moves side 1 itself

  void Init();        // at the start of the first turn
  void StartSolve();  // chooses one move and plays it
  void StupidMove();  // any unit on any cell that takes it
  void AnswerToEmote(int emote);
  void Clear();

 private:
  void Solve();
  void Move(const Placement& move);
  void SafeUseCard(Placement move, const CardObject* target);
  int thinkingTime(bool hasIdea) const;

  Game& game_;
  std::unique_ptr<Mind> mind_;  // these two live from Init to Clear
  std::unique_ptr<SmallTalk> talk_;
  runtime::DelayedCall move_;
  bool isSolving_ = false;   // a move is due, but an emote comes first
  bool isFirstTurn_ = true;  // it hasn't played yet
};

}  // namespace battle
