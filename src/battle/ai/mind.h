// Decides what to play: tries one strategy after another until one finds a move.
#pragma once

#include <vector>

#include "battle/ai/strategies.h"

namespace battle {

class Mind {
 public:
  // Create this at the start of the battle: the more health the computer has at that time, the more often it
  // attacks and plays golden cards and spells.
  explicit Mind(Game& game);

  // These return the card and its cell. Both are null if there is no move.

  Placement Solve();  // the move for this phase
  // Called if the move has become impossible. Places any unit, or tries the strategies that Solve hasn't
  // tried.
  Placement StupidMove();
  // Places this unit in any cell, or any other unit if it is null or doesn't fit anywhere.
  Placement PlaceUnit(CardObjectUnit* preferredUnit) const;

 private:
  Situation look() const;  // at the present board and hand
  Placement Try(Strategy strategy, const Situation& situation);
  Placement TryRemainingStrategies(const Situation& situation);
  Strategy chooseFirstStrategy();
  Strategy chooseNextStrategy();
  bool canPlaySupportCards() const;
  bool hasTried(Strategy strategy) const;
  // Whether to take the more ambitious of two options. Random, but likelier if the computer started with more
  // health.
  bool useDifficultCheck();

  Game& game_;
  const int startHealth_;
  std::vector<Strategy> tried_;  // strategies tried in this phase
};

}  // namespace battle
