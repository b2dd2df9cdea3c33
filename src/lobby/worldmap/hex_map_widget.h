// A map of hexagons on the stage, which can be dragged, and whose cells can be tapped. It is below the
// controls of its screen, and gets every touch that they don't handle.
#pragma once

#include <memory>
#include <optional>

#include "gui/gui.h"
#include "lobby/worldmap/hex_map_renderer.h"
#include "lobby/worldmap/viewport.h"
#include "lobby/worldmap/world_map.h"
#include "runtime/container.h"
#include "runtime/idle_frame_rate.h"

namespace lobby {

class HexMapWidget : public runtime::Container {
 public:
  void update();  // draws a frame; called once a frame by the code that shows the map
  void enableMouseEvents(bool enable);
  WorldMap& map() const { return *map_; }  // only after the map has been filled
  void gotoCenter();
  // Scrolls just far enough to show the cell at some distance from the edges. `most_above` limits the cell's
  // distance above the middle of the stage, as a fraction of the height.
  void reveal(core::OffsetCoord cell, double most_above = 0.32);

  runtime::DisplayObject* hit(runtime::Point point) override;  // the map covers the whole stage

 protected:
  explicit HexMapWidget(gui::Gui& gui);

  struct Picked {
    core::OffsetCoord place;
    core::Cell cell;
  };
  std::optional<Picked> pickTile(runtime::Point stage_point) const;  // not set outside the map

  // The renderer exists while the map is on the stage. Without a display, it draws nothing.
  virtual std::unique_ptr<HexMapRenderer> makeRenderer() = 0;
  virtual void viewportMoved() {}  // called after each change of the viewport's target
  virtual void onLeftStage() {}
  virtual bool clickable(runtime::Point stage_point) const = 0;  // whether a tap there would do something
  virtual void tap(runtime::Point stage_point) = 0;

  gui::Gui& gui_;
  std::shared_ptr<WorldMap> map_;
  Viewport viewport_;

 private:
  void onReachedStage();
  void showLoadingScreen();
  std::shared_ptr<runtime::DisplayObject> loadingBackground() const;
  std::shared_ptr<runtime::DisplayObject> loadingMessage() const;
  void removeLoadingScreen();
  void onPointer(runtime::PointerEvent& event);
  void onPointerMove(const runtime::PointerEvent& event);
  void onRelease(runtime::PointerEvent& event);
  void dragTo(runtime::Point stage_point);

  std::shared_ptr<runtime::Container> loading_screen_;  // null unless the map's textures are loading
  std::unique_ptr<HexMapRenderer> renderer_;
  std::optional<runtime::IdleFrameRate> idle_frame_rate_;
  std::optional<runtime::Point> last_drag_point_;  // only set while the map is touched
  std::optional<runtime::Point> touch_start_;      // not set if the touch can no longer be a tap
  runtime::Listener reached_stage_, left_stage_, pointer_;
};

}  // namespace lobby
