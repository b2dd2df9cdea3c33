// The power trial: twenty enemy units are fought one after another, each on its own pair of cells.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class UICounter;

class ModePower : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void Start() override;
  void Clear() override;
  void StageResized() override;
  void UseCard(Entity* entity, const Placement& enemy = {}) override;
  void NextTurn() override;
  void ContinueBattle() override;

 private:
  struct Pair {
    CardCell* player = nullptr;
    CardCell* enemy = nullptr;
    runtime::Point middle() const;
  };
  void OpenPair();
  void Retire(CardObjectUnit& unit);
  void LookAt(runtime::Point point);
  void WalkOn(double seconds);

  std::vector<Pair> pairs_;
  std::size_t current_ = 0;  // index of the current pair, which is also the number of beaten enemies
  int cardsConsumed_ = 0;
  CardObjectUnit* lastCard_ = nullptr;
  UICounter* counter_ = nullptr;
  runtime::Point focus_;
  runtime::Listener walk_;
};

}  // namespace battle
