// A duel against the computer.
#pragma once

#include "battle/modes/mode_duel.h"

namespace battle {

class ModePVE : public ModeDuel {
 public:
  // The computer may pose as a player found by the matchmaker: then the lobby hears every move, as in a duel
  // between players, and gets a record at the end.
  ModePVE(Game& game, bool posesAsPlayer);

  void Start() override;
  void Clear() override;
  void UseCard(Entity* entity, const Placement& enemy = {}) override;
  void Pass() override;
  void Skip() override;
  void NextTurn() override;
  void ContinueBattle() override;

  void EmoteSent(int emote) override;
  void GiveUp() override;
  bool posesAsPlayer() const override { return posesAsPlayer_; }
  // None unless the computer poses
  runtime::RecordPtr ResultRecord(const std::string& result) const override;

 private:
  bool EndIfDecided();
  runtime::RecordPtr Tally(const std::string& result) const;
  void AiTimeOver();

  const bool posesAsPlayer_;
  std::vector<std::string> special_cards, loyalty_cards;  // that the player has played, in order
  int skippedTurnsByPlayer_ = 0;
  runtime::Timer aiTurnTimerController_;
};

}  // namespace battle
