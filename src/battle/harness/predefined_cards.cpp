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

// Describes a placed card for the opponent's game, such as "c_red_pirate&4&0&3,5,2,4": id, cell, side and
// corners.
static std::string describe(const PredefinedCard& card, const Corners& values) {
  std::vector<std::string> corners;
  for (const int value : values) corners.push_back(std::to_string(value));
  return runtime::join(
      {card.cardID, std::to_string(card.cell), std::to_string(card.team), runtime::join(corners, ",")}, "&");
}

void PredefineCardsOnFieldForDebugger(Game& game, const std::vector<PredefinedCard>& cards,
                                      unsigned instigatorID) {
  if (instigatorID != game.user.playerID) return;
  std::vector<std::string> descriptions;
  for (const PredefinedCard& card : cards) {
    PlacePredefined(game, card);
    descriptions.push_back(describe(card, game.scene.unitCells[card.cell]->childCard->params));
  }
  if (!game.sendToPeer) return;
  const std::string receiverID = instigatorID == 0 ? "1" : "0";
  game.sendToPeer("COMMAND*PREDEFINE*" + receiverID + "*" + runtime::join(descriptions, "@"));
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
  const bool isOpponents = predefined.team == 1;
  if (isOpponents) card->HideCover();  // the card lies face up
  if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
    unit->UpdateParamsTexts();
    if (isOpponents) unit->CreateEnemyGlow();
  }
}

}  // namespace battle
