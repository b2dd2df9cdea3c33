#include "battle/board/world_view.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "battle/board/grid.h"
#include "battle/game.h"

namespace battle {

namespace {

constexpr int framesBetweenRefits = 30;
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

void WorldView::CreateWorld() {
  canFitView = autoFitView = canPan = canZoom = true;
  desiredZoom_ = 1;
  stepX_ = stepY_ = 0;
  isRefitDue_ = false;
  framesUntilNextRefit_ = 0;

  surroundings_.CreateBackground(game_, *this);
  world_ = &make<runtime::Container>();
}

void WorldView::DestroyWorld() {
  removeChildren();
  world_ = nullptr;
  surroundings_ = {};
}

// Lets the zoom approach the desired one.
void WorldView::UpdateZoom(double seconds) {
  const double difference = desiredZoom_ - zoom;
  const bool isReached = std::abs(difference) <= 0.001;
  if (!canZoom || isReached) return;
  const double share = std::min(1.0, seconds * easing);
  zoom += difference * share;
  world_->setScale(zoom);
}

// StageResized fits the view before the entities are resized. So the view is fitted again in the next frame,
// but at most once in 30 frames.
void WorldView::RefitAfterResize() {
  if (!autoFitView) return;
  if (framesUntilNextRefit_ > 0) --framesUntilNextRefit_;
  const bool isDue = std::exchange(isRefitDue_, false);
  if (isDue) FitToView();
}

// Moves the world on the screen. The movement continues for a while after the board has been dragged.
void WorldView::UpdatePan(double seconds) {
  const int width = game_.screenWidth;
  const int height = game_.screenHeight;
  int x = worldX(), y = worldY();
  if (area) {
    // The limits are in pixels of the screen.
    const Span areaX{.start = area->x * zoom, .size = area->width * zoom};
    const Span areaY{.start = area->y * zoom, .size = area->height * zoom};
    x = nextPositionOfArea(x, stepX_, areaX, {freeScreen.x, freeScreen.width});
    y = nextPositionOfArea(y, stepY_, areaY, {freeScreen.y, freeScreen.height});
  } else {
    x = nextPositionOnScreen(x, stepX_, width);
    y = nextPositionOnScreen(y, stepY_, height);
  }
  world_->setPosition({double(x), double(y)});
  surroundings_.Pan(x, y, width, height);

  // Each step is shorter than the previous one, until the board is dragged again.
  const double lostShare = std::min(1.0, seconds * easing);
  stepX_ = static_cast<int>(stepX_ - stepX_ * lostShare);
  stepY_ = static_cast<int>(stepY_ - stepY_ * lostShare);
}

// The board follows the pointer by whole pixels.
void WorldView::SceneMoved(double dx, double dy) {
  stepX_ = static_cast<int>(-dx);
  stepY_ = static_cast<int>(-dy);
}

void WorldView::FocusTo(int x, int y) {
  if (!world_) return;
  const runtime::Point middle = freeScreen.center();
  const int left = static_cast<int>(middle.x - x * zoom);  // the world is always at a whole pixel
  const int top = static_cast<int>(middle.y - y * zoom);
  world_->setPosition({double(left), double(top)});
  if (!canPan) surroundings_.Follow({double(x), double(y)});
}

void WorldView::ZoomTo(double value, Pace pace) {
  desiredZoom_ = value;  // UpdateZoom approaches it
  if (pace == Pace::gradually || !world_) return;
  zoom = value;
  world_->setScale(zoom);
}

// Only zooms. FocusTo centres the view.
void WorldView::FitToView(double maxZoom) {
  const std::vector<CellData>& cellCentres = game_.grid.points;
  if (!canFitView) return;  // ModePower controls the view itself
  if (!world_ || cellCentres.empty()) return;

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

void WorldView::StageResized() {
  surroundings_.Resize(game_);
  if (autoFitView) {
    FitToView();
    FocusTo(/*x=*/0, /*y=*/0);  // the middle of the board
  }
  if (framesUntilNextRefit_ > 0) return;  // the view has been fitted again a moment ago
  isRefitDue_ = true;
  framesUntilNextRefit_ = framesBetweenRefits;
}

// Conversion between the world and the stage

int WorldView::worldX() const { return world_ ? static_cast<int>(world_->x) : 0; }
int WorldView::worldY() const { return world_ ? static_cast<int>(world_->y) : 0; }

runtime::Point WorldView::toWorld(runtime::Point stagePoint) const {
  return world_ ? world_->globalToLocal(stagePoint) : stagePoint;
}
runtime::Point WorldView::toStage(runtime::Point worldPoint) const {
  return world_ ? world_->localToGlobal(worldPoint) : worldPoint;
}
runtime::Point WorldView::cornerOf(int team) const {
  const double left = 0, right = game_.screenWidth;
  const double x = team == 0 ? left : right;
  return toWorld({x, /*y=*/0});
}

}  // namespace battle
