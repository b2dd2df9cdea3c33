// Draws a map of hexagons below the stage: the land, and everything on it in layers of quads.
//
// Overlapping clouds are slow to draw. So the map is redrawn only ten times a second, part by part.
// Meanwhile, the last picture is scrolled during a drag, like a ring buffer: areas that come into view are
// drawn over those that have left it.
#pragma once

#include <array>
#include <deque>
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

  // Draws what has changed since the last frame. Clouds and lights only move if `animates` is true.
  void render(bool animates);
  bool isShown() const { return is_shown_; }  // false while its textures are loading

 protected:
  using Sprite = gpu::BakedAtlasElement;
  using Color = std::uint32_t;

  static constexpr double prop_scale = 1.12125;  // scale of everything that stands on the land
  Sprite prebakedFrame(const std::string& filename, double size) const {
    return atlas_.element(filename, size);
  }
  gpu::TextureAtlas loadAtlas(const std::string& name);  // from assets/worldmap/

  // Returns true if anything but clouds and lights has changed since the last frame.
  virtual bool detectChanges() { return true; }
  // Everything on the land is in layers of quads, which are emptied before each `fill`.
  using Layer = gpu::DynamicQuadBatch;
  Layer& makeLayer() { return layers_.emplace_back(context_); }
  // Fills the layers with everything that may be visible in this area of the map, cell by cell. `clock_` has
  // the time of the picture that is being drawn.
  virtual void fill(const runtime::Rectangle& area) = 0;
  virtual void drawLayers() = 0;  // called after the land has been drawn
  // Fills the compass, if the map has one. It doesn't scroll with the map. Returns its area on the stage.
  virtual runtime::Rectangle fillCompass() { return {}; }
  virtual void drawCompass() {}
  // Calls `call` with (column, row, cell, centre) for all cells that may be visible in the area. Cells nearer
  // to the viewer come last, so that they cover the others. For places outside the largest possible map,
  // `cell` is null.
  template <class Call>
  void forEachCell(const runtime::Rectangle& area, Call&& call) const;
  Color tintOfOpenCells() const;  // pulsates, to show the player where to tap
  void appendGround(const core::Cell* cell, runtime::Point center, Color tint);
  void appendOnGround(const Sprite& sprite, runtime::Point place) { ground_.appendQuad(sprite, place); }

  void draw(Layer& layer, const gpu::TexturePtr& texture);
  void draw(Layer& layer) { draw(layer, atlas_.texture); }

  gui::Gui& gui_;
  const WorldMap& map_;
  const Viewport& viewport_;
  gpu::ManagedContext3D context_;
  core::GameClock clock_;  // animates clouds and lights; stands still while a picture is drawn

 private:
  struct Shader : gpu::PreShader3D {
    Shader(std::string package, Profile profile, gpu::UniformBinding parameter);

    gpu::UniformBinding parameter;
    gpu::ShaderSourcePtr source;
  };
  using Box = runtime::Frame::Box;  // in pixels, relative to `picture_origin_`
  struct Size {
    int width, height;  // of the stage
    double scale;       // pixels for each unit of the world
    bool operator==(const Size&) const = default;
  };
  struct ShownPicture {
    double cloud_time;  // animation time of clouds and lights
    Box visible;        // what the stage shows of it; moves when the map is scrolled
  };
  struct NextPicture {
    double cloud_time;
    Box complete_rows;  // what has been drawn, beginning at the top
  };
  using Target = gpu::ManagedContext3D::Target;  // the shown or the next picture

  template <class Call>
  void callForCell(Call& call, int col, int row) const;
  std::string asset(const std::string& name) const;
  bool loadTextures();
  bool detectOutdatedPicture();
  void replacePicture();
  void updatePicture(double seconds_passed);
  Box visibleBox() const;
  runtime::Rectangle areaOnMap(const Box& box) const;
  bool drawMoreOfNextPicture(double share, const Box& visible);
  void scrollTo(const Box& visible, bool is_new_picture);
  Box fillCompassIn(const Box& visible);
  void drawRevealedAreas(const Box& visible, const Box& before);
  void drawPart(Target picture, const Box& part);
  void drawOnPage(Target picture, const Box& part, const Box& page);
  void projectOntoFrame(const runtime::Rectangle& area);

  Shader vertex_shader_, pixel_shader_;  // their parameters are the projection and the texture
  bool is_first_frame_ = true, is_shown_ = false;
  std::vector<gpu::TexturePtr> loading_textures_;  // nothing is drawn until all are loaded
  const gpu::TextureAtlas atlas_;
  std::array<std::vector<Sprite>, core::Cell::SETTING_NUM> tiles_;
  std::deque<Layer> layers_;
  Layer& ground_ = makeLayer();

  runtime::Point picture_origin_;  // the point of the world at pixel (0, 0)
  Size size_{};
  ShownPicture shown_picture_{};
  std::optional<NextPicture> next_picture_;
  Box compass_box_{};  // the compass's area in the picture that is shown
  // When the last frame was drawn, and the animation time of clouds and lights
  double last_frame_time_ = gui_.loop.clock.now(), animation_time_ = last_frame_time_;
};

template <class Call>
void HexMapRenderer::forEachCell(const runtime::Rectangle& area, Call&& call) const {
  const core::OffsetCoord top_left = cellAt({area.x, area.y});
  const core::OffsetCoord bottom_right = cellAt({area.right(), area.bottom()});
  constexpr int reach = 3;  // how many cells the widest clouds extend in each direction
  const int first_col = top_left.col - reach;
  const int last_col = bottom_right.col + reach;
  const int first_row = top_left.row - reach;
  const int last_row = bottom_right.row + reach;

  const bool is_first_even = first_col % 2 == 0;
  const int first_even_col = is_first_even ? first_col : first_col + 1;
  const int first_odd_col = is_first_even ? first_col + 1 : first_col;
  for (int row = first_row; row <= last_row; ++row) {
    // Odd columns are half a cell nearer to the viewer, so they come after the even ones.
    for (int col = first_even_col; col <= last_col; col += 2) callForCell(call, col, row);
    for (int col = first_odd_col; col <= last_col; col += 2) callForCell(call, col, row);
  }
}

// Calls `call` for one cell, see `forEachCell`.
template <class Call>
inline void HexMapRenderer::callForCell(Call& call, int col, int row) const {
  const runtime::Point center = centerOf({col, row});
  const bool is_stored = col >= 0 && col < WorldMap::MAX_SIZE && row >= 0 && row < WorldMap::MAX_SIZE;
  if (!is_stored) return call(col, row, /*cell=*/nullptr, center);
  const std::uint32_t packed_cell = map_.full_storage()[row * WorldMap::MAX_SIZE + col];
  const core::Cell cell = core::Cell::Decode(packed_cell);
  call(col, row, &cell, center);
}

}  // namespace lobby
