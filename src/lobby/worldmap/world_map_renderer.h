// The player's own world: encounters and their glow, clouds over unknown cells, and a compass to the castle.
#pragma once

#include <optional>

#include "lobby/worldmap/hex_map_renderer.h"

namespace lobby {

// An object that is on the map for a while: the goblin of a weekly event.
struct CustomObject {
  core::OffsetCoord cell;
  std::uint32_t element = 0;  // red, blue, green, yellow
};

class WorldMapRenderer : public HexMapRenderer {
 public:
  // `object` is read in each frame, so the caller can remove the object at any time.
  WorldMapRenderer(gui::Gui& gui, const WorldMap& map, const Viewport& viewport,
                   const std::optional<CustomObject>& object);

  struct Compass {
    double size;
    runtime::Point middle;
    bool covers(runtime::Point stage_point) const { return (stage_point - middle).length() < 0.6 * size; }
  };
  static Compass compassOf(const runtime::Application& application);  // in pixels of the stage

 private:
  bool detectChanges() override;
  void fill(const runtime::Rectangle& area) override;
  Color tintOfLand(const core::Cell* cell) const;
  bool isAmongClouds(int col, int row) const;  // true if clouds cover the cell and all six neighbours
  void fillCell(const core::Cell& cell, int col, int row, runtime::Point center);
  void fillDiscoveredCell(const core::Cell& cell, runtime::Point center);
  void fillEncounter(const core::Cell& cell, runtime::Point center);
  void fillCloud(const core::Cell& cell, int col, int row, runtime::Point center);
  void drawLayers() override;
  runtime::Rectangle fillCompass() override;
  void fillCompassArrow(const Compass& compass);
  void drawCompass() override { draw(compass_); }

  const std::optional<CustomObject>& object_;
  std::vector<std::uint32_t> previous_cells_;  // the map's cells in the last frame
  bool had_object_ = false;                    // in the last frame

  const Sprite castle_, cloud_shadow_, compass_base_, compass_arrow_, boss_frame_, boss_spikes_,
      boss_defeated_, mark_;
  const std::array<Sprite, 2> clouds_;
  const std::array<Sprite, 3> chests_, mines_;
  std::vector<Sprite> bosses_;
  gpu::AtlasBasedAnimation sunglow_;
  std::optional<gpu::AtlasBasedAnimation> goblin_;

  // In drawing order: later layers cover earlier ones.
  Layer& sunglows_ = makeLayer();  // behind chests
  Layer& castle_and_bosses_ = makeLayer();
  Layer& chests_and_mines_ = makeLayer();
  Layer& goblins_ = makeLayer();
  Layer& cloud_shadows_ = makeLayer();
  Layer& cloud_tiles_ = makeLayer();
  Layer& marks_ = makeLayer();               // of cells that can be explored
  gpu::DynamicQuadBatch compass_{context_};  // not part of the map
};

}  // namespace lobby
