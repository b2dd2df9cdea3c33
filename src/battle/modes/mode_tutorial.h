// A new player's first duel. The lobby controls its steps; this mode unlocks what each step asks for, plays
// the enemy's moves and reports what has happened.
#pragma once

#include "battle/modes/mode_base.h"
#include "battle/modes/tutorial_arrow.h"

namespace battle {

class ModeTutorial : public ModeBase {
 public:
  explicit ModeTutorial(Game& game);

  using ModeBase::NextStep;
  void NextStep(bridge::FirstDuelStep step);  // called by the lobby
  bridge::FirstDuelStep tutorialStep() const { return tutorialStep_; }

  void Start() override;
  void Clear() override;
  void StageResized() override;
  void UseCard(Entity& tapped) override;
  void NextTurn() override;

 private:
  using enum bridge::FirstDuelStep;

  void Update();
  [[nodiscard]] bool FollowSoundSwitch();
  bool IsActionDone() const;
  void ReportAction();

  void CloseCardDescription();
  void MarkFirstImpAsArmed();
  void MakeTappable(CardCell& cell);
  void SelectOnly(const std::string& cardID);  // selects this card and blocks all others
  CardObjectUnit* EnemyPlays(const std::string& cardID, CardCell& cell);
  static CardObject& cardNamed(const UICardsHub& hand, const std::string& id);
  CardCell& unitCell(int index) const;

  bridge::FirstDuelStep tutorialStep_ = over;
  bool isActionReported_ = false;  // the action of this step has been reported
  TutorialArrow arrow_;
  CardObjectUnit* pirate_ = nullptr;
  runtime::Listener frameListener_;
};

}  // namespace battle
