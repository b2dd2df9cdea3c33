#include "lobby/battles/world_map_sync.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"

namespace lobby {

using runtime::Record, runtime::RecordPtr;

WorldMapSync::WorldMapSync(Client& client) : client_(client) {
  const auto save_changes = [this] {
    if (map_) reportNewChanges(*map_);
  };
  // Called after standby. The player may have used another device since then, so the map may be outdated.
  const auto doubt_map = [this] {
    if (state_ == State::current) state_ = State::unconfirmed;
  };
  // Called after the session has been renewed, which happens if another device was used.
  const auto renew_doubtful_map = [this] {
    if (map_ && state_ == State::unconfirmed) state_ = State::outdated;
  };
  deactivation_listener_ = client.application.stage.deactivated.add(save_changes);
  resume_listener_ = client.loop.resumed.add(doubt_map);
  renewal_listener_ = client.session_renewed.add(renew_doubtful_map);
}

void WorldMapSync::open(std::shared_ptr<WorldMap> map) {
  map_ = std::move(map);
  state_ = State::current;  // the server has just sent it
}

void WorldMapSync::close() { map_.reset(); }

// Returns the parameters of a request with all unsent changes. After that, the map counts them as sent.
static Record takeChanges(WorldMap& map) {
  Record changes = {{"command", "commit_queue"},
                    {"queue", map.storageQueueText()},
                    {"expts_used", map.explorationPointsUsed()},
                    {"respt_used", map.ressurectionPointUsed()}};
  map.flushStorageQueue();
  return changes;
}

void WorldMapSync::commit_queue(WorldMap& map, std::function<void(bool)> callback) {
  const bool has_changes = !map.storageQueue().empty();
  if (!has_changes) return callback(/*isSaved=*/true);

  // If the first attempts fail, `modalReport` calls back with null, and later again with the answer. Only the
  // first call counts.
  const auto was_called = std::make_shared<bool>(false);
  const auto call_back_once = [callback, was_called](const RecordPtr& answer) {
    if (*was_called) return;
    *was_called = true;
    const bool is_saved = answer != nullptr;
    callback(is_saved);
  };
  client_.requests.modalReport("worldmap", "commit_queue", takeChanges(map), call_back_once);
}

void WorldMapSync::reportNewChanges(WorldMap& map) {
  const bool has_changes = !map.storageQueue().empty();
  if (!has_changes) return;
  const auto on_answer = [this](const RecordPtr& answer) {
    const bool is_unconfirmed = !answer;  // the server couldn't be reached, or has rejected the changes
    if (is_unconfirmed && state_ == State::current) state_ = State::unconfirmed;
  };
  client_.requests.report("worldmap.commands", takeChanges(map), on_answer);
}

// If something isn't saved yet, waits for the server, and then calls itself to check again.
void WorldMapSync::catchUp(const std::shared_ptr<WorldMap>& map, const std::function<void()>& on_synced) {
  const bool is_outdated = map != map_ || state_ == State::outdated;
  if (is_outdated) return;  // without `on_synced`, which would use the old map
  // Called when the server has answered. If the player has used another device in the meantime, the answer
  // has scheduled a renewal of the session.
  const auto check_again = [this, map, on_synced] {
    const bool must_renew_session = state_ != State::current && client_.requests.isRenewalScheduled();
    if (must_renew_session) {
      client_.requests.renewSession();  // the next call waits for this, and then finds the map outdated
    } else if (state_ == State::unconfirmed) {
      state_ = State::current;  // no other device was used
    }
    catchUp(map, on_synced);
  };
  const bool must_ask_server = state_ == State::unconfirmed;  // even if there is nothing to save
  const bool is_waiting = client_.requests.waitForSync(check_again, /*even_if_synced=*/must_ask_server);
  if (!is_waiting) on_synced();  // all is saved
}

void WorldMapSync::deductUnsentPoints() {
  if (!map_) return;
  const std::uint32_t points = map_->explorationPointsUsed();
  if (points > 0) client_.session->user.consumeExplorationPoints(points);
}

}  // namespace lobby
