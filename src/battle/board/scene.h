// The battlefield: its layers, its lists, its view, and what a tap hits.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "battle/board/entity.h"
#include "runtime/signal.h"

namespace battle {

class CardCell;
class CardObject;
class CardObjectSpell;
class CardObjectUnit;
struct GlobalEffect;

class Scene : public runtime::Container {
 public:
  explicit Scene(Game& game);

  // Life
  void Create();  // its layers
  void Destroy();
  void Update(double seconds);
  void UpdateWind(double seconds, double idleMilliseconds);  // milliseconds since something has happened

  // Entities. Without a container one goes on top of the world; nothing is added during a teardown.
  template <class T>
  T* Add(T* entity, runtime::Container* container = nullptr) {
    return add(entity, container) ? entity : nullptr;
  }
  void Remove(Entity* entity);
  void AddToUpdate(Entity& entity);
  void RemoveFromUpdate(Entity& entity);
  const std::vector<Entity*>& entityList() const { return _ENTITY_LIST; }

  // Layers of the world, from back to front
  runtime::Container* groundContainer = nullptr;  // for modes that draw what lies beneath the board
  runtime::Container* cellsContainer = nullptr;
  runtime::Container* cardsContainer = nullptr;  // holds the next two
  runtime::Container* unitsContainer = nullptr;  // every card on the board
  runtime::Container* spellsContainer = nullptr;
  runtime::Container* containerLights = nullptr;
  runtime::Container* CONTAINER_EFFECTS = nullptr;

  // What lies on the board, in order of arrival; cells in order of their ids
  std::vector<CardCell*> cells, unitCells, supportCells;
  std::vector<CardObject*> cards;
  std::vector<CardObjectUnit*> units, myUnits, enemyUnits;
  std::vector<CardObjectSpell*> spells;
  GlobalEffect* currentGlobalEffect = nullptr;

  // View
  double zoom = 1;
  bool canFitView = true, autoFitView = true, canPan = true, canZoom = true;
  void FocusTo(int x, int y);  // a point of the world goes to the middle of the free screen
  void ZoomTo(double value, bool immediately = false);
  runtime::Rectangle freeScreen;           // what the interface leaves of it
  std::optional<runtime::Rectangle> area;  // of the world, in which the view stays; none: the screen's size
  void FitToView(double nearest = 100);    // so that the map, or that area, is seen whole
  runtime::Signal<> fitted;
  void SceneMoved(double dx, double dy);
  int worldX() const;
  int worldY() const;
  runtime::Point toWorld(runtime::Point stagePoint) const;
  runtime::Point toStage(runtime::Point worldPoint) const;
  runtime::Point cornerOf(int team) const;  // in the world: where beaten cards and rewards fly
  void StageResized();

  Entity* lastClickedEntity = nullptr;  // under the latest press or release, or selected by the hand

  // Pulses that many objects blink by
  double tick = 0;                 // up to 1 and back, one a second
  double cardMarkerGlowAlpha = 1;  // fades, then rests for 300 frames
  double wind = 1;                 // moves the haze, and drops while the board is left alone
  bool isPaused = false;

 private:
  bool add(Entity* entity, runtime::Container* container);
  void Pulse(double seconds);
  void UpdatePan(double seconds);

  Game& game_;
  std::vector<Entity*> _ENTITY_LIST, _UPDATE_LIST;
  struct View;
  std::shared_ptr<View> view_;
};

}  // namespace battle
