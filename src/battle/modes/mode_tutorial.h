// A new player's first duel. The lobby controls its steps; this mode unlocks what each step asks for, plays
// the enemy's moves and reports what has happened.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class ModeTutorial : public ModeBase {
 public:
  using ModeBase::ModeBase;

  using ModeBase::NextStep;
  void NextStep(bridge::FirstDuelStep step);  // called by the lobby
  bridge::FirstDuelStep tutorialStep = bridge::FirstDuelStep::over;

  void Start() override;
  void Clear() override;
  void StageResized() override;
  void UseCard(Entity& tapped) override;
  void NextTurn() override;

 private:
  using enum bridge::FirstDuelStep;

  void Update();
  bool IsActionDone() const;
  void ReportAction();

  void CloseCardDescription();
  void MarkFirstImpAsArmed();
  void MakeTappable(CardCell& cell);
  void SelectOnly(const std::string& cardID);  // selects this card and blocks all others
  void PointAt(Entity& object);
  void SendArrow(bool onlyMovesArrow);
  void HideArrow();
  CardObjectUnit* EnemyPlays(const std::string& cardID, CardCell& cell);
  static CardObject& cardNamed(const UICardsHub& hand, const std::string& id);
  CardCell& unitCell(int index) const;

  bool isActionReported_ = false;  // the action of this step has been reported
  Entity* arrowTarget_ = nullptr;  // the hand card or cell that the arrow points at
  CardObjectUnit* pirate_ = nullptr;
  runtime::Listener frameListener_;
};

}  // namespace battle
