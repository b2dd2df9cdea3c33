// Keeps the player's world map the same on this device and on the server.
//
// The server has to know each change before it accepts a request that depends on it. And if the player has
// used another device in the meantime, this device's map is outdated, and has to be loaded again. That can't
// be seen at once: after standby, or if changes weren't accepted, the map is in doubt. Then the next answer
// of the server decides: if another device was used, the session is renewed.
#pragma once

#include <functional>
#include <memory>

#include "lobby/worldmap/world_map.h"
#include "runtime/signal.h"

namespace lobby {

class Client;

class WorldMapSync {
 public:
  explicit WorldMapSync(Client& client);

  void open(std::shared_ptr<WorldMap> map);  // call this when a map from the server is shown
  void close();                              // call this when it is no longer shown
  const std::shared_ptr<WorldMap>& map() const { return map_; }  // null while no map is shown
  // True if the map has to be loaded again; remains true after `close`.
  bool isOutdated() const { return state_ == State::outdated; }

  // Sends all changes since the last time to the server. `is_saved` is false if there is no answer; then they
  // are sent again before any other request.
  void commit_queue(WorldMap& map, std::function<void(bool is_saved)> callback);
  // Sends all changes since the last time in the background, so that the player doesn't have to wait.
  void reportNewChanges(WorldMap& map);
  // Calls `on_synced` as soon as the server has received all changes and the map isn't in doubt. If the map
  // turns out to be outdated, `on_synced` is never called.
  void catchUp(const std::shared_ptr<WorldMap>& map, const std::function<void()>& on_synced);
  // Deducts exploration points that were used since the last report to the server. To be called after each
  // update of the player's record from the server.
  void deductUnsentPoints();

 private:
  enum class State {
    current,   // as on the server
    in_doubt,  // the server may have rejected changes, or the player may have used another device
    outdated,
  };
  void doubtMap();
  void settleDoubt();
  void handleRenewedSession();

  Client& client_;
  runtime::Listener deactivation_listener_, resume_listener_, renewal_listener_;
  std::shared_ptr<WorldMap> map_;
  State state_ = State::current;
};

}  // namespace lobby
