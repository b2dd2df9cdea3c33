#include "lobby/worldmap/hex_map_renderer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/colors.h"
#include "lobby/worldmap/tiles.h"

namespace lobby {

namespace {

using Box = runtime::Frame::Box;

// The ids of the shaders' entry point, of their variant with coloured corners, and of their parameters
constexpr std::uint32_t shader_entry_point = 3584231070, variant_with_colored_corners = 1;
constexpr gpu::UniformBinding mproj{3697949316, gpu::UniformBindingType::MAT2X3},
    tex1_sampler{3940032341, gpu::UniformBindingType::SAMPLER2D};

// For flat pictures that are blended over each other
constexpr gpu::RenderState ScreenspaceStateShader = [] {
  gpu::RenderState state = gpu::GeomStateShader;
  state.depth = {false, gpu::CompFunc::ALWAYS};
  state.cullMode = gpu::CullMode3D::NONE;
  state.blend = {gpu::BlendMode3D::ONE, gpu::BlendMode3D::INVSRCALPHA};
  state.samplers[0] = {gpu::SamplerWrapMode::CLAMP, gpu::SamplerFilter::LINEAR, gpu::SamplerMipFilter::NONE};
  return state;
}();

// The index in a ring buffer of this size: the remainder, which isn't negative even if `value` is
int wrapped(int value, int size) { return (value % size + size) % size; }

bool isEmpty(const Box& box) { return box.left >= box.right || box.top >= box.bottom; }

// Returns the part that both boxes share. If there is none, the result is empty, see `isEmpty`.
Box intersection(const Box& one, const Box& other) {
  return {
      .left = std::max(one.left, other.left),
      .top = std::max(one.top, other.top),
      .right = std::min(one.right, other.right),
      .bottom = std::min(one.bottom, other.bottom),
  };
}

// Returns the smallest box that contains both.
Box boxAround(const Box& one, const Box& other) {
  return {
      .left = std::min(one.left, other.left),
      .top = std::min(one.top, other.top),
      .right = std::max(one.right, other.right),
      .bottom = std::max(one.bottom, other.bottom),
  };
}

}  // namespace

// `package` contains several variants of the shader, of which one is used. `parameter_id` names its
// parameter.
HexMapRenderer::Shader::Shader(std::string package, Profile profile, gpu::UniformBinding parameter_id)
    : PreShader3D(std::move(package)), parameter(parameter_id) {
  const Variant variant{shader_entry_point, profile, variant_with_colored_corners};
  source = queryShaderSource(variant);
  bindParameters(variant, std::span(&parameter, 1));  // looks up its register
}

// Loads the shaders, and looks up the picture of each tile.
HexMapRenderer::HexMapRenderer(gui::Gui& gui, const WorldMap& map, const Viewport& viewport)
    : gui_(gui),
      map_(map),
      viewport_(viewport),
      context_(gui.application),
      // `mproj` is the parameter for the projection, `tex1_sampler` the one for the texture.
      vertex_shader_(asset("screenspace.vs"), gpu::PreShader3D::PROFILE_VP, mproj),
      pixel_shader_(asset("screenspace.ps"), gpu::PreShader3D::PROFILE_FP, tex1_sampler),
      atlas_(loadAtlas("atlas")) {
  constexpr double tile_size = 234;
  for (std::uint32_t setting = 0; setting < tiles_.size(); ++setting) {
    for (const Tile& tile : tilesOf(setting)) {
      const std::string filename(tile.filename);
      tiles_[setting].push_back(prebakedFrame(filename, tile_size));
    }
  }
}

std::string HexMapRenderer::asset(const std::string& name) const {
  return gui_.application.files.readText("assets/worldmap/" + name);
}

// Reads the atlas's files. `loadTextures` then loads the texture step by step.
gpu::TextureAtlas HexMapRenderer::loadAtlas(const std::string& name) {
  const auto file = std::make_shared<const std::string>(asset(name + ".texture"));
  const auto texture = std::make_shared<gpu::ManagedTexture>(context_, file, gpu::ManagedTexture::bySteps);
  loading_textures_.push_back(texture);
  const std::string layout = asset(name + ".layout");  // where each picture is on the texture
  return {texture, layout};
}

HexMapRenderer::Color HexMapRenderer::tintOfOpenCells() const {
  constexpr runtime::Rgb dark_green = 0x59CC59, light_green = 0xB3FFA0;
  const double lightness = clock_.periodic(/*freq=*/3, /*lo=*/0, /*hi=*/1);
  const runtime::Rgb green = runtime::mix(dark_green, light_green, lightness);
  return core::HexColor::ToARGB8888(green);
}

// Adds the cell's tile to the land. `cell` is null beyond the map, where sand fills the area.
void HexMapRenderer::appendGround(const core::Cell* cell, runtime::Point center, Color tint) {
  if (cell) {
    const Sprite& tile = tiles_[cell->setting_id].at(cell->tile_id);
    ground_.appendQuad(tile, center, tint);
  } else {
    const Sprite& sand = tiles_[core::Cell::SETTING_SAND][end_of_map_tile];
    ground_.appendQuad(sand, center, tint);
  }
}

// Returns the share of a picture that a frame draws. At rest, the frame rate falls to 10 a second, and each
// frame draws a whole picture. During a drag, nobody notices that the clouds move less often.
static double shareOfPicture(double seconds_passed, bool is_scrolled) {
  const double seconds_per_picture = is_scrolled ? 0.15 : 0.09;
  return std::min(1.0, seconds_passed / seconds_per_picture);
}

void HexMapRenderer::render(bool animates) {
  if (is_first_frame_) {
    is_first_frame_ = false;
    return;  // textures load later, to keep the first frame short
  }
  if (!loadTextures()) return;  // some are still missing

  const double now = gui_.loop.clock.now();
  const double seconds_passed = now - last_frame_time_;
  last_frame_time_ = now;
  if (animates) animation_time_ += seconds_passed;

  const bool is_outdated = detectOutdatedPicture();  // the map or the window's size has changed, for example
  if (is_outdated) {
    replacePicture();
  } else {
    updatePicture(seconds_passed);  // also scrolls, so it is needed even if nothing is animated
  }
  is_shown_ = true;
}

// Draws and shows a new picture at once.
void HexMapRenderer::replacePicture() {
  picture_origin_ = viewport_.toWorld({0, 0});  // the new picture begins at pixel (0, 0)
  next_picture_.reset();                        // it may have been begun, but is outdated, too
  const Box visible = visibleBox();
  drawMoreOfNextPicture(/*share=*/1, visible);
  scrollTo(visible, /*is_new_picture=*/true);
}

// Scrolls the shown picture with the map. Meanwhile, a next picture with moved clouds is drawn in several
// steps. Once it is complete, it replaces the shown one.
void HexMapRenderer::updatePicture(double seconds_passed) {
  const Box visible = visibleBox();
  const bool is_scrolled = visible != shown_picture_.visible;
  const bool have_clouds_moved = animation_time_ != shown_picture_.cloud_time;
  bool is_new_picture = false;
  if (next_picture_ || have_clouds_moved) {
    const double share = shareOfPicture(seconds_passed, is_scrolled);
    is_new_picture = drawMoreOfNextPicture(share, visible);
  }
  if (is_new_picture || is_scrolled) scrollTo(visible, is_new_picture);
}

// Returns true if the shown picture can't be used any more, not even scrolled. Call this once a frame, since
// it compares with the previous frame.
bool HexMapRenderer::detectOutdatedPicture() {
  const runtime::Stage& stage = gui_.application.stage;
  const Size size{stage.stageWidth(), stage.stageHeight(), viewport_.scale()};
  const bool is_resized = size != size_;
  size_ = size;
  const bool has_map_changed = detectChanges();
  const Box still_visible = intersection(visibleBox(), shown_picture_.visible);
  const bool is_out_of_view = isEmpty(still_visible);
  const bool is_first_picture = !is_shown_;
  return is_resized || has_map_changed || is_out_of_view || is_first_picture || context_.isLost();
}

// Loads a part of the textures, to keep frames short on phones. Returns true once all are loaded.
bool HexMapRenderer::loadTextures() {
  constexpr std::size_t bytes_per_frame = 3 << 19;  // 1.5 MB
  while (!loading_textures_.empty()) {
    gpu::ManagedTexture& texture = *loading_textures_.back();
    if (!texture.isComplete()) {
      texture.fillMore(bytes_per_frame);
      return false;  // even if it is complete now: this frame has loaded enough
    }
    loading_textures_.pop_back();
  }
  return true;
}

// Returns the part of the picture that the stage has to show now.
HexMapRenderer::Box HexMapRenderer::visibleBox() const {
  const runtime::Point corner_on_map = viewport_.toWorld({0, 0});
  const runtime::Point corner = (corner_on_map - picture_origin_) * size_.scale;  // in pixels
  const int left = static_cast<int>(std::lround(corner.x));
  const int top = static_cast<int>(std::lround(corner.y));
  return {left, top, left + size_.width, top + size_.height};
}

// Converts a part of the picture, in pixels, to the area of the map that it shows.
runtime::Rectangle HexMapRenderer::areaOnMap(const Box& box) const {
  const double left = picture_origin_.x + box.left / size_.scale;
  const double top = picture_origin_.y + box.top / size_.scale;
  const double width = (box.right - box.left) / size_.scale;
  const double height = (box.bottom - box.top) / size_.scale;
  return {left, top, width, height};
}

// The next picture of the map is drawn in several frames, from top to bottom. This draws its next rows: a
// `share` of 0.5 is half of the picture. Once the picture is complete, shows it and returns true.
bool HexMapRenderer::drawMoreOfNextPicture(double share, const Box& visible) {
  if (!next_picture_) {  // begins a new one
    const Box no_rows_yet{visible.left, visible.top, visible.right, /*bottom=*/visible.top};
    next_picture_ = {animation_time_, no_rows_yet};
  }
  Box& drawn = next_picture_->complete_rows;
  const int drawn_rows = drawn.bottom - drawn.top;
  const int missing_rows = size_.height - drawn_rows;
  int rows = static_cast<int>(std::ceil(share * size_.height));  // how many to draw now
  rows = std::clamp(rows, 1, missing_rows);

  const Box next_rows{drawn.left, drawn.bottom, drawn.right, drawn.bottom + rows};
  drawPart(Target::next, next_rows);
  drawn.bottom += rows;
  const bool is_complete = rows == missing_rows;
  if (!is_complete) return false;

  shown_picture_ = {.cloud_time = next_picture_->cloud_time, .visible = drawn};
  next_picture_.reset();
  context_.Present();
  return true;
}

// Moves the view to this box of the shown picture, and draws what the picture lacks there.
void HexMapRenderer::scrollTo(const Box& visible, bool is_new_picture) {
  const Box formerly_visible = shown_picture_.visible;
  const Box former_compass = compass_box_;
  shown_picture_.visible = visible;
  compass_box_ = fillCompassIn(visible);
  drawRevealedAreas(visible, formerly_visible);

  // The compass stays at its place on the stage, so it moves within the scrolled picture. Redrawing the box
  // around both places removes the old compass and draws the new one. A new picture has no old compass.
  Box to_redraw = compass_box_;
  if (!is_new_picture) to_redraw = boxAround(former_compass, compass_box_);
  drawPart(Target::shown, intersection(visible, to_redraw));

  // The frame is a ring buffer: if it has 1000 columns, the picture's column 1100 is the frame's column 100.
  const int left_in_frame = wrapped(visible.left, size_.width);
  const int top_in_frame = wrapped(visible.top, size_.height);
  context_.Scroll(left_in_frame, top_in_frame);
}

// Fills the compass, and returns its place in the picture.
HexMapRenderer::Box HexMapRenderer::fillCompassIn(const Box& visible) {
  const runtime::Rectangle on_stage = fillCompass();
  // Rounded outwards, so that the box contains the whole compass
  const int left = static_cast<int>(std::floor(on_stage.x));
  const int top = static_cast<int>(std::floor(on_stage.y));
  const int right = static_cast<int>(std::ceil(on_stage.right()));
  const int bottom = static_cast<int>(std::ceil(on_stage.bottom()));
  return {visible.left + left, visible.top + top, visible.left + right, visible.top + bottom};
}

// Draws what is visible now, but wasn't before: up to four areas around the part that stays visible.
void HexMapRenderer::drawRevealedAreas(const Box& visible, const Box& before) {
  const Box stays = intersection(visible, before);
  const Box left{visible.left, visible.top, std::min(visible.right, before.left), visible.bottom};
  const Box right{std::max(visible.left, before.right), visible.top, visible.right, visible.bottom};
  const Box above{stays.left, visible.top, stays.right, std::min(visible.bottom, before.top)};
  const Box below{stays.left, std::max(visible.top, before.bottom), stays.right, visible.bottom};
  for (const Box& area : {left, right, above, below}) {
    drawPart(Target::shown, area);  // does nothing if the area is empty
  }
}

// Draws this part of a picture. The frame is a ring buffer, so the picture is divided into pages of the
// frame's size, and the part is drawn once for each page that it touches. For example, if the frame has 1000
// columns, the picture's columns 900 to 1100 are drawn at 900 to 1000 and at 0 to 100.
void HexMapRenderer::drawPart(Target picture, const Box& part) {
  if (isEmpty(part)) return;

  const bool is_shown = picture == Target::shown;
  clock_.setGametime(is_shown ? shown_picture_.cloud_time : next_picture_->cloud_time);
  for (Layer& layer : layers_) layer.clear();
  fill(areaOnMap(part));

  // The first page contains the part's upper left corner.
  const int first_left = part.left - wrapped(part.left, size_.width);
  const int first_top = part.top - wrapped(part.top, size_.height);
  for (int top = first_top; top < part.bottom; top += size_.height) {
    for (int left = first_left; left < part.right; left += size_.width) {
      const Box page{left, top, left + size_.width, top + size_.height};
      drawOnPage(picture, part, page);
    }
  }
}

// Draws the piece of the part that is on this page. `part` and `page` are in the picture's pixels.
void HexMapRenderer::drawOnPage(Target picture, const Box& part, const Box& page) {
  // The page fills the frame, so its upper left corner is the frame's pixel (0, 0).
  const Box piece = intersection(part, page);
  const Box piece_in_frame{piece.left - page.left, piece.top - page.top, piece.right - page.left,
                           piece.bottom - page.top};
  // Also limits the next draws to this piece
  context_.ClearPart(picture, piece_in_frame, core::HexColor::GREEN);

  context_.SetVertexShader(vertex_shader_.source);
  context_.SetPixelShader(pixel_shader_.source);
  context_.state = ScreenspaceStateShader;
  projectOntoFrame(areaOnMap(page));  // since the land and the layers have coordinates of the map
  draw(ground_);
  drawLayers();

  if (picture == Target::shown) {  // the next picture gets its compass once it is shown
    // The compass has coordinates of the stage, whose upper left corner shows that of the visible box.
    const double page_x = page.left - shown_picture_.visible.left;
    const double page_y = page.top - shown_picture_.visible.top;
    projectOntoFrame({page_x, page_y, double(size_.width), double(size_.height)});
    drawCompass();
  }
}

// Lets the next draws fill the frame with this area. The shader's matrix maps it to OpenGL's coordinates, -1
// to 1 from left to right and from bottom to top: x becomes 2 * (x - area.x) / area.width - 1.
void HexMapRenderer::projectOntoFrame(const runtime::Rectangle& area) {
  const double scale_x = 2 / area.width;
  const double scale_y = -2 / area.height;
  const double shift_x = -2 * area.x / area.width - 1;
  const double shift_y = 2 * area.y / area.height + 1;
  const gpu::Register rows[]{{float(scale_x), 0, float(shift_x)}, {0, float(scale_y), float(shift_y)}};
  const gpu::UniformBinding& projection = vertex_shader_.parameter;
  if (projection.active) context_.SetShaderConstants(gpu::vertex_shader, projection.index, rows);
}

// Draws the layer's quads. Their pictures are on this texture.
void HexMapRenderer::draw(Layer& layer, const gpu::TexturePtr& texture) {
  const gpu::UniformBinding& sampler = pixel_shader_.parameter;
  if (sampler.active) context_.SetTextureAt(sampler.index, texture);
  layer.drawTriangles();
}

}  // namespace lobby
