// Identifies players who log in, and creates the records of new ones.
//
// Devices identify their player by a key, which must be the same at each login. The ids of players from
// social networks are signed by the network instead, since these players use several devices.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "server/sessions.h"

namespace server {

class Game;
class Player;

class Accounts {
 public:
  // Throws std::runtime_error if server.json has no model player with this name, of whom new players get a
  // copy.
  Accounts(Game& game, const std::string& newPlayersModel);

  // Called when a client logs in. `onIdentified` can change the player's record before it is saved.
  Sessions::Login login(const runtime::Record& authentication, const HttpServer::Exchange& asker,
                        const std::function<void(Player& player)>& onIdentified);

 private:
  bool isSignedByNetwork(const std::string& player, const runtime::Record& proof) const;
  void prepareRecord(const std::string& player, const std::string& origin);
  runtime::Record recordOfNewPlayer() const;
  void limitNewcomers(const std::string& origin);
  void forgetOldRegistrations(double now);

  Game& game_;
  const std::string newPlayersModel_;
  // Times of registrations in the last minute, by origin
  std::map<std::string, std::vector<double>> registrations_;
};

}  // namespace server
