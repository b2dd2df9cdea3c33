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
    CardCell* playersCell = nullptr;
    CardCell* enemysCell = nullptr;
    runtime::Point middle() const;
  };
  void LayPairs();
  void DisableViewControls();
  void OpenPair();
  void Retire(CardObjectUnit& unit);
  void CentreView(runtime::Point point);
  void MoveViewToPair(double seconds);

  std::vector<Pair> pairs_;
  std::size_t currentPair_ = 0;  // index of the current pair, which is also the number of beaten enemies
  bool areAllBeaten() const { return currentPair_ >= pairs_.size(); }
  int cardsConsumed_ = 0;
  CardObjectUnit* placedUnit_ = nullptr;  // the unit that the player has placed last
  UICounter* counter_ = nullptr;
  runtime::Point viewCentre_;
  runtime::Listener moveOfView_;  // subscribed while the view moves to the next pair
};

}  // namespace battle
