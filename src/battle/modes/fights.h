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
  // The rules limit how many beaten units leave the board at once. One of these functions is called at the
  // end: `onLimitReached` when this number has left, or `onNoneBeaten` if no beaten unit is left before that.
  Fights(Game& game, std::function<void()> onNoneBeaten, std::function<void()> onLimitReached);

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
  const std::function<void()> onNoneBeaten_, onLimitReached_;
  std::vector<Comparison> comparisonsToShow_;
  std::vector<ShownComparison> comparisonsToApply_;
  std::size_t removalsLeft_ = 0;  // how many beaten units may still leave the board
  runtime::Timer stepTimer_;      // calls CompareStep every half a second
};

}  // namespace battle
