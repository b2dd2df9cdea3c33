// The power trial: twenty enemy units are fought one after another, each on its own pair of cells.
#pragma once

#include "battle/modes/mode_trial.h"
#include "battle/modes/view_travel.h"

namespace battle {

class UICounter;

class ModePower : public ModeTrial {
 public:
  explicit ModePower(Game& game);

  void Clear() override;
  void StageResized() override;
  void UseCard(Entity& tapped) override;
  void NextTurn() override;
  void ContinueBattle() override;

 private:
  struct Fight {  // an enemy's cell, and the cell opposite it for the player's units
    CardCell* playersCell = nullptr;
    CardCell* enemysCell = nullptr;
    runtime::Point middle() const;
  };
  void PrepareBoard() override;
  void PrepareFights();
  void DisableViewControls();
  void ShowCurrentFight();
  void EndTrial();
  void Retire(CardObjectUnit& unit);

  std::vector<Fight> fights_;
  std::size_t beatenEnemies_ = 0;  // also the index of the current fight
  bool areAllBeaten() const { return beatenEnemies_ >= fights_.size(); }
  const Fight& currentFight() const { return fights_[beatenEnemies_]; }
  int cardsConsumed_ = 0;
  CardObjectUnit* placedUnit_ = nullptr;  // the unit that the player has placed last
  UICounter* beatenCounter_ = nullptr;
  ViewTravel view_;
};

}  // namespace battle
