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

  // The card and cell for this phase; both are null if no strategy finds a move.
  Placement Solve();
  // Places any unit. If this isn't possible, tries the strategies that Solve hasn't tried yet.
  Placement StupidMove();

  Situation look() const { return {game_, startHealth_}; }  // at the present board and hand

 private:
  Placement TryNextStrategies();
  Strategy ChooseStrategy();
  bool tried(Strategy strategy) const;
  bool chance(double probability);  // returns true with this probability
  bool useDifficultCheck();  // returns true at random, more often if the computer started with more health

  Game& game_;
  const int startHealth_;
  std::vector<Strategy> tried_;  // strategies tried in this phase
};

}  // namespace battle
