#include "battle/board/scene.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "battle/board/grid.h"
#include "battle/board/surroundings.h"
#include "battle/game.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr int framesBetweenFits = 30;
constexpr int framesBetweenGlows = 300;
constexpr double easing = 5;  // easing rate of zoom and pan, per second

}  // namespace

struct Scene::View {
  runtime::Container* world = nullptr;
  Surroundings surroundings;

  double desiredZoom = 1;
  int panX = 0, panY = 0, velocityX = 0, velocityY = 0;
  int framesToFit = 0;

  bool tickRises = true;
  int framesToGlow = 0;
};

Scene::Scene(Game& game) : game_(game), view_(std::make_shared<View>()) {}

// Life cycle

void Scene::Create() {
  isPaused = false;
  canFitView = autoFitView = canPan = canZoom = true;
  *view_ = {};

  view_->surroundings.background = &make<runtime::Container>();
  runtime::Container& world = make<runtime::Container>();
  view_->world = &world;
  groundContainer = &world.make<runtime::Container>();
  cellsContainer = &world.make<runtime::Container>();
  cardsContainer = &world.make<runtime::Container>();
  unitsContainer = &cardsContainer->make<runtime::Container>();
  spellsContainer = &cardsContainer->make<runtime::Container>();
  containerLights = &world.make<runtime::Container>();
  containerLights->blendMode = runtime::BlendMode::add;
  CONTAINER_EFFECTS = &world.make<runtime::Container>();

  view_->surroundings.Create(game_, world);
}

void Scene::Destroy() {
  const auto listed = _ENTITY_LIST;
  for (Entity* entity : listed) {
    if (!entity->isRemoved) entity->Removed();
  }
  _ENTITY_LIST.clear();
  _UPDATE_LIST.clear();
  cells.clear(), unitCells.clear(), supportCells.clear();
  cards.clear(), units.clear(), myUnits.clear(), enemyUnits.clear(), spells.clear();
  lastClickedEntity = nullptr;
  currentGlobalEffect = nullptr;
  removeChildren();
  groundContainer = cellsContainer = cardsContainer = unitsContainer = spellsContainer = containerLights =
      CONTAINER_EFFECTS = nullptr;
  *view_ = {};
}

// Entities

bool Scene::add(Entity* entity, runtime::Container* container) {
  if (!entity || !view_->world || game_.isDestroying() || game_.isDestroyed()) return false;
  (container ? *container : *view_->world).addChild(*entity);
  std::erase(_ENTITY_LIST, entity);
  _ENTITY_LIST.push_back(entity);
  entity->Added();
  if (entity->isUpdatable()) AddToUpdate(*entity);
  return true;
}

void Scene::Remove(Entity* entity) {
  if (!entity || game_.isDestroyed()) return;
  std::erase(_ENTITY_LIST, entity);
  entity->removeFromParent();
  RemoveFromUpdate(*entity);
  if (!entity->isRemoved) entity->Removed();
}

void Scene::AddToUpdate(Entity& entity) { runtime::addOnce(_UPDATE_LIST, &entity); }

void Scene::RemoveFromUpdate(Entity& entity) { std::erase(_UPDATE_LIST, &entity); }

// The frame

void Scene::Update(double seconds) {
  View& view = *view_;
  if (!view.world) return;
  Pulse(seconds);

  if (canZoom && std::abs(view.desiredZoom - zoom) > 0.001) {
    zoom += (view.desiredZoom - zoom) * std::min(1.0, seconds * easing);
    view.world->setScale(zoom);
  }
  if (autoFitView && view.framesToFit > 0 && view.framesToFit-- == framesBetweenFits) FitToView();

  // An update can remove entities from this list, which becomes shorter. Entities that it adds are first
  // updated in the next frame.
  for (std::size_t i = _UPDATE_LIST.size(); i-- > 0;) {
    if (i >= _UPDATE_LIST.size()) continue;
    Entity& entity = *_UPDATE_LIST[i];
    if (!isPaused || !entity.pausable) entity.Update(seconds);
    if (!view.world) return;  // stops if the entity has ended the battle
  }

  if (canPan) UpdatePan(seconds);
}

void Scene::Pulse(double seconds) {
  View& view = *view_;
  tick += view.tickRises ? seconds : -seconds;
  if (view.tickRises ? tick >= 1 : tick <= 0) {
    tick = view.tickRises ? 1 : 0;
    view.tickRises = !view.tickRises;
  }
  if (cardMarkerGlowAlpha > 0) {
    cardMarkerGlowAlpha -= seconds;
  } else if (view.framesToGlow++ == framesBetweenGlows) {
    view.framesToGlow = 0;
    cardMarkerGlowAlpha = 1;
  }
}

