// The duels that are running, in memory and in the database.
//
// Each change of a duel is saved, so that players can continue after a restart of the server. A duel against
// a bot is suspended while its player is away: only the database contains it then, until it is needed again.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "server/duel.h"
#include "server/seeker.h"

namespace server {

// Held by shared pointers, since a duel may end and be removed while a function still uses it.
struct RunningDuel {
  std::unique_ptr<Duel> duel;
  std::vector<Seeker> seekers;  // its players; only one if the other side is a bot
};

class RunningDuels {
 public:
  using RunningDuelPtr = std::shared_ptr<RunningDuel>;
  // Called at the end of a duel, with a code as in Duel::EndCallback. The duel is kept until it is removed.
  using EndCallback = std::function<void(const RunningDuelPtr& ended, const std::string& code)>;
  RunningDuels(Game& game, EndCallback onEnd) : game_(game), onEnd_(std::move(onEnd)) {}

  // These are undone if the transaction fails.
  void begin(const Duel::Setup& setup, const std::vector<Seeker>& seekers);
  void suspend(const std::string& uuid);
  void remove(const RunningDuelPtr& ended);  // the duel then ends again a second later
  // Removes a duel from memory even if the transaction fails.
  void removeForGood(const RunningDuelPtr& ended);

  // The player's current duel, which is loaded if it was suspended; null if there is none
  RunningDuelPtr findOf(const std::string& player);
  // Returns the duel with this id, or null. If it is the player's, it may be suspended, and is loaded then.
  RunningDuelPtr find(const std::string& uuid, const std::string& player);
  bool fights(const std::string& player) { return findOf(player) != nullptr; }
  // Whether the player began the current duel in this run of the client
  bool fightsIn(const std::string& player, const std::string& clientRun);
  std::uint32_t betOf(const std::string& player) const;  // in the current duel; 0 if there is none

  // Returns players whose duel has been suspended for more than a day. Each call checks the next two duels.
  std::vector<std::string> findAbsentPlayers();

  void saveSoon(const std::string& uuid) { changedDuels_.insert(uuid); }
  void saveChanged();         // call it after the transaction that changed them
  void resumeAfterRestart();  // loads the saved duels between players, whose time limits must go on

 private:
  Duel::EndCallback endCallback(const Duel::Setup& setup);
  void addToMemory(const RunningDuelPtr& running);
  void removeFromMemory(const RunningDuelPtr& running);
  void save(const RunningDuel& running);
  void load(const std::string& player);
  void loadUnlessInMemory(const std::string& player);
  RunningDuelPtr duelFromRecord(const runtime::Record& saved);

  Game& game_;
  const EndCallback onEnd_;
  std::map<std::string, RunningDuelPtr> duels_;  // by their ids
  std::map<std::string, std::string> duelIds_;   // by player
  std::set<std::string> changedDuels_;           // ids of duels that must be saved
  std::string lastChecked_;                      // the last player whom `findAbsentPlayers` has checked
};

}  // namespace server
