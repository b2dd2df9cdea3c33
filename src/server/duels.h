// Finds opponents for players, begins their duels and pays them afterwards.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "server/seeker.h"

namespace server {

class Duel;
class Game;
struct RunningDuel;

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

  // Reads a client's request for an opponent. Throws a Refusal if the player can't fight.
  Seeker seekerOf(const std::string& player, const runtime::Record& request);
  // Begins a duel between two seekers, or between a single one and a bot, on one of these maps.
  void begin(const std::vector<Seeker>& seekers, const std::vector<std::string>& maps);
  // Called at the end of a duel. Pays the players if it has a result. `endCode` is a result that clients
  // know, such as "P1_VICTORY", or one of the constants in Duel, such as `neverMet`.
  void finish(const std::shared_ptr<RunningDuel>& ended, const std::string& endCode);

 private:
  void meetBot(const Seeker& seeker);
  void beginAgainstBot(const Seeker& seeker) { begin({seeker}, seeker.maps); }
  void meetPlayer(Seeker seeker);
  void logOtherRules(const Seeker& seeker);
  void pairUp();
  runtime::Record commandWhileRunning(Duel& duel, int side, const runtime::Record& request);
  void answerLateCommand(const std::string& player, const std::string& uuid, const runtime::Record& command);
  runtime::Record fetchResults(const std::string& player, const std::string& uuid);
  void sendResultOfPastDuel(const std::string& player, const std::string& uuid);
  std::string resultOfLeavingBot(const RunningDuel& ended);
  void findNextOpponents(const RunningDuel& ended);
  void reward(const RunningDuel& ended, const std::string& code);

  Game& game_;
  std::vector<Seeker> queue_;  // longest waiting first
};

}  // namespace server
