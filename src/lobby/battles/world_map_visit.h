// A visit to the player's own world map. The player may leave the map for a shop, the deck or a boss. Its
// loading screen stays open below, and afterwards loads the map from the server again.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "lobby/battles/world_map_encounters.h"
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
  // Sends all changes since the last time to the server. `is_saved` is false if there is no answer; then they
  // are sent again before any other request.
  void commit_queue(WorldMap& map, std::function<void(bool is_saved)> callback);
  // Sends all changes since the last time in the background, so that the player doesn't have to wait.
  void reportNewChanges(WorldMap& map);
  // Calls `on_synced` as soon as the server has received all changes, but not if the map turns out to be
  // outdated.
  void catchUp(const std::shared_ptr<WorldMap>& map, const Callback& on_synced);
  // Deducts exploration points that were used since the last report to the server. To be called after each
  // update of the player's record from the server.
  void deductUnsentPoints();

  // A figure, such as a goblin, that may be on the map when a visit begins, until the player touches it.
  struct Guest {
    std::function<std::optional<CustomObject>(std::span<const std::uint32_t> saved_cells)> find;
    std::function<void(const CustomObject& guest, Callback leave)> touched;
  } guest;

 private:
  void load(bool reenter);
  void readRevivedBosses(const runtime::Record& answer);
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
  // Saves the changes, since a phone may end the game in the background.
  runtime::Listener deactivation_listener_;
  runtime::Listener resume_listener_, renewal_listener_;
  std::shared_ptr<WorldMapWidget> wg_map_;  // null while the map is closed
  std::shared_ptr<WorldMap> worldmap_;
  double explored_at_ = 0;  // when the player last explored a cell, in ms
  enum class MapState {
    current,      // as on the server
    unconfirmed,  // the server may have rejected changes, or the player may have used another device
    outdated,     // is loaded again as soon as the player is idle
  } map_state_ = MapState::current;
  WorldMapEncounters encounters_{client_, *this};
};

}  // namespace lobby
