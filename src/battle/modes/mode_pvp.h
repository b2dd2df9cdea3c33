// A duel against another player. The server relays the moves between the two players' games and decides the
// result.
#pragma once

#include "battle/modes/mode_duel.h"

namespace battle {

class ModePVP : public ModeDuel {
 public:
  explicit ModePVP(Game& game);

  void Start() override;
  void Clear() override;
  void UseCard(Entity* entity, const Placement& enemy = {}) override;
  void Pass() override;
  void Skip() override;
  void NextTurn() override;
  void ContinueBattle() override;
  void StartCalcs() override;  // waits until the server has acknowledged the player's move

 private:
  virtual int mover() const { return 1; }  // the side whose moves the lobby sends
  void EnemyMove(const bridge::EnemyTurn& move) override;
  bool CanPlay(const bridge::EnemyTurn& move, const CardObject& card, CardCell* cell) const;
  void EnemySkip(const bridge::EnemySkip& skip) override;
  runtime::RecordPtr Diagnosis() const;
  bridge::LobbyConnection::AnswerCallback acknowledgementCallback();
  void WaitingTimerComplete();
  bool IsBattleEnded();
  void AskForVerdict(int mine, int theirs);
  void CloseInLobby(bool victory, runtime::RecordPtr extra) override;

  bool isServerResponded_ = true;
  bool isPassedOrSkipped_ = false;  // the player has passed or skipped the turn that is ending
  int dataSendTryes_ = 0;           // seconds spent waiting for the acknowledgement of this move
  runtime::Timer waitingTimer_;
};

}  // namespace battle
