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
  void LeavePressedEntity();
  void Release(Entity* hit, runtime::Point place);
  void PlayCardIfTapped(runtime::Point place);
  bool canPlayCardOn(const Entity& tapped) const;

  Game& game_;
  // The entity that is being pressed, until the pointer is released or leaves the battle. A tap then still
  // applies to Scene::lastClickedEntity.
  Entity* pressedEntity_ = nullptr;
  bool hasPressBegunInBattle_ = false;  // false if the pointer was already down when the battle opened
};

}  // namespace battle
