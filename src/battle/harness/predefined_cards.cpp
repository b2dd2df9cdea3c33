#include "battle/harness/predefined_cards.h"

#include <stdexcept>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/harness/tcp.h"
#include "battle/user.h"
#include "runtime/text.h"

namespace battle {

void PredefineCardsOnFieldForDebugger(Game& game, const std::vector<PredefinedCard>& cards,
                                      unsigned instigatorID) {
  if (instigatorID != game.user.playerID) return;
  std::vector<std::string> entries;
  for (const PredefinedCard& card : cards) {
    PlacePredefined(game, card);
    std::vector<std::string> corners;
    for (const int corner : game.scene.unitCells[card.cell]->childCard->params) {
      corners.push_back(std::to_string(corner));
    }
    entries.push_back(runtime::join(
        {card.cardID, std::to_string(card.cell), std::to_string(card.team), runtime::join(corners, ",")},
        "&"));
  }
  if (!game.sendToPeer) return;
  game.sendToPeer("COMMAND*PREDEFINE*" + std::string(instigatorID == 0 ? "1" : "0") + "*" +
                  runtime::join(entries, "@"));
}

void PlacePredefined(Game& game, const PredefinedCard& predefined) {
  const CardInfo* info = game.cards.find(predefined.cardID);
  const auto& cells = game.scene.unitCells;
  const bool exists = predefined.cell >= 0 && predefined.cell < static_cast<int>(cells.size());
  if (!info || !exists || cells[predefined.cell]->childCard) {
    throw std::runtime_error(predefined.cardID + " can't lie on unit cell " +
                             std::to_string(predefined.cell));
  }

  CardCell& cell = *cells[predefined.cell];
  const bool isUnit = info->id == CardInfo::ID_FIGHTER;
  CardObject* card;
  if (isUnit) {
    card = game.make<CardObjectUnit>(*info, cell.x, cell.y, predefined.team);
  } else {
    card = game.make<CardObjectSpell>(*info, cell.x, cell.y, predefined.team);
  }
  card->TakeCell(cell);
  game.scene.Add(card, isUnit ? game.scene.unitsContainer : game.scene.spellsContainer);
  if (predefined.corners) card->params = *predefined.corners;
  if (predefined.team == 1) card->HideCover();
  if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
    unit->UpdateParamsTexts();
    if (predefined.team == 1) unit->CreateEnemyGlow();
  }
}

}  // namespace battle
