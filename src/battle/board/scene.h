// The battlefield: its layers, its lists, its view, and what a tap hits.
#pragma once

#include <string>
#include <vector>

#include "battle/cards/card_info.h"
#include "battle/entity.h"
#include "runtime/image.h"

namespace battle {

class CardCell;
class CardObjectSpell;
class CardObjectUnit;

class Scene : public runtime::Container {
 public:
  explicit Scene(Game& game);

  // Life
  void Create();
  void CreateField(const std::string& mapName = "");
  void Destroy();
  void Update(double seconds);

  // Entities. Without a container one goes on top of the world; nothing is added during a teardown.
  template <class T>
  T* Add(T* entity, runtime::Container* container = nullptr) {
    return add(entity, container) ? entity : nullptr;
  }
  void Remove(Entity* entity);
  void Forget(const Entity& entity);  // it is about to be freed
  void AddToUpdate(Entity& entity);
  void RemoveFromUpdate(Entity& entity);
  const std::vector<Entity*>& entityList() const { return _ENTITY_LIST; }

  // Layers of the world, from back to front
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
  void FitToView();  // into the rectangle that the HUD leaves free
  void SceneMoved(double dx, double dy);
  int worldX() const;
  int worldY() const;
  runtime::Point toWorld(runtime::Point stagePoint) const;
  runtime::Point toStage(runtime::Point worldPoint) const;
  runtime::Point cornerOf(int team) const;  // in the world: where beaten cards and rewards fly
  void StageResized();

  // Taps
  Entity* lastClickedEntity = nullptr;  // under the latest press or release, or selected by the hand
  void StageTouched();                  // a touch has ended: may play the selected card
  // Lights the cells and marks the cards on which the selected card may be used.
  void ToggleCellsGlow(bool alloff = false, const std::vector<CardCell*>* listToGlow = nullptr);

  // Pulses that many objects blink by
  double tick = 0;                 // up to 1 and back, one a second
  double cardMarkerGlowAlpha = 1;  // fades, then rests for 300 frames
  bool isPaused = false;

 private:
  bool add(Entity* entity, runtime::Container* container);
  void WaitForOpponent();
  void Pulse(double seconds);
  void UpdatePan(double seconds);
  void FindTouched();
  runtime::Rectangle freeScreen() const;

  Game& game_;
  std::vector<Entity*> _ENTITY_LIST, _UPDATE_LIST;
  struct View;
  std::shared_ptr<View> view_;
};

}  // namespace battle
