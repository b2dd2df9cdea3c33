// The battlefield: the layers of its world, and its entities.
#pragma once

#include <vector>

#include "battle/board/entity.h"
#include "battle/board/world_view.h"

namespace battle {

class CardCell;
class CardObject;
class CardObjectSpell;
class CardObjectUnit;
struct GlobalEffect;

class Scene : public WorldView {
 public:
  using WorldView::WorldView;

  // Life cycle

  void Create();   // creates the layers
  void Destroy();  // removes everything at the end of the battle
  void StageResized();
  void Update(double seconds);
  // `idleMilliseconds` is the time since the last activity
  void UpdateWind(double seconds, double idleMilliseconds);

  // Entities. Add uses the world if `container` is null. During a teardown it adds nothing and returns null.
  template <class T>
  T* Add(T* entity, runtime::Container* container = nullptr) {
    return add(entity, container) ? entity : nullptr;
  }
  void Remove(Entity* entity);
  void AddToUpdate(Entity& entity);
  void RemoveFromUpdate(Entity& entity);
  const std::vector<Entity*>& entityList() const { return _ENTITY_LIST; }

  // Layers of the world, from back to front
  runtime::Container* groundContainer = nullptr;  // for modes that draw the ground below the board
  runtime::Container* cellsContainer = nullptr;
  runtime::Container* cardsContainer = nullptr;  // contains unitsContainer and spellsContainer
  runtime::Container* unitsContainer = nullptr;  // played cards of every kind, including spells
  runtime::Container* spellsContainer = nullptr;
  runtime::Container* containerLights = nullptr;
  runtime::Container* CONTAINER_EFFECTS = nullptr;

  // Everything on the board: cards in order of arrival, cells in order of their ids
  std::vector<CardCell*> cells, unitCells, supportCells;
  std::vector<CardObject*> cards;
  std::vector<CardObjectUnit*> units, myUnits, enemyUnits;
  std::vector<CardObjectSpell*> spells;
  GlobalEffect* currentGlobalEffect = nullptr;

  // The entity under the pointer at the last press or release, if any. Selecting a card sets it to that card.
  Entity* lastClickedEntity = nullptr;

  // Shared pulses for blinking objects
  double tick = 0;                 // rises from 0 to 1 in a second, then falls back
  double cardMarkerGlowAlpha = 1;  // falls from 1 to 0, then stays at 0 for 300 frames
  double wind = 1;                 // speed of the drifting haze; drops to 0 while the player is idle
  bool isPaused = false;

 private:
  bool add(Entity* entity, runtime::Container* container);
  void UpdateEntities(double seconds);
  void Pulse(double seconds);

  std::vector<Entity*> _ENTITY_LIST, _UPDATE_LIST;
  bool isTickRising_ = true;
  int framesWithoutGlow_ = 0;
};

}  // namespace battle
