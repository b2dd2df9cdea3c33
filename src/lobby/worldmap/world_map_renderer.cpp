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

// Whether the player has found a chest in this cell, and hasn't taken it yet
bool hasVisibleChest(const Cell& cell) {
  const bool has_visible_encounter =
      cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_ENCOUNTER;
  return has_visible_encounter && cell.encounter == Cell::ENCOUNTER_CHEST;
}

// Returns a number that looks random, but is always the same for a cell.
inline std::uint32_t hashOf(int col, int row) {
  std::uint32_t hash =
      73856093u * static_cast<std::uint32_t>(col) ^ 19349663u * static_cast<std::uint32_t>(row);
  hash = (hash ^ hash >> 13) * 1540483477u;
  return hash ^ hash >> 15;
}

// Returns the height of wide waves over the map, 0 to 1.
inline double cloudWave(int col, int row) {
  const double one_wave = std::sin(0.5 * col + 0.3 * row);  // -1 to 1
  const double other_wave = std::sin(0.6 * row - 0.35 * col);
  return (2 + one_wave + other_wave) / 4;
}

// These read independent random values from a hash: a number from 0 to 1, which needs 8 bits, and a single
// bit.
inline double randomNumber(std::uint32_t hash, unsigned first_bit) {
  return (hash >> first_bit & 0xFF) / 255.;
}
inline unsigned randomBit(std::uint32_t hash, unsigned bit) { return hash >> bit & 1; }

// Mixes high, bright clouds with flat, dark ones, so that no pattern is visible. `may_cover_neighbors` must
// be false if a neighbouring cell isn't under clouds.
CloudLook lookOfCloud(int col, int row, bool may_cover_neighbors) {
  const std::uint32_t hash = hashOf(col, row);
  const double random_size = randomNumber(hash, /*first_bit=*/0);
  const bool is_mirrored = randomBit(hash, 8) == 0;
  const double random_shift = randomNumber(hash, /*first_bit=*/9);

  CloudLook look;
  look.shape = randomBit(hash, 17);
  look.shift = may_cover_neighbors ? random_shift * 60 - 30 : 0;  // to the side, by -30 to 30

  // Clouds are bright at the crests of the waves, and some of them tower there.
  const double wave = cloudWave(col, row);
  constexpr runtime::Rgb violet = 0x8878B4;
  look.tint = HexColor::ToARGB8888(runtime::mix(violet, HexColor::WHITE, wave));
  const bool is_tower = may_cover_neighbors && random_size > 0.45;
  constexpr double highest_tower = 1.1;
  const double tower = is_tower ? highest_tower * wave * wave : 0;  // squared: low except near a crest

  const double usual_height = 0.95 + 0.3 * random_size;  // 0.95 to 1.25
  const double usual_width = 1.05 + 0.35 * random_size;  // 1.05 to 1.4
  look.height = usual_height + tower;
  look.width = usual_width + 1.2 * tower;  // towers are a little wider, too
  if (is_mirrored) look.width = -look.width;
  return look;
}

}  // namespace

WorldMapRenderer::WorldMapRenderer(gui::Gui& gui, const WorldMap& map, const Viewport& viewport,
                                   const std::optional<CustomObject>& object)
    : HexMapRenderer(gui, map, viewport),
      object_(object),
      // The second argument is the width and height of a sprite on the map. The size of the compass depends
      // on the stage: here it reaches from -1 to 1, and fillCompass scales it.
      castle_(prebakedFrame("tile_wasteland_castle_01.png", 210 * prop_scale)),
      cloud_shadow_(prebakedFrame("cloud_shadow.png", 150 * prop_scale)),
      compass_base_(prebakedFrame("compass_base.png", 2)),
      compass_arrow_(prebakedFrame("compass_arrow.png", 2)),
      boss_frame_(prebakedFrame("boss_frame.png", 250 * prop_scale)),
      boss_spikes_(prebakedFrame("boss_frame_spikes_hilevel.png", 250 * prop_scale)),
      boss_defeated_(prebakedFrame("c_defeat.png", 250 * prop_scale)),
      mark_(prebakedFrame("cell_mark.png", 234)),
      clouds_{prebakedFrame("cloud_default.png", 220 * prop_scale),
              prebakedFrame("cloud_default2.png", 220 * prop_scale)},
      chests_{prebakedFrame("chest_01.png", 150 * prop_scale),
              prebakedFrame("chest_02.png", 150 * prop_scale),
              prebakedFrame("chest_03.png", 150 * prop_scale)},
      mines_{prebakedFrame("abandoned_mine.png", 200 * prop_scale),
             prebakedFrame("abandoned_crystal.png", 200 * prop_scale),
             prebakedFrame("abandoned_emerald.png", 200 * prop_scale)},
      sunglow_(clock_, loadAtlas("sunglow"), /*seconds=*/1.1, 200 * prop_scale) {
  for (const Cell::Boss& boss : Cell::bosses) {
    bosses_.push_back(prebakedFrame(std::string(boss.filename), 250 * prop_scale));
  }
  sunglow_.playback.start(/*starttime=*/0, core::Playback::PINGPONG);

  if (!object_) return;
  constexpr const char* goblins[]{"goblin_red", "goblin_blue", "goblin_green", "goblin_yellow"};
  static_assert(std::size(goblins) == CardElementType::MAX_ELEMENTS);
  ASSERT(object_->element < std::size(goblins));
  goblin_.emplace(clock_, loadAtlas(goblins[object_->element]), /*seconds=*/1.5, 180 * prop_scale);
  goblin_->playback.start(/*starttime=*/0, core::Playback::PINGPONG);
}

