// Two rounds on two boards: the enemy places three units face down, then the player places one in each lane.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class ModeRaid : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void CreateField() override;
  void Start() override;
  void Clear() override;
  void UseCard(Entity& tapped) override;
  void NextTurn() override;
  void ContinueBattle() override;
  void EndCalcs() override;

 private:
  enum class Lanes { rows, columns };
  void BuildLanes(Lanes direction);
  void AnnounceRound();
  void LayEnemyCards();
  void BlockTakenLanes();
  void EndPlayersTurn();
  void RevealEnemyCards();
  void EndRound();
  void NextRound();

  static constexpr std::size_t cardsInRound = 3;
  int round_ = 1;
  int playerCardsCount_ = 0;                   // cards that the player has placed in this round
  std::vector<std::vector<CardCell*>> lanes_;  // the player's cells, two in each lane
};

}  // namespace battle
