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

// Who waits for an opponent
struct Seeker {
  std::string player;
  int version;
  std::vector<std::string> maps;
  std::uint32_t bet = 0;       // coins, in the arena
  bool takesComputer = false;  // if the opponent he was given doesn't come
  std::uint32_t league = 0;
  bool isBold = false;   // he also meets the next league
  std::string run = {};  // of the program, on the device where he plays

  bool isMatchFor(const Seeker& other) const;
  std::vector<std::string> commonMaps(const Seeker& other) const;
};

class Duels {
 public:
  explicit Duels(Game& game) : game_(game) {}

  runtime::Record enqueue(const std::string& player, const runtime::Record& request);
  runtime::Record command(const std::string& player, const runtime::Record& request);  // "duel.commands"
  // The queue, his offer in the arena and his duel
  void leave(const std::string& player, bool saysSo = true);
  // His session has ended: only the computer awaits him.
  void suspendOrLeave(const std::string& player, bool saysSo);
  // His game starts anew, and has forgotten what he was doing. It has kept what it couldn't tell of a duel.
  void leaveAfterRestart(const std::string& player, const runtime::Record& reports);

  bool fights(const std::string& player) { return runningOf(player) != nullptr; }
  bool fightsIn(const std::string& player, const std::string& run);  // of the program
  // He has let others wait in vain, and meets only the computer for a while.
  bool isShunned(const Player& player) const;

  // All that run are kept in the database, so that they outlast the server.
  void resume();
  void markChanged(const std::string& uuid) { changed_.insert(uuid); }
  void saveChanged();  // after the change in which they have

  // For the arena
  Seeker seekerOf(const std::string& player, const runtime::Record& request);  // refuses who can't fight
  void begin(std::vector<Seeker> seekers, std::vector<std::string> maps);
  std::uint32_t betOf(const std::string& player) const;  // in his duel; 0: none

 private:
  struct Running {
    std::shared_ptr<Duel> duel;
    std::vector<Seeker> seekers;  // one: the other side is the computer
  };

  void pairUp();
  void endAbandonedDuels();
  void keep(const Running& running);
  Running forget(const std::string& uuid);        // in memory
  Running release(const std::string& uuid);       // it is over
  Running* runningOf(const std::string& player);  // none: he isn't in a duel
  void loadSuspended(const std::string& player);  // his duel, if he has one
  void save(const Running& running);
  void loadSaved(const std::string& player);  // with what the database holds
  Duel::EndCallback endCallback(const Duel::Setup& setup);
  runtime::Record describe(const Player& player);
  runtime::Record drawBot(Player& player);  // for an opponent whom nobody found
  runtime::Record drawHand(const lobby::DeckPreset& deck);
  void finishDuel(const std::string& uuid, const std::string& code);
  void shun(Player& player);

  Game& game_;
  std::vector<Seeker> seekers_;                  // who has waited longest comes first
  std::map<std::string, Running> duels_;         // by their ids
  std::map<std::string, std::string> fighters_;  // in which one each player is
  std::set<std::string> changed_;                // their ids, until they are saved
  std::string lastChecked_;                      // the last player whom endAbandonedDuels has checked
};

}  // namespace server
