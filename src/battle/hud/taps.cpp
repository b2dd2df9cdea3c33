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
    Press(hit);
  } else if (event.kind == runtime::PointerEvent::release && event.isTakenOver) {
    // Another finger has become the pointer. This ends the press, but isn't a tap.
    game_.playerInput.isTap = false;
    Release(/*hit=*/nullptr, event.position);
  } else if (event.kind == runtime::PointerEvent::release) {
    Release(hit, event.position);
  } else if (event.kind == runtime::PointerEvent::out && pressedEntity_) {
    LeavePressedEntity();
  }
}

void Taps::Press(Entity* hit) {
  hasPressBegunInBattle_ = true;
  game_.scene.lastClickedEntity = hit;
  pressedEntity_ = hit;
  const bool isHudTouched = hit && hit->isOfInterface();
  game_.playerInput.isTouched = isHudTouched;  // keeps the board from being panned
  if (hit) hit->Pressed();
}

// Called when the pressed pointer leaves the battle. It may return, so this doesn't end the press.
void Taps::LeavePressedEntity() {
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
  // A tap applies to the entity on which the press began, even if the finger is lifted beside it. This is
  // still the last clicked one, while `pressedEntity_` is null if the pointer has left the battle in between.
  const bool isTap = input.EndPress(place);
  if (isTap) StageTouched(game_.scene.lastClickedEntity);
  input.isTouched = false;

  // The tap may have ended the battle, or removed the entity.
  if (game_.isDestroyed()) return;
  if (hit && !hit->stage()) hit = nullptr;
  game_.scene.lastClickedEntity = hit;  // a release counts as a click, too
  Entity* pressed = std::exchange(pressedEntity_, nullptr);
  if (pressed) pressed->LetGo(/*overIt=*/pressed == hit && !wasDrag);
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
  const UICardsHub* hand = game_.gui.myHub;
  const bool isHudTouched = game_.playerInput.isTouched, isHandBlocked = hand && hand->isBlocked;
  if (isHudTouched || isHandBlocked || !game_.mode->isPlayerTurn) return;
  // A card can be played on another one if neither is blocked. Modes without hands only check the latter.
  if (const auto* tappedCard = dynamic_cast<CardObject*>(tapped)) {
    const auto isUsable = [](const CardObject* card) { return card && card->canBePlaced; };
    if (hand && !isUsable(hand->currentSelected)) return;
    if (!isUsable(tappedCard)) return;
  }
  game_.mode->UseCard(tapped);
}

// Lights the cells of `listToGlow`, or without a list those that admit the selected card.
void Taps::ToggleCellsGlow(bool alloff, const std::vector<CardCell*>* listToGlow) {
  // Selecting a card also makes it the last clicked entity.
  const auto* selected = dynamic_cast<CardObject*>(game_.scene.lastClickedEntity);
  const bool isSelectedBlocked = selected && !selected->canBePlaced;
  if (alloff || isSelectedBlocked) return TurnOffCellsGlow();
  const bool isStarted = game_.mode->isStarted;
  if (!isStarted && !selected) return;  // there is nothing to show yet

  const auto admitsSelected = [&](const CardCell& cell) {
    const bool isOfCellsKind = selected && selected->cardInfo->id == cell.type;  // 0: units, 1: spells
    return isOfCellsKind && cell.Admits(selected->cardInfo->element);
  };
  for (CardCell* cell : game_.scene.cells) {
    const bool isTarget = listToGlow ? runtime::holds(*listToGlow, cell) : admitsSelected(*cell);
    cell->Glow(isStarted && isTarget);
  }
  MarkTargets(selected);
}

// Also unmarks all cards, but not while a blocked card is selected.
void Taps::TurnOffCellsGlow() {
  for (CardCell* cell : game_.scene.cells) cell->Glow(false);
  const auto* selected = dynamic_cast<CardObject*>(game_.scene.lastClickedEntity);
  const bool isSelectedBlocked = selected && !selected->canBePlaced;
  if (!isSelectedBlocked) MarkTargets(nullptr);
}

// Marks the cards on which the selected special card or weapon can be used, and unmarks all others.
void Taps::MarkTargets(const CardObject* selected) {
  // In the developers' harness, the cards of both sides can be played.
  const bool isPlayable =
      selected && (game_.inConnectEmulationMode || (game_.mode->isPlayerTurn && selected->isPlayers()));
  const bool isSpecial = isPlayable && selected->cardInfo->id == CardInfo::ID_SPECIAL;
  const bool isWeapon = isPlayable && selected->cardInfo->id == CardInfo::ID_WEAPON;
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

}  // namespace battle
