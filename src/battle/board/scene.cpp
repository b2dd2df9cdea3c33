#include "battle/board/scene.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "battle/game.h"
#include "runtime/lists.h"

namespace battle {

// Life cycle

void Scene::Create() {
  isPaused = false;
  isTickRising_ = true;
  framesWithoutGlow_ = 0;

  CreateWorld();
  groundContainer = &world_->make<runtime::Container>();
  cellsContainer = &world_->make<runtime::Container>();
  cardsContainer = &world_->make<runtime::Container>();
  unitsContainer = &cardsContainer->make<runtime::Container>();
  spellsContainer = &cardsContainer->make<runtime::Container>();
  containerLights = &world_->make<runtime::Container>();
  containerLights->blendMode = runtime::BlendMode::add;
  CONTAINER_EFFECTS = &world_->make<runtime::Container>();
  CreateParticles();
}

void Scene::Destroy() {
  const auto entities = _ENTITY_LIST;  // copied, because Removed can change the list
  for (Entity* entity : entities) {
    if (!entity->isRemoved()) entity->Removed();
  }
  _ENTITY_LIST.clear();
  _UPDATE_LIST.clear();
  cells.clear();
  unitCells.clear();
  supportCells.clear();
  cards.clear();
  units.clear();
  myUnits.clear();
  enemyUnits.clear();
  spells.clear();
  lastClickedEntity = nullptr;
  currentGlobalEffect = nullptr;

  DestroyWorld();
  groundContainer = cellsContainer = nullptr;
  cardsContainer = unitsContainer = spellsContainer = nullptr;
  containerLights = CONTAINER_EFFECTS = nullptr;
}

// Entities

// Adds the entity to a container, or to the world if it is null. Returns false if this isn't possible any
// more.
bool Scene::add(Entity* entity, runtime::Container* container) {
  const bool isBattleOver = game_.isDestroying() || game_.isDestroyed();
  if (!entity || !world_ || isBattleOver) return false;
  if (!container) container = world_;
  container->addChild(*entity);
  std::erase(_ENTITY_LIST, entity);  // it may only be changing its container
  _ENTITY_LIST.push_back(entity);
  entity->Added();
  if (entity->isUpdatable()) AddToUpdate(*entity);
  return true;
}

void Scene::Remove(Entity* entity) {
  if (!entity || game_.isDestroyed()) return;  // Destroy has already removed all entities
  std::erase(_ENTITY_LIST, entity);
  entity->removeFromParent();
  RemoveFromUpdate(*entity);
  if (!entity->isRemoved()) entity->Removed();
}

void Scene::AddToUpdate(Entity& entity) { runtime::addOnce(_UPDATE_LIST, &entity); }
void Scene::RemoveFromUpdate(Entity& entity) { std::erase(_UPDATE_LIST, &entity); }

// The frame

// Called in each frame.
void Scene::Update(double seconds) {
  if (!world_) return;
  Pulse(seconds);
  UpdateZoom(seconds);
  RefitAfterResize();
  UpdateEntities(seconds);
  // An entity may have ended the battle.
  if (world_ && canPan) UpdatePan(seconds);
}

// Updates the newest entity first. Updates can add and remove entities; those that they add wait for the next
// frame. An entity that removes an older one moves forward in the list, so its animation advances by two
// steps in this frame.
void Scene::UpdateEntities(double seconds) {
  for (std::ptrdiff_t i = std::ssize(_UPDATE_LIST) - 1; i >= 0; --i) {
    if (i >= std::ssize(_UPDATE_LIST)) continue;  // several were removed
    Entity& entity = *_UPDATE_LIST[i];
    const bool isStopped = isPaused && entity.pausable;
    if (!isStopped) entity.Update(seconds);
    if (!world_) return;  // the entity has ended the battle
  }
}

// Updates the shared pulses for blinking objects.
void Scene::Pulse(double seconds) {
  if (isTickRising_) {
    tick = std::min(1.0, tick + seconds);
    const bool isHighest = tick >= 1;
    if (isHighest) isTickRising_ = false;
  } else {
    tick = std::max(0.0, tick - seconds);
    const bool isLowest = tick <= 0;
    if (isLowest) isTickRising_ = true;
  }

  // The glow of the cards' markers fades within a second, and starts again 300 frames later.
  if (cardMarkerGlowAlpha > 0) {
    cardMarkerGlowAlpha -= seconds;
    return;
  }
  constexpr int framesBetweenGlows = 300;
  ++framesWithoutGlow_;
  if (framesWithoutGlow_ > framesBetweenGlows) {
    framesWithoutGlow_ = 0;
    cardMarkerGlowAlpha = 1;
  }
}

// The wind drops slowly after five seconds without activity, and returns within a second.
void Scene::UpdateWind(double seconds, double idleMilliseconds) {
  constexpr double fullWindTime = 5000, droppingTime = 3000;  // milliseconds
  const double shareOfDrop = (idleMilliseconds - fullWindTime) / droppingTime;
  const double windWhenIdle = 1 - shareOfDrop;           // more than 1 before the drop, less than 0 after it
  const double highest = std::min(1.0, wind + seconds);  // lets the wind return gradually
  wind = std::clamp(windWhenIdle, 0.0, highest);
}

// Called when the size of the screen changes, and once at the start of the battle.
void Scene::StageResized() {
  if (!world_) return;
  WorldView::StageResized();
  const auto entities = _ENTITY_LIST;  // copied, because StageResized can change the list
  for (Entity* entity : std::views::reverse(entities)) entity->StageResized();  // the newest entity first
}

}  // namespace battle
