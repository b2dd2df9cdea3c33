// Finds opponents for players, begins their duels and pays them afterwards.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "server/duel.h"

namespace lobby {
class DeckPreset;
}

namespace server {

class Player;

// A player who waits for an opponent
struct Seeker {
  std::string player;
  int version;
  std::vector<std::string> maps;
  std::uint32_t bet = 0;    // coins, in the arena
  bool acceptsBot = false;  // gets a bot if the opponent doesn't come
  std::uint32_t league = 0;
  bool acceptsNextLeague = false;  // also meets its players
  std::string clientRun = {};      // identifies the client program from its start until it is closed

  bool isMatchFor(const Seeker& other) const;
  std::vector<std::string> commonMaps(const Seeker& other) const;
};

class Duels {
 public:
  explicit Duels(Game& game) : game_(game) {}

  runtime::Record enqueue(const std::string& player, const runtime::Record& request);
  // Handles a command of "duel.commands", such as "turn" for a move.
  runtime::Record command(const std::string& player, const runtime::Record& request);
  // Leaves the queue, the arena and the current duel. `isAnnounced` is false if the connection was lost.
  void leave(const std::string& player, bool isAnnounced = true);
  // Called after the end of the player's session. Suspends a duel against a bot, and leaves everything else.
  void suspendOrLeave(const std::string& player, bool hasLoggedOut);
  // The player's client was restarted and has forgotten what it was doing, so the player leaves everything.
  // `reports` are messages about a duel that the client couldn't send before.
  void leaveAfterRestart(const std::string& player, const runtime::Record& reports);

  bool fights(const std::string& player) { return runningOf(player) != nullptr; }
  // Whether the player began the current duel in this run of the client
  bool fightsIn(const std::string& player, const std::string& clientRun);
  // Whether the player only meets bots for a while, because others have waited for the player in vain
  bool isShunned(const Player& player) const;

  // Current duels are saved in the database. `resume` continues them after a restart of the server.
  void resume();
  void saveSoon(const std::string& uuid) { changedDuels_.insert(uuid); }
  void saveChanged();  // call it after the transaction that changed them

  // Reads a client's request for an opponent. Throws a Refusal if the player can't fight.
  Seeker seekerOf(const std::string& player, const runtime::Record& request);
  // Begins a duel between two seekers, or between a single one and a bot, on one of these maps.
  void begin(std::vector<Seeker> seekers, std::vector<std::string> maps);
  std::uint32_t betOf(const std::string& player) const;  // in the current duel; 0 if there is none

 private:
  struct Running {
    std::shared_ptr<Duel> duel;
    std::vector<Seeker> seekers;  // only one if the other side is a bot
  };

  void meetBot(const Seeker& seeker);
  void beginAgainstBot(const Seeker& seeker) { begin({seeker}, seeker.maps); }
  void meetPlayer(Seeker seeker);
  void pairUp();
  void endAbandonedDuels();
  void addToMemory(const Running& running);
  Running removeFromMemory(const std::string& uuid);
  Running* runningOf(const std::string& player);    // null without a duel; loads a suspended one
  void loadIfSuspended(const std::string& player);  // the player's duel
  void save(const Running& running);
  void loadSaved(const std::string& player);
  Running restore(const runtime::Record& saved);
  Duel::EndCallback endCallback(const Duel::Setup& setup);
  runtime::Record createBattle(const std::vector<Seeker>& seekers, const std::string& map,
                               const std::string& salt);
  runtime::Record describe(const Player& player);
  runtime::Record drawBot(Player& player);  // the opponent if no player was found
  runtime::Record drawBotsDeck(const Player& player);
  runtime::Record drawHand(const lobby::DeckPreset& deck);
  runtime::Record commandAfterEnd(const std::string& player, const std::string& uuid,
                                  const runtime::Record& command);
  runtime::Record fetchResults(const std::string& player, const std::string& uuid);
  void sendResultOfPastDuel(const std::string& player, const std::string& uuid);
  void finishDuel(const std::string& uuid, const std::string& endCode);
  void endWithoutMeeting(const Running& running);
  void rewardDuel(const Running& running, const std::string& code);
  void publishArenaVictory(const Duel& duel, const std::string& code);
  void shunPlayersWhoLeft(const Duel& duel);
  void shun(Player& player);

  Game& game_;
  std::vector<Seeker> queue_;                   // longest waiting first
  std::map<std::string, Running> duels_;        // by their ids
  std::map<std::string, std::string> duelIds_;  // by player
  std::set<std::string> changedDuels_;          // ids of duels that must be saved
  std::string lastChecked_;                     // the last player whom endAbandonedDuels has checked
};

}  // namespace server
