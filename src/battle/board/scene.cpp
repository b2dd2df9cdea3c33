#include "battle/board/scene.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "battle/board/grid.h"
#include "battle/board/surroundings.h"
#include "battle/game.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr int framesBetweenRefits = 30;
constexpr int framesBetweenGlows = 300;
constexpr double easing = 5;  // easing rate of zoom and pan, per second

// Returns the world's next position on one axis, from 0 to the screen's size. Steps that lead a whole screen
// or more away from 0, in either direction, are ignored.
int nextPositionOnScreen(int position, int step, int screenSize) {
  const int next = position + step;
  const bool isTooFar = std::abs(next) >= screenSize;
  const int wanted = isTooFar ? position : next;
  return std::clamp(wanted, 0, screenSize);
}

// A part of one axis
struct Span {
  double start, size;
};

// Returns the world's next position on one axis if panning is limited to an area. If the area is smaller than
// the free part of the screen, it is centred; otherwise it always fills this part.
int nextPositionOfArea(int position, int step, Span area, Span freeScreen) {
  // With the first position, the left (or upper) edges of the area and of the free part coincide; with the
  // second one, their right (or lower) edges.
  const double positionAtStart = freeScreen.start - area.start;
  const double positionAtEnd = positionAtStart + freeScreen.size - area.size;
  const bool isAreaSmaller = positionAtEnd > positionAtStart;
  if (isAreaSmaller) {
    const double centred = (positionAtStart + positionAtEnd) / 2;
    return static_cast<int>(centred);
  }
  const double next = position + step;
  const double allowed = std::clamp(next, positionAtEnd, positionAtStart);
  return static_cast<int>(allowed);
}

}  // namespace

struct Scene::View {
  runtime::Container* world = nullptr;  // null before and after the battle
  bool hasBattle() const { return world != nullptr; }
  Surroundings surroundings;

  double desiredZoom = 1;
  int panX = 0, panY = 0;            // the world's position on the screen
  int velocityX = 0, velocityY = 0;  // by how many pixels the world moves in each frame
  int framesUntilNextRefit = 0;      // see RefitAfterResize

  bool isTickRising = true;
  int framesWithoutGlow = 0;
};

Scene::Scene(Game& game) : game_(game), view_(std::make_shared<View>()) {}

// Life cycle

