#include "lobby/worldmap/world_map_widget_clan_war.h"

#include <algorithm>
#include <cmath>

namespace lobby {

using core::Cell;

WorldMapWidgetClanWar::WorldMapWidgetClanWar(gui::Gui& gui, const ClanWar& clanwar,
                                             const std::vector<runtime::TexturePtr>& pictures)
    : HexMapWidget(gui), clanwar_(clanwar) {
  for (std::size_t i = 0; i < clanwar.players.size(); ++i) {
    runtime::TexturePtr picture;  // stays null if it is missing
    if (i < pictures.size()) picture = pictures[i];
    participants_.push_back({clanwar.players[i], picture});
  }
}

std::shared_ptr<WorldMap> WorldMapWidgetClanWar::fillupClanwar(const runtime::Record& map_file) {
  map_ = std::make_shared<WorldMap>(gui_.loop.clock);
  map_->fillupUsingMapFile(map_file);

  // At this zoom, the map fills 70% of the stage's height.
  const double map_height = map_->size() * TILE_HEIGHT_ws;
  const double fitting_zoom = 0.7 * gui_.application.stage.stageHeight() / map_height;
  constexpr double smallest = 0.6, largest = 1.6;  // so that names can be read, and pictures aren't blurred
  viewport_.scale_to_fit = std::clamp(fitting_zoom, smallest, largest);
  gotoCenter();
  return map_;
}

std::unique_ptr<HexMapRenderer> WorldMapWidgetClanWar::makeRenderer() {
  return std::make_unique<WorldMapRendererClanWar>(gui_, *map_, viewport_, participants_, marks);
}

// Whether the cell is marked as a target of an action
static bool isTarget(const Cell& cell) { return cell.state == Cell::STATE_CLANWAR_PASSABLE_SHOWN; }

static bool hasLivingPlayer(const ClanWar& clanwar, core::OffsetCoord place) {
  for (const ClanWarPlayer& player : clanwar.players) {
    if (player.livesAt(place.col, place.row)) return true;
  }
  return false;
}

// Returns the cell for which a tap is meant; not set outside the map. A player's picture covers the lower
// edge of the cell behind it. Taps there are meant for the player, if that player's cell is a target.
std::optional<HexMapWidget::Picked> WorldMapWidgetClanWar::pickCellOrPlayer(
    runtime::Point stage_point) const {
  constexpr double covered_height = 30;  // not more, since the middle of a cell always belongs to it
  const runtime::Point point_in_front = stage_point + runtime::Point{0, covered_height * viewport_.scale()};
  const std::optional<Picked> in_front = pickTile(point_in_front);
  if (in_front && isTarget(in_front->cell)) {
    constexpr double half_width = 50;  // of a player's picture
    const double distance = viewport_.toWorld(stage_point).x - centerOf(in_front->place).x;
    if (hasLivingPlayer(clanwar_, in_front->place) && std::abs(distance) < half_width) return in_front;
  }
  return pickTile(stage_point);
}

// Called when the mouse moves. Only targets can be clicked.
bool WorldMapWidgetClanWar::clickable(runtime::Point stage_point) const {
  const std::optional<Picked> picked = pickCellOrPlayer(stage_point);
  return picked && isTarget(picked->cell);
}

// Called when the player taps the map.
void WorldMapWidgetClanWar::tap(runtime::Point stage_point) {
  const std::optional<Picked> picked = pickCellOrPlayer(stage_point);
  if (!picked) return;  // the tap was outside the map
  if (!isTarget(picked->cell)) {
    gui_.sounds.Play("gui_cancel");
  } else if (tile_clicked) {
    tile_clicked(picked->place.col, picked->place.row, picked->cell);
  }
}

}  // namespace lobby
