// Finished duels and wars can be watched again for a time that the rules set, and longer while mail, a clan's
// log or the chat's events link to them. The size of all duels is limited. Call all functions within
// Game::runTransaction.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "server/database.h"

namespace server {

class ClanWar;
class Duel;
class Game;

class Replays {
 public:
  explicit Replays(Game& game) : game_(game) {}

  // Saves a finished duel, whose id must be new, since its size is added to that of all duels. If these then
  // exceed their limit, deletes the oldest ones.
  void keep(const Duel& duel, const std::string& result);
  void keep(const std::string& uuid, const runtime::Record& duel);
  // Each call checks the next few duels or wars, and deletes old ones. Called after each duel or war, so that
  // their number stays about the same.
  void forgetOldDuels();
  void forgetOldWars();  // deletes old wars in the same way

 private:
  std::vector<std::string> nextIds(Database::Table table, std::string& lastChecked) const;
  bool isOld(double unixTime) const;
  bool isLinkedInLogOrMail(const std::string& id, const ClanWar& war) const;
  void forgetDuelUnlessInChat(const std::string& uuid);
  std::uint64_t sizeOfDuels() const;
  void setSizeOfDuels(std::uint64_t bytes);

  Game& game_;
  std::string lastCheckedDuel_, lastCheckedWar_;  // ids; "" begins with the first
};

}  // namespace server
