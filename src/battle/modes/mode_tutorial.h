// The first duel of a new player. The lobby leads through its steps; here the board opens what each one asks
// for, plays the enemy's moves and reports what has happened.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class ModeTutorial : public ModeBase {
 public:
  using ModeBase::ModeBase;

  using ModeBase::NextStep;
  void NextStep(bridge::FirstDuelStep step);  // the lobby's
  bridge::FirstDuelStep tutorialStep = bridge::FirstDuelStep::over;

  void Start() override;
  void Clear() override;
  void StageResized() override;
  void UseCard(Entity* entity, const Placement& enemy = {}) override;
  void NextTurn() override;

 private:
  using enum bridge::FirstDuelStep;

  void Update();
  bool IsActionDone() const;

  void MakeTappable(CardCell& cell);  // it can be tapped
  void Unlock(const std::string& cardID);  // alone, and selected
  void PointAt(Entity& object);
  void SendArrow(bool onlyAfterResize);
  void HideArrow();
  CardObjectUnit* EnemyPlays(const std::string& cardID, CardCell& cell);
  static CardObject& cardNamed(const UICardsHub& hand, const std::string& id);
  CardCell& unitCell(int index) const;

  bool isReported_ = false;   // the action of this step
  Entity* object_ = nullptr;  // a hand card or a cell that the arrow points at
  CardObjectUnit* pirate_ = nullptr;
  runtime::Listener frames_;
};

}  // namespace battle
