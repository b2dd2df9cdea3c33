// A visit to the player's own world map. The player may leave the map for a shop, the deck or a boss. Its
// loading screen stays open below, and afterwards loads the map from the server again.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "lobby/battles/world_map_encounters.h"
#include "lobby/battles/world_map_sync.h"
#include "lobby/worldmap/world_map_widget.h"

namespace lobby {

class Client;
class Screen_WorldMap;

class WorldMapVisit {
 public:
  using Callback = std::function<void()>;

  explicit WorldMapVisit(Client& client);
  ~WorldMapVisit();

  // These two open the map. If it is already open, they only close the views above it.
  void showWorldMap();
  void reenterWorldMap();               // when the player returns from another view
  void enableMouseEvents(bool enable);  // does nothing while the map isn't shown
  // Closes the map and calls `on_exited`. The map opens again when the player returns.
  void exit_worldmap(Callback on_exited);
  // To be called after each update of the player's record from the server.
  void deductUnsentPoints() { sync_.deductUnsentPoints(); }

  // A figure, such as a goblin, that may be on the map when a visit begins, until the player touches it.
  struct Guest {
    std::function<std::optional<CustomObject>(std::span<const std::uint32_t> saved_cells)> find;
    std::function<void(const CustomObject& guest, Callback leave)> touched;
  } guest;

 private:
  void load(bool reenter);
  void showLoadedMap(const runtime::Record& answer, bool reenter);
  void offerReset(const std::vector<std::uint32_t>& saved_cells);
  void actually_launch_map(std::span<const std::uint32_t> saved_cells, bool can_have_guest = true);
  void createMap(std::span<const std::uint32_t> saved_cells, bool can_have_guest);
  void setClickHandlers(Screen_WorldMap& screen);
  void handleTouches();
  void explainIdleCell(const core::Cell& cell);
  void update(Screen_WorldMap& screen);  // once a frame, while the map is shown
  void discover(int x, int y);
  void renewMap();
  void destroyMap();

  Client& client_;
  WorldMapSync sync_{client_};
  std::shared_ptr<WorldMapWidget> wg_map_;  // null while the map is closed
  double explored_at_ = 0;                  // when the player last explored a cell, in ms
  WorldMapEncounters encounters_{client_, *this, sync_};
};

}  // namespace lobby
