#include "lobby/worldmap/world_map_renderer.h"

#include <algorithm>
#include <cmath>

#include "core/colors.h"
#include "lobby/rules/enums.h"

namespace lobby {

using core::Cell, core::HexColor, runtime::Matrix, runtime::Point;

namespace {

struct CloudLook {
  double width, height;  // relative to the picture; the width is negative for a mirrored cloud
  double shift;          // to the right
  unsigned shape;        // 0 or 1
  std::uint32_t tint;
};

// Clouds cover the cells with the first two states, STATE_FOGOFWAR and STATE_MISTYFOG.
bool isUnderClouds(std::uint32_t state) { return state <= Cell::STATE_MISTYFOG; }

// Mixes high, bright clouds with flat, dark ones, so that no pattern is visible. `mayCoverNeighbors` must be
// false if a neighbouring cell isn't under clouds.
CloudLook lookOfCloud(int col, int row, bool mayCoverNeighbors) {
  // A hash of the cell, so that each cell always has the same cloud. Each random value uses other bits of it.
  std::uint32_t hash =
      73856093u * static_cast<std::uint32_t>(col) ^ 19349663u * static_cast<std::uint32_t>(row);
  hash = (hash ^ hash >> 13) * 1540483477u;
  hash ^= hash >> 15;
  const double randomSize = (hash & 0xFF) / 255., randomShift = (hash >> 9 & 0xFF) / 255.;  // 0 to 1
  const bool isMirrored = !(hash & 0x100);
  const unsigned shape = hash >> 17 & 1;

  // Wide waves over the map, 0 to 1. Clouds are bright at their crests, and some of them tower there.
  const double wave = (2 + std::sin(0.5 * col + 0.3 * row) + std::sin(0.6 * row - 0.35 * col)) / 4;
  const bool isTower = mayCoverNeighbors && randomSize > 0.45;
  const double extraHeight = isTower ? 1.1 * wave * wave : 0;         // squared: low except near a crest
  const double width = 1.05 + 0.35 * randomSize + 1.2 * extraHeight;  // of usual clouds: 1.05 to 1.4
  const double height = 0.95 + 0.3 * randomSize + extraHeight;        // of usual clouds: 0.95 to 1.25
  return {.width = isMirrored ? -width : width,
          .height = height,
          .shift = mayCoverNeighbors ? randomShift * 60 - 30 : 0,
          .shape = shape,
          .tint = HexColor::ToARGB8888(runtime::mix(0x8878B4, HexColor::WHITE, wave))};
}

}  // namespace

WorldMapRenderer::WorldMapRenderer(gui::Gui& gui, const WorldMap& map, const Viewport& viewport,
                                   const std::optional<CustomObject>& object)
    : HexMapRenderer(gui, map, viewport),
      object_(object),
      // The second argument is the width and height of a sprite on the map. The size of the compass depends
      // on the stage: here it reaches from -1 to 1, and fillCompass scales it.
      castle_(prebakedFrame("tile_wasteland_castle_01.png", 210 * propScale)),
      cloud_shadow_(prebakedFrame("cloud_shadow.png", 150 * propScale)),
      compass_base_(prebakedFrame("compass_base.png", 2)),
      compass_arrow_(prebakedFrame("compass_arrow.png", 2)),
      boss_frame_(prebakedFrame("boss_frame.png", 250 * propScale)),
      boss_spikes_(prebakedFrame("boss_frame_spikes_hilevel.png", 250 * propScale)),
      boss_defeated_(prebakedFrame("c_defeat.png", 250 * propScale)),
      mark_(prebakedFrame("cell_mark.png", 234)),
      clouds_{prebakedFrame("cloud_default.png", 220 * propScale),
              prebakedFrame("cloud_default2.png", 220 * propScale)},
      chests_{prebakedFrame("chest_01.png", 150 * propScale), prebakedFrame("chest_02.png", 150 * propScale),
              prebakedFrame("chest_03.png", 150 * propScale)},
      mines_{prebakedFrame("abandoned_mine.png", 200 * propScale),
             prebakedFrame("abandoned_crystal.png", 200 * propScale),
             prebakedFrame("abandoned_emerald.png", 200 * propScale)},
      sunglow_(clock_, loadAtlas("sunglow"), /*seconds=*/1.1, 200 * propScale) {
  for (const Cell::Boss& boss : Cell::bosses) {
    bosses_.push_back(prebakedFrame(std::string(boss.filename), 250 * propScale));
  }
  sunglow_.playback.start(/*starttime=*/0, core::Playback::PINGPONG);

  if (!object_) return;
  constexpr const char* goblins[]{"goblin_red", "goblin_blue", "goblin_green", "goblin_yellow"};
  static_assert(std::size(goblins) == CardElementType::MAX_ELEMENTS);
  ASSERT(object_->element < std::size(goblins));
  goblin_.emplace(clock_, loadAtlas(goblins[object_->element]), /*seconds=*/1.5, 180 * propScale);
  goblin_->playback.start(/*starttime=*/0, core::Playback::PINGPONG);
}

void WorldMapRenderer::fill() {
  for (auto* batch : {&sunglows_, &items_, &finds_, &objects_, &shadows_, &cloud_tiles_, &marks_})
    batch->clear();

  const Color white = gpu::DynamicQuadBatch::white;
  const Color grey = HexColor::ToARGB8888(0xCCCCCC);
  const Color lightRed = HexColor::ToARGB8888(0xC48C84);  // the colour of the land remains visible
  // By the cell's state: unknown, misty, discoverable, blocked by a boss, discovered
  const Color tints[]{white, grey, tintOfOpenCells(), lightRed, white};
  forEachCell([&](int col, int row, const Cell* cell, Point center) {
    if (!isAmongClouds(col, row)) appendGround(cell, center, cell ? tints[cell->state] : white);
    if (cell) fillCell(*cell, col, row, center);
  });

  const bool hasGoblin = object_ && goblin_;  // the caller can remove the object at any time
  if (hasGoblin) objects_.appendQuad(goblin_->currentFrame(), centerOf(object_->cell));
}

bool WorldMapRenderer::detectChanges() {
  const bool hasObject = object_.has_value();
  const bool isSameObject = hasObject == had_object_;  // it can be removed, but not moved or replaced
  had_object_ = hasObject;

  const auto cells = map_.full_storage();
  if (isSameObject && std::ranges::equal(cells, previous_cells_)) return false;
  previous_cells_.assign(cells.begin(), cells.end());
  return true;
}

bool WorldMapRenderer::isAmongClouds(int col, int row) const {
  if (!map_.contains(col, row) || !isUnderClouds(Cell::DecodeState(map_.storageCell(col, row)))) return false;
  int neighborsWithClouds = 0;
  map_.scanTileNeighbors(col, row, [&](int, int, const Cell& neighbor) {
    if (isUnderClouds(neighbor.state)) ++neighborsWithClouds;
  });
  return neighborsWithClouds == 6;  // cells at the map's edge have fewer neighbours
}

void WorldMapRenderer::fillCell(const Cell& cell, int col, int row, Point center) {
  if (cell.state == Cell::STATE_DISCOVERED) {
    fillEncounter(cell, center);
  } else if (cell.state == Cell::STATE_DISCOVERABLE) {
    marks_.appendQuad(mark_, center, tintOfOpenCells());
  } else if (isUnderClouds(cell.state)) {
    fillCloud(cell, col, row, center);
  }
}

void WorldMapRenderer::fillEncounter(const Cell& cell, Point center) {
  if (cell.content == Cell::CONTENT_CASTLE) {
    items_.appendQuad(castle_, center);
  } else if (cell.isDeadBoss()) {
    const Matrix smaller{0.7, 0, 0, 0.7, center.x, center.y - 10};
    items_.appendTransformedQuad(boss_frame_, smaller);
    items_.appendTransformedQuad(boss_defeated_, smaller);
  }
  if (cell.content != Cell::CONTENT_ENCOUNTER) return;

  if (cell.encounter == Cell::ENCOUNTER_CHEST) {
    static const Color faint = HexColor::ToARGB8888(HexColor::WHITE, 0.3);
    sunglows_.appendQuad(sunglow_.currentFrame(), center, faint);
    finds_.appendQuad(chests_.at(cell.encounter_value), center);
  } else if (cell.encounter == Cell::ENCOUNTER_RESOURCE) {
    finds_.appendQuad(mines_.at(cell.encounter_value), center);
  } else if (cell.encounter == Cell::ENCOUNTER_BOSS) {
    const Point above = center - Point{0, 25};
    items_.appendQuad(boss_frame_, above);
    items_.appendQuad(boss_spikes_, above);
    items_.appendQuad(bosses_[cell.bossIndex()], above);
  }
}

void WorldMapRenderer::fillCloud(const Cell& cell, int col, int row, Point center) {
  // Where the clouds end, beside visible cells or the map's edge, they cast a shadow on the land.
  const bool isAtEndOfClouds = !isAmongClouds(col, row);
  if (isAtEndOfClouds) shadows_.appendQuad(cloud_shadow_, center);

  const CloudLook look = lookOfCloud(col, row, /*mayCoverNeighbors=*/!isAtEndOfClouds);
  // Beside visible cells, clouds are scaled to the same height, 1.
  const bool isBesideVisibleCells = cell.state == Cell::STATE_MISTYFOG;
  const double scale = isBesideVisibleCells ? 1 / look.height : 1;
  const double width = scale * look.width, height = scale * look.height;

  const double floating = 5 * std::sin(0.1 * (col + row) + clock_.now());  // up and down
  constexpr double aboveGround = 40;
  const double x = center.x + look.shift, y = center.y + floating - aboveGround;
  cloud_tiles_.appendTransformedQuad(clouds_[look.shape], {width, 0, 0, height, x, y}, look.tint);
}

// Places the compass beside the area that a phone's notch covers.
WorldMapRenderer::Compass WorldMapRenderer::compassOf(const runtime::Application& application) {
  const auto& [left, top, right, bottom] = application.device.safeAreaInsets;
  const double size = 0.1 * application.stage.stageWidth();
  const double distanceFromEdge = 0.675 * size;
  return {.size = size, .middle = {left + distanceFromEdge, top + distanceFromEdge}};
}

runtime::Rectangle WorldMapRenderer::fillCompass() {
  compass_.clear();
  const auto [size, middle] = compassOf(gui_.application);
  compass_.appendTransformedQuad(compass_base_, {size, 0, 0, size, middle.x, middle.y});

  // The arrow points to the castle. At the castle, it points down.
  const Point toCastle = centerOf({map_.size() / 2, map_.size() / 2}) - viewport_.target;
  const double distance = toCastle.length();
  const Point direction = distance < 0.001 ? Point{0, 1} : toCastle * (1 / distance);
  // In its picture, the arrow points to the right, so the x axis gets the direction. The y axis is
  // perpendicular to it; it may be mirrored, since the arrow is symmetric.
  const Point xAxis = direction * size, yAxis{xAxis.y, -xAxis.x};
  const Point place = middle + Point{0.02 * size, 0};  // a little to the right
  compass_.appendTransformedQuad(compass_arrow_, {xAxis.x, xAxis.y, yAxis.x, yAxis.y, place.x, place.y});
  return compass_.bounds();
}

void WorldMapRenderer::drawLayers() {
  using enum gpu::BlendMode3D;
  const auto usualBlend = context_.state.blend;
  context_.state.blend = {SRCALPHA, ONE};  // adds the light to what is behind it
  draw(sunglows_, sunglow_.texture);
  context_.state.blend = usualBlend;

  draw(items_);
  draw(finds_);  // above the items, so that no castle or boss hides them
  if (goblin_) draw(objects_, goblin_->texture);
  draw(shadows_);
  draw(cloud_tiles_);
  draw(marks_);
}

}  // namespace lobby
