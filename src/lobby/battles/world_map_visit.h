// A visit to the player's own world map. The player may leave the map for a shop, the deck or a boss. Its
// loading screen stays open below, and loads the map again when the player returns to it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "lobby/battles/boss_revivals.h"
#include "lobby/battles/world_map_encounters.h"
#include "lobby/battles/world_map_sync.h"
#include "lobby/worldmap/world_map_widget.h"

namespace lobby {

class Client;
class Screen_WorldMap;

class WorldMapVisit {
 public:
  using Callback = std::function<void()>;
  // A figure, such as a goblin, that may be on the map until the player touches it. `find` is called each
  // time the map opens, with the cells that are stored on the server.
  struct Guest {
    std::function<std::optional<CustomObject>(std::span<const std::uint32_t> saved_cells)> find;
    std::function<void(const CustomObject& guest, Callback leave)> touched;
  };

  explicit WorldMapVisit(Client& client);
  ~WorldMapVisit();
  void setGuest(Guest guest) { guest_ = std::move(guest); }

  // These two open the map. If it is already open, they only close the views above it.
  void showWorldMap();     // begins a visit
  void reenterWorldMap();  // continues one
  // Saves and closes the map, and calls `on_exited`. The map is loaded again when the player returns.
  void exit_worldmap(Callback on_exited);
  void enableMouseEvents(bool enable);  // does nothing while the map isn't shown
  // To be called after each update of the player's record from the server.
  void deductUnsentPoints() { sync_.deductUnsentPoints(); }

 private:
  enum class Entry { begin_visit, reenter };  // `reenter`: the player returns from another view

  void loadWhenIdle(Entry& entry);
  void load(Entry entry);
  void showLoadedMap(const runtime::Record& answer, Entry entry);
  void offerReset(const std::vector<std::uint32_t>& saved_cells);
  void resetMap();
  std::optional<CustomObject> findGuest(std::span<const std::uint32_t> saved_cells) const;
  void actually_launch_map(std::span<const std::uint32_t> saved_cells);
  void createMap(std::span<const std::uint32_t> saved_cells);
  void setClickHandlers(Screen_WorldMap& screen);
  void handleTouches();

  void update(Screen_WorldMap& screen);  // once a frame, while the map is shown
  void discover(int x, int y);
  void explainIdleCell(const core::Cell& cell);
  void renewOutdatedMap();

  void saveAndLeave(const Callback& leave);
  void destroyMap();

  Client& client_;
  Guest guest_;
  WorldMapSync sync_{client_};
  std::shared_ptr<WorldMapWidget> wg_map_;  // null while the map is closed
  double explored_at_ = 0;                  // when the player last explored a cell, in ms
  BossRevivals revivals_{client_};
  WorldMapEncounters encounters_{client_, *this, sync_, revivals_};
};

}  // namespace lobby
