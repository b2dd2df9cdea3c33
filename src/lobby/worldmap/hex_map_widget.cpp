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

static double farther(Point distance) { return std::max(std::abs(distance.x), std::abs(distance.y)); }

HexMapWidget::HexMapWidget(gui::Gui& gui) : gui_(gui), viewport_(gui.application) {
  reached_ = reachedStage().add([this] {
    ASSERT(map_, "a map has to be filled before it is shown");
    renderer_ = makeRenderer();
    constexpr double restingRate = 10;  // frames per second, which is enough for clouds
    idleFrameRate_.emplace(gui_.application, restingRate);
    enableMouseEvents(true);
  });
  left_ = leftStage().add([this] {
    enableMouseEvents(false);
    renderer_.reset();
    if (cover_) std::exchange(cover_, nullptr)->removeFromParent();
    idleFrameRate_.reset();
    onLeftStage();
  });
}

void HexMapWidget::update() {
  if (!renderer_) return;
  constexpr double patience = 30000;  // milliseconds without input, after which clouds stop
  idleFrameRate_->turn(gui_.displayList.container().visible);
  try {
    if (!renderer_->isShown() && !cover_) cover();
    renderer_->render(idleFrameRate_->idleMilliseconds() < patience);
  } catch (const std::exception& error) {  // logged only once, since every frame would fail
    gui_.application.log.once("the map can't be drawn: " + std::string(error.what()));
  }
  if (renderer_->isShown() && cover_) std::exchange(cover_, nullptr)->removeFromParent();
}

void HexMapWidget::cover() {
  cover_ = std::make_shared<runtime::Container>();
  const auto background = std::make_shared<runtime::Image>(gui_.picture("asset_morvane_background_jpg"));
  const Point corner = globalToLocal({}),
              end = globalToLocal({double(stage()->stageWidth()), double(stage()->stageHeight())});
  background->setPosition(corner);
  background->setWidth(end.x - corner.x);
  background->setHeight(end.y - corner.y);
  cover_->addChild(background);
  const auto loading = std::make_shared<gui::Symbol>(gui_, "asset_dlg_loading_worldmap");
  constexpr double middle = 0.57;  // the value of `center` in the layout
  const auto& [left, top, right, bottom] = gui_.application.device.safeAreaInsets;
  const double first = globalToLocal({0, double(top)}).y,
               last = globalToLocal({0, double(stage()->stageHeight()) - bottom}).y;
  loading->y = std::lerp(first, last, middle) - loading->bounds().center().y;
  cover_->addChild(loading);
  addChild(cover_);
}

void HexMapWidget::gotoCenter() {
  viewport_.target = centerOf({map_->size() / 2, map_->size() / 2});
  viewportMoved();
}

void HexMapWidget::reveal(core::OffsetCoord cell, double highest) {
  const runtime::Rectangle shown = viewport_.shown();
  const Point far = centerOf(cell) - viewport_.target;
  const Point seen{std::clamp(far.x, -0.4 * shown.width, 0.4 * shown.width),
                   std::clamp(far.y, -highest * shown.height, 0.2 * shown.height)};  // buttons cover the rest
  viewport_.target = viewport_.target + far - seen;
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
  const runtime::Rectangle screen{0, 0, double(stage()->stageWidth()), double(stage()->stageHeight())};
  if (!screen.contains(point)) prev_panning_pt_.reset();  // ends the drag: the pointer has left the window
  if (event.kind == PointerEvent::press && event.target == this) {
    prev_panning_pt_ = orig_tap_pt_ = point;
    handCursor = false;
  } else if (event.kind == PointerEvent::move) {
    if (!event.isDown) prev_panning_pt_.reset();
    if (!prev_panning_pt_) {
      handCursor = event.target == this && clickable(point);
      return;
    }
    viewport_.target = viewport_.target - (point - *prev_panning_pt_) * (1 / viewport_.scale());
    viewportMoved();
    prev_panning_pt_ = point;
    if (orig_tap_pt_ && farther(point - *orig_tap_pt_) > 30) orig_tap_pt_.reset();
  } else if (event.kind == PointerEvent::release && prev_panning_pt_) {
    prev_panning_pt_.reset();
    event.stop();
    if (!event.isCutOff && orig_tap_pt_ && farther(point - *orig_tap_pt_) < 10) tap(point);
  }
}

}  // namespace lobby