void Scene::Create() {
  isPaused = false;
  canFitView = autoFitView = canPan = canZoom = true;
  *view_ = {};  // the values of a new view

  view_->surroundings.background = &make<runtime::Container>();  // behind the world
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
  const auto entities = _ENTITY_LIST;  // copied, because Removed can change the list
  for (Entity* entity : entities) {
    if (!entity->isRemoved) entity->Removed();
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

  removeChildren();
  groundContainer = cellsContainer = nullptr;
  cardsContainer = unitsContainer = spellsContainer = nullptr;
  containerLights = CONTAINER_EFFECTS = nullptr;
  *view_ = {};  // hasBattle returns false from now on
}

// Entities

// Adds the entity to a container, or to the world if it is null. Returns false if this isn't possible any
// more.
bool Scene::add(Entity* entity, runtime::Container* container) {
  const bool isBattleOver = game_.isDestroying() || game_.isDestroyed();
  if (!entity || !view_->hasBattle() || isBattleOver) return false;
  if (!container) container = view_->world;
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
  if (!entity->isRemoved) entity->Removed();
}

void Scene::AddToUpdate(Entity& entity) { runtime::addOnce(_UPDATE_LIST, &entity); }
void Scene::RemoveFromUpdate(Entity& entity) { std::erase(_UPDATE_LIST, &entity); }

// The frame

// Called in each frame.
void Scene::Update(double seconds) {
  if (!view_->hasBattle()) return;
  Pulse(seconds);
  UpdateZoom(seconds);
  RefitAfterResize();
  UpdateEntities(seconds);
  // An entity may have ended the battle.
  if (view_->hasBattle() && canPan) UpdatePan(seconds);
}

// Lets the zoom approach the desired one.
void Scene::UpdateZoom(double seconds) {
  const double difference = view_->desiredZoom - zoom;
  const bool isReached = std::abs(difference) <= 0.001;
  if (!canZoom || isReached) return;
  const double share = std::min(1.0, seconds * easing);
  zoom += difference * share;
  view_->world->setScale(zoom);
}

// StageResized fits the view before it resizes the entities. So the view is fitted again in the next frame,
// but at most once in 30 frames.
void Scene::RefitAfterResize() {
  const bool isCountingDown = view_->framesUntilNextRefit > 0;  // StageResized starts the countdown
  if (!autoFitView || !isCountingDown) return;
  const bool isFirstFrame = view_->framesUntilNextRefit == framesBetweenRefits;
  --view_->framesUntilNextRefit;
  if (isFirstFrame) FitToView();
}

void Scene::UpdateEntities(double seconds) {
  // Runs backwards, so that entities added by an update wait for the next frame. Updates can also remove
  // entities. An entity that removes one with a lower index moves down itself, and is updated twice.
  for (std::ptrdiff_t i = std::ssize(_UPDATE_LIST) - 1; i >= 0; --i) {
    if (i >= std::ssize(_UPDATE_LIST)) continue;  // several were removed
    Entity& entity = *_UPDATE_LIST[i];
    const bool isStopped = isPaused && entity.pausable;
    if (!isStopped) entity.Update(seconds);
    if (!view_->hasBattle()) return;  // the entity has ended it
  }
}

// Updates the shared pulses for blinking objects.
void Scene::Pulse(double seconds) {
  View& view = *view_;
  if (view.isTickRising) {
    tick = std::min(1.0, tick + seconds);
    const bool isHighest = tick >= 1;
    if (isHighest) view.isTickRising = false;
  } else {
    tick = std::max(0.0, tick - seconds);
    const bool isLowest = tick <= 0;
    if (isLowest) view.isTickRising = true;
  }

  // The glow of the cards' markers fades within a second, and starts again 300 frames later.
  if (cardMarkerGlowAlpha > 0) {
    cardMarkerGlowAlpha -= seconds;
    return;
  }
  ++view.framesWithoutGlow;
  if (view.framesWithoutGlow > framesBetweenGlows) {
    view.framesWithoutGlow = 0;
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

// View

// Moves the world on the screen. The movement continues for a while after the board has been dragged.
void Scene::UpdatePan(double seconds) {
  View& view = *view_;
  const int width = game_.screenWidth;
  const int height = game_.screenHeight;
  if (area) {
    // The limits are in pixels of the screen.
    const Span areaX{.start = area->x * zoom, .size = area->width * zoom};
    const Span areaY{.start = area->y * zoom, .size = area->height * zoom};
    view.panX = nextPositionOfArea(view.panX, view.velocityX, areaX, {freeScreen.x, freeScreen.width});
    view.panY = nextPositionOfArea(view.panY, view.velocityY, areaY, {freeScreen.y, freeScreen.height});
  } else {
    view.panX = nextPositionOnScreen(view.panX, view.velocityX, width);
    view.panY = nextPositionOnScreen(view.panY, view.velocityY, height);
  }

  // The velocity falls until the board is dragged again.
  const double lostShare = std::min(1.0, seconds * easing);
  view.velocityX = static_cast<int>(view.velocityX - view.velocityX * lostShare);
  view.velocityY = static_cast<int>(view.velocityY - view.velocityY * lostShare);

  view.world->setPosition({double(view.panX), double(view.panY)});
  view.surroundings.Pan(view.panX, view.panY, width, height);
}

// Called in each frame while the player drags the board. The distance is measured from the pointer's new
// position to the previous one, so it is reversed here. The board moves by whole pixels.
void Scene::SceneMoved(double dx, double dy) {
  view_->velocityX = static_cast<int>(-dx);
  view_->velocityY = static_cast<int>(-dy);
}

void Scene::FocusTo(int x, int y) {
  if (!view_->hasBattle()) return;
  const runtime::Point middle = freeScreen.center();
  view_->panX = static_cast<int>(middle.x - x * zoom);
  view_->panY = static_cast<int>(middle.y - y * zoom);
  if (!canPan) view_->surroundings.Follow({double(x), double(y)});
  view_->world->setPosition({double(view_->panX), double(view_->panY)});
}

void Scene::ZoomTo(double value, Pace pace) {
  view_->desiredZoom = value;  // UpdateZoom approaches it
  if (pace == Pace::gradually || !view_->hasBattle()) return;
  zoom = value;
  view_->world->setScale(zoom);
}

// Only zooms. FocusTo centres the view.
void Scene::FitToView(double maxZoom) {
  const std::vector<CellData>& cellCentres = game_.grid.points;
  if (!canFitView) return;  // ModePower controls the view itself
  if (!view_->hasBattle() || cellCentres.empty()) return;

  // The smallest rectangle that contains all cells and `area`
  constexpr double cellSize = Game::MORV_SIZE;
  runtime::Rectangle board = area.value_or(runtime::Rectangle{});  // an empty rectangle adds nothing
  for (const CellData& centre : cellCentres) {
    const double left = centre.x - cellSize / 2;
    const double top = centre.y - cellSize / 2;
    board = board.united({left, top, cellSize, cellSize});
  }

  const double zoomToFitWidth = freeScreen.width / board.width;
  const double zoomToFitHeight = freeScreen.height / board.height;
  const double zoomToFit = std::min(zoomToFitWidth, zoomToFitHeight);
  ZoomTo(std::min(zoomToFit, maxZoom), Pace::immediately);
  fitted.dispatch(game_.application.errors);  // calls the listeners, and logs their errors
}

// Called when the size of the screen changes, and once at the start of the battle.
void Scene::StageResized() {
  if (!view_->hasBattle()) return;
  view_->surroundings.Resize(game_);
  if (autoFitView) {
    FitToView();
    FocusTo(/*x=*/0, /*y=*/0);  // the middle of the board
  }
  // In the next frame, when the entities have been resized, too, RefitAfterResize fits the view again. The
  // countdown limits this to once in 30 frames.
  if (view_->framesUntilNextRefit <= 0) view_->framesUntilNextRefit = framesBetweenRefits;

  const auto entities = _ENTITY_LIST;  // copied, because StageResized can change the list
  for (Entity* entity : std::views::reverse(entities)) entity->StageResized();  // the newest entity first
}

int Scene::worldX() const { return view_->world ? static_cast<int>(view_->world->x) : 0; }
int Scene::worldY() const { return view_->world ? static_cast<int>(view_->world->y) : 0; }

runtime::Point Scene::toWorld(runtime::Point stagePoint) const {
  return view_->world ? view_->world->globalToLocal(stagePoint) : stagePoint;
}
runtime::Point Scene::toStage(runtime::Point worldPoint) const {
  return view_->world ? view_->world->localToGlobal(worldPoint) : worldPoint;
}
runtime::Point Scene::cornerOf(int team) const {
  const double left = 0, right = game_.screenWidth;
  const double x = team == 0 ? left : right;
  return toWorld({x, /*y=*/0});
}

}  // namespace battle
