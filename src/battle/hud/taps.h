// What a press or a tap hits, and where the selected card may go.
#pragma once

#include <vector>

namespace battle {

class CardCell;
class Entity;
class Game;
class UIButton;

class Taps {
 public:
  explicit Taps(Game& game) : game_(game) {}

  void BeginFrame();
  void Update();                      // at the end of each frame: finds what was pressed or released in it
  void StageTouched();                // a touch has ended: may play the selected card
  void Forget(const Entity& entity);  // it is about to be freed
  void Clear() { pressed_ = nullptr, touchEnded_ = false; }
  // Lights the cells and marks the cards on which the selected card may be used.
  void ToggleCellsGlow(bool alloff = false, const std::vector<CardCell*>* listToGlow = nullptr);

 private:
  Game& game_;
  UIButton* pressed_ = nullptr;
  bool touchEnded_ = false;
};

}  // namespace battle
