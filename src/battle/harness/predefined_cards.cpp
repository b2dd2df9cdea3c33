#include "battle/harness/predefined_cards.h"

#include <stdexcept>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/user.h"
#include "runtime/text.h"

namespace battle {

// Places a card in this player's game only. Throws std::runtime_error if the card doesn't fit there.
static void placeCard(Game& game, const PredefinedCard& predefined) {
  const CardInfo* info = game.cards.find(predefined.cardID);
  const auto& cells = game.scene.unitCells;
  const int numCells = static_cast<int>(cells.size());
  const bool isCellOnBoard = predefined.cell >= 0 && predefined.cell < numCells;
  const bool isCellFree = isCellOnBoard && !cells[predefined.cell]->childCard;
  if (!info || !isCellFree) {
    const std::string cellNumber = std::to_string(predefined.cell);
    throw std::runtime_error(predefined.cardID + " can't lie on unit cell " + cellNumber);
  }

  CardCell& cell = *cells[predefined.cell];
  const bool isUnit = info->isUnit();
  CardObject* card;
  if (isUnit) {
    card = game.make<CardObjectUnit>(*info, cell.x, cell.y, predefined.team);
  } else {
    card = game.make<CardObjectSpell>(*info, cell.x, cell.y, predefined.team);
  }
  card->TakeCell(cell);
  runtime::Container* layer = isUnit ? game.scene.unitsContainer : game.scene.spellsContainer;
  game.scene.Add(card, layer);  // sets the card's usual values
  if (predefined.corners) card->params = *predefined.corners;

  const bool isOpponents = predefined.team == 1;
  if (isOpponents) card->HideCover();  // the card lies face up
  if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
    unit->UpdateParamsTexts();  // shows the values at the corners
    if (isOpponents) unit->CreateEnemyGlow();
  }
}

// Describes a placed card for the opponent's game, such as "c_red_pirate&4&0&3,5,2,4": id, cell, side and
// corners. `readDescription` reads this.
static std::string describe(const PredefinedCard& card, const Corners& values) {
  std::vector<std::string> corners;
  for (const int value : values) corners.push_back(std::to_string(value));
  const std::string joinedCorners = runtime::join(corners, ",");
  const std::string cell = std::to_string(card.cell);
  const std::string side = std::to_string(card.team);
  return runtime::join({card.cardID, cell, side, joinedCorners}, "&");
}

// Reads what the opponent's game has described from its own point of view.
static PredefinedCard readDescription(const std::string& description) {
  const auto toInteger = [](std::string_view text) { return runtime::toInteger(text); };
  const std::vector<std::string> parts = runtime::split(description, "&");
  const std::vector<std::string> values = runtime::split(parts.at(3), ",");
  Corners corners{};
  for (std::size_t i = 0; i < corners.size(); ++i) corners[i] = toInteger(values.at(i));

  const int cell = toInteger(parts[1]);
  const int team = parts[2] == "0" ? 1 : 0;  // the opponent's side 0 is side 1 here
  return {.cardID = parts[0], .cell = cell, .team = team, .corners = corners};
}

void PredefineCardsOnFieldForDebugger(Game& game, const std::vector<PredefinedCard>& cards,
                                      unsigned instigatorID) {
  const bool isInstigatorsGame = instigatorID == game.user.playerID();
  if (!isInstigatorsGame) return;  // the other game gets the cards by the message below

  std::vector<std::string> descriptions;
  for (const PredefinedCard& card : cards) {
    placeCard(game, card);
    const CardObject& placedCard = *game.scene.unitCells[card.cell]->childCard;
    descriptions.push_back(describe(card, placedCard.params));
  }

  if (!game.sendToPeer) return;  // the game isn't in the harness
  const std::string receiverID = instigatorID == 0 ? "1" : "0";
  const std::string joinedDescriptions = runtime::join(descriptions, "@");
  game.sendToPeer("COMMAND*PREDEFINE*" + receiverID + "*" + joinedDescriptions);
}

void PlaceCardsOfOpponent(Game& game, const std::string& descriptions) {
  for (const std::string& description : runtime::split(descriptions, "@")) {
    placeCard(game, readDescription(description));
  }
}

}  // namespace battle