// The wind drops slowly after five seconds without activity, and returns within a second.
void Scene::UpdateWind(double seconds, double idleMilliseconds) {
  constexpr double patience = 5000, dropping = 3000;
  wind = std::clamp(1 - (idleMilliseconds - patience) / dropping, 0.0, std::min(1.0, wind + seconds));
}

// View

void Scene::UpdatePan(double seconds) {
  View& view = *view_;
  const auto slow = [&](int& velocity) {
    velocity = static_cast<int>(velocity - velocity * std::min(1.0, seconds * easing));
  };
  const auto step = [&](int& position, int& velocity, int limit) {
    if (const int next = position + velocity; next > -limit && next < limit) position = next;
    position = std::clamp(position, 0, limit);
    slow(velocity);
  };
  // Pans along one axis. If `area` is smaller than the free part of the screen, it is centred; otherwise it
  // always fills this part.
  const auto stepInArea = [&](int& position, int& velocity, double start, double size, double from,
                              double room) {
    const double first = from - start * zoom, last = first + room - size * zoom;
    position = static_cast<int>(last > first ? (first + last) / 2
                                             : std::clamp(position + velocity + 0.0, last, first));
    slow(velocity);
  };
  const int width = game_.screenWidth, height = game_.screenHeight;
  if (area) {
    stepInArea(view.panX, view.velocityX, area->x, area->width, freeScreen.x, freeScreen.width);
    stepInArea(view.panY, view.velocityY, area->y, area->height, freeScreen.y, freeScreen.height);
  } else {
    step(view.panX, view.velocityX, width);
    step(view.panY, view.velocityY, height);
  }
  view.world->setPosition({double(view.panX), double(view.panY)});
  view.surroundings.Pan(view.panX, view.panY, width, height);
}

void Scene::SceneMoved(double dx, double dy) {
  view_->velocityX = static_cast<int>(-dx);
  view_->velocityY = static_cast<int>(-dy);
}

void Scene::FocusTo(int x, int y) {
  if (!view_->world) return;
  const runtime::Point middle = freeScreen.center();
  view_->panX = static_cast<int>(middle.x - x * zoom);
  view_->panY = static_cast<int>(middle.y - y * zoom);
  if (!canPan) view_->surroundings.Follow({double(x), double(y)});
  view_->world->setPosition({double(view_->panX), double(view_->panY)});
}

void Scene::ZoomTo(double value, Pace pace) {
  view_->desiredZoom = value;
  if (pace != Pace::immediately || !view_->world) return;
  zoom = value;
  view_->world->setScale(zoom);
}

void Scene::FitToView(double nearest) {
  const auto& points = game_.grid.points;
  if (!canFitView || !view_->world || points.empty()) return;
  constexpr double half = Game::MORV_SIZE / 2.0;
  runtime::Rectangle board = area.value_or(runtime::Rectangle{});
  for (const CellData& point : points) {
    board = board.united({point.x - half, point.y - half, 2 * half, 2 * half});
  }
  ZoomTo(std::min({freeScreen.width / board.width, freeScreen.height / board.height, nearest}),
         Pace::immediately);
  fitted.dispatch(game_.application.errors);
}

void Scene::StageResized() {
  if (!view_->world) return;
  view_->surroundings.Resize(game_);
  if (autoFitView) {
    FitToView();
    FocusTo(0, 0);
  }
  if (view_->framesToFit <= 0) view_->framesToFit = framesBetweenFits;
  const auto listed = _ENTITY_LIST;
  for (auto entity = listed.rbegin(); entity != listed.rend(); ++entity) (*entity)->StageResized();
}

int Scene::worldX() const { return view_->world ? static_cast<int>(view_->world->x) : 0; }
int Scene::worldY() const { return view_->world ? static_cast<int>(view_->world->y) : 0; }

runtime::Point Scene::toWorld(runtime::Point stagePoint) const {
  return view_->world ? view_->world->globalToLocal(stagePoint) : stagePoint;
}
runtime::Point Scene::toStage(runtime::Point worldPoint) const {
  return view_->world ? view_->world->localToGlobal(worldPoint) : worldPoint;
}
runtime::Point Scene::cornerOf(int team) const { return toWorld({team == 0 ? 0.0 : game_.screenWidth, 0}); }

}  // namespace battle
