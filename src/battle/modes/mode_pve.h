// A duel against the computer opponent or a bot.
#pragma once

#include "battle/modes/mode_duel.h"

namespace battle {

class ModePVE : public ModeDuel {
 public:
  // If `posesAsPlayer` is true, the opponent is a bot that poses as a player found by the matchmaker. As in a
  // duel between players, every move is then reported to the lobby. The lobby also gets a record at the end.
  ModePVE(Game& game, bool posesAsPlayer);

  void Start() override;
  void Clear() override;
  void UseCard(Entity& tapped) override;
  void UseCard(const Placement& move) override;
  void Pass() override;
  void Skip() override;
  void NextTurn() override;
  void ContinueBattle() override;

  void EmoteSent(int emote) override;
  void GiveUp() override;
  bool opponentPosesAsPlayer() const override { return imitatesPvp_; }
  // Returns a summary of the duel for the lobby, or null if the opponent isn't a bot.
  runtime::RecordPtr ResultRecord(const std::string& result) const override;

 private:
  void AddToDuelRecord(const CardInfo& playedCard);
  void PlaceAndReport(CardObject& card, CardCell& cell);
  bool hasSkippedTooOften() const;
  bool isDecided() const;
  void EndDuel();
  void EndForSkippedTurns(bool hasBetterScore);
  runtime::RecordPtr DuelRecord(const std::string& result) const;
  void AiTimeOver();

  const bool imitatesPvp_;  // the opponent is a bot, and the lobby gets the same reports as in PvP
  std::vector<std::string> special_cards, loyalty_cards;  // ids of those that the player has played, in order
  int skippedTurnsByPlayer_ = 0;
  runtime::Timer aiTurnTimerController_;
};

}  // namespace battle
