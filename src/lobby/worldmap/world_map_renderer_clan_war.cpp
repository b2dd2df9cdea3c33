#include "lobby/worldmap/world_map_renderer_clan_war.h"

#include <algorithm>
#include <cmath>

#include "core/colors.h"
#include "lobby/worldmap/tiles.h"

namespace lobby {

using core::Cell, core::HexColor, runtime::Point;

// Returns the direction of a step to a neighbour: 0 to 5, counterclockwise from the top. The step starts in
// column `x`, and leads `dx` columns to the right and `dy` rows down.
static int getOffsetDirection_oddq(int x, int dx, int dy) {
  // Odd columns are half a cell lower, so their neighbours are in other rows.
  constexpr core::OffsetCoord steps_from_even[]{{0, -1}, {-1, -1}, {-1, 0}, {0, 1}, {1, 0}, {1, -1}};
  constexpr core::OffsetCoord steps_from_odd[]{{0, -1}, {-1, 0}, {-1, 1}, {0, 1}, {1, 1}, {1, 0}};
  const bool is_odd = x % 2 != 0;
  const auto& steps = is_odd ? steps_from_odd : steps_from_even;
  const core::OffsetCoord step{.col = dx, .row = dy};
  for (int direction = 0; direction < 6; ++direction) {
    if (steps[direction] == step) return direction;
  }
  return 0;  // players can't make longer steps
}

WorldMapRendererClanWar::WorldMapRendererClanWar(gui::Gui& gui, const WorldMap& map, const Viewport& viewport,
                                                 const std::vector<Participant>& participants,
                                                 const Marks& marks)
    : HexMapRenderer(gui, map, viewport),
      marks_(marks),
      // The second argument is the width and height of a sprite on the map. `prop_scale` enlarges everything
      // that stands on the land.
      cloud_(prebakedFrame("cloud_default.png", 220 * prop_scale)),
      mark_(prebakedFrame("cell_mark.png", 234)),
      swords_(prebakedFrame("swords_icon.png", 220 * prop_scale)),
      shield_(prebakedFrame("shield_icon.png", 220 * prop_scale)),
      boss_frame_(prebakedFrame("boss_frame.png", 250 * prop_scale)),
      defeat_(prebakedFrame("c_defeat.png", 250 * prop_scale)) {
  // In the order of getOffsetDirection_oddq, which selects a player's arrow
  constexpr const char* directions[]{"top", "lefttop", "leftbottom", "bottom", "rightbottom", "righttop"};
  for (std::size_t i = 0; i < std::size(directions); ++i) {
    const std::string ending = std::string("_vector_") + directions[i] + ".png";
    arrows_[0][i] = prebakedFrame("blue" + ending, 220 * prop_scale);
    arrows_[1][i] = prebakedFrame("red" + ending, 220 * prop_scale);
  }

  for (const Participant& participant : participants) {
    const ClanWarPlayer& player = participant.player;
    const bool is_self = &player == marks.self;
    auto avatar = std::make_unique<PlayerAvatar>(gui, player, participant.picture, is_self);
    markers_.push_back({.avatar = std::move(avatar), .layer = &makeLayer()});
  }
}

// Called for each part of the map that is drawn.
void WorldMapRendererClanWar::fill(const runtime::Rectangle& area) {
  fillMarkers();
  fillLand(area);
  const bool is_self_alive = marks_.self && !marks_.self->dead();
  if (is_self_alive) {
    const Point own_place = FractionalHexToWorldspacePixel(marks_.self->position());
    ground_marks_.appendQuad(mark_, own_place);
  }
  fillSwords();
}

// Beyond the map's edge, cells are null or have the tile `end_of_map_tile`, which is one of the sand tiles.
static inline bool isBeyondEdge(const Cell* cell) {
  if (!cell) return true;
  return cell->setting_id == Cell::SETTING_SAND && cell->tile_id == end_of_map_tile;
}

// Draws the land. Cells that the player can choose as a target pulsate in the colour of the chosen action.
// Impassable ones are red.
void WorldMapRendererClanWar::fillLand(const runtime::Rectangle& area) {
  const double whiteness = gui_.loop.clock.periodic(/*freq=*/3, /*lo=*/0, /*hi=*/0.5);
  const runtime::Rgb pulsating = runtime::mix(marks_.target_color, HexColor::WHITE, whiteness);
  const Color offered = HexColor::ToARGB8888(pulsating);
  const Color red = HexColor::ToARGB8888(0xFF6666);

  forEachCell(area, [&](int col, int row, const Cell* cell, Point center) {
    const bool is_offered = cell && cell->state == Cell::STATE_CLANWAR_PASSABLE_SHOWN;
    const bool is_blocked = cell && cell->state == Cell::STATE_CLANWAR_UNPASSABLE_SHOWN;
    Color tint = gpu::DynamicQuadBatch::white;
    if (is_offered) tint = offered;
    if (is_blocked) tint = red;
    appendGround(cell, center, tint);
    if (is_offered) ground_marks_.appendQuad(mark_, center, offered);
    if (cell) fillCell(*cell, col, row, center);
    if (isBeyondEdge(cell)) appendCloud(center);
  });
}

// Adds one of the clouds that surround the land.
void WorldMapRendererClanWar::appendCloud(Point center) {
  constexpr double opacity = 0.62;
  // The pictures are blended with premultiplied colours, so half transparent white is grey.
  static const Color translucent_white =
      HexColor::ToARGB8888(runtime::mix(HexColor::BLACK, HexColor::WHITE, opacity), opacity);
  constexpr double wider = 1.12, higher = 1.05;  // than the picture, so that adjacent clouds overlap
  const runtime::Matrix place{wider, 0, 0, higher, center.x, center.y - 26};
  clouds_.appendTransformedQuad(cloud_, place, translucent_white);
}

// Places the players' signs, and sorts them.
void WorldMapRendererClanWar::fillMarkers() {
  const Color grey = HexColor::ToARGB8888(0x6A6A7A);
  for (const auto& [avatar, layer] : markers_) {
    avatar->update(context_);
    const Color tint = isDimmed(avatar->player) ? grey : gpu::DynamicQuadBatch::white;
    layer->appendQuad(avatar->quad(), avatar->position(), tint);
  }

  // Markers can overlap. Those farther to the right or farther down cover the others: each step in these
  // directions increases the area between the marker and the map's upper left corner.
  const auto area_to_corner = [](const Marker& marker) {
    const Point place = marker.avatar->position();
    return place.x * place.y;
  };
  std::ranges::stable_sort(markers_, {}, area_to_corner);
}

// While the player chooses a target, those who can't be chosen are dimmed.
bool WorldMapRendererClanWar::isDimmed(const ClanWarPlayer& player) const {
  if (!marks_.choosing_target) return false;
  const bool is_self = &player == marks_.self;
  const std::uint32_t cell = map_.storageCell(player.state().x, player.state().y);
  const bool is_in_marked_cell = Cell::DecodeState(cell) & Cell::HIGHLIGHT_BIT;
  return !is_self && !is_in_marked_cell;
}

// Shows where a player has fallen or will go, and the cell's shield.
void WorldMapRendererClanWar::fillCell(const Cell& cell, int col, int row, Point center) {
  const ClanWarPlayer* player = playerAt(col, row);
  if (player && player->dead()) {
    constexpr double scale = 0.6;
    const runtime::Matrix place{scale, 0, 0, scale, center.x, center.y - 10};
    plans_.appendTransformedQuad(boss_frame_, place);
    plans_.appendTransformedQuad(defeat_, place);
  } else if (player && player->hasMovementIntent()) {
    const core::OffsetCoord target{player->state().nx, player->state().ny};  // the cell to move to
    const int direction = getOffsetDirection_oddq(col, target.col - col, target.row - row);
    const bool leads_up = direction == 0;
    // An arrow upwards starts higher, because the player's sign would cover it.
    const Point place = leads_up ? center - Point{0, 45} : center;
    plans_.appendQuad(arrows_.at(player->team)[direction], place);
  }

  const bool has_shield = cell.encounter == Cell::ENCOUNTER_CHEST;  // in clan wars, it marks a shield
  if (has_shield) {
    const double floating = gui_.loop.clock.periodic(/*freq=*/3, /*lo=*/-5, /*hi=*/4);  // up and down
    appendOnGround(shield_, center + Point{0, floating});
  }
}

// Shows swords in cells where a living enemy is and the player wants to go.
void WorldMapRendererClanWar::fillSwords() {
  const double pulse = gui_.loop.clock.periodic(/*freq=*/6, /*lo=*/0, /*hi=*/1);
  const Color color = HexColor::ToARGB8888(runtime::mix(HexColor::RED, 0xF04F00, pulse));
  for (const Marker& marker : markers_) {
    const ClanWarPlayer& player = marker.avatar->player;
    if (player.dead() || !player.hasMovementIntent()) continue;

    const core::OffsetCoord target{player.state().nx, player.state().ny};  // the cell to move to
    const ClanWarPlayer* other = playerAt(target.col, target.row);
    const bool is_enemy = other && !other->dead() && other->team != player.team;
    if (!is_enemy) continue;

    const Point center = centerOf(target);
    constexpr double scale = 0.45;
    const runtime::Matrix place{scale, 0, 0, scale, center.x, center.y - 36};
    swords_above_.appendTransformedQuad(swords_, place, color);
  }
}

const ClanWarPlayer* WorldMapRendererClanWar::playerAt(int col, int row) const {
  const ClanWarPlayer* found = nullptr;
  for (const Marker& marker : markers_) {
    const ClanWarPlayer& player = marker.avatar->player;
    const int player_col = static_cast<int>(player.state().x);
    const int player_row = static_cast<int>(player.state().y);
    if (player_col != col || player_row != row) continue;
    if (!found || !player.dead()) found = &player;  // a living player replaces a dead one
  }
  return found;
}

// Called after the land has been drawn. Later layers cover earlier ones.
void WorldMapRendererClanWar::drawLayers() {
  draw(clouds_);
  draw(ground_marks_);
  draw(plans_);
  for (const auto& [avatar, layer] : markers_) {
    if (!avatar->player.dead()) draw(*layer, avatar->texture());
  }
  draw(swords_above_);
}

}  // namespace lobby
