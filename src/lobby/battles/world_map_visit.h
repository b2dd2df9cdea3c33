// A visit to the player's own world, until he is back where he came from. On the way he may leave the map for
// a shop, his deck or a boss; its loading screen stays below, and brings him back to what the server has
// stored.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "lobby/battles/world_map_encounters.h"
#include "lobby/worldmap/world_map_widget.h"

namespace lobby {

class Client;

class WorldMapVisit {
 public:
  using Callback = std::function<void()>;

  explicit WorldMapVisit(Client& client);
  ~WorldMapVisit();

  void showWorldMap(bool reenter = false);  // the way back to it, if it is open beneath others
  void enableMouseEvents(bool enable);      // nothing while the map isn't shown
  void exit_worldmap(Callback on_exited);   // and comes back
  // Tells the server all that has changed since the last time. False: it doesn't answer, but will hear of it
  // before anything else.
  void commit_queue(WorldMap& map, std::function<void(bool done)> callback);
  void report_queue(WorldMap& map);  // the same, and nobody waits
  // Goes on when the server has heard of everything, unless it turns out to hold another map.
  void catchUp(const std::shared_ptr<WorldMap>& map, const Callback& next);
  void deductUnsentPoints();  // those of which the server hasn't heard: the player's record has been renewed

  // Somebody may stand on the map when a visit begins, until he is touched.
  struct Guest {
    std::function<std::optional<CustomObject>(std::span<const std::uint32_t> storage)> find;
    std::function<void(const CustomObject& guest, Callback leave)> touched;
  } guest;

 private:
  void load(bool reenter);
  void offerReset(std::vector<std::uint32_t> storage);
  void actually_launch_map(std::span<const std::uint32_t> storage, bool reenter = false);
  void discover(int x, int y);
  void renewMap();
  void putAway();

  Client& client_;
  runtime::Listener deactivated_;  // a phone may end the game there
  runtime::Listener resumed_, renewed_;
  std::shared_ptr<WorldMapWidget> wg_map_;  // none while he is elsewhere
  std::shared_ptr<WorldMap> worldmap_;
  double explored_at_ = 0;  // milliseconds
  // The server may hold another one: he has been there with another device while this one slept, or what he
  // has explored was refused.
  bool may_be_old_ = false, is_old_ = false;
  WorldMapEncounters encounters_{client_, *this};
};

}  // namespace lobby
