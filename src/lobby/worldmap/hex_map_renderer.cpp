#include "lobby/worldmap/hex_map_renderer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/colors.h"
#include "lobby/worldmap/tiles.h"

namespace lobby {

namespace {

using Box = runtime::Frame::Box;

// The ids of the shaders' entry point and parameters
constexpr std::uint32_t entry = 3584231070, useDiffuse = 1;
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

// The highest multiple of `size` that isn't above `place`
int firstBefore(int place, int size) { return place - (place % size + size) % size; }

bool isEmpty(const Box& box) { return box.left >= box.right || box.top >= box.bottom; }
Box shared(const Box& one, const Box& other) {
  return {std::max(one.left, other.left), std::max(one.top, other.top), std::min(one.right, other.right),
          std::min(one.bottom, other.bottom)};
}
Box around(const Box& one, const Box& other) {
  return {std::min(one.left, other.left), std::min(one.top, other.top), std::max(one.right, other.right),
          std::max(one.bottom, other.bottom)};
}

}  // namespace

HexMapRenderer::Shader::Shader(std::string package, Profile profile, gpu::UniformBinding wanted)
    : PreShader3D(std::move(package)),
      parameter(wanted),
      source(queryShaderSource(entry, profile, useDiffuse, {&parameter, 1})) {}

HexMapRenderer::HexMapRenderer(gui::Gui& gui, const WorldMap& map, const Viewport& viewport)
    : gui_(gui),
      map_(map),
      viewport_(viewport),
      context_(gui.application),
      vertex_(asset("screenspace.vs"), gpu::PreShader3D::PROFILE_VP, mproj),
      pixel_(asset("screenspace.ps"), gpu::PreShader3D::PROFILE_FP, tex1_sampler),
      atlas_(loadAtlas("atlas")) {
  last_frame_time_ = animation_time_ = gui.loop.clock.now();
  constexpr double frameSize = 234;
  for (std::uint32_t setting = 0; setting < tiles_.size(); ++setting) {
    for (const Tile& tile : tilesOf(setting)) {
      tiles_[setting].push_back(prebakedFrame(std::string(tile.filename), frameSize));
    }
  }
}

std::string HexMapRenderer::asset(const std::string& name) const {
  return gui_.application.readText("assets/worldmap/" + name);
}

gpu::TextureAtlas HexMapRenderer::loadAtlas(const std::string& name) {
  const auto file = std::make_shared<const std::string>(asset(name + ".texture"));
  arriving_.push_back(std::make_shared<gpu::ManagedTexture>(context_, file, gpu::ManagedTexture::bySteps));
  return {arriving_.back(), asset(name + ".layout")};
}

HexMapRenderer::Color HexMapRenderer::tintOfOpenCells() const {
  return core::HexColor::ToARGB8888(runtime::mix(0x59CC59, 0xB3FFA0, clock_.periodic(3, 0, 1)));
}

void HexMapRenderer::appendGround(const core::Cell* cell, runtime::Point center, Color tint) {
  const Sprite& tile = cell ? tiles_[cell->setting_id].at(cell->tile_id) : tiles_[0][endOfMapTile];
  ground_.appendQuad(tile, center, tint);
}

void HexMapRenderer::render(bool moves) {
  if (std::exchange(is_first_frame_, false)) return;  // textures load later, to keep the first frame short
  constexpr std::size_t atOnce = 3 << 19;  // bytes loaded per frame, to keep frames short on phones
  while (!arriving_.empty()) {
    if (!arriving_.back()->fillMore(atOnce)) return;
    arriving_.pop_back();
  }
  const double now = gui_.loop.clock.now(), passed = now - std::exchange(last_frame_time_, now);
  if (moves) animation_time_ += passed;
  const runtime::Stage& stage = gui_.application.stage;
  const Size size{stage.stageWidth(), stage.stageHeight(), viewport_.scale()};
  const bool fits = std::exchange(size_, size) == size && is_shown_ && !context_.isLost();
  const bool isNew = detectChanges() || !fits || isEmpty(shared(seen(), shown_.painted));
  if (isNew) origin_ = viewport_.toWorld({0, 0});
  const Box seen = this->seen();
  if (isNew || (!next_ && animation_time_ != shown_.time)) {
    next_ = {animation_time_, {seen.left, seen.top, seen.right, seen.top}};
  }
  // How many seconds a complete picture takes. At rest, this is a little less than the time between two
  // frames, so that each frame completes a picture. During a drag, it takes longer, since nobody notices that
  // the clouds move less often.
  const double pace = seen == shown_.painted ? 0.09 : 0.15;
  const bool isRenewed = next_ && paintNext(isNew ? 1 : std::min(1.0, passed / pace));
  if (isRenewed || seen != shown_.painted) follow(seen, isRenewed);
  is_shown_ = true;
}

HexMapRenderer::Box HexMapRenderer::seen() const {
  const runtime::Point corner = (viewport_.toWorld({0, 0}) - origin_) * size_.scale;
  const int left = static_cast<int>(std::lround(corner.x)), top = static_cast<int>(std::lround(corner.y));
  return {left, top, left + size_.width, top + size_.height};
}

// Draws the next part of the new picture, from top to bottom. Once it is complete, shows it and returns true.
bool HexMapRenderer::paintNext(double share) {
  Box& painted = next_->painted;
  const int left = size_.height - (painted.bottom - painted.top),
            rows = std::clamp(static_cast<int>(std::ceil(share * size_.height)), 1, left);
  paint(*next_, {painted.left, painted.bottom, painted.right, painted.bottom + rows});
  painted.bottom += rows;
  if (rows < left) return false;
  shown_ = *next_;
  next_.reset();
  context_.Present();
  return true;
}

void HexMapRenderer::follow(const Box& seen, bool isRenewed) {
  const Box had = std::exchange(shown_.painted, seen);
  const runtime::Rectangle place = fillOverlay();
  const Box overlay{seen.left + int(std::floor(place.x)), seen.top + int(std::floor(place.y)),
                    seen.left + int(std::ceil(place.right())), seen.top + int(std::ceil(place.bottom()))};
  const Box before = std::exchange(overlay_, overlay);

  // Draws what has come into view: left and right of the part that stays visible, then above and below
  const Box stays = shared(seen, had);
  paint(shown_, {seen.left, seen.top, std::min(seen.right, had.left), seen.bottom});
  paint(shown_, {std::max(seen.left, had.right), seen.top, seen.right, seen.bottom});
  paint(shown_, {stays.left, seen.top, stays.right, std::min(seen.bottom, had.top)});
  paint(shown_, {stays.left, std::max(seen.top, had.bottom), stays.right, seen.bottom});
  paint(shown_, shared(seen, isRenewed ? overlay : around(before, overlay)));
  context_.Scroll(seen.left - firstBefore(seen.left, size_.width),
                  seen.top - firstBefore(seen.top, size_.height));
}

void HexMapRenderer::paint(const Picture& picture, const Box& part) {
  if (isEmpty(part)) return;
  const auto onMap = [this](int left, int top, int width, int height) {
    return runtime::Rectangle{origin_.x + left / size_.scale, origin_.y + top / size_.scale,
                              width / size_.scale, height / size_.scale};
  };
  clock_.setGametime(picture.time);
  area_ = onMap(part.left, part.top, part.right - part.left, part.bottom - part.top);
  ground_.clear();
  fill();
  using enum gpu::ManagedContext3D::Target;
  const bool isShown = &picture == &shown_;
  for (int top = firstBefore(part.top, size_.height); top < part.bottom; top += size_.height) {
    for (int left = firstBefore(part.left, size_.width); left < part.right; left += size_.width) {
      context_.ClearPart(
          isShown ? shown : next,
          {std::max(part.left - left, 0), std::max(part.top - top, 0),
           std::min(part.right - left, size_.width), std::min(part.bottom - top, size_.height)},
          0x008000);
      context_.SetVertexShader(vertex_.source);
      context_.SetPixelShader(pixel_.source);
      context_.state = ScreenspaceStateShader;
      project(onMap(left, top, size_.width, size_.height));
      draw(ground_);
      drawLayers();
      if (!isShown) continue;
      project({double(left - picture.painted.left), double(top - picture.painted.top), double(size_.width),
               double(size_.height)});
      drawOverlay();
    }
  }
}

void HexMapRenderer::project(const runtime::Rectangle& shown) {
  const gpu::Register rows[]{{float(2 / shown.width), 0, float(-2 * shown.x / shown.width - 1)},
                             {0, float(-2 / shown.height), float(2 * shown.y / shown.height + 1)}};
  if (vertex_.parameter.active)
    context_.SetShaderConstants(gpu::vertex_shader, vertex_.parameter.index, rows);
}

void HexMapRenderer::draw(gpu::DynamicQuadBatch& batch, const gpu::TexturePtr& texture) {
  if (pixel_.parameter.active) context_.SetTextureAt(pixel_.parameter.index, texture);
  batch.drawTriangles();
}

}  // namespace lobby
