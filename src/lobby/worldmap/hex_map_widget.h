// A map of hexagons on the stage: it is dragged, and its cells are tapped. It lies beneath the controls of
// its screen and takes every touch that nothing above it took.
#pragma once

#include <memory>
#include <optional>

#include "gui/gui.h"
#include "lobby/worldmap/hex_map_renderer.h"
#include "lobby/worldmap/viewport.h"
#include "lobby/worldmap/world_map.h"
#include "runtime/container.h"
#include "runtime/rest.h"

namespace lobby {

class HexMapWidget : public runtime::Container {
 public:
  void update();  // draws a frame; whoever shows the map calls it in each
  void enableMouseEvents(bool enable);
  void gotoCenter();
  // Moves no further than it takes to see the cell well: at most this part of the display above its middle
  void reveal(core::OffsetCoord cell, double highest = 0.32);

  runtime::DisplayObject* hit(runtime::Point point) override;

 protected:
  explicit HexMapWidget(gui::Gui& gui);

  struct Picked {
    core::OffsetCoord place;
    core::Cell cell;
  };
  std::optional<Picked> pickTile(runtime::Point stage_point) const;  // none outside the map

  // On the stage the map has a renderer; without a display that draws nothing.
  virtual std::unique_ptr<HexMapRenderer> makeRenderer() = 0;
  virtual void viewportMoved() {}
  virtual void onLeftStage() {}  // the stage
  virtual bool clickable(runtime::Point stage_point) const = 0;
  virtual void tap(runtime::Point stage_point) = 0;

  gui::Gui& gui_;
  std::shared_ptr<WorldMap> map_;
  Viewport viewport_;

 private:
  void cover();  // looks like the loading screen, until there is a map to see and to touch
  void onPointer(runtime::PointerEvent& event);

  std::shared_ptr<runtime::Container> cover_;
  std::unique_ptr<HexMapRenderer> renderer_;
  std::optional<runtime::Rest> rest_;
  std::optional<runtime::Point> prev_panning_pt_, orig_tap_pt_;  // of a drag, and while it may be a tap
  runtime::Listener reached_, left_, pointer_;
};

}  // namespace lobby
