#include "lobby/worldmap/world_map_widget_clan_war.h"

#include <algorithm>

namespace lobby {

using core::Cell;

WorldMapWidgetClanWar::WorldMapWidgetClanWar(gui::Gui& gui, const ClanWar& clanwar,
                                             const std::vector<runtime::TexturePtr>& pictures)
    : HexMapWidget(gui) {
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

// Called when the mouse moves. Only cells that are marked as targets of an action can be clicked.
bool WorldMapWidgetClanWar::clickable(runtime::Point stage_point) const {
  const std::optional<Picked> picked = pickTile(stage_point);
  return picked && picked->cell.state == Cell::STATE_CLANWAR_PASSABLE_SHOWN;
}

// Called when the player taps the map.
void WorldMapWidgetClanWar::tap(runtime::Point stage_point) {
  const std::optional<Picked> picked = pickTile(stage_point);
  if (!picked) return;  // the tap was outside the map
  const bool is_target = picked->cell.state == Cell::STATE_CLANWAR_PASSABLE_SHOWN;
  if (!is_target) {
    gui_.sounds.Play("gui_cancel");
  } else if (tile_clicked) {
    tile_clicked(picked->place.col, picked->place.row, picked->cell);
  }
}

}  // namespace lobby
