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
  // Whether the bot can send ("sand") an answer to the player's next emote. It sends one emote per turn.
  bool canSandEmote = false;
  bool isDisabled = false;  // set by tests and tools that play side 1 themselves

  void Init();        // called at the start of the first turn
  void StartSolve();  // chooses a move and plays it; called when the computer's phase begins
  void StupidMove();  // plays another move, usually any unit, because the chosen one has become impossible
  void AnswerToEmote(int emote);
  void Clear();

 private:
  void Solve();
  void PlayAfterPause(const Placement& move);
  int thinkingTime(bool hasIdea) const;
  void SafeUseCard(Placement move, const CardObject* expectedTarget);
  void PlaceUnitOrGiveUp(CardObjectUnit* preferredUnit);
  void UseCard(const Placement& move);

  Game& game_;
  std::unique_ptr<Mind> mind_;  // mind_ and talk_ exist from Init to Clear
  std::unique_ptr<SmallTalk> talk_;
  runtime::DelayedCall delayedMove_;
  bool isMoveWaitingForEmote_ = false;
  bool hasPlayed_ = false;  // the computer has played a card in this battle
};

}  // namespace battle
