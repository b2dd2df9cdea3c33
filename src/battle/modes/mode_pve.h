// A duel against the computer opponent.
#pragma once

#include "battle/modes/mode_duel.h"

namespace battle {

class ModePVE : public ModeDuel {
 public:
  using ModeDuel::ModeDuel;

  void Start() override;
  void Clear() override;
  void UseCard(Entity& tapped) override;
  void UseCard(const Placement& move) override;
  void Pass() override;
  void Skip() override;
  void NextTurn() override;
  void ContinueBattle() override;
  void GiveUp() override;
  runtime::RecordPtr ResultRecord(const std::string& result) const override;

 private:
  // ModeBotDuel reports these events to the lobby, which may end the battle. The last two then return false.
  virtual void ReportMove(const bridge::LobbyConnection::Move& /*move*/) {}
  virtual bool ReportPass(const bridge::LobbyConnection::PassedTurn& /*turn*/) { return true; }
  virtual bool ReportSkippedTurn() { return true; }

  void AddToDuelRecord(const CardInfo& playedCard);
  bool hasSkippedTooOften() const;
  bool isDecided() const;
  void EndDuel();
  void EndForSkippedTurns(bool hasBetterScore);
  runtime::RecordPtr DuelRecord(const std::string& result) const;

  // The cards that the player has played, in order. Named like their entries in the duel's record.
  std::vector<std::string> special_cards, loyalty_cards;
  int skippedTurnsByPlayer_ = 0;
};

}  // namespace battle
