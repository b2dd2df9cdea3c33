#include "lobby/worldmap/world_map_renderer_clan_war.h"

#include <algorithm>
#include <cmath>

#include "core/colors.h"
#include "lobby/worldmap/tiles.h"

namespace lobby {

using core::Cell, core::HexColor, runtime::Point;

// The direction of a step to a neighbour: 0 to 5, counterclockwise from the top; 0 for any other step
static int getOffsetDirection_oddq(int x, int dx, int dy) {
  constexpr int steps[2][6][2]{{{0, -1}, {-1, -1}, {-1, 0}, {0, 1}, {1, 0}, {1, -1}},
                               {{0, -1}, {-1, 0}, {-1, 1}, {0, 1}, {1, 1}, {1, 0}}};
  for (int direction = 0; direction < 6; ++direction) {
    const auto& step = steps[x & 1][direction];
    if (step[0] == dx && step[1] == dy) return direction;
  }
  return 0;
}

WorldMapRendererClanWar::WorldMapRendererClanWar(gui::Gui& gui, const WorldMap& map, const Viewport& viewport,
                                                 const std::vector<Participant>& participants,
                                                 const Marks& marks)
    : HexMapRenderer(gui, map, viewport),
      marks_(marks),
      cloud_(prebakedFrame("cloud_default.png", 220 * propScale)),
      mark_(prebakedFrame("cell_mark.png", 234)),
      swords_(prebakedFrame("swords_icon.png", 220 * propScale)),
      shield_(prebakedFrame("shield_icon.png", 220 * propScale)),
      boss_frame_(prebakedFrame("boss_frame.png", 250 * propScale)),
      defeat_(prebakedFrame("c_defeat.png", 250 * propScale)) {
  constexpr const char* directions[]{"top", "lefttop", "leftbottom", "bottom", "rightbottom", "righttop"};
  for (std::size_t i = 0; i < std::size(directions); ++i) {
    const std::string ending = std::string("_vector_") + directions[i] + ".png";
    arrows_[0][i] = prebakedFrame("blue" + ending, 220 * propScale);
    arrows_[1][i] = prebakedFrame("red" + ending, 220 * propScale);
  }
  for (const auto& [player, picture] : participants) {
    markers_.push_back({std::make_unique<PlayerAvatar>(gui, player, picture, &player == marks.self),
                        std::make_unique<gpu::DynamicQuadBatch>(context_)});
  }
}

void WorldMapRendererClanWar::fill() {
  for (const auto& [avatar, quad] : markers_) {
    avatar->update(context_);
    quad->clear();
    quad->appendQuad(
        avatar->quad(), avatar->position(),
        isDimmed(avatar->player) ? HexColor::ToARGB8888(0x6A6A7A) : gpu::DynamicQuadBatch::white);
  }
  std::ranges::stable_sort(markers_, {}, [](const Marker& marker) {
    const Point place = marker.avatar->position();
    return place.x * place.y;
  });

  clouds_.clear();
  ground_marks_.clear();
  items_.clear();
  const double bob = gui_.loop.clock.periodic(3, -5, 4);
  const Color white = gpu::DynamicQuadBatch::white,
              offered = HexColor::ToARGB8888(
                  runtime::mix(marks_.offered, HexColor::WHITE, gui_.loop.clock.periodic(3, 0, 0.5)));
  constexpr double opacity = 0.62;  // of the clouds
  const Color veil = HexColor::ToARGB8888(runtime::mix(0, HexColor::WHITE, opacity), opacity);
  const Color tints[]{white, offered, white, HexColor::ToARGB8888(0xFF6666)};  // by the cell's state
  forEachCell([&](int col, int row, const Cell* cell, Point center) {
    appendGround(cell, center, cell ? tints[cell->state] : white);
    if (!cell || (cell->setting_id == Cell::SETTING_SAND && cell->tile_id == endOfMapTile)) {
      clouds_.appendTransformedQuad(cloud_, {1.12, 0, 0, 1.05, center.x, center.y - 26}, veil);
    }
    if (cell && cell->state == Cell::STATE_CLANWAR_PASSABLE_SHOWN) {
      ground_marks_.appendQuad(mark_, center, offered);
    }
    if (cell) fillCell(*cell, col, row, center, bob);
  });
  if (marks_.self && !marks_.self->dead()) {
    ground_marks_.appendQuad(mark_, FractionalHexToWorldspacePixel(marks_.self->position()));
  }
  fillSwords();
}

bool WorldMapRendererClanWar::isDimmed(const ClanWarPlayer& player) const {
  const ClanWarPlayerState& state = player.state();
  const bool offered = Cell::DecodeState(map_.storageCell(state.x, state.y)) & 1;
  return marks_.choosing_target && !offered && &player != marks_.self;
}

void WorldMapRendererClanWar::fillCell(const Cell& cell, int col, int row, Point center, double bob) {
  if (const ClanWarPlayer* player = playerAt(col, row)) {
    const ClanWarPlayerState& state = player->state();
    if (player->dead()) {
      for (const Sprite* sprite : {&boss_frame_, &defeat_}) {
        items_.appendTransformedQuad(*sprite, {0.6, 0, 0, 0.6, center.x, center.y - 10});
      }
    } else if (player->hasMovementIntent()) {
      items_.appendQuad(
          arrows_.at(player->team)[getOffsetDirection_oddq(col, state.nx - col, state.ny - row)], center);
    }
  }
  if (cell.encounter == Cell::ENCOUNTER_CHEST) appendOnGround(shield_, center + Point{0, bob});
}

void WorldMapRendererClanWar::fillSwords() {
  top_.clear();
  const double share = gui_.loop.clock.periodic(6, 0, 1);
  const Color color = HexColor::ToARGB8888(runtime::mix(0xFF0000, 0xF04F00, share));
  for (const Marker& marker : markers_) {
    const ClanWarPlayer& player = marker.avatar->player;
    if (player.dead() || !player.hasMovementIntent()) continue;
    const int col = player.state().nx, row = player.state().ny;
    const ClanWarPlayer* other = playerAt(col, row);
    if (!other || other->dead() || other->team == player.team) continue;
    const Point place = centerOf({col, row});
    top_.appendTransformedQuad(swords_, {0.45, 0, 0, 0.45, place.x, place.y - 36}, color);
  }
}

const ClanWarPlayer* WorldMapRendererClanWar::playerAt(int col, int row) const {
  const ClanWarPlayer* found = nullptr;
  for (const Marker& marker : markers_) {
    const ClanWarPlayer& player = marker.avatar->player;
    const bool here = static_cast<int>(player.state().x) == col && static_cast<int>(player.state().y) == row;
    if (here && (!found || !player.dead())) found = &player;
  }
  return found;
}

void WorldMapRendererClanWar::drawLayers() {
  draw(clouds_);
  draw(ground_marks_);
  draw(items_);
  for (const auto& [avatar, quad] : markers_) {
    if (!avatar->player.dead()) draw(*quad, avatar->texture());
  }
  draw(top_);
}

}  // namespace lobby
