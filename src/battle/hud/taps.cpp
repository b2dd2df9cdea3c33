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

namespace {

// Whether this card can be placed in the cell if it is free. Golden cards and weapons never can, because they
// are played on other cards.
bool isCellFor(const CardInfo& card, const CardCell& cell) {
  const bool isOfCellsKind = card.id == cell.type;  // 0 for units, 1 for spells
  return isOfCellsKind && cell.Admits(card.element);
}

}  // namespace

Entity* Taps::FindIn(const runtime::Container& container, runtime::Point point) {
  for (const auto& child : std::views::reverse(container.children())) {  // the topmost child is the last
    auto* group = dynamic_cast<runtime::Container*>(child.get());
    const bool canBeTapped = group && group->visible && group->touchable;  // entities are containers, too
    if (!canBeTapped) continue;

    // What the group contains is in front of the group itself.
    Entity* inner = FindIn(*group, point);
    if (inner) return inner;
    auto* entity = dynamic_cast<Entity*>(group);
    const bool takesTaps = entity && entity->isCollidable;
    if (takesTaps && entity->HitTest(int(point.x), int(point.y))) return entity;
  }
  return nullptr;
}

void Taps::HandlePointer(const runtime::PointerEvent& event) {
  using runtime::PointerEvent;
  auto* hit = dynamic_cast<Entity*>(event.target);  // null if there is no entity under the pointer
  if (event.kind == PointerEvent::press) {
    Press(hit);
  } else if (event.kind == PointerEvent::release) {
    if (event.isTakenOver) {
      // Another finger has become the pointer. This ends the press, but isn't a tap.
      game_.playerInput.isTap = false;
      hit = nullptr;
    }
    Release(hit, event.position);
  } else if (event.kind == PointerEvent::out) {
    LeavePressedEntity();
  }
}

// Begins a press on the entity `hit`, or on none.
void Taps::Press(Entity* hit) {
  hasPressBegunInBattle_ = true;
  game_.scene.lastClickedEntity = hit;
  pressedEntity_ = hit;
  const bool isHudTouched = hit && hit->isOfInterface();
  game_.playerInput.isTouched = isHudTouched;  // keeps the board from being panned
  if (hit) hit->Pressed();
}

// Called when the pointer leaves the battle. It may return, so this doesn't end the press.
void Taps::LeavePressedEntity() {
  if (!pressedEntity_) return;
  game_.playerInput.isTouched = false;  // the HUD isn't touched anymore
  Entity* leftEntity = std::exchange(pressedEntity_, nullptr);
  leftEntity->LetGo(/*overIt=*/false);
}

// Ends the press over the entity `hit`, or over none.
void Taps::Release(Entity* hit, runtime::Point place) {
  if (!hasPressBegunInBattle_) return;
  hasPressBegunInBattle_ = false;
  PlayerInput& input = game_.playerInput;
  const bool wasDrag = input.isDrag;
  game_.gui.HideTooltip();
  game_.gui.HideGlobalEffectHint();

  // A tap applies to the entity on which the press began, even if the finger is lifted beside it.
  // `pressedEntity_` doesn't tell which one this was, because it is null if the pointer has left the battle.
  const bool isTap = input.EndPress(place);  // false if the press was a drag, for example
  if (isTap) StageTouched(game_.scene.lastClickedEntity);
  input.isTouched = false;          // the HUD isn't touched anymore
  if (game_.isDestroyed()) return;  // the tap has ended the battle

  const bool wasHitRemoved = hit && !hit->stage();  // by the tap
  if (wasHitRemoved) hit = nullptr;
  game_.scene.lastClickedEntity = hit;  // a release counts as a click, too
  Entity* pressed = std::exchange(pressedEntity_, nullptr);
  if (!pressed) return;
  const bool isOverPressed = pressed == hit;
  pressed->LetGo(/*overIt=*/isOverPressed && !wasDrag);
}

void Taps::Forget(const Entity& entity) {
  if (game_.scene.lastClickedEntity == &entity) game_.scene.lastClickedEntity = nullptr;
  if (pressedEntity_ == &entity) pressedEntity_ = nullptr;
}

