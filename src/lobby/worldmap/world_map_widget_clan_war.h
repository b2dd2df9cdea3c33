// The map of a clan war, on which the player acts.
#pragma once

#include <functional>
#include <vector>

#include "lobby/worldmap/hex_map_widget.h"
#include "lobby/worldmap/world_map_renderer_clan_war.h"

namespace lobby {

class WorldMapWidgetClanWar : public HexMapWidget {
 public:
  // The war must exist longer than the widget. `pictures` are those of its players, in the same order; some
  // can be missing.
  WorldMapWidgetClanWar(gui::Gui& gui, const ClanWar& clanwar,
                        const std::vector<runtime::TexturePtr>& pictures);

  // Creates the war's map from its file. Call this before the widget gets onto the stage. The caller marks
  // the cells where the player can act on the returned map.
  std::shared_ptr<WorldMap> fillupClanwar(const runtime::Record& map_file);
  std::function<void(int x, int y, const core::Cell& cell)> tile_clicked;  // only called for marked cells
  WorldMapRendererClanWar::Marks marks;

 private:
  std::unique_ptr<HexMapRenderer> makeRenderer() override;
  bool clickable(runtime::Point stage_point) const override;
  void tap(runtime::Point stage_point) override;
  std::optional<Picked> pickCellOrPlayer(runtime::Point stage_point) const;

  const ClanWar& clanwar_;
  std::vector<WorldMapRendererClanWar::Participant> participants_;
};

}  // namespace lobby
