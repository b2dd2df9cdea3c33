#include "battle/ai/ai.h"

#include <vector>

#include "battle/board/card_cell.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/modes/mode_base.h"

namespace battle {

struct AI::Mind {};

AI::AI(Game& game) : game_(game) {}
AI::~AI() = default;
void AI::Init() {}

void AI::StartSolve() {
  if (!isSilent) game_.after(1000, [this] { StupidMove(); });
}

void AI::StupidMove() {
  std::vector<Placement> moves;
  for (CardObject* card : game_.gui.enemyHub->list) {
    for (CardCell* cell : game_.scene.unitCells) {
      if (card->cardInfo->id == CardInfo::ID_FIGHTER && ModeBase::CheckCellAccessibility(*card, cell)) {
        moves.push_back({cell, card});
      }
    }
  }
  if (const int index = game_.random.RandomIndex(moves.size()); index >= 0) {
    game_.mode->UseCard(nullptr, moves[index]);
  } else {
    game_.mode->Endgame(bridge::result::VICTORY, game_.mode->ResultRecord("skip_turn_limit"));
  }
}

void AI::AnswerToEmote(int) {}
void AI::Clear() {}

}  // namespace battle
