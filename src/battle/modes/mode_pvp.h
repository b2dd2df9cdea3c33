// A duel against another player. The server relays the moves between the two players' games and decides the
// result.
#pragma once

#include "battle/modes/acknowledgement.h"
#include "battle/modes/event_queue.h"
#include "battle/modes/mode_duel.h"

namespace battle {

class ModePVP : public ModeDuel {
 public:
  explicit ModePVP(Game& game);

  void Open() override;  // waits until both players' games have loaded
  void Start() override;
  void Clear() override;
  void UseCard(Entity& tapped) override;
  void UseCard(const Placement& move) override;
  void Pass() override;
  void Skip() override;
  void NextTurn() override;
  void ContinueBattle() override;
  void StartCalcs() override;  // waits until the server has acknowledged the player's move
  void ServerNotify(const bridge::Event& event) override;

 private:
  void WaitForOpponent();
  void OpponentIsReady();
  const CardInfo* RandomCardOfDeck() const;
  virtual int sideOfReceivedMove() const { return 1; }  // the side whose moves the lobby sends
  void Handle(const bridge::Event& event);
  void EnemyMove(const bridge::EnemyTurn& move);
  bool isInDeck(const CardInfo& card, int side) const;
  void PlayReceivedPass(const bridge::EnemyTurn& move, CardObject* discarded, const CardInfo* drawn);
  bool CanPlay(const bridge::EnemyTurn& move, const CardObject& card, CardCell* cell) const;
  void ReportImpossibleMove(const bridge::EnemyTurn& move);
  void EnemySkip(const bridge::EnemySkip& skip);
  runtime::RecordPtr DebugRecord() const;
  void EndForLostConnection();
  bool IsBattleEnded() const;
  void EndByServersVerdict();
  struct ReportedHealth {
    int players, enemys;
  };
  void AskForVerdict(ReportedHealth health);
  void CloseInLobby(bool victory, runtime::RecordPtr extra) override;

  Acknowledgement acknowledgement_;  // of the player's last move
  EventQueue waitingEvents_;
  bool isPassedOrSkipped_ = false;  // the player has passed or skipped the turn that is ending
};

}  // namespace battle
