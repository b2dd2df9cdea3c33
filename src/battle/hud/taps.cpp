#include "battle/hud/taps.h"

#include <ranges>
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

Entity* Taps::FindIn(const runtime::Container& container, runtime::Point point) {
  for (const auto& child : std::views::reverse(container.children())) {
    auto* group = dynamic_cast<runtime::Container*>(child.get());
    if (!group || !group->visible || !group->touchable) continue;
    if (Entity* inner = FindIn(*group, point)) return inner;
    auto* entity = dynamic_cast<Entity*>(group);
    if (entity && entity->isCollidable && entity->HitTest(int(point.x), int(point.y))) return entity;
  }
  return nullptr;
}

void Taps::HandlePointer(const runtime::PointerEvent& event) {
  auto* hit = dynamic_cast<Entity*>(event.target);
  if (event.kind == runtime::PointerEvent::press) {
    isDown_ = true;
    Press(hit);
  } else if (event.kind == runtime::PointerEvent::release) {
    if (event.isCutOff) game_.playerInput.isTap = false;
    if (std::exchange(isDown_, false)) Release(event.isCutOff ? nullptr : hit, event.position);
  } else if (event.kind == runtime::PointerEvent::out && pressed_) {
    game_.playerInput.isTouched = false;
    std::exchange(pressed_, nullptr)->LetGo(false);
  }
}

void Taps::Press(Entity* hit) {
  game_.scene.lastClickedEntity = pressed_ = hit;
  game_.playerInput.isTouched = hit && hit->isOfInterface();
  if (hit) hit->Pressed();
}

void Taps::Release(Entity* hit, runtime::Point place) {
  PlayerInput& input = game_.playerInput;
  const bool wasDrag = input.isDrag;
  game_.gui.HideTooltip();
  game_.gui.HideGlobalEffectHint();
  // A tap applies to the entity on which the press began, even if the finger is lifted beside it.
  if (input.EndPress(place)) StageTouched(game_.scene.lastClickedEntity);
  input.isTouched = false;
  if (game_.isDestroyed()) return;
  if (hit && !hit->stage()) hit = nullptr;
  game_.scene.lastClickedEntity = hit;
  Entity* pressed = std::exchange(pressed_, nullptr);
  if (pressed) pressed->LetGo(pressed == hit && !wasDrag);
}

void Taps::Forget(const Entity& entity) {
  if (game_.scene.lastClickedEntity == &entity) game_.scene.lastClickedEntity = nullptr;
  if (pressed_ == &entity) pressed_ = nullptr;
}

void Taps::StageTouched(Entity* tapped) {
  if (!game_.mode) return;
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
