#include "lobby/worldmap/hex_map_renderer.h"

#include <utility>

#include "core/colors.h"
#include "lobby/worldmap/tiles.h"

namespace lobby {

namespace {

// What the shaders are asked for by
constexpr std::uint32_t entry = 3584231070, useDiffuse = 1;
constexpr gpu::UniformBinding mproj{3697949316, gpu::UniformBindingType::MAT2X3},
    tex1_sampler{3940032341, gpu::UniformBindingType::SAMPLER2D};

// Flat pictures, laid over each other
constexpr gpu::RenderState ScreenspaceStateShader = [] {
  gpu::RenderState state = gpu::GeomStateShader;
  state.depth = {false, gpu::CompFunc::ALWAYS};
  state.cullMode = gpu::CullMode3D::NONE;
  state.blend = {gpu::BlendMode3D::ONE, gpu::BlendMode3D::INVSRCALPHA};
  state.samplers[0] = {gpu::SamplerWrapMode::CLAMP, gpu::SamplerFilter::LINEAR, gpu::SamplerMipFilter::NONE};
  return state;
}();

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
  clock_.setGametime(gui.loop.clock.now());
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
  if (std::exchange(opens_, false)) return;  // this frame has enough to do
  constexpr std::size_t atOnce = 3 << 19;    // bytes: no frame may take long on a phone
  while (!arriving_.empty()) {
    if (!arriving_.back()->fillMore(atOnce)) return;
    arriving_.pop_back();
  }
  const double now = gui_.loop.clock.now();
  if (!moves) rested_ = now - clock_.now();
  clock_.setGametime(now - rested_);
  ground_.clear();
  fill();
  const runtime::Rectangle shown = viewport_.shown();
  const bool moved = std::exchange(shown_, shown) != shown;
  if (!moved && !ground_.changed() && !changed() && !context_.isLost()) return;
  context_.Clear(gpu::ManagedContext3D::ALL, 0x008000);
  context_.SetVertexShader(vertex_.source);
  context_.SetPixelShader(pixel_.source);
  context_.state = ScreenspaceStateShader;
  project(Space::world);
  draw(ground_);
  drawLayers();
  context_.Present();
  is_shown_ = true;
}

void HexMapRenderer::project(Space space) {
  const runtime::Stage& stage = gui_.application.stage;
  const runtime::Rectangle shown =
      space == Space::world
          ? viewport_.shown()
          : runtime::Rectangle{0, 0, double(stage.stageWidth()), double(stage.stageHeight())};
  const gpu::Register rows[]{{float(2 / shown.width), 0, float(-2 * shown.x / shown.width - 1)},
                             {0, float(-2 / shown.height), float(2 * shown.y / shown.height + 1)}};
  if (vertex_.parameter.active) context_.SetShaderConstants(true, vertex_.parameter.index, rows);
}

void HexMapRenderer::draw(gpu::DynamicQuadBatch& batch, const gpu::TexturePtr& texture) {
  if (pixel_.parameter.active) context_.SetTextureAt(pixel_.parameter.index, texture);
  batch.drawTriangles();
}

}  // namespace lobby
