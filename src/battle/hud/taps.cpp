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
  for (const auto& child : std::views::reverse(container.children())) {  // the topmost child is the last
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
    hasPressBegunInBattle_ = true;
    Press(hit);
  } else if (event.kind == runtime::PointerEvent::release) {
    // When another finger becomes the pointer, the press ends without a tap.
    if (event.isTakenOver) game_.playerInput.isTap = false;
    if (!hasPressBegunInBattle_) return;
    hasPressBegunInBattle_ = false;
    Release(event.isTakenOver ? nullptr : hit, event.position);
  } else if (event.kind == runtime::PointerEvent::out && pressed_) {
    game_.playerInput.isTouched = false;  // the pointer has left the battle
    Entity* pressed = std::exchange(pressed_, nullptr);
    pressed->LetGo(/*overIt=*/false);
  }
}

void Taps::Press(Entity* hit) {
  game_.scene.lastClickedEntity = hit;
  pressed_ = hit;
  game_.playerInput.isTouched = hit && hit->isOfInterface();  // keeps the board from being panned
  if (hit) hit->Pressed();
}

void Taps::Release(Entity* hit, runtime::Point place) {
  PlayerInput& input = game_.playerInput;
  const bool wasDrag = input.isDrag;
  game_.gui.HideTooltip();
  game_.gui.HideGlobalEffectHint();
  // A tap applies to the entity on which the press began, even if the finger is lifted beside it.
  const bool isTap = input.EndPress(place);
  if (isTap) StageTouched(game_.scene.lastClickedEntity);
  input.isTouched = false;

  // The tap may have ended the battle, or removed the entity.
  if (game_.isDestroyed()) return;
  if (hit && !hit->stage()) hit = nullptr;
  game_.scene.lastClickedEntity = hit;
  Entity* pressed = std::exchange(pressed_, nullptr);
  if (pressed) pressed->LetGo(/*overIt=*/pressed == hit && !wasDrag);
}

void Taps::Forget(const Entity& entity) {
  if (game_.scene.lastClickedEntity == &entity) game_.scene.lastClickedEntity = nullptr;
  if (pressed_ == &entity) pressed_ = nullptr;
}

void Taps::StageTouched(Entity* tapped) {
  if (!game_.mode || !tapped) return;
  const UICardsHub* hand = game_.gui.myHub;
  const bool isHandBlocked = hand && hand->isBlocked;
  if (game_.playerInput.isTouched || isHandBlocked || !game_.mode->isPlayerTurn) return;
  // Cards can be played on other cards, unless one of the two is blocked.
  if (const auto* card = dynamic_cast<CardObject*>(tapped)) {
    const bool isSelectedPlayable = !hand || (hand->currentSelected && hand->currentSelected->canBePlaced);
    const bool isTappedBlocked = !card->canBePlaced;
    if (isTappedBlocked || !isSelectedPlayable) return;
  }
  game_.mode->UseCard(tapped);
}

// Lights the cells of `listToGlow`, or without a list those that admit the selected card. `alloff` turns all
// lights off.
void Taps::ToggleCellsGlow(bool alloff, const std::vector<CardCell*>* listToGlow) {
  // Selecting a card also makes it the last clicked entity.
  const auto* selected = dynamic_cast<CardObject*>(game_.scene.lastClickedEntity);
  if (selected && !selected->cardInfo) selected = nullptr;
  const bool isStarted = game_.mode && game_.mode->isStarted;
  const bool isWaitingForStart = !selected && !isStarted;  // keeps the cells as they are
  if (isWaitingForStart && !alloff) return;
  const bool isSelectedBlocked = selected && !selected->canBePlaced;
  if (isSelectedBlocked) {
    for (CardCell* cell : game_.scene.cells) cell->Glow(false);
    return;
  }

  const auto admitsSelected = [&](const CardCell& cell) {
    return selected && selected->cardInfo->id == cell.type && cell.Admits(selected->cardInfo->element);
  };
  const bool mayGlow = !alloff && isStarted;
  for (CardCell* cell : game_.scene.cells) {
    const bool isListed = listToGlow ? runtime::holds(*listToGlow, cell) : admitsSelected(*cell);
    cell->Glow(mayGlow && isListed);
  }

  // In the developers' harness, the cards of both sides can be played.
  const bool mayTarget = !alloff && selected &&
                         (game_.inConnectEmulationMode || (game_.mode->isPlayerTurn && selected->team == 0));
  MarkTargets(selected, mayTarget);
}

// Marks the cards on which the selected special card or weapon can be used, and unmarks all others.
// `mayTarget` is false if no card is selected.
void Taps::MarkTargets(const CardObject* selected, bool mayTarget) {
  const bool isSpecial = selected && selected->cardInfo->id == CardInfo::ID_SPECIAL;
  const bool isWeapon = selected && selected->cardInfo->id == CardInfo::ID_WEAPON;
  for (CardObject* card : game_.scene.cards) {
    const bool isTarget = mayTarget && CheckCellAccessibility(*selected, card);
    if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
      const bool isUnarmed = unit->weaponPower == 0;
      unit->SpecialSelectorTarget(isTarget && isSpecial);
      unit->WeaponSelectorTarget(isTarget && isWeapon && isUnarmed);
    } else if (auto* spell = dynamic_cast<CardObjectSpell*>(card)) {
      spell->SpecialSelectorTarget(isTarget && isSpecial);
    }
  }
}

}  // namespace battle
