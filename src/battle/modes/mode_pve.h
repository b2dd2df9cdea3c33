// A duel against the computer opponent or a bot.
#pragma once

#include "battle/modes/mode_duel.h"

namespace battle {

class ModePVE : public ModeDuel {
 public:
  // A bot poses as a player found by the matchmaker: as in a duel between players, every move is reported to
  // the lobby, which also gets a record at the end.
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
  // null unless the opponent is a bot
  runtime::RecordPtr ResultRecord(const std::string& result) const override;

 private:
  bool EndIfDecided();
  runtime::RecordPtr Tally(const std::string& result) const;
  void AiTimeOver();

  const bool posesAsPlayer_;
  std::vector<std::string> special_cards, loyalty_cards;  // played by the player, in order
  int skippedTurnsByPlayer_ = 0;
  runtime::Timer aiTurnTimerController_;
};

}  // namespace battle
