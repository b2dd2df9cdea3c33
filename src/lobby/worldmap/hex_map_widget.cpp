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

HexMapWidget::HexMapWidget(gui::Gui& gui) : gui_(gui), viewport_(gui.application) {
  reached_stage_ = reachedStage().add([this] {
    ASSERT(map_, "a map has to be filled before it is shown");
    renderer_ = makeRenderer();
    constexpr double frameRateForClouds = 10;  // per second
    idle_frame_rate_.emplace(gui_.application, frameRateForClouds);
    enableMouseEvents(true);
  });
  left_stage_ = leftStage().add([this] {
    enableMouseEvents(false);
    renderer_.reset();
    removeLoadingScreen();
    idle_frame_rate_.reset();
    onLeftStage();
  });
}

void HexMapWidget::update() {
  if (!renderer_) return;

  const bool isBattleRunning = !gui_.displayList.container().visible;  // battles hide the lobby
  idle_frame_rate_->lowerWhileCalm(/*isCalm=*/!isBattleRunning);
  constexpr double cloudsStopAfter = 30000;  // milliseconds without input
  const bool cloudsMove = idle_frame_rate_->idleMilliseconds() < cloudsStopAfter;
  try {
    if (!renderer_->isShown() && !loading_screen_) showLoadingScreen();
    renderer_->render(cloudsMove);
  } catch (const std::exception& error) {  // logged only once, since every frame would fail
    gui_.application.log.once("the map can't be drawn: " + std::string(error.what()));
  }
  if (renderer_->isShown()) removeLoadingScreen();
}

void HexMapWidget::showLoadingScreen() {
  loading_screen_ = std::make_shared<runtime::Container>();

  const auto background = std::make_shared<runtime::Image>(gui_.picture("asset_morvane_background_jpg"));
  const double stageWidth = stage()->stageWidth(), stageHeight = stage()->stageHeight();
  const Point topLeft = globalToLocal({}), bottomRight = globalToLocal({stageWidth, stageHeight});
  background->setPosition(topLeft);
  background->setWidth(bottomRight.x - topLeft.x);
  background->setHeight(bottomRight.y - topLeft.y);
  loading_screen_->addChild(background);

  const auto message = std::make_shared<gui::Symbol>(gui_, "asset_dlg_loading_worldmap");
  constexpr double relativeHeight = 0.57;  // the value of `center` in the layout
  const auto& [left, top, right, bottom] = gui_.application.device.safeAreaInsets;
  const double safeTop = globalToLocal({0, double(top)}).y;
  const double safeBottom = globalToLocal({0, stageHeight - bottom}).y;
  message->y = std::lerp(safeTop, safeBottom, relativeHeight) - message->bounds().center().y;
  loading_screen_->addChild(message);

  addChild(loading_screen_);
}

void HexMapWidget::removeLoadingScreen() {
  if (!loading_screen_) return;
  loading_screen_->removeFromParent();
  loading_screen_.reset();
}

void HexMapWidget::gotoCenter() {
  viewport_.target = centerOf({map_->size() / 2, map_->size() / 2});
  viewportMoved();
}

void HexMapWidget::reveal(core::OffsetCoord cell, double most_above) {
  const runtime::Rectangle shown = viewport_.shown();
  const Point offset = centerOf(cell) - viewport_.target;  // from the middle of the stage
  // The nearest offset at which no button covers the cell
  const Point freeOffset{std::clamp(offset.x, -0.4 * shown.width, 0.4 * shown.width),
                         std::clamp(offset.y, -most_above * shown.height, 0.2 * shown.height)};
  viewport_.target = viewport_.target + offset - freeOffset;
  viewportMoved();
}

std::optional<HexMapWidget::Picked> HexMapWidget::pickTile(Point stage_point) const {
  const core::OffsetCoord place = cellAt(viewport_.toWorld(stage_point));
  if (!map_->contains(place.col, place.row)) return {};
  return Picked{place, core::Cell::Decode(map_->storageCell(place.col, place.row))};
}

// The pointer

runtime::DisplayObject* HexMapWidget::hit(Point) { return touchable ? this : nullptr; }

void HexMapWidget::enableMouseEvents(bool enable) {
  pointer_.remove();
  prev_panning_pt_.reset();
  handCursor = false;
  // Uses the stage's pointer events, so that a drag continues over controls above the map.
  if (enable && stage()) pointer_ = stage()->pointer().add([this](PointerEvent& event) { onPointer(event); });
}

void HexMapWidget::onPointer(PointerEvent& event) {
  if (!renderer_->isShown()) return;

  const Point point = event.position;
  const runtime::Rectangle window{0, 0, double(stage()->stageWidth()), double(stage()->stageHeight())};
  const bool hasLeftWindow = !window.contains(point);
  if (hasLeftWindow) prev_panning_pt_.reset();  // ends the drag

  if (event.kind == PointerEvent::press && event.target == this) {
    prev_panning_pt_ = point;
    orig_tap_pt_ = point;
    handCursor = false;  // it only marks cells that can be clicked, so not during a drag
  } else if (event.kind == PointerEvent::move) {
    onPointerMove(event);
  } else if (event.kind == PointerEvent::release && prev_panning_pt_) {
    prev_panning_pt_.reset();
    event.stop();
    const bool hasOtherFingerTakenOver = event.isTakenOver;
    const bool isTap = !hasOtherFingerTakenOver && orig_tap_pt_ && dragDistance(*orig_tap_pt_, point) < 10;
    if (isTap) tap(point);
  }
}

void HexMapWidget::onPointerMove(const PointerEvent& event) {
  if (!event.isDown) prev_panning_pt_.reset();
  const bool isDragged = prev_panning_pt_.has_value();
  if (isDragged) {
    dragTo(event.position);
  } else {
    handCursor = event.target == this && clickable(event.position);
  }
}

void HexMapWidget::dragTo(Point stage_point) {
  viewport_.target = viewport_.target - (stage_point - *prev_panning_pt_) * (1 / viewport_.scale());
  viewportMoved();
  prev_panning_pt_ = stage_point;

  // After a long drag, the touch is no tap, even if it ends where it began.
  if (orig_tap_pt_ && dragDistance(*orig_tap_pt_, stage_point) > 30) orig_tap_pt_.reset();
}

}  // namespace lobby
