// Draws a map of hexagons beneath the stage: its land, and whatever stands on it in layers of quads.
//
// Clouds over clouds take long to paint. So the map is painted ten times a second, bit by bit, and its last
// picture follows a drag meanwhile: what comes into view is painted over what has left it, so that the
// picture goes on from its other end.
#pragma once

#include <array>
#include <optional>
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

  void render(bool moves);                    // what differs from the last frame; clouds and lights may rest
  bool isShown() const { return is_shown_; }  // its pictures arrive over several frames

 protected:
  using Sprite = gpu::BakedAtlasElement;
  using Color = std::uint32_t;

  static constexpr double propScale = 1.12125;  // what stands on the land is drawn that much larger
  Sprite prebakedFrame(const std::string& filename, double size) const {
    return atlas_.element(filename, size);
  }
  gpu::TextureAtlas loadAtlas(const std::string& name);  // from assets/worldmap/

  virtual bool detectChanges() { return true; }  // since the last frame, apart from clouds and lights
  virtual void fill() = 0;                       // its layers, cell by cell
  virtual void drawLayers() = 0;                 // the land is drawn already
  // What stays in its place on the stage: where that is, and all of it
  virtual runtime::Rectangle fillOverlay() { return {}; }
  virtual void drawOverlay() {}
  // Calls (column, row, cell, its middle) for whatever may be seen in the area that is painted, so that
  // nearer cells come later. Beyond the map there is a calm that has no state; its cell is given as none.
  template <class Call>
  void forEachCell(Call&& call) const;
  Color tintOfOpenCells() const;  // breathes, so that one sees where to tap
  void appendGround(const core::Cell* cell, runtime::Point center, Color tint);
  void appendOnGround(const Sprite& sprite, runtime::Point place) { ground_.appendQuad(sprite, place); }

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
  using Box = runtime::Frame::Box;  // in pixels from the origin
  struct Size {
    int width, height;  // of the stage
    double scale;       // pixels for each unit of the world
    bool operator==(const Size&) const = default;
  };
  struct Picture {
    double time;  // of clouds and lights
    Box painted;
  };

  std::string asset(const std::string& name) const;
  Box seen() const;
  bool paintNext(double share);
  void follow(const Box& seen, bool isRenewed);
  void paint(const Picture& picture, const Box& part);
  void project(const runtime::Rectangle& shown);

  Shader vertex_, pixel_;
  bool is_first_frame_ = true, is_shown_ = false;
  std::vector<gpu::TexturePtr> arriving_;  // nothing is drawn before they are there
  const gpu::TextureAtlas atlas_;
  std::array<std::vector<Sprite>, core::Cell::SETTING_NUM> tiles_;
  gpu::DynamicQuadBatch ground_{context_};

  runtime::Point origin_;  // of the world
  Size size_{};
  Picture shown_{};
  std::optional<Picture> next_;
  Box overlay_{};                            // in the picture that is shown
  runtime::Rectangle area_;                  // of the world, which is painted now
  double last_frame_time_, animation_time_;  // the last frame's, and that of clouds and lights
};

template <class Call>
void HexMapRenderer::forEachCell(Call&& call) const {
  const core::OffsetCoord first = cellAt({area_.x, area_.y}), last = cellAt({area_.right(), area_.bottom()});
  constexpr int reach = 3;  // of the widest clouds
  const int left = first.col - reach, right = last.col + reach;
  for (int row = first.row - reach; row <= last.row + reach; ++row) {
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
