// The computer opponent, which plays side 1. It moves as soon as its phase begins; as a bot it imitates the
// pauses and emotes of a human.
#pragma once

#include <memory>

#include "runtime/timer.h"

namespace battle {

class CardObject;
class CardObjectUnit;
class Game;
class Mind;
class SmallTalk;
struct Placement;

class AI {
 public:
  explicit AI(Game& game);
  ~AI();

  bool isFakePlayer = false;  // a bot, which poses as a human player
  bool canSandEmote = false;  // can answer the player's next emote
  bool isDisabled = false;    // set by tests and tools that play side 1 themselves

  void Init();        // called at the start of the first turn
  void StartSolve();  // chooses one move and plays it
  void StupidMove();  // plays any unit on any cell that accepts it
  void AnswerToEmote(int emote);
  void Clear();

 private:
  void Solve();
  void Move(const Placement& move);
  void SafeUseCard(Placement move, const CardObject* expectedTarget);
  void UseAnyUnit(CardObject* preferredCard);
  void UseCard(const Placement& move);
  Placement placeAnyUnit(CardObjectUnit* preferredUnit) const;
  int thinkingTime(bool hasIdea) const;

  Game& game_;
  std::unique_ptr<Mind> mind_;  // mind_ and talk_ exist from Init to Clear
  std::unique_ptr<SmallTalk> talk_;
  runtime::DelayedCall delayedMove_;
  bool isMoveWaitingForEmote_ = false;
  bool isFirstTurn_ = true;  // the computer hasn't played yet
};

}  // namespace battle
