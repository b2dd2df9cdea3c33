// Finds what a tap hits, and lets it react.
#pragma once

#include "runtime/pointer.h"

namespace runtime {
class Container;
}

namespace battle {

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

 private:
  void Press(Entity* hit);
  void Release(Entity* hit, runtime::Point place);
  void LeavePressedEntity();

  Game& game_;
  Entity* pressedEntity_ = nullptr;     // the entity on which the press began; null once the pointer has left
  bool hasPressBegunInBattle_ = false;  // false if the pointer was already down when the battle opened
};

}  // namespace battle