void Taps::CardSelected(CardObject& card) {
  game_.scene.lastClickedEntity = &card;
  ToggleCellsGlow();
}

void Taps::StageTouched(Entity* tapped) {
  if (!game_.mode || !tapped) return;
  const UICardsHub* hand = game_.gui.myHub;  // null in modes without hands
  const bool isHudTouched = game_.playerInput.isTouched;
  const bool isHandBlocked = hand && hand->isBlocked;
  if (isHudTouched || isHandBlocked || !game_.mode->isPlayerTurn) return;

  // A card can only be played on another one if neither is blocked.
  const auto* tappedCard = dynamic_cast<CardObject*>(tapped);
  if (tappedCard) {
    if (!tappedCard->canBePlaced) return;
    const CardObject* selected = hand ? hand->currentSelected : nullptr;
    const bool canPlaySelected = selected && selected->canBePlaced;
    if (hand && !canPlaySelected) return;
  }
  game_.mode->UseCard(tapped);
}

// Returns the card that was last selected or clicked, which may also be on the board. Returns null if the
// player has clicked something else since then.
const CardObject* Taps::lastClickedCard() const {
  return dynamic_cast<CardObject*>(game_.scene.lastClickedEntity);
}

// Lights the cells of `listToGlow`, or without a list those in which the selected card can be placed.
void Taps::ToggleCellsGlow(bool alloff, const std::vector<CardCell*>* listToGlow) {
  const CardObject* selected = lastClickedCard();
  const bool isSelectedBlocked = selected && !selected->canBePlaced;
  if (alloff || isSelectedBlocked) return TurnOffCellsGlow();
  const bool isStarted = game_.mode->isStarted;
  if (!isStarted && !selected) return;  // there is nothing to show yet

  for (CardCell* cell : game_.scene.cells) {
    bool isTarget = false;
    if (listToGlow) {
      isTarget = runtime::holds(*listToGlow, cell);
    } else if (selected) {
      isTarget = isCellFor(*selected->cardInfo, *cell);
    }
    cell->Glow(isStarted && isTarget);  // no cell is lit before the start
  }
  MarkTargets(selected);
}

// Darkens all cells. Also unmarks all cards, unless the selected card is blocked.
void Taps::TurnOffCellsGlow() {
  for (CardCell* cell : game_.scene.cells) cell->Glow(false);
  const CardObject* selected = lastClickedCard();
  const bool isSelectedBlocked = selected && !selected->canBePlaced;
  if (!isSelectedBlocked) MarkTargets(/*selected=*/nullptr);
}

// Marks the cards on which the selected special card or weapon can be used, and unmarks all others.
void Taps::MarkTargets(const CardObject* selected) {
  const bool isPlayable = selected && canPlayNow(*selected);
  const bool isSpecial = isPlayable && selected->cardInfo->kind() == CardInfo::ID_SPECIAL;
  const bool isWeapon = isPlayable && selected->cardInfo->kind() == CardInfo::ID_WEAPON;
  for (CardObject* card : game_.scene.cards) {
    const bool isTarget = isPlayable && CheckCellAccessibility(*selected, /*entity=*/card);
    if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
      const bool isUnarmed = unit->weaponPower == 0;
      unit->SpecialSelectorTarget(/*show=*/isTarget && isSpecial);
      unit->WeaponSelectorTarget(/*show=*/isTarget && isWeapon && isUnarmed);
    } else if (auto* spell = dynamic_cast<CardObjectSpell*>(card)) {
      spell->SpecialSelectorTarget(/*show=*/isTarget && isSpecial);
    }
  }
}

// Whether it is the turn of the card's side, and this side is played on this device.
bool Taps::canPlayNow(const CardObject& card) const {
  if (game_.inConnectEmulationMode) return true;  // in the developers' harness, both sides can be played
  return game_.mode->isPlayerTurn && card.isPlayers();
}

}  // namespace battle
