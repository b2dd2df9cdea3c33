// Decides what to play: asks one strategy after another until one finds a move.
#pragma once

#include <vector>

#include "battle/ai/strategies.h"

namespace battle {

class Mind {
 public:
  explicit Mind(Game& game);  // at the start of the battle: the more health, the bolder

  // The card and cell for this phase. Without any idea left they are empty.
  Placement Solve();
  Placement StupidMove();  // any unit, and if it fits nowhere, what Solve hasn't tried yet

  Situation look() const { return {game_, startHealth_}; }

 private:
  struct Step;
  static const Step steps[];
  Placement Escalate();
  bool tried(Strategy strategy) const;
  bool isFirstPhase() const;
  bool isFirstAttempt() const { return tried_.empty(); }  // nothing has been tried
  bool chance(double probability);
  bool useDifficultCheck();  // rolls for the bolder choice: it passes oftener with more health at the start

  Game& game_;
  const int startHealth_;
  std::vector<Strategy> tried_;  // in this phase
};

}  // namespace battle
