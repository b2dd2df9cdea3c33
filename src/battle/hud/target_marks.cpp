#include "battle/hud/target_marks.h"

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/placement.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "runtime/lists.h"

namespace battle {

namespace {

// Returns the card that was last selected or clicked, which may also be on the board. Returns null if the
// player has clicked something else since then.
const CardObject* lastClickedCard(const Game& game) {
  return dynamic_cast<const CardObject*>(game.scene.lastClickedEntity);
}

// Whether it is the turn of the card's side, and this side is played on this device.
bool canPlayNow(const CardObject& card) {
  const Game& game = card.game;
  if (game.inConnectEmulationMode) return true;  // in the developers' harness, both sides can be played
  return game.mode->isPlayerTurn && card.isPlayers();
}

// Returns whether the cell is in the list or, without a list, whether the card can be placed there.
bool isTargetCell(CardCell* cell, const CardObject* selected, const std::vector<CardCell*>* list) {
  if (list) return runtime::holds(*list, cell);
  return selected && CheckCellAccessibility(*selected, /*entity=*/cell);
}

// Marks the cards on which the selected special card or weapon can be used, and unmarks all others. If
// `selected` is null, unmarks all cards.
void markTargetCards(Game& game, const CardObject* selected) {
  const bool isPlayable = selected && canPlayNow(*selected);
  const bool isSpecial = isPlayable && selected->cardInfo->kind == CardInfo::ID_SPECIAL;
  const bool isWeapon = isPlayable && selected->cardInfo->kind == CardInfo::ID_WEAPON;
  for (CardObject* card : game.scene.cards) {
    const bool isTarget = isPlayable && CheckCellAccessibility(*selected, /*entity=*/card);
    card->SpecialSelectorTarget(/*show=*/isTarget && isSpecial);
    if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
      const bool isUnarmed = unit->equipment.weaponPower() == 0;
      unit->WeaponSelectorTarget(/*show=*/isTarget && isWeapon && isUnarmed);
    }
  }
}

}  // namespace

void ToggleCellsGlow(Game& game, bool alloff, const std::vector<CardCell*>* listToGlow) {
  const CardObject* selected = lastClickedCard(game);
  const bool isStarted = game.mode->isStarted;
  const bool isNothingShownYet = !isStarted && !selected;
  if (isNothingShownYet && !alloff) return;

  const bool isSelectedBlocked = selected && !selected->canBePlaced;
  const bool canGlow = isStarted && !alloff && !isSelectedBlocked;
  for (CardCell* cell : game.scene.cells) cell->Glow(canGlow && isTargetCell(cell, selected, listToGlow));

  // A blocked card has no targets to mark. The marks of the card that was selected before it stay until a
  // card that isn't blocked is selected.
  if (!isSelectedBlocked) markTargetCards(game, alloff ? nullptr : selected);
}

}  // namespace battle
