// Finds what a tap hits, and shows where the selected card can be played.
#pragma once

#include <vector>

#include "runtime/pointer.h"

namespace runtime {
class Container;
}

namespace battle {

class CardCell;
class CardObject;
class Entity;
class Game;

class Taps {
 public:
  explicit Taps(Game& game) : game_(game) {}

  // Returns the topmost entity at this point that can be tapped, or null.
  static Entity* FindIn(const runtime::Container& container, runtime::Point stagePoint);
  void HandlePointer(const runtime::PointerEvent& event);  // called for each pointer event of the battle
  void StageTouched(Entity* tapped);  // called after a tap; plays the selected card on `tapped` if possible
  void Forget(const Entity& entity);  // called before an entity is freed
  void Clear() { pressedEntity_ = nullptr; }
  void CardSelected(CardObject& card);  // shows where the card can be played
  // Lights the cells and marks the cards on which the selected card may be used.
  void ToggleCellsGlow(bool alloff = false, const std::vector<CardCell*>* listToGlow = nullptr);
  void TurnOffCellsGlow();

 private:
  void Press(Entity* hit);
  void Release(Entity* hit, runtime::Point place);
  void LeavePressedEntity();
  const CardObject* lastClickedCard() const;
  void MarkTargets(const CardObject* selected);  // null: unmarks all cards
  bool canPlayNow(const CardObject& card) const;

  Game& game_;
  Entity* pressedEntity_ = nullptr;     // the entity on which the press began; null once the pointer has left
  bool hasPressBegunInBattle_ = false;  // false if the pointer was already down when the battle opened
};

}  // namespace battle
