// Draws a map of hexagons beneath the stage: its land, and whatever stands on it in layers of quads.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "core/cell.h"
#include "gpu/dynamic_quad_batch.h"
#include "gui/gui.h"
#include "lobby/worldmap/viewport.h"
#include "lobby/worldmap/world_map.h"

namespace lobby {

class HexMapRenderer {
 public:
  HexMapRenderer(gui::Gui& gui, const WorldMap& map, const Viewport& viewport);
  virtual ~HexMapRenderer() = default;

  void render(bool moves);  // a frame, if it differs from the last one; clouds and lights may rest
  bool isShown() const { return is_shown_; }  // its pictures arrive over several frames

 protected:
  using Sprite = gpu::BakedAtlasElement;
  using Color = std::uint32_t;

  static constexpr double propScale = 1.12125;  // what stands on the land is drawn that much larger
  Sprite prebakedFrame(const std::string& filename, double size) const {
    return atlas_.element(filename, size);
  }
  gpu::TextureAtlas loadAtlas(const std::string& name);  // from assets/worldmap/

  virtual void fill() = 0;                       // its layers, cell by cell
  virtual bool changed() const { return true; }  // and not the land alone
  virtual void drawLayers() = 0;                 // the land is drawn already
  // Calls (column, row, cell, its middle) for what is in view, so that nearer cells come later. Beyond the
  // map there is a calm that has no state; its cell is given as none.
  template <class Call>
  void forEachCell(Call&& call) const;
  Color tintOfOpenCells() const;  // breathes, so that one sees where to tap
  void appendGround(const core::Cell* cell, runtime::Point center, Color tint);
  void appendOnGround(const Sprite& sprite, runtime::Point place) { ground_.appendQuad(sprite, place); }

  enum class Space { world, stage };
  void project(Space space);
  void draw(gpu::DynamicQuadBatch& batch, const gpu::TexturePtr& texture);
  void draw(gpu::DynamicQuadBatch& batch) { draw(batch, atlas_.texture); }

  gui::Gui& gui_;
  const WorldMap& map_;
  const Viewport& viewport_;
  gpu::ManagedContext3D context_;
  core::GameClock clock_;  // of clouds and lights

 private:
  struct Shader : gpu::PreShader3D {
    Shader(std::string package, Profile profile, gpu::UniformBinding parameter);

    gpu::UniformBinding parameter;
    gpu::ShaderSourcePtr source;
  };
  std::string asset(const std::string& name) const;

  Shader vertex_, pixel_;
  bool opens_ = true, is_shown_ = false;
  std::vector<gpu::TexturePtr> arriving_;  // nothing is drawn before they are there
  const gpu::TextureAtlas atlas_;
  std::array<std::vector<Sprite>, core::Cell::SETTING_NUM> tiles_;
  gpu::DynamicQuadBatch ground_{context_};
  runtime::Rectangle shown_;  // of the map, in the last frame
  double rested_ = 0;         // seconds
};

template <class Call>
void HexMapRenderer::forEachCell(Call&& call) const {
  const runtime::Rectangle shown = viewport_.shown();
  const core::OffsetCoord first = cellAt({shown.x, shown.y}), last = cellAt({shown.right(), shown.bottom()});
  const int left = first.col - 2, right = last.col + 2;
  for (int row = first.row - 2; row <= last.row + 2; ++row) {
    // Odd columns lie half a cell nearer.
    for (const int odd : {0, 1}) {
      for (int col = left + ((left ^ odd) & 1); col <= right; col += 2) {
        const bool stored = col >= 0 && col < WorldMap::MAX_SIZE && row >= 0 && row < WorldMap::MAX_SIZE;
        const core::Cell cell =
            stored ? core::Cell::Decode(map_.full_storage()[row * WorldMap::MAX_SIZE + col]) : core::Cell();
        call(col, row, stored ? &cell : nullptr, centerOf({col, row}));
      }
    }
  }
}

}  // namespace lobby
