// The field of a clan war: where the players are, where they will go, and whom they will meet there.
#pragma once

#include <memory>
#include <vector>

#include "lobby/worldmap/hex_map_renderer.h"
#include "lobby/worldmap/player_avatar.h"

namespace lobby {

class WorldMapRendererClanWar : public HexMapRenderer {
 public:
  struct Participant {
    const ClanWarPlayer& player;
    runtime::TexturePtr picture;
  };
  // What is highlighted for the player
  struct Marks {
    const ClanWarPlayer* self = nullptr;   // null if the player only watches
    runtime::Rgb target_color = 0x70E050;  // colour of the cells where the player can act
    bool edit_mode = false;                // true while the player can choose actions
    bool choosing_target = false;          // if true, players who can't be chosen are dimmed
  };
  WorldMapRendererClanWar(gui::Gui& gui, const WorldMap& map, const Viewport& viewport,
                          const std::vector<Participant>& participants, const Marks& marks);

 private:
  // A player's sign on the map. Each has a texture of its own, and therefore also a layer.
  struct Marker {
    std::unique_ptr<PlayerAvatar> avatar;
    Layer* layer;
  };
  void fill(const runtime::Rectangle& area) override;
  void drawLayers() override;
  void fillMarkers();
  void fillLand(const runtime::Rectangle& area);
  void appendCloud(runtime::Point center);
  void fillCell(const core::Cell& cell, int col, int row, runtime::Point center);
  void fillSwords();  // where enemies will meet
  bool isDimmed(const ClanWarPlayer& player) const;
  const ClanWarPlayer* playerAt(int col, int row) const;  // a living player if there are several in the cell

  const Marks& marks_;
  std::vector<Marker> markers_;                  // in drawing order
  std::array<std::array<Sprite, 6>, 2> arrows_;  // by team, then counterclockwise from the top
  const Sprite cloud_, mark_, swords_, shield_, boss_frame_, defeat_;
  Layer& clouds_ = makeLayer();        // around the land, overlapping its edge
  Layer& ground_marks_ = makeLayer();  // of cells where the player is or can act
  Layer& plans_ = makeLayer();         // where players will go or have fallen
  Layer& swords_above_ = makeLayer();  // above the markers
};

}  // namespace lobby
