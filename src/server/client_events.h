// Handles what players' clients do: they log in, send requests, publish messages on channels, and leave.
// `Sessions` calls these functions. Each runs in a transaction of the game.
#pragma once

#include <map>
#include <string>

#include "server/accounts.h"
#include "server/game.h"
#include "server/sessions.h"

namespace server {

class ClientEvents {
 public:
  // Throws std::runtime_error if server.json has no model player with this name.
  ClientEvents(Game& game, Sessions& sessions, const std::string& newPlayersModel);

  Sessions::Login onLogin(const runtime::Record& authentication, const HttpServer::Exchange& asker);
  void onRequest(const std::string& player, const runtime::Record& request);  // such as "misc.commands"
  // Called when a player publishes a message on a channel, such as "/chat/global_en/say". The answer is sent
  // on the same channel.
  void onPublish(const std::string& player, const std::string& channel, const runtime::Record& data);
  void onLeave(const std::string& player, bool hasLoggedOut);

  bool mayRead(const std::string& player, const std::string& channel);
  // Distinguishes players who have played for a while from accounts that were just created.
  bool isRegular(const std::string& player) const;

 private:
  void prepareSession(Player& player, const runtime::Record& authentication);
  void sendAnswer(const std::string& player, const runtime::Record& request, runtime::Record answer);
  void sendFailure(const std::string& player, const runtime::Record& request, const std::string& error);

  Game& game_;
  Sessions& sessions_;
  Accounts accounts_;
  struct KnownPlayer {
    double gameClockStart = 0;  // Unix time
    bool isRegular = false;
  };
  std::map<std::string, KnownPlayer> knownPlayers_;  // who have logged in
};

}  // namespace server
