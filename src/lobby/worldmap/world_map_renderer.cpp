#include "lobby/worldmap/world_map_renderer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/colors.h"
#include "lobby/rules/enums.h"

namespace lobby {

using core::Cell, core::HexColor, runtime::Matrix, runtime::Point;

namespace {

struct CloudLook {
  double width, height, aside;
  unsigned shape;
  std::uint32_t tint;
};

// Mixes high, bright clouds with flat, dark ones, so that no pattern is visible. `mayTower` allows a cloud
// that covers neighbouring cells: these must be under clouds, too.
CloudLook lookOfCloud(int col, int row, bool mayTower) {
  std::uint32_t dice =
      73856093u * static_cast<std::uint32_t>(col) ^ 19349663u * static_cast<std::uint32_t>(row);
  dice = (dice ^ dice >> 13) * 1540483477u;
  dice ^= dice >> 15;
  const double chance = (dice & 0xFF) / 255.;
  const double bank = (2 + std::sin(0.5 * col + 0.3 * row) + std::sin(0.6 * row - 0.35 * col)) / 4;
  const double tower = mayTower && chance > 0.45 ? 1.1 * bank * bank : 0;
  const double width = 1.05 + 0.35 * chance + 1.2 * tower, height = 0.95 + 0.3 * chance + tower;
  return {dice & 0x100 ? width : -width, height, mayTower ? (dice >> 9 & 0xFF) / 255. * 60 - 30 : 0,
          dice >> 17 & 1, HexColor::ToARGB8888(runtime::mix(0x8878B4, 0xFFFFFF, bank))};
}

}  // namespace

WorldMapRenderer::WorldMapRenderer(gui::Gui& gui, const WorldMap& map, const Viewport& viewport,
                                   const std::optional<CustomObject>& object)
    : HexMapRenderer(gui, map, viewport),
      object_(object),
      castle_(prebakedFrame("tile_wasteland_castle_01.png", 210 * propScale)),
      cloud_shadow_(prebakedFrame("cloud_shadow.png", 150 * propScale)),
      compass_base_(prebakedFrame("compass_base.png", 2)),
      compass_arrow_(prebakedFrame("compass_arrow.png", 2)),
      boss_frame_(prebakedFrame("boss_frame.png", 250 * propScale)),
      boss_spikes_(prebakedFrame("boss_frame_spikes_hilevel.png", 250 * propScale)),
      boss_consumed_(prebakedFrame("c_defeat.png", 250 * propScale)),
      mark_(prebakedFrame("cell_mark.png", 234)),
      clouds_{prebakedFrame("cloud_default.png", 220 * propScale),
              prebakedFrame("cloud_default2.png", 220 * propScale)},
      chests_{prebakedFrame("chest_01.png", 150 * propScale), prebakedFrame("chest_02.png", 150 * propScale),
              prebakedFrame("chest_03.png", 150 * propScale)},
      mines_{prebakedFrame("abandoned_mine.png", 200 * propScale),
             prebakedFrame("abandoned_crystal.png", 200 * propScale),
             prebakedFrame("abandoned_emerald.png", 200 * propScale)},
      sunglow_(clock_, loadAtlas("sunglow"), 1.1, 200 * propScale) {
  for (const Cell::Boss& boss : Cell::bosses) {
    bosses_.push_back(prebakedFrame(std::string(boss.filename), 250 * propScale));
  }
  sunglow_.playback.start(0, core::Playback::PINGPONG);
  if (!object_) return;
  constexpr const char* goblins[]{"goblin_red", "goblin_blue", "goblin_green", "goblin_yellow"};
  static_assert(std::size(goblins) == CardElementType::MAX_ELEMENTS);
  ASSERT(object_->element < std::size(goblins));
  goblin_.emplace(clock_, loadAtlas(goblins[object_->element]), 1.5, 180 * propScale);
  goblin_->playback.start(0, core::Playback::PINGPONG);
}

void WorldMapRenderer::fill() {
  for (auto* batch : {&sunglows_, &items_, &finds_, &objects_, &shadows_, &cloud_tiles_, &marks_})
    batch->clear();
  const Color white = gpu::DynamicQuadBatch::white;
  // Tints by the cells' state. Cells that a boss blocks are tinted lightly, so that the colour of the land
  // remains visible.
  const Color tints[]{white, HexColor::ToARGB8888(0xCCCCCC), tintOfOpenCells(),
                      HexColor::ToARGB8888(0xC48C84), white};
  forEachCell([&](int col, int row, const Cell* cell, Point center) {
    if (!isHidden(col, row)) appendGround(cell, center, cell ? tints[cell->state] : white);
    if (cell) fillCell(*cell, col, row, center);
  });
  if (object_ && goblin_) objects_.appendQuad(goblin_->currentFrame(), centerOf(object_->cell));
}

bool WorldMapRenderer::detectChanges() {
  const auto cells = map_.full_storage();
  const bool has_object = object_.has_value();
  if (std::exchange(had_object_, has_object) == has_object && std::ranges::equal(cells, cells_)) return false;
  cells_.assign(cells.begin(), cells.end());
  return true;
}

bool WorldMapRenderer::isHidden(int col, int row) const {
  const auto isUnderClouds = [this](int x, int y) {
    return map_.contains(x, y) && Cell::DecodeState(map_.storageCell(x, y)) <= Cell::STATE_MISTYFOG;
  };
  int clouds = isUnderClouds(col, row);
  map_.scanTileNeighbors(col, row, [&](int x, int y, const Cell&) { clouds += isUnderClouds(x, y); });
  return clouds == 7;
}

void WorldMapRenderer::fillCell(const Cell& cell, int col, int row, Point center) {
  if (cell.state == Cell::STATE_DISCOVERED) {
    fillEncounter(cell, center);
  } else if (cell.state == Cell::STATE_DISCOVERABLE) {
    marks_.appendQuad(mark_, center, tintOfOpenCells());
  } else if (cell.state <= Cell::STATE_MISTYFOG) {
    const double bob = 5 * std::sin(0.1 * (col + row) + clock_.now());
    const bool isSeen = !isHidden(col, row);
    if (isSeen) shadows_.appendQuad(cloud_shadow_, center);
    const CloudLook look = lookOfCloud(col, row, !isSeen);
    // Next to visible cells, all clouds have the same height.
    const double size = cell.state == Cell::STATE_MISTYFOG ? 1 / look.height : 1;
    cloud_tiles_.appendTransformedQuad(
        clouds_[look.shape],
        {size * look.width, 0, 0, size * look.height, center.x + look.aside, center.y + bob - 40}, look.tint);
  }
}

void WorldMapRenderer::fillEncounter(const Cell& cell, Point center) {
  if (cell.content == Cell::CONTENT_CASTLE) {
    items_.appendQuad(castle_, center);
  } else if (cell.isDeadBoss()) {
    const Matrix place{0.7, 0, 0, 0.7, center.x, center.y - 10};
    items_.appendTransformedQuad(boss_frame_, place);
    items_.appendTransformedQuad(boss_consumed_, place);
  } else if (cell.content == Cell::CONTENT_ENCOUNTER) {
    if (cell.encounter == Cell::ENCOUNTER_CHEST) {
      static const Color faint = HexColor::ToARGB8888(HexColor::WHITE, 0.3);
      sunglows_.appendQuad(sunglow_.currentFrame(), center, faint);
      finds_.appendQuad(chests_.at(cell.encounter_value), center);
    } else if (cell.encounter == Cell::ENCOUNTER_RESOURCE) {
      finds_.appendQuad(mines_.at(cell.encounter_value), center);
    } else if (cell.encounter == Cell::ENCOUNTER_BOSS) {
      const Point above = center - Point{0, 25};
      for (const Sprite* sprite :
           std::initializer_list<const Sprite*>{&boss_frame_, &boss_spikes_, &bosses_[cell.bossIndex()]}) {
        items_.appendQuad(*sprite, above);
      }
    }
  }
}

// Places the compass beside the area that a phone's notch covers.
WorldMapRenderer::Compass WorldMapRenderer::compassOf(const runtime::Application& application) {
  const auto& insets = application.device.safeAreaInsets;
  const double size = 0.1 * application.stage.stageWidth(), middle = 0.675 * size;
  return {size, {insets[0] + middle, insets[1] + middle}};
}

runtime::Rectangle WorldMapRenderer::fillOverlay() {
  compass_.clear();
  const auto [size, place] = compassOf(gui_.application);
  const Point home = centerOf({map_.size() / 2, map_.size() / 2}) - viewport_.target;
  const double distance = home.length();
  const Point to = distance < 0.001 ? Point{0, 1} : home * (1 / distance);
  compass_.appendTransformedQuad(compass_base_, {size, 0, 0, size, place.x, place.y});
  compass_.appendTransformedQuad(
      compass_arrow_, {size * to.x, size * to.y, size * to.y, -size * to.x, place.x + 0.02 * size, place.y});
  return compass_.bounds();
}

void WorldMapRenderer::drawLayers() {
  using enum gpu::BlendMode3D;
  const auto flat = context_.state.blend;
  context_.state.blend = {SRCALPHA, ONE};
  draw(sunglows_, sunglow_.texture);
  context_.state.blend = flat;
  draw(items_);
  draw(finds_);  // above the items, so that no castle or boss hides them
  if (goblin_) draw(objects_, goblin_->texture);
  draw(shadows_);
  draw(cloud_tiles_);
  draw(marks_);
}

}  // namespace lobby