// Called for each part of the map that is drawn.
void WorldMapRenderer::fill(const runtime::Rectangle& area) {
  forEachCell(area, [&](int col, int row, const Cell* cell, Point center) {
    const bool is_land_visible = !isAmongClouds(col, row);
    if (is_land_visible) appendGround(cell, center, tintOfLand(cell));
    if (cell) fillCell(*cell, col, row, center);
  });

  const bool has_goblin = object_ && goblin_;  // the caller can remove the object at any time
  if (has_goblin) goblins_.appendQuad(goblin_->currentFrame(), centerOf(object_->cell));
}

// `cell` is null beyond the map.
WorldMapRenderer::Color WorldMapRenderer::tintOfLand(const Cell* cell) const {
  const Color white = gpu::DynamicQuadBatch::white;  // leaves the land as it is
  if (!cell) return white;
  if (cell->state == Cell::STATE_MISTYFOG) return HexColor::ToARGB8888(0xCCCCCC);  // grey
  if (cell->state == Cell::STATE_DISCOVERABLE) return tintOfOpenCells();
  if (cell->state == Cell::STATE_DISCOVERABLE_LOCKED) {
    constexpr runtime::Rgb light_red = 0xC48C84;  // the colour of the land remains visible
    return HexColor::ToARGB8888(light_red);
  }

  // The light of a chest would make snow plain white.
  const bool is_snow = cell->setting_id == Cell::SETTING_SNOW;
  if (is_snow && hasVisibleChest(*cell)) return HexColor::ToARGB8888(0xCCDDEE);  // light blue
  return white;
}

// Called once a frame. Returns true if cells have changed, or if the goblin has been removed.
bool WorldMapRenderer::detectChanges() {
  const bool has_object = object_.has_value();
  const bool is_same_object = has_object == had_object_;  // it can be removed, but not moved or replaced
  had_object_ = has_object;

  const auto cells = map_.full_storage();
  const bool are_same_cells = std::ranges::equal(cells, previous_cells_);
  if (is_same_object && are_same_cells) return false;
  previous_cells_.assign(cells.begin(), cells.end());
  return true;
}

bool WorldMapRenderer::isAmongClouds(int col, int row) const {
  if (!map_.contains(col, row)) return false;
  const std::uint32_t state = Cell::DecodeState(map_.storageCell(col, row));
  if (!isUnderClouds(state)) return false;

  int neighbors_with_clouds = 0;
  map_.scanTileNeighbors(col, row, [&](int, int, const Cell& neighbor) {
    if (isUnderClouds(neighbor.state)) ++neighbors_with_clouds;
  });
  return neighbors_with_clouds == 6;  // cells at the map's edge have fewer neighbours
}

// Adds what is on the cell's land.
void WorldMapRenderer::fillCell(const Cell& cell, int col, int row, Point center) {
  if (cell.state == Cell::STATE_DISCOVERED) {
    fillDiscoveredCell(cell, center);
  } else if (cell.state == Cell::STATE_DISCOVERABLE) {
    marks_.appendQuad(mark_, center, tintOfOpenCells());
  } else if (isUnderClouds(cell.state)) {
    fillCloud(cell, col, row, center);
  }
}

// Shows the castle, what the player can find in the cell, or a defeated boss.
void WorldMapRenderer::fillDiscoveredCell(const Cell& cell, Point center) {
  if (cell.content == Cell::CONTENT_CASTLE) {
    castle_and_bosses_.appendQuad(castle_, center);
  } else if (cell.content == Cell::CONTENT_ENCOUNTER) {
    fillEncounter(cell, center);
  } else if (cell.isDeadBoss()) {
    constexpr double scale = 0.7;  // smaller than a living boss
    const Matrix place{scale, 0, 0, scale, center.x, center.y - 10};
    castle_and_bosses_.appendTransformedQuad(boss_frame_, place);
    castle_and_bosses_.appendTransformedQuad(boss_defeated_, place);
  }
}

