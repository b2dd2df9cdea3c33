#include "battle/modes/mode_mortal.h"

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"

namespace battle {

namespace {

constexpr int highestCorner = 5;

// Gives the unit the same corner values as the enemies that it faces, so that neither side wins.
void copyCornersOfEnemies(CardObjectUnit& unit) {
  const CardCell& cell = *unit.parentCell;
  for (int direction = 0; direction < 4; ++direction) {
    const int enemysCorner = cell.influenceEnemy[direction];  // 0 if the neighbour is no enemy
    if (cell.connections[direction]) unit.params[direction] = enemysCorner;
  }
}

}  // namespace

// Fills all cells with units that tie with each other. The player can only break the ties with spells.
void ModeMortal::PrepareBoard() {
  for (CardCell* cell : game.scene.unitCells) {
    const CardInfo* info = RandomUnit(cell->team);
    if (!info) continue;  // this side has no units
    CardObjectUnit& unit = PutOnBoard(*info, *cell);
    cell->isCollidable = false;  // can't be tapped, so no unit can be placed there when this one has fallen
    for (int& corner : unit.params) corner = game.random.RandomInt(highestCorner);
  }
  UpdateCells();  // finds the enemies' corners, which copyCornersOfEnemies reads
  for (CardObjectUnit* unit : game.scene.units) {
    if (unit->isPlayers()) copyCornersOfEnemies(*unit);
    unit->UpdateParamsTexts();
  }
}

// Called when the banner has disappeared. Lets the player play a card.
void ModeMortal::ContinueBattle() {
  isPlayerTurn = true;  // the enemy never moves
  ModeTrial::ContinueBattle();
  for (CardCell* cell : game.scene.unitCells) {
    const bool isFreeAndEnemys = cell->team == 1 && !cell->childCard;
    if (!isFreeAndEnemys) continue;
    cell->isCollidable = false;  // the player can't place units there
    cell->Glow(false);
  }
  game.gui.myHub()->Unlock();
}

// Called when the player has tapped something on the board. Plays the selected card there if that is
// possible.
void ModeMortal::UseCard(Entity& tapped) {
  CardCell* cell = CheckCellAccessibility(&tapped);
  if (!cell) return;
  UICardsHub& hand = *game.gui.myHub();
  Place(*hand.currentSelected(), *cell, {.canGetCardFromDeck = false});
  hand.Block();
}

// Called when the board is resolved after a card.
void ModeMortal::NextTurn() {
  ModeTrial::NextTurn();
  if (isAnyoneBeaten()) {
    EndByComparing(playersHealth(), enemysHealth());
  } else {
    AnnounceAttack();
  }
}

}  // namespace battle
