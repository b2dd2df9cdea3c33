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
  constexpr double frame_rate_for_clouds = 10;  // per second
  idle_frame_rate_.emplace(gui_.application, frame_rate_for_clouds);
  enableMouseEvents(true);
}

void HexMapWidget::update() {
  if (!renderer_) return;  // the map isn't on the stage

  const bool is_battle_running = !gui_.displayList.container().visible;  // battles hide the lobby
  idle_frame_rate_->lowerWhileCalm(/*isCalm=*/!is_battle_running);
  constexpr double clouds_stop_after = 30000;  // milliseconds without input
  const bool clouds_move = idle_frame_rate_->idleMilliseconds() < clouds_stop_after;
  try {
    const bool is_loading = !renderer_->isShown();
    if (is_loading && !loading_screen_) showLoadingScreen();
    renderer_->render(clouds_move);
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
  const Point top_left = globalToLocal({0, 0});
  const Point bottom_right = globalToLocal({double(stage()->stageWidth()), double(stage()->stageHeight())});
  const auto background = std::make_shared<runtime::Image>(gui_.picture("asset_morvane_background_jpg"));
  background->setPosition(top_left);
  background->setWidth(bottom_right.x - top_left.x);
  background->setHeight(bottom_right.y - top_left.y);
  return background;
}

// Returns the message that the loading screen before the map has shown, at the same height.
std::shared_ptr<runtime::DisplayObject> HexMapWidget::loadingMessage() const {
  const auto message = std::make_shared<gui::Symbol>(gui_, "asset_dlg_loading_worldmap");
  const auto& [left, top, right, bottom] = gui_.application.device.safeAreaInsets;  // such as a notch
  const double safe_top = globalToLocal({0, double(top)}).y;
  const double safe_bottom = globalToLocal({0, double(stage()->stageHeight()) - bottom}).y;
  constexpr double relative_height = 0.57;  // the value of `center` in the layout
  const double middle = std::lerp(safe_top, safe_bottom, relative_height);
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
  const double new_x = std::clamp(offset.x, -0.4 * shown.width, 0.4 * shown.width);
  const double new_y = std::clamp(offset.y, -most_above * shown.height, 0.2 * shown.height);
  viewport_.target = viewport_.target + offset - Point{new_x, new_y};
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
  const bool has_left_window = !window.contains(event.position);
  if (has_left_window) last_drag_point_.reset();  // ends the drag

  const bool is_on_map = event.target == this;  // and not on a control above it
  if (event.kind == PointerEvent::press && is_on_map) {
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
  const bool is_released = !event.isDown;
  if (is_released) last_drag_point_.reset();

  const bool is_dragging = last_drag_point_.has_value();
  if (is_dragging) {
    dragTo(event.position);
  } else {
    const bool is_on_map = event.target == this;  // and not on a control above it
    handCursor = is_on_map && clickable(event.position);
  }
}

// Ends a drag. If the pointer has hardly moved, it was a tap.
void HexMapWidget::onRelease(PointerEvent& event) {
  const bool was_touched = last_drag_point_.has_value();
  if (!was_touched) return;
  last_drag_point_.reset();
  event.stop();  // later listeners don't get it

  const bool has_other_finger_taken_over = event.isTakenOver;
  if (has_other_finger_taken_over || !touch_start_) return;
  const bool is_tap = dragDistance(*touch_start_, event.position) < 10;
  if (is_tap) tap(event.position);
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