// Shows the chest, the mine or the boss that the player has found in this cell.
void WorldMapRenderer::fillEncounter(const Cell& cell, Point center) {
  if (cell.encounter == Cell::ENCOUNTER_CHEST) {
    static const Color faint = HexColor::ToARGB8888(HexColor::WHITE, 0.3);
    sunglows_.appendQuad(sunglow_.currentFrame(), center, faint);
    chests_and_mines_.appendQuad(chests_.at(cell.encounter_value), center);
  } else if (cell.encounter == Cell::ENCOUNTER_RESOURCE) {
    chests_and_mines_.appendQuad(mines_.at(cell.encounter_value), center);
  } else if (cell.encounter == Cell::ENCOUNTER_BOSS) {
    const Point above = center - Point{0, 25};
    castle_and_bosses_.appendQuad(boss_frame_, above);
    castle_and_bosses_.appendQuad(boss_spikes_, above);
    castle_and_bosses_.appendQuad(bosses_[cell.bossIndex()], above);
  }
}

// Adds the cloud that hides a cell which the player hasn't reached yet.
void WorldMapRenderer::fillCloud(const Cell& cell, int col, int row, Point center) {
  // Where the clouds end, beside visible cells or the map's edge, they cast a shadow on the land.
  const bool is_at_end_of_clouds = !isAmongClouds(col, row);
  if (is_at_end_of_clouds) cloud_shadows_.appendQuad(cloud_shadow_, center);

  const CloudLook look = lookOfCloud(col, row, /*may_cover_neighbors=*/!is_at_end_of_clouds);
  // Beside visible cells, clouds are scaled to the same height, 1.
  const bool is_beside_visible_cells = cell.state == Cell::STATE_MISTYFOG;
  const double scale = is_beside_visible_cells ? 1 / look.height : 1;
  const double width = scale * look.width;
  const double height = scale * look.height;

  const double floating = 5 * std::sin(0.1 * (col + row) + clock_.now());  // up and down
  constexpr double above_ground = 40;
  const double x = center.x + look.shift;
  const double y = center.y + floating - above_ground;
  const Matrix place{width, 0, 0, height, x, y};
  cloud_tiles_.appendTransformedQuad(clouds_[look.shape], place, look.tint);
}

// Places the compass beside the area that a phone's notch covers.
WorldMapRenderer::Compass WorldMapRenderer::compassOf(const runtime::Application& application) {
  const auto& [left, top, right, bottom] = application.device.safeAreaInsets;
  const double size = 0.1 * application.stage.stageWidth();
  const double distance_from_edge = 0.675 * size;
  const Point middle{left + distance_from_edge, top + distance_from_edge};
  return {.size = size, .middle = middle};
}

// Called when the map has been scrolled or redrawn. Returns the compass's area on the stage.
runtime::Rectangle WorldMapRenderer::fillCompass() {
  compass_.clear();
  const Compass compass = compassOf(gui_.application);
  const Matrix place{compass.size, 0, 0, compass.size, compass.middle.x, compass.middle.y};
  compass_.appendTransformedQuad(compass_base_, place);
  fillCompassArrow(compass);
  return compass_.bounds();
}

// The arrow points to the castle, which is in the middle of the map.
void WorldMapRenderer::fillCompassArrow(const Compass& compass) {
  const int middle = map_.size() / 2;
  const Point to_castle = centerOf({.col = middle, .row = middle}) - viewport_.target;
  const double distance = to_castle.length();
  Point direction{0, 1};  // at the castle, the arrow points down
  if (distance >= 0.001) direction = to_castle * (1 / distance);

  // In its picture, the arrow points to the right, so the x axis gets the direction. The y axis is
  // perpendicular to it; it may be mirrored, since the arrow is symmetric.
  const Point x_axis = direction * compass.size;
  const Point y_axis{x_axis.y, -x_axis.x};
  const Point place = compass.middle + Point{0.02 * compass.size, 0};  // a little to the right
  compass_.appendTransformedQuad(compass_arrow_, {x_axis.x, x_axis.y, y_axis.x, y_axis.y, place.x, place.y});
}

// Called after the land has been drawn.
void WorldMapRenderer::drawLayers() {
  using enum gpu::BlendMode3D;
  const auto usual_blend = context_.state.blend;
  context_.state.blend = {SRCALPHA, ONE};  // adds the light to what is behind it
  draw(sunglows_, sunglow_.texture);
  context_.state.blend = usual_blend;

  draw(castle_and_bosses_);
  draw(chests_and_mines_);
  if (goblin_) draw(goblins_, goblin_->texture);
  draw(cloud_shadows_);
  draw(cloud_tiles_);
  draw(marks_);
}

}  // namespace lobby
