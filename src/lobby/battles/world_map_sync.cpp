#include "lobby/battles/world_map_sync.h"

#include <nlohmann/json.hpp>
#include <optional>
#include <utility>

#include "lobby/client.h"

namespace lobby {

using runtime::Record, runtime::RecordPtr;

WorldMapSync::WorldMapSync(Client& client) : client_(client) {
  // A phone may end the game in the background.
  const auto save_changes = [this] {
    if (map_) reportNewChanges(*map_);
  };
  deactivation_listener_ = client.application.stage.deactivated.add(save_changes);
  resume_listener_ = client.loop.resumed.add([this] { doubtMap(); });
  renewal_listener_ = client.session_renewed.add([this] { handleRenewedSession(); });
}

void WorldMapSync::open(std::shared_ptr<WorldMap> map) {
  map_ = std::move(map);
  state_ = State::current;  // the server has just sent it
}

void WorldMapSync::close() { map_.reset(); }

// Doubts

// Called after standby, or if the server hasn't accepted changes.
void WorldMapSync::doubtMap() {
  if (state_ == State::current) state_ = State::in_doubt;
}

// Called when the server has answered. If the player has used another device, this answer has scheduled a
// renewal of the session. It is done at once, and then `handleRenewedSession` is called.
void WorldMapSync::settleDoubt() {
  if (state_ == State::current) return;
  if (client_.requests.isRenewalScheduled()) {
    client_.requests.renewSession();
  } else if (state_ == State::in_doubt) {
    state_ = State::current;  // no other device was used
  }
}

void WorldMapSync::handleRenewedSession() {
  if (map_ && state_ == State::in_doubt) state_ = State::outdated;
}

// Saving

// Returns the parameters of a request with all unsent changes. After that, the map counts them as sent.
static Record takeChanges(WorldMap& map) {
  Record changes = {{"command", "commit_queue"},
                    {"queue", map.changes().storageQueueText()},
                    {"expts_used", map.changes().explorationPointsUsed()},
                    {"respt_used", map.changes().ressurectionPointUsed()}};
  // Without a connection, the server gets this much later, when more points have regenerated.
  const std::optional<double> exploring_since = map.changes().exploringSince();
  if (exploring_since) changes["exploring_since_ms"] = *exploring_since * 1000;
  map.flushStorageQueue();
  return changes;
}

void WorldMapSync::commit_queue(WorldMap& map, std::function<void(bool)> callback) {
  const bool has_changes = !map.changes().storageQueue().empty();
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
  const bool has_changes = !map.changes().storageQueue().empty();
  if (!has_changes) return;
  const auto on_answer = [this](const RecordPtr& answer) {
    if (!answer) doubtMap();  // the server couldn't be reached, or has rejected the changes
  };
  client_.requests.report("worldmap.commands", takeChanges(map), on_answer);
}

// While something isn't saved or in doubt, waits for the server's answer, and then begins again.
void WorldMapSync::catchUp(const std::shared_ptr<WorldMap>& map, const std::function<void()>& on_synced) {
  const bool is_outdated = map != map_ || state_ == State::outdated;
  if (is_outdated) return;  // without `on_synced`, which would use the old map

  const auto begin_again = [this, map, on_synced] {
    settleDoubt();
    catchUp(map, on_synced);
  };
  const bool must_ask_server = state_ == State::in_doubt;  // even if there is nothing to save
  const bool must_wait = must_ask_server || !client_.requests.isSynced();
  if (must_wait) {
    client_.requests.waitForSync(begin_again);
  } else {
    on_synced();
  }
}

void WorldMapSync::deductUnsentPoints() {
  if (!map_) return;
  const std::uint32_t points = map_->changes().explorationPointsUsed();
  if (points > 0) client_.session->user.consumeExplorationPoints(points);
}

}  // namespace lobby
