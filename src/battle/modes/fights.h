// The fights between neighbouring units of different sides.
#pragma once

#include <functional>
#include <vector>

#include "battle/effects.h"
#include "battle/modes/effect_comparer.h"
#include "runtime/timer.h"

namespace battle {

// In a fight, two units compare the corners with which they face each other, and the higher one wins. The
// fights are shown one after another. Then all losers are hit, and finally the beaten units leave the board.
class Fights {
 public:
  // One of these functions is called when the fights are over: `onUnitsRemoved` if as many units have left
  // the board as were beaten, otherwise `onEnd`.
  Fights(Game& game, std::function<void()> onEnd, std::function<void()> onUnitsRemoved);

  void Begin();
  void Clear();

 private:
  std::vector<Comparison> FindComparisons() const;
  bool isWon(const Comparison& comparison) const;
  void CompareStep();
  struct ShownComparison {
    Comparison comparison;
    EffectHandle effect;
  };
  void Show(const Comparison& comparison);
  void Apply(const ShownComparison& shown);
  void Hit(const Comparison& comparison);
  void WeakenWinner(const Comparison& comparison);
  void Destroy(CardObjectUnit& unit);
  CardObjectUnit* TakeUnitToDestroy();
  std::vector<CardObjectUnit*>& beatenUnits() const;

  Game& game_;
  const std::function<void()> onEnd_, onUnitsRemoved_;
  std::vector<Comparison> comparisonsToShow_;
  std::vector<ShownComparison> comparisonsToApply_;
  std::size_t removalsLeft_ = 0;  // the number of units that may still leave the board now
  runtime::Timer comparersStepTimer_;
};

}  // namespace battle
