#include "battle/hud/taps.h"

#include <utility>

#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/placement.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/mode.h"
#include "runtime/lists.h"

namespace battle {

void Taps::Update() {
  const Input& input = game_.input;
  if (!input.mousePressed && !input.mouseReleased) return;
  const auto& entities = game_.scene.entityList();
  Entity* hit = nullptr;
  for (auto place = entities.rbegin(); place != entities.rend(); ++place) {
    Entity* entity = *place;
    if (!entity->isCollidable || !entity->stage() || entity->layer <= (hit ? hit->layer : -1)) continue;
    if (hit && hit->parent() == entity) continue;
    if (entity->HitTest(input.mouseX, input.mouseY)) hit = entity;
  }
  game_.scene.lastClickedEntity = hit;

  // A press belongs to the interface until the frame after its release, wherever the finger has gone by then.
  UIButton* pressed = pressed_;
  if (input.mouseReleased) {
    pressed_ = nullptr;
    touchEnded_ = true;
  }
  auto* component = dynamic_cast<UIComponent*>(hit);
  auto* button = dynamic_cast<UIButton*>(hit);
  if (component && !game_.playerInput.isDrag) {
    const auto* card = dynamic_cast<CardObject*>(hit);
    if (input.mousePressed) {
      game_.playerInput.isTouched = !card || card->parentHub;
      pressed_ = button;
      if (button) button->Pressed();
    } else if (button) {
      button->Released();
    }
  }
  if (input.mouseReleased && pressed && pressed != button) pressed->isPressed = false;
}

void Taps::BeginFrame() {
  if (std::exchange(touchEnded_, false)) game_.playerInput.isTouched = false;
}

void Taps::Forget(const Entity& entity) {
  if (game_.scene.lastClickedEntity == &entity) game_.scene.lastClickedEntity = nullptr;
  if (pressed_ == &entity) pressed_ = nullptr;
}

void Taps::StageTouched() {
  if (game_.playerInput.isDrag || !game_.mode) return;
  game_.gui.HideTooltip();
  game_.gui.HideGlobalEffectHint();

  Entity* tapped = game_.scene.lastClickedEntity;
  const UICardsHub* hand = game_.gui.myHub;
  if (!tapped || game_.playerInput.isTouched || (hand && hand->isBlocked) || !game_.mode->isPlayerTurn)
    return;
  if (const auto* card = dynamic_cast<CardObject*>(tapped)) {
    const bool selectedCanBePlaced = !hand || (hand->currentSelected && hand->currentSelected->canBePlaced);
    if (!card->canBePlaced || !selectedCanBePlaced) return;
  }
  game_.mode->UseCard(tapped);
}

void Taps::ToggleCellsGlow(bool alloff, const std::vector<CardCell*>* listToGlow) {
  const auto* selected = dynamic_cast<CardObject*>(game_.scene.lastClickedEntity);
  if (selected && !selected->cardInfo) selected = nullptr;
  const bool started = game_.mode && game_.mode->isStarted;
  if (!selected && !alloff && !started) return;
  if (selected && !selected->canBePlaced) {
    for (CardCell* cell : game_.scene.cells) cell->Glow(false);
    return;
  }

  for (CardCell* cell : game_.scene.cells) {
    const bool admits = listToGlow ? runtime::holds(*listToGlow, cell)
                                   : selected && selected->cardInfo->id == cell->type &&
                                         cell->Admits(selected->cardInfo->element);
    cell->Glow(!alloff && started && admits);
  }

  const bool mayTarget = !alloff && selected &&
                         (game_.inConnectEmulationMode || (game_.mode->isPlayerTurn && selected->team == 0));
  const int kind = selected ? selected->cardInfo->id : -1;
  for (CardObject* card : game_.scene.cards) {
    const bool isTarget = mayTarget && CheckCellAccessibility(*selected, card);
    const bool bySpecial = isTarget && kind == CardInfo::ID_SPECIAL;
    if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
      unit->SpecialSelectorTarget(bySpecial);
      unit->WeaponSelectorTarget(isTarget && kind == CardInfo::ID_WEAPON && unit->weaponPower == 0);
    } else if (auto* spell = dynamic_cast<CardObjectSpell*>(card)) {
      spell->SpecialSelectorTarget(bySpecial);
    }
  }
}

}  // namespace battle
