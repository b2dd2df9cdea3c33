// Replays a finished duel: each click on the Play button plays one logged move.
#pragma once

#include "battle/modes/mode_duel.h"
#include "battle/replay_data.h"

namespace battle {

class ModeReplay : public ModeDuel {
 public:
  using ModeDuel::ModeDuel;

  void NextStep() override;
  void Exit() override;

  void Start() override;
  void UseCard(Entity& /*tapped*/) override {}  // cards can't be played by tapping
  void NextTurn() override;
  void ContinueBattle() override;
  void Endgame(const std::string&, runtime::RecordPtr = {}, const std::string& = "") override {}

 private:
  void Play(const ReplayData::Move& move);
  void PlayTurn(const ReplayData::Move& move, CardObject& card);
  void PlayPass(const ReplayData::Move& move, CardObject* discarded);
  void PlaySkip(const ReplayData::Move& move);
  void ReportImpossibleMove(const ReplayData::Move& move, const CardCell* cell);
  void EndTurnOf(int team);
  [[nodiscard]] bool ReportStep(const ReplayData::Move& move, const std::string& detail);
  [[nodiscard]] bool ReportLine(const std::string& line);
  void ShowResult();
  std::string resultText() const;

  std::size_t step_ = 0;  // number of moves that were played
  // The turn's number in log lines. It is only updated when the move's card has been found in the hand.
  int loggedTurn_ = 0;
  // The player has clicked Play during the first turn banner. The move is played when the banner has ended.
  bool isAskedToPlay_ = false;
};

}  // namespace battle
