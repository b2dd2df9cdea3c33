// The arrow that shows new players where to tap. The lobby draws it above the battle.
#pragma once

#include "battle/lobby.h"

namespace battle {

class Entity;

class TutorialArrow {
 public:
  explicit TutorialArrow(Lobby& lobby) : lobby_(lobby) {}

  void PointAt(Entity& target);  // a card or a cell
  void StageResized();           // also moves an arrow that isn't shown yet
  void Hide();

 private:
  void Send(bool onlyMovesArrow);

  Lobby& lobby_;
  Entity* target_ = nullptr;
};

}  // namespace battle
