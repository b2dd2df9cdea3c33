// What a press or a tap hits, and where the selected card may go.
#pragma once

#include <vector>

#include "runtime/pointer.h"

namespace runtime {
class Container;
}

namespace battle {

class CardCell;
class Entity;
class Game;

class Taps {
 public:
  explicit Taps(Game& game) : game_(game) {}

  // The topmost entity there that takes taps. Whatever else is drawn lets them through.
  static Entity* FindIn(const runtime::Container& container, runtime::Point stagePoint);
  void HandlePointer(const runtime::PointerEvent& event);
  void StageTouched(Entity* tapped);  // a tap has ended: may play the selected card on this entity
  void Forget(const Entity& entity);  // it is about to be freed
  void Clear() { pressed_ = nullptr; }
  // Lights the cells and marks the cards on which the selected card may be used.
  void ToggleCellsGlow(bool alloff = false, const std::vector<CardCell*>* listToGlow = nullptr);

 private:
  void Press(Entity* hit);
  void Release(Entity* hit, runtime::Point place);

  Game& game_;
  Entity* pressed_ = nullptr;
  bool isDown_ = false;  // the press began here, not in what stood on the stage before the battle
};

}  // namespace battle
