#include "battle/hud/taps.h"

#include <ranges>
#include <utility>

#include "battle/board/player_input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/mode.h"

namespace battle {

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
      game_.playerInput.CancelTap();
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
  game_.gui.isTouched = isHudTouched;  // keeps the board from being panned
  if (hit) hit->Pressed();
}

// Called when the pointer leaves the battle. It may return, so this doesn't end the press.
void Taps::LeavePressedEntity() {
  if (!pressedEntity_) return;
  game_.gui.isTouched = false;  // the HUD isn't touched anymore
  Entity* leftEntity = std::exchange(pressedEntity_, nullptr);
  leftEntity->LetGo(/*overIt=*/false);
}

// Ends the press over the entity `hit`, or over none. A tap plays the selected card before the pressed entity
// reacts to its release.
void Taps::Release(Entity* hit, runtime::Point place) {
  if (!hasPressBegunInBattle_) return;
  hasPressBegunInBattle_ = false;
  const bool wasDrag = game_.playerInput.isDrag();
  game_.gui.HideTooltip();
  game_.gui.HideGlobalEffectHint();
  PlayCardIfTapped(place);
  game_.gui.isTouched = false;      // the HUD isn't touched anymore
  if (game_.isDestroyed()) return;  // the tap has ended the battle

  const bool wasHitRemoved = hit && !hit->stage();  // by the tap
  if (wasHitRemoved) hit = nullptr;
  game_.scene.lastClickedEntity = hit;  // a release counts as a click, too
  Entity* pressed = std::exchange(pressedEntity_, nullptr);
  if (!pressed) return;
  const bool isOverPressed = pressed == hit;
  pressed->LetGo(/*overIt=*/isOverPressed && !wasDrag);
}

// A tap applies to the entity on which the press began, even if the finger is lifted beside it.
void Taps::PlayCardIfTapped(runtime::Point place) {
  const bool isTap = game_.playerInput.EndPress(place);  // false if the press was a drag, for example
  if (isTap) StageTouched(game_.scene.lastClickedEntity);
}

void Taps::Forget(const Entity& entity) {
  if (game_.scene.lastClickedEntity == &entity) game_.scene.lastClickedEntity = nullptr;
  if (pressedEntity_ == &entity) pressedEntity_ = nullptr;
}

void Taps::StageTouched(Entity* tapped) {
  if (!game_.mode || !tapped) return;
  if (canPlayCardOn(*tapped)) game_.mode->UseCard(*tapped);
}

// Whether the player can play a card now, and could play it on this entity. The mode checks whether the
// selected card suits it.
bool Taps::canPlayCardOn(const Entity& tapped) const {
  const UICardsHub* hand = game_.gui.myHub();  // null in modes without hands
  const bool isHandBlocked = hand && hand->isBlocked();
  if (game_.gui.isTouched || isHandBlocked || !game_.mode->isPlayerTurn) return false;

  const auto* tappedCard = dynamic_cast<const CardObject*>(&tapped);
  if (!tappedCard) return true;
  // A card can only be played on another one if neither is blocked.
  if (!tappedCard->canBePlaced) return false;
  if (!hand) return true;
  const CardObject* selected = hand->currentSelected();
  return selected && selected->canBePlaced;
}

}  // namespace battle
