// A duel against a bot, which poses as a player found by the matchmaker. As in a duel between players, the
// bot's time is limited, and the lobby gets a report of each move. It also gets a summary at the end.
#pragma once

#include "battle/modes/mode_pve.h"
#include "runtime/timer.h"

namespace battle {

class ModeBotDuel : public ModePVE {
 public:
  explicit ModeBotDuel(Game& game);

  void Clear() override;
  void ContinueBattle() override;
  void EmoteSent(int emote) override;
  bool opponentPosesAsPlayer() const override { return true; }

 private:
  void ReportMove(const bridge::LobbyConnection::Move& move) override;
  bool ReportPass(const bridge::LobbyConnection::PassedTurn& turn) override;
  bool ReportSkippedTurn() override;
  void AiTimeOver();

  runtime::Timer aiTurnTimerController_;  // runs while the bot has to move
};

}  // namespace battle
