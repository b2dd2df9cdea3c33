#include "lobby/worldmap/hex_map_widget.h"

#include <algorithm>
#include <cmath>
#include <exception>
#include <string>
#include <utility>

#include "gui/symbol.h"
#include "runtime/image.h"

namespace lobby {

using runtime::Point, runtime::PointerEvent;

// The horizontal or the vertical distance, whichever is greater
static double dragDistance(Point from, Point to) {
  return std::max(std::abs(to.x - from.x), std::abs(to.y - from.y));
}

// The map only draws and reacts to the pointer while it is on the stage.
HexMapWidget::HexMapWidget(gui::Gui& gui) : gui_(gui), viewport_(gui.application) {
  reached_stage_ = reachedStage().add([this] { onReachedStage(); });
  left_stage_ = leftStage().add([this] {
    enableMouseEvents(false);
    renderer_.reset();
    removeLoadingScreen();
    idle_frame_rate_.reset();
    onLeftStage();
  });
}

// Called when the map is added to the stage.
void HexMapWidget::onReachedStage() {
  ASSERT(map_, "a map has to be filled before it is shown");
  renderer_ = makeRenderer();
  constexpr double frameRateForClouds = 10;  // per second
  idle_frame_rate_.emplace(gui_.application, frameRateForClouds);
  enableMouseEvents(true);
}

void HexMapWidget::update() {
  if (!renderer_) return;  // the map isn't on the stage

  const bool isBattleRunning = !gui_.displayList.container().visible;  // battles hide the lobby
  idle_frame_rate_->lowerWhileCalm(/*isCalm=*/!isBattleRunning);
  constexpr double cloudsStopAfter = 30000;  // milliseconds without input
  const bool cloudsMove = idle_frame_rate_->idleMilliseconds() < cloudsStopAfter;
  try {
    const bool isLoading = !renderer_->isShown();
    if (isLoading && !loading_screen_) showLoadingScreen();
    renderer_->render(cloudsMove);
  } catch (const std::exception& error) {  // logged only once, since every frame would fail
    gui_.application.log.once("the map can't be drawn: " + std::string(error.what()));
  }
  if (renderer_->isShown()) removeLoadingScreen();
}

// Covers the map while its textures are loading.
void HexMapWidget::showLoadingScreen() {
  loading_screen_ = std::make_shared<runtime::Container>();
  loading_screen_->addChild(loadingBackground());
  loading_screen_->addChild(loadingMessage());
  addChild(loading_screen_);
}

// Returns a picture that covers the whole stage.
std::shared_ptr<runtime::DisplayObject> HexMapWidget::loadingBackground() const {
  const Point topLeft = globalToLocal({0, 0});
  const Point bottomRight = globalToLocal({double(stage()->stageWidth()), double(stage()->stageHeight())});
  const auto background = std::make_shared<runtime::Image>(gui_.picture("asset_morvane_background_jpg"));
  background->setPosition(topLeft);
  background->setWidth(bottomRight.x - topLeft.x);
  background->setHeight(bottomRight.y - topLeft.y);
  return background;
}

// Returns the message that the loading screen before the map has shown, at the same height.
std::shared_ptr<runtime::DisplayObject> HexMapWidget::loadingMessage() const {
  const auto message = std::make_shared<gui::Symbol>(gui_, "asset_dlg_loading_worldmap");
  const auto& [left, top, right, bottom] = gui_.application.device.safeAreaInsets;  // such as a notch
  const double safeTop = globalToLocal({0, double(top)}).y;
  const double safeBottom = globalToLocal({0, double(stage()->stageHeight()) - bottom}).y;
  constexpr double relativeHeight = 0.57;  // the value of `center` in the layout
  const double middle = std::lerp(safeTop, safeBottom, relativeHeight);
  message->y = middle - message->bounds().center().y;
  return message;
}

// Called once the map is shown, and when it leaves the stage.
void HexMapWidget::removeLoadingScreen() {
  if (!loading_screen_) return;
  loading_screen_->removeFromParent();
  loading_screen_.reset();
}

void HexMapWidget::gotoCenter() {
  const int middle = map_->size() / 2;
  viewport_.target = centerOf({.col = middle, .row = middle});
  viewportMoved();
}

void HexMapWidget::reveal(core::OffsetCoord cell, double most_above) {
  const runtime::Rectangle shown = viewport_.shown();
  const Point offset = centerOf(cell) - viewport_.target;  // from the middle of the stage
  // The offset that the cell gets: the nearest one in the part of the stage that no button covers.
  const double newX = std::clamp(offset.x, -0.4 * shown.width, 0.4 * shown.width);
  const double newY = std::clamp(offset.y, -most_above * shown.height, 0.2 * shown.height);
  viewport_.target = viewport_.target + offset - Point{newX, newY};
  viewportMoved();
}

std::optional<HexMapWidget::Picked> HexMapWidget::pickTile(Point stage_point) const {
  const core::OffsetCoord place = cellAt(viewport_.toWorld(stage_point));
  if (!map_->contains(place.col, place.row)) return {};
  const core::Cell cell = core::Cell::Decode(map_->storageCell(place.col, place.row));
  return Picked{place, cell};
}

// The pointer

// Called to find the object below the pointer. Everything that isn't above the map belongs to it.
runtime::DisplayObject* HexMapWidget::hit(Point) {
  if (!touchable) return nullptr;
  return this;
}

// Turns the map's reaction to mouse and touches on or off.
void HexMapWidget::enableMouseEvents(bool enable) {
  pointer_.remove();
  last_drag_point_.reset();
  handCursor = false;
  if (!enable || !stage()) return;
  // Uses the stage's pointer events, so that a drag continues over controls above the map.
  pointer_ = stage()->pointer().add([this](PointerEvent& event) { onPointer(event); });
}

// Handles a press, a movement or a release of the mouse or a finger.
void HexMapWidget::onPointer(PointerEvent& event) {
  if (!renderer_->isShown()) return;  // textures are still loading

  const runtime::Rectangle window{0, 0, double(stage()->stageWidth()), double(stage()->stageHeight())};
  const bool hasLeftWindow = !window.contains(event.position);
  if (hasLeftWindow) last_drag_point_.reset();  // ends the drag

  const bool isOnMap = event.target == this;  // and not on a control above it
  if (event.kind == PointerEvent::press && isOnMap) {
    last_drag_point_ = event.position;
    touch_start_ = event.position;
    handCursor = false;  // it only marks cells that can be clicked, so not during a drag
  } else if (event.kind == PointerEvent::move) {
    onPointerMove(event);
  } else if (event.kind == PointerEvent::release) {
    onRelease(event);
  }
}

void HexMapWidget::onPointerMove(const PointerEvent& event) {
  // If the pointer is released while input is blocked, the map only notices it here.
  const bool isReleased = !event.isDown;
  if (isReleased) last_drag_point_.reset();

  const bool isDragging = last_drag_point_.has_value();
  if (isDragging) {
    dragTo(event.position);
  } else {
    const bool isOnMap = event.target == this;  // and not on a control above it
    handCursor = isOnMap && clickable(event.position);
  }
}

// Ends a drag. If the pointer has hardly moved, it was a tap.
void HexMapWidget::onRelease(PointerEvent& event) {
  const bool wasTouched = last_drag_point_.has_value();
  if (!wasTouched) return;
  last_drag_point_.reset();
  event.stop();  // later listeners don't get it

  const bool hasOtherFingerTakenOver = event.isTakenOver;
  if (hasOtherFingerTakenOver || !touch_start_) return;
  const bool isTap = dragDistance(*touch_start_, event.position) < 10;
  if (isTap) tap(event.position);
}

// Scrolls the map, so that the dragged point of the map stays below the pointer.
void HexMapWidget::dragTo(Point stage_point) {
  const Point moved = stage_point - *last_drag_point_;  // in pixels
  viewport_.target = viewport_.target - moved * (1 / viewport_.scale());
  viewportMoved();
  last_drag_point_ = stage_point;

  // After a long drag, the touch is no tap, even if it ends where it began.
  if (touch_start_ && dragDistance(*touch_start_, stage_point) > 30) touch_start_.reset();
}

}  // namespace lobby
